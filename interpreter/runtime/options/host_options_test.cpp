/*
 * Follows one option through a series of job ends, with a host whose answers the test decides. The
 * steps build on each other: each relies on the values and the remembered answer that the last one
 * left.
 */
#include "interpreter/runtime/options/host_options.h"

#include <gtest/gtest.h>

#include <string>

#include "interpreter/host/host.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

// Global, so that the lambda can read it without a capture.
std::string host_copies;

TEST(HostOptions, become_defaults_and_current_values)
{
    HostOperations operations = host();
    operations.INFgetOptionValue = [](const char *name, char *buffer, std::int32_t,
                                      std::int32_t *length) {
        // Options not named below get "1", which is why OMDUPLEX is expected to be 1.
        std::string option = name, text = "1";
        if (option == "OMNCOPIES")
            text = host_copies;
        else if (option == "XRESOLUTION" || option == "YRESOLUTION")
            text = "600";
        *length = text.copy(buffer, text.size());
        return 0;
    };
    hostInstall(operations);
    ASSERT_EQ(OMPrologue(1), 0);
    host_copies = "7";
    BIOSjobBoundary();
    EXPECT_EQ(OMGetCurrentInt(OMNCOPIES, OMSYSTEM), 7);
    EXPECT_EQ(OMGetDefaultBool(OMDUPLEX, OMSYSTEM), 1);

    // PJL's DEFAULT lasts until the host changes its mind.
    OMSetDefaultInt(OMNCOPIES, OMSYSTEM, 3);
    BIOSjobBoundary();
    EXPECT_EQ(OMGetDefaultInt(OMNCOPIES, OMSYSTEM), 3);
    host_copies = "8";
    BIOSjobBoundary();
    EXPECT_EQ(OMGetDefaultInt(OMNCOPIES, OMSYSTEM), 8);

    host_copies = "0";  // too few: ignored
    BIOSjobBoundary();
    EXPECT_EQ(OMGetDefaultInt(OMNCOPIES, OMSYSTEM), 8);

    operations.INFgetOptionValue = [](const char *, char *, std::int32_t, std::int32_t *) {
        return 1;
    };
    hostInstall(operations);
    // OMNCOPIES is the first option in the table, so it is the one that the fatal message names.
    EXPECT_EXIT(BIOSjobBoundary(), testing::ExitedWithCode(255),
                "INFgetOptionValue returns 1, option = OMNCOPIES");
}

}  // namespace
