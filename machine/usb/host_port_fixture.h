// host_port_fixture.h: a module for tests of the USB host port, with a bulk endpoint each way.
#pragma once

#include <string>
#include <vector>

#include "machine/usb/host_port.h"

// What arrives on OUT endpoint 2 is kept; say() sends on IN endpoint 1.
class bulk_module : public machine::usb_module {
public:
    // The only request of its own, and the answer to it.
    static constexpr std::uint8_t known_request = 5;
    static constexpr std::uint8_t known_answer[] = {0xCA, 0xFE};

    explicit bulk_module(std::uint16_t vendor = 0x1234, std::uint16_t product = 0x5678)
    {
        // idVendor and idProduct.
        device_[8] = static_cast<std::uint8_t>(vendor);
        device_[9] = static_cast<std::uint8_t>(vendor >> 8);
        device_[10] = static_cast<std::uint8_t>(product);
        device_[11] = static_cast<std::uint8_t>(product >> 8);
    }

    std::span<const std::uint8_t> device_descriptor() const override { return device_; }
    std::span<const std::uint8_t> configuration_descriptor() const override
    {
        static constexpr std::uint8_t bytes[] = {
            9, 2, 32,   0, 1, 1,    0, 0x80, 50,  // configuration
            9, 4, 0,    0, 2, 0xFF, 0, 0,    0,   // interface
            7, 5, 0x81, 2, 0, 2,    0,            // bulk IN 1, 512 bytes
            7, 5, 0x02, 2, 0, 2,    0,            // bulk OUT 2
        };
        return bytes;
    }
    machine::usb_result control(const machine::usb_setup_packet &setup,
                                std::span<const std::uint8_t>) override
    {
        if (setup[1] != known_request)
            return {machine::usb_status::stalled, 0};
        return {machine::usb_status::done,
                std::size(known_answer),
                {std::begin(known_answer), std::end(known_answer)}};
    }
    bool take(unsigned, std::span<const std::uint8_t> transfer) override
    {
        if (is_busy)
            return false;
        taken.emplace_back(transfer.begin(), transfer.end());
        return true;
    }
    void power(bool on) override { is_on = on; }
    void suspend(bool suspended) override
    {
        is_suspended = suspended;
        if (suspended)
            ++suspensions;
    }

    void say(const std::string &text) { give(1, {text.begin(), text.end()}); }
    void go_on()
    {
        is_busy = false;
        ready(2);
    }

    bool is_on = false, is_suspended = false, is_busy = false;
    unsigned suspensions = 0;
    std::vector<std::string> taken;

private:
    // USB 2.0, a vendor's own class, packets of 64 bytes on endpoint 0, one configuration.
    std::array<std::uint8_t, 18> device_{18, 1, 0, 2, 0xFF, 0, 0, 64, 0, 0, 0, 0, 0, 1, 0, 0, 0, 1};
};
