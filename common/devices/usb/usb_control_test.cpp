#include <gmock/gmock.h>

#include "common/base/memory/memory.h"
#include "common/devices/usb/usb_protocol.h"
#include "testing/command.h"
#include "testing/mutations.h"
#include "testing/usb_fixture.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class UsbControl : public usb_test {
protected:
    void SetUp() override
    {
        usb_test::SetUp();
        attach();
    }

    // What a descriptor of the configuration tells: "interface.alternate class/subclass/protocol",
    // and "address:size" for each endpoint.
    std::string outline(usb_descriptor_type configuration)
    {
        std::vector<std::uint8_t> all =
            control(usb_from_device, usb_get_descriptor, configuration << 8, 0, 1024).data;
        EXPECT_EQ(all.at(2) | all.at(3) << 8, all.size());
        std::ostringstream text;
        for (auto at = all.begin(); at < all.end(); at += at[0]) {
            if (at[1] == usb_interface_descriptor)
                text << "| " << +at[2] << "." << +at[3] << " " << +at[5] << "/" << +at[6] << "/"
                     << +at[7] << " ";
            if (at[1] == usb_endpoint_descriptor)
                text << std::hex << +at[2] << std::dec << ":" << (at[4] | at[5] << 8) << " ";
        }
        return text.str();
    }

    void configure(std::uint16_t number) { control(usb_to_device, usb_set_configuration, number); }
    void select(std::uint16_t interface, std::uint16_t setting)
    {
        control(usb_to_interface, usb_set_interface, setting, interface);
    }
    void set_halt(std::uint16_t endpoint)
    {
        control(usb_to_endpoint, usb_set_feature, usb_endpoint_halt, endpoint);
    }
    void clear_halt(std::uint16_t endpoint)
    {
        control(usb_to_endpoint, usb_clear_feature, usb_endpoint_halt, endpoint);
    }

    bool answers_pjl()
    {
        return write(1, "\033%-12345X@PJL ECHO here\r\n") == status::done &&
               read(1).find("here") != std::string::npos;
    }
};

TEST_F(UsbControl, describes_three_interfaces_with_ipp_as_their_alternates)
{
    EXPECT_EQ(outline(usb_configuration_descriptor),
              "| 0.0 7/1/2 1:512 81:512 | 0.1 7/1/4 5:512 85:512 "
              "| 1.0 255/255/255 2:512 82:512 83:8 | 1.1 7/1/4 6:512 86:512 "
              "| 2.0 255/1/1 4:512 84:512 | 2.1 7/1/4 7:512 87:512 ");
    EXPECT_THAT(outline(usb_other_speed_descriptor), HasSubstr("1:64 81:64"));
    bool high_speed = false;
    attach(high_speed);
    EXPECT_THAT(outline(usb_configuration_descriptor), HasSubstr("82:64 83:8"));
}

TEST_F(UsbControl, answers_or_stalls_each_request)
{
    constexpr int stalls = -1;
    constexpr std::uint8_t to_vendor = 0x41, from_vendor = 0xC1;  // requests of the vendor's own
    const struct {
        std::uint8_t type, request;
        std::uint16_t value, index, length;
        int answer_length;
    } cases[] = {
        // The device's descriptor, whole and in part.
        {usb_from_device, usb_get_descriptor, usb_device_descriptor << 8, 0, 64, 18},
        {usb_from_device, usb_get_descriptor, usb_device_descriptor << 8, 0, 8, 8},
        {usb_from_device, usb_get_descriptor, usb_device_descriptor << 8, 0, 0, 0},
        // The configuration, cut to the length.
        {usb_from_device, usb_get_descriptor, usb_configuration_descriptor << 8, 0, 64, 64},
        // A string without a text, and one that doesn't exist: both are "BAD STRING Index".
        {usb_from_device, usb_get_descriptor, usb_string_descriptor << 8 | 5, 0, 255, 34},
        {usb_from_device, usb_get_descriptor, usb_string_descriptor << 8 | 200, 0, 255, 34},
        // Microsoft's string.
        {usb_from_device, usb_get_descriptor, usb_string_descriptor << 8 | 0xEE, 0, 255, stalls},
        // An interface without its configuration.
        {usb_from_device, usb_get_descriptor, usb_interface_descriptor << 8, 0, 9, stalls},
        // What IPP over USB can do.
        {usb_from_interface, usb_get_descriptor, usb_class_descriptor << 8, 0, 255, 10},
        // The status of interfaces 1 and 3; there are three, from 0 on.
        {usb_from_interface, usb_get_status, 0, 1, 2, 2},
        {usb_from_interface, usb_get_status, 0, 3, 2, stalls},
        // Configuration 2 and setting 2; there is none.
        {usb_to_device, usb_set_configuration, 2, 0, 0, stalls},
        {usb_to_interface, usb_set_interface, 2, 0, 0, stalls},
        // Ends the halt of endpoints 9 and 1; there are seven.
        {usb_to_endpoint, usb_clear_feature, 0, 0x89, 0, stalls},
        {usb_to_endpoint, usb_clear_feature, 0, 0x81, 0, 0},
        // The IEEE 1284 id, which the printer has and the web server hasn't.
        {usb_from_printer, usb_get_device_id, 0, 0, 2, 2},
        {usb_from_printer, usb_get_device_id, 0, 0x200, 99, stalls},
        // The printer class's requests in the wrong direction.
        {usb_to_printer, usb_get_device_id, 0, 0, 4, stalls},
        {usb_from_printer, usb_soft_reset, 0, 0, 1, stalls},
        // The printer's status, and whether it has data for the host.
        {usb_from_printer, usb_get_port_status, 0, 0, 1, 1},
        {from_vendor, 1, 0, 0, 1, 1},
        // Unknown ones with data.
        {to_vendor, 9, 0, 0, 100, stalls},
        {to_vendor, 9, 0, 0, 65535, stalls},
        {usb_to_device, 7, usb_device_descriptor << 8, 0, 18, stalls},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(&each - cases);
        machine::usb_result result =
            control(each.type, each.request, each.value, each.index, each.length);
        EXPECT_EQ(result.status, each.answer_length == stalls ? status::stalled : status::done);
        EXPECT_EQ(result.data.size(), std::max(each.answer_length, 0));
    }
    EXPECT_THAT(control(usb_from_device, usb_get_status, 0, 0, 2).data, ElementsAre(1, 0))
        << "isn't self-powered";
    EXPECT_THAT(as_text(control(usb_from_printer, usb_get_device_id, 0, 0, 1023).data),
                HasSubstr("MFG:Brivan"));
}

TEST_F(UsbControl, a_halt_holds_until_it_is_cleared)
{
    set_halt(1);
    EXPECT_THAT(control(usb_from_endpoint, usb_get_status, 0, 1, 2).data, ElementsAre(1, 0))
        << "isn't told as halted";
    EXPECT_EQ(write(1, "x"), status::stalled);
    clear_halt(1);
    EXPECT_TRUE(answers_pjl());
}

TEST_F(UsbControl, a_reset_or_a_new_configuration_returns_to_the_first_alternates)
{
    const std::function<void()> ways_back[] = {
        [&] { attach(); },
        [&] { configure(1); },
        [&] {
            configure(0);
            configure(1);
        },
        [&] { select(0, 0); },
    };
    for (const auto &go_back : ways_back) {
        select(0, 1);
        EXPECT_EQ(write(1, "x"), status::no_answer);
        go_back();
        EXPECT_THAT(control(usb_from_interface, usb_get_interface, 0, 0, 1).data, ElementsAre(0))
            << "the setting in use";
        EXPECT_TRUE(answers_pjl());
    }
}

TEST_F(UsbControl, random_requests_all_end_and_cost_no_memory)
{
    ASSERT_TRUE(answers_pjl());
    board.run_for(2s);
    std::uint32_t free_before = mem_get_free_size();
    mutator dice;
    auto one_of = [&](std::initializer_list<unsigned> likely) {
        return dice.below(8) == 0 ? dice.below(65536) : likely.begin()[dice.below(likely.size())];
    };
    for (unsigned round = mutation_rounds(3000); round > 0; --round) {
        auto type = one_of({0x00, 0x01, 0x02, 0x80, 0x81, 0x82, 0x21, 0xA1, 0x41, 0xC1});
        auto request = dice.below(14), value = one_of({0, 1, 2, 0x100, 0x200, 0x301}),
             index = one_of({0, 1, 2, 0x81, 0x400});
        ASSERT_NE(control(type, request, value, index, one_of({0, 0, 2, 64, 300})).status,
                  status::no_answer)
            << std::hex << type << " " << request << " " << value << " " << index;
    }
    attach();
    EXPECT_TRUE(answers_pjl());
    board.run_for(2s);
    EXPECT_GE(mem_get_free_size(), free_before);
}

TEST_F(UsbControl, the_phy_command_refuses_bad_values)
{
    EXPECT_THAT(run_command("usbphy hdstat 1 3"), HasSubstr("Connected Samples 3"));
    for (const char *bad :
         {"usbphy", "usbphy hdstat 0 0", "usbphy hdstat 2 1", "usbphy txtune 0 8 0 0"})
        EXPECT_THAT(run_command(bad), HasSubstr("USB PHY HELP")) << bad;
}

}  // namespace
