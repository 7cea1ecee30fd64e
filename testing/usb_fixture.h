// usb_fixture.h: the whole printer with a USB host at the other end of its cable, in simulated
// time.
//
// Endpoint 1 is the printer's, 2 the scanner's (3 for its interrupts), and 4 the web server's. 5 to
// 7 are those of IPP, the second setting of these three interfaces.
#pragma once

#include "common/base/bytes/byte_reader.h"
#include "common/devices/usb/usb_protocol.h"
#include "testing/printer_fixture.h"

class usb_test : public printer_test {
protected:
    using status = machine::usb_status;
    using pending = std::shared_ptr<std::optional<machine::usb_result>>;

    // Plugs the cable in, or resets the bus, and sets the configuration.
    void attach(bool high_speed = true)
    {
        auto is_attached = std::make_shared<bool>();
        board.usb().plug({high_speed, [=](bool) { *is_attached = true; }});
        ASSERT_TRUE(wait_until([=] { return *is_attached; }));
        ASSERT_EQ(control(usb_to_device, usb_set_configuration, 1).status, status::done);
    }

    pending start(machine::usb_transfer transfer)
    {
        pending result = std::make_shared<pending::element_type>();
        transfer.done = [=](machine::usb_result ended) { *result = std::move(ended); };
        last_transfer = board.usb().submit(std::move(transfer));
        return result;
    }

    pending start_write(unsigned endpoint, std::string_view data)
    {
        return start({.endpoint = {endpoint}, .data = {data.begin(), data.end()}});
    }

    pending start_read(unsigned endpoint, std::size_t wanted)
    {
        return start({.endpoint = {.number = endpoint, .is_in = true}, .wanted = wanted});
    }

    // Waits for the transfer that was started last. When the time is over, cancels it and returns
    // no_answer.
    machine::usb_result finish(const pending &transfer, std::chrono::nanoseconds limit = 30s)
    {
        const auto end = machine::now() + limit;
        std::chrono::nanoseconds step = 20us;
        while (!*transfer && machine::now() < end) {
            board.run_for(step);
            step = std::min<std::chrono::nanoseconds>(2 * step, 10ms);
        }
        board.usb().cancel(last_transfer);
        return transfer->value_or(machine::usb_result{status::no_answer});
    }

    machine::usb_result control(std::uint8_t type, std::uint8_t request, std::uint16_t value = 0,
                                std::uint16_t index = 0, std::uint16_t length = 0)
    {
        auto byte = [](unsigned number) { return static_cast<std::uint8_t>(number); };
        bool is_in = type & usb_from_device;
        return finish(start({.endpoint = {0, is_in},
                             .setup = {type, request, byte(value), byte(value >> 8), byte(index),
                                       byte(index >> 8), byte(length), byte(length >> 8)},
                             .data = std::vector<std::uint8_t>(is_in ? 0 : length),
                             .wanted = length}));
    }

    status write(unsigned endpoint, std::string_view data)
    {
        return finish(start_write(endpoint, data)).status;
    }

    std::string read(unsigned endpoint, std::size_t wanted = 65536)
    {
        return std::string{as_text(finish(start_read(endpoint, wanted)).data)};
    }

    machine::usb_cable::transfer_id last_transfer = 0;
};
