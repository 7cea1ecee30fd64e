// driver_fixture.h: the W5J2 and its driver, ready, without the rest of the printer.
#pragma once

#include "common/devices/usb_host/usb_host_fixture.h"
#include "common/network/wifi/w5j2/card/requests.h"
#include "common/network/wifi/w5j2/ioctls/command_names.h"
#include "machine/radio/w5j2/w5j2.h"

class w5j2_driver_test : public usb_host_test {
protected:
    void SetUp() override
    {
        usb_host_test::SetUp();
        w5j2_card_register();
        board.usb_host().plug(module);
        switch_module_on();
        ASSERT_TRUE(board.wait_until([] { return dlan_adapter.hw_status == DLAN_READY; }, 10s));
    }

    // Runs the private command with this name. The buffer holds the arguments, whose number is
    // `length`, and then the reply.
    static int run(dlan_interface &iface, std::span<const wireless_command_name> names,
                   std::string_view name, void *buffer, std::uint16_t &length)
    {
        auto row = std::ranges::find(names, name, &wireless_command_name::name);
        if (row == names.end())
            return -ENOENT;
        wireless_request request;
        request.data = {buffer, length, 0};
        // The row of a sub-command has the flags of the request. The number is in its family's row,
        // which has no name and the same arguments.
        std::uint32_t number = row->number;
        if (number < first_command_number) {
            request.data.flags = static_cast<std::uint16_t>(number);
            number = std::ranges::find_if(names, [&](const wireless_command_name &family) {
                         return family.name[0] == 0 && family.set_arguments == row->set_arguments &&
                                family.get_arguments == row->get_arguments;
                     })->number;
        }
        int result = wosl_private_request(iface, number, request);
        length = request.data.length;
        return result;
    }

    machine::w5j2 module{board.air(), {2, 0, 0, 0, 2, 1}};
};
