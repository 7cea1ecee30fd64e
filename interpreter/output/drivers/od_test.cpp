/*
 * Checks how a command-line switch picks the output driver, and how render models are looked up.
 * The driver tests pass a switch through both startup calls, install the drivers, compare the list
 * with the one expected, and uninstall again so that the next case starts afresh. The model tests
 * need no installation, since they query a constant table.
 */
#include "interpreter/output/drivers/od.h"

#include <vector>

#include "interpreter/host/testing.h"
#include "interpreter/output/drivers/render_model.h"

namespace {

using testing::HasSubstr;

constexpr int no_driver = 1;  // a number that no driver has

class OutputDrivers : public hosted_test {
protected:
    // Reads one switch.
    static int choose(std::string text)
    {
        // The startup calls take an argv of writable strings, so the text comes by value and the
        // switch stands at index 1, behind a program name.
        char program[] = "page";
        char *argv[] = {program, text.data()};
        startupOutputDrivers1(2, argv);
        return startupOutputDrivers2(2, argv);
    }

    static std::vector<int> installed()
    {
        std::vector<int> numbers;
        int number;
        for (auto *entry = ODFirstDriver(&number); entry; entry = ODNextDriver(entry, &number))
            numbers.push_back(number);
        return numbers;
    }
};

TEST_F(OutputDrivers, are_installed_when_they_are_selected)
{
    struct {
        const char *text;
        int driver;
        const char *name;
    } cases[] = {
        {"-J", OD_PAGE_OUTPUT_QUEUE, "Page Output Queue"},
        {"-ON", OD_NULL, "null"},
        {"On", OD_NULL, "null"},
        {"-OO", OD_PAGE_OUTPUT_QUEUE, "Page Output Queue"},
    };
    for (const auto &[text, driver, name] : cases) {
        ASSERT_EQ(choose(text), 0) << text;
        ASSERT_EQ(installAllDrivers(), 0);
        EXPECT_EQ(installed(), std::vector{driver}) << text;
        EXPECT_EQ(ODGetDriver(), driver);
        EXPECT_STREQ(ODGetName(driver), name);
        EXPECT_TRUE(ODGetConfig(driver)->devMask & ONE_PLANE_READY);
        EXPECT_EQ(ODValidateDriver(driver), 0);
        EXPECT_EQ(ODValidateDriver(no_driver), -1);
        EXPECT_THROW(ODGetVector(no_driver), interpreter_stopped);
        // Without this the driver of one case could still be in the list of the next, where
        // exactly one number is expected.
        uninstallAllDrivers();
    }
}

TEST_F(OutputDrivers, must_exist_to_be_selected)
{
    EXPECT_EQ(choose("-OX"), -1);
    EXPECT_THAT(console, HasSubstr("Invalid output driver selection\n"));
}

TEST_F(OutputDrivers, offer_two_render_models)
{
    EXPECT_EQ(renderModelFindByName("g4"), nullptr);
    ASSERT_NE(renderModelFindByName("g2"), nullptr);
    EXPECT_EQ(renderModelFindByName("g2")->value, 2);
    // With any depth allowed, the first match in table order wins, which is the 1-bit model.
    EXPECT_STREQ(renderModelFind(COLORSPACE_K, RENDER_ANY_DEPTH, RENDER_ANY_LAYOUT)->name, "g1");
    EXPECT_STREQ(renderModelFind(COLORSPACE_K, 2, false)->name, "g2");
    EXPECT_EQ(renderModelFind(COLORSPACE_RGB, 1, RENDER_ANY_LAYOUT), nullptr);
    EXPECT_STREQ(renderModelLookup(OMrenderModel::G1)->name, "g1");
    EXPECT_THROW(renderModelLookup(RENDER_NONE), interpreter_stopped);
    // It is neither G1, G2 nor RENDER_NONE, so the lookup searches the whole table before it
    // stops.
    constexpr int no_render_model = 5;
    EXPECT_THROW(renderModelLookup(no_render_model), interpreter_stopped);
}

}  // namespace
