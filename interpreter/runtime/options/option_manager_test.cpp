#include "interpreter/runtime/options/option_manager.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <string>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/nv_bits.h"
#include "interpreter/runtime/options/nv_store.h"
#include "interpreter/runtime/options/option_tables.h"
#include "interpreter/runtime/options/option_text.h"

namespace {

class Options : public testing::Test {
protected:
    Options() { EXPECT_EQ(OMPrologue(1), 0); }

    // What the store holds for an option: the index of its default.
    static std::uint32_t stored_index(int option, int entity)
    {
        const OMoption &record = OMrecordOf(option, entity);
        return OMnvGetField(record.bitOffset, record.bitWidth);
    }
};

// The stored fields are one row without holes from the signature on: a wrong offset or width
// anywhere would overlap its neighbour.
TEST_F(Options, fill_the_store_without_gaps)
{
    constexpr int signature_bits = 168;
    std::string owners(8192, '.');  // of each bit: 's' the signature, 'o' an option
    owners.replace(0, signature_bits, signature_bits, 's');
    for (int entity = 1; entity <= OMMAXENTITY; ++entity)
        for (const OMoption &option : OMentityOptions(entity))
            if (option.isStored())
                for (int bit = 0; bit < option.bitWidth; ++bit) {
                    char &owner = owners[option.bitOffset + bit];
                    EXPECT_EQ(owner, '.') << OMOptionName(option.id) << " of " << entity;
                    owner = 'o';
                }
    EXPECT_EQ(owners.find('.'), 976u) << "OMLANGUAGE has the last bits, 973 to 975";
}

void expect_to_keep(int option, int entity, int value)
{
    if (OMGetOptionClass(option, entity) == OMCLASS_ENUM) {
        OMSetDefaultEnum(option, entity, value);
        EXPECT_EQ(OMGetDefaultEnum(option, entity), value) << OMOptionName(option);
    } else {
        OMSetDefaultInt(option, entity, value);
        EXPECT_EQ(OMGetDefaultInt(option, entity), value) << OMOptionName(option);
    }
    char text[64];
    int length;
    OMDefaultToText(option, entity, text, sizeof text, &length);
    EXPECT_EQ(OMCheckText(option, entity, text, length), 0) << text;
}

// Every value of every option survives the way into the store and back, as number and as text. Of
// long ranges the lowest values are tried.
TEST_F(Options, keep_each_of_their_values)
{
    for (int entity = 1; entity <= OMMAXENTITY; ++entity)
        for (const OMoption &option : OMentityOptions(entity)) {
            int value;
            int more = OMGetMinValue(option.id, entity, &value);
            for (int tried = 0; more == 1 && tried < 2000; ++tried) {
                expect_to_keep(option.id, entity, value);
                more = OMGetNextValue(option.id, entity, &value);
            }
        }
}

TEST_F(Options, start_from_the_factory_values_at_each_prologue)
{
    EXPECT_STREQ(OMNameOfValue(OMLANGUAGE, OMSYSTEM, OMGetDefaultEnum(OMLANGUAGE, OMSYSTEM)),
                 "ENGLISH");
    EXPECT_EQ(OMGetCurrentInt(XRESOLUTION, OMSYSTEM), 600);
    EXPECT_EQ(OMGetDefaultInt(NCPU, OMSYSTEM), -1);

    OMSetDefaultInt(OMNCOPIES, OMSYSTEM, 999);
    EXPECT_EQ(stored_index(OMNCOPIES, OMSYSTEM), 998u) << "the index of 999 in a range from 1 on";
    OMFactoryToDefault(OMGROUP_LANGUAGE);
    EXPECT_EQ(OMGetDefaultInt(OMNCOPIES, OMSYSTEM), 999);
    OMnvInvalidate();
    EXPECT_EQ(OMnvGetField(0, 32), 0u) << "the signature is gone";
    OMPrologue(1);
    EXPECT_EQ(OMGetDefaultInt(OMNCOPIES, OMSYSTEM), 1);
}

TEST_F(Options, of_ports_that_are_set_outside_jobs_take_effect_at_once)
{
    OMSetDefaultEnum(OMEMULATION, OMUSB, OMemulation::NONE);
    OMSetDefaultEnum(OMEMULATION, OMPARALLEL, OMemulation::NONE);
    EXPECT_EQ(OMGetCurrentEnum(OMEMULATION, OMUSB), OMemulation::PCL5);  // USB is none of them
    EXPECT_EQ(OMGetCurrentEnum(OMEMULATION, OMPARALLEL), OMemulation::NONE);
    EXPECT_EQ(stored_index(OMEMULATION, OMUSB), 0u)
        << "NONE is the last of the list, and indexes count down to 0";
}

TEST_F(Options, hold_strings_up_to_their_size)
{
    OMcountedString name(std::string(32, 'x'));
    OMSetDefaultEnum(OMPERSONALITY, OMSYSTEM, OMpersonality::PCL);
    OMSetDefaultString(OMPrinterName, OMSYSTEM, name);
    EXPECT_EQ(OMGetDefaultEnum(OMPERSONALITY, OMSYSTEM), OMpersonality::PCL);
    OMcountedString back;
    OMGetDefaultString(OMPrinterName, OMSYSTEM, back, 32);
    EXPECT_EQ(back.text(), name.text());

    OMcountedString long_name(std::string(40, 'y'));
    OMSetCurrentString(OMPIPELINE, OMSYSTEM, long_name);
    EXPECT_EQ(long_name.text(), std::string(32, 'y'));
    EXPECT_EXIT(OMSetDefaultString(OMPrinterName, OMSYSTEM, OMcountedString(std::string(33, 'z'))),
                testing::ExitedWithCode(255), "Assert failed");
}

TEST_F(Options, refuse_what_no_caller_may_ask)
{
    EXPECT_EXIT(OMSetDefaultInt(XRESOLUTION, OMSYSTEM, 900), testing::ExitedWithCode(255),
                "NVRAM value not in range");
    EXPECT_EXIT(OMGetCurrentInt(OMPAPERSIZE, OMSYSTEM), testing::ExitedWithCode(255),
                "option OMPAPERSIZE is not defined in entity OMSYSTEM");
    EXPECT_EXIT(OMGetCurrentInt(OMPAPERSIZE, OMPRINTER), testing::ExitedWithCode(255), "Fatal at");
}

TEST_F(Options, do_not_change_behind_a_password)
{
    OMSetDefaultsUnlocked(0);
    EXPECT_EQ(OMTrySetDefaultInt(OMNCOPIES, OMSYSTEM, 5), 1);
    OMSetDefaultsUnlocked(1);
    EXPECT_EQ(OMGetDefaultInt(OMNCOPIES, OMSYSTEM), 1);
    EXPECT_EQ(OMTrySetDefaultInt(OMNCOPIES, OMSYSTEM, 5), 0);
    EXPECT_EQ(OMGetDefaultInt(OMNCOPIES, OMSYSTEM), 5);
}

TEST_F(Options, never_show_the_password_in_traces)
{
    testing::internal::CaptureStderr();
    DBGsetMask(DBGOPTIONS, ~0u);
    OMSetDefaultInt(OMPASSWORD, OMSYSTEM, 4711);
    OMGetDefaultInt(OMPASSWORD, OMSYSTEM);
    OMSetCurrentInt(OMNCOPIES, OMSYSTEM, 47);
    DBGsetMask(DBGOPTIONS, 0);
    std::string console = testing::internal::GetCapturedStderr();
    EXPECT_EQ(console.find("4711"), std::string::npos);
    EXPECT_NE(console.find("OMSetCurrentInt(OMNCOPIES, OMSYSTEM, 47)"), std::string::npos);
}

struct text_case {
    int option, entity;
    const char *text;
    bool valid;
};

TEST_F(Options, check_text_from_outside)
{
    const text_case cases[] = {
        {OMINPUTTIMEOUT, OMSYSTEM, "5", true},
        {OMINPUTTIMEOUT, OMSYSTEM, "-1", false},
        {OMINPUTTIMEOUT, OMSYSTEM, "", false},
        {OMINPUTTIMEOUT, OMSYSTEM, "5s", false},
        {OMINPUTTIMEOUT, OMSYSTEM, "4294967301", false},
        {XRESOLUTION, OMSYSTEM, "900", false},
        {XRESOLUTION, OMSYSTEM, "0x258", true},
        {OMDUPLEX, OMSYSTEM, "TRUE", true},
        {OMDUPLEX, OMSYSTEM, "true", false},
        {OMPAPERSIZE, OMPRINTER, "A4", true},
        {OMPAPERSIZE, OMPRINTER, "A", false},
        {OMPIPELINE, OMSYSTEM, "PCL5", true},
        {OMPIPELINE, OMSYSTEM, "a name of more than 32 characters", false},
    };
    for (const text_case &test : cases)
        EXPECT_EQ(OMCheckText(test.option, test.entity, test.text, std::string(test.text).size()),
                  test.valid ? 0 : -1)
            << test.text;
}

struct step_case {
    void (*step)(int wrap, int option, int entity, char *buffer, int buflen, int *length);
    int wrap, option, entity;
    const char *from, *to;
};

TEST_F(Options, step_through_their_values_as_text)
{
    constexpr int stay = 0, wrap = 1;  // at the last value
    const step_case cases[] = {
        {OMStepDownText, stay, XRESOLUTION, OMSYSTEM, "1200", "600"},
        {OMStepDownText, stay, XRESOLUTION, OMSYSTEM, "300", "300"},
        {OMStepDownText, wrap, XRESOLUTION, OMSYSTEM, "300", "1200"},
        {OMStepUpText, stay, OMBAUD, OMSERIAL, "9600", "19200"},
        {OMStepUpText, stay, OMBAUD, OMSERIAL, "57600", "57600"},
        {OMStepUpText, wrap, OMNCOPIES, OMSYSTEM, "999", "1"},
        {OMStepDownText, wrap, OMNCOPIES, OMSYSTEM, "1", "999"},
        {OMStepUpText, stay, OMBINDINGEDGE, OMSYSTEM, "LONGEDGE", "SHORTEDGE"},
        {OMStepUpText, wrap, OMBINDINGEDGE, OMSYSTEM, "SHORTEDGE", "LONGEDGE"},
        {OMStepDownText, wrap, OMBINDINGEDGE, OMSYSTEM, "LONGEDGE", "SHORTEDGE"},
        {OMStepUpText, stay, OMDUPLEX, OMSYSTEM, "yes", "FALSE"},
    };
    for (const step_case &test : cases) {
        char text[32];
        std::snprintf(text, sizeof text, "%s", test.from);
        int length = 0;
        test.step(test.wrap, test.option, test.entity, text, sizeof text, &length);
        EXPECT_STREQ(text, test.to);
        EXPECT_EQ(length, static_cast<int>(std::string(test.to).size()));
    }
}

TEST_F(Options, are_set_by_switches)
{
    char program[] = "program", joined[] = "-osOMDUPLEX=TRUE", apart[] = "osOMPRINTER:OMPAPERSIZE",
         value[] = "A4", bad_entity[] = "-osOMNOBODY:OMDUPLEX=TRUE",
         elsewhere[] = "-osOMSYSTEM:OMPAPERSIZE=A4", bad_value[] = "-osOMSYSTEM:OMNCOPIES=0",
         other[] = "-J", missing[] = "-osOMDUPLEX";
    char *arguments[] = {program,   joined,    apart, value,  bad_entity,
                         elsewhere, bad_value, other, missing};
    testing::internal::CaptureStderr();
    EXPECT_EQ(startupOM2(std::size(arguments), arguments), 4);
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "No entity given for OMDUPLEX, assuming OMSYSTEM\n"
              "Invalid entity: OMNOBODY\n"
              "Invalid option name: OMPAPERSIZE\n"
              "0 is not a valid value for OMSYSTEM:OMNCOPIES\n"
              "No entity given for OMDUPLEX, assuming OMSYSTEM\n"
              "No value given for OMSYSTEM:OMDUPLEX\n");
    EXPECT_EQ(OMGetDefaultBool(OMDUPLEX, OMSYSTEM), 1);
    EXPECT_EQ(OMGetDefaultEnum(OMPAPERSIZE, OMPRINTER), OMpaper::A4);
    EXPECT_STREQ(value, "");
    EXPECT_STREQ(other, "-J");
}

TEST(ByteStore, reads_and_writes_only_what_it_has)
{
    ASSERT_EQ(NVPrologue(8193), 0) << "one byte more than there is";
    ASSERT_EQ(NVPrologue(1024), 1);
    char bytes[4] = {1, 2, 3, 4};
    testing::internal::CaptureStderr();
    NVReadBytes(1022, bytes, 4);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "NVReadBytes: Illegal offset (1022)\n");
    EXPECT_EQ(bytes[0], 1);
    EXPECT_EXIT(NVWriteBytes(8190, bytes, 4), testing::ExitedWithCode(255),
                "NVWriteBytes: Illegal offset 8190");
}

}  // namespace
