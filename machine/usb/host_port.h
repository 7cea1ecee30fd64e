// host_port.h: the chip's USB 2.0 host port, with the one module that is plugged into it.
//
// A transfer is one call, whatever its packets: there are no schedules, hubs or data toggles. The
// registers keep their values, and tell whether the port runs, is connected and is suspended. All
// of this is for the core's host thread.
//
//     class wifi_module : public usb_module { ... };
//
//     board.usb_host().plug(module);
#pragma once

#include <array>
#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/usb/usb_cable.h"

namespace machine {

class usb_host_port;

// What a device on the port does. It is called as part of an event, and may answer at once.
class usb_module {
public:
    virtual ~usb_module();

    virtual std::span<const std::uint8_t> device_descriptor() const = 0;  // 18 bytes
    // With its interfaces and endpoints.
    virtual std::span<const std::uint8_t> configuration_descriptor() const = 0;

    // The vendor's and the class's requests, with the data of an OUT request. The port answers the
    // standard ones.
    virtual usb_result control(const usb_setup_packet &setup,
                               std::span<const std::uint8_t> data) = 0;
    // A whole bulk transfer has arrived. Returns false to get it again after ready().
    virtual bool take(unsigned endpoint, std::span<const std::uint8_t> transfer) = 0;
    // Off: all state is lost, firmware too. It is called once for each change.
    virtual void power(bool on) = 0;
    virtual void suspend(bool suspended) = 0;

protected:
    // Fills the oldest read that waits on the bulk IN endpoint, or waits for one. While the port is
    // suspended it waits too, and wakes the host, if that has allowed it. Ignored without power.
    void give(unsigned endpoint, std::vector<std::uint8_t> transfer);
    // The bulk OUT endpoint can take transfers again.
    void ready(unsigned endpoint);

private:
    friend class usb_host_port;
    usb_host_port *port_ = nullptr;
};

class usb_host_port : public device {
public:
    static constexpr std::uint32_t window_size = 0x100;

    usb_host_port() { installed_ = this; }
    // The board's port, or null.
    static usb_host_port *installed() { return installed_; }

    // `has_power` tells whether the board powers the module.
    void set_power_source(std::function<bool()> has_power) { has_power_ = std::move(has_power); }
    // Call it when that may have changed.
    void update_power();

    // --- the operator, and tests

    void plug(usb_module &module);
    // The module stays the port's, so that plug_again() can put it back.
    void unplug();
    void plug_again();
    bool is_plugged() const { return plugged_; }

    // The next transfer on the bulk endpoint ends with that status. With `no_answer` it stays where
    // it is until it is cancelled; with `disconnected` the module is pulled out in the middle of
    // it.
    void fail_next(usb_endpoint endpoint, usb_status how)
    {
        faults_[endpoint.queue_number()] = how;
    }

    // --- the host stack

    struct host {
        std::function<void(bool attached)> changed;  // the module has come, or gone
        std::function<void()> woken;                 // the suspended module asks for the host
    };
    // From now on modules are found.
    void start(host stack);

    using transfer_id = std::uint64_t;
    // `transfer.wanted` is the size of the buffer. What is longer ends with an overflow. `done` is
    // called later, as part of an event.
    transfer_id submit(usb_transfer transfer);
    // Returns false when the transfer has ended already. Otherwise its `done` is never called.
    bool cancel(transfer_id id);

    // --- registers

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    friend class usb_module;

    struct pending : usb_transfer {
        transfer_id id;
        bool is_stuck = false;
    };
    struct finished {
        nanoseconds at;
        transfer_id id;
        std::function<void(usb_result)> done;
        usb_result result;
    };
    using queue = std::deque<pending>;

    void attach();
    void detach();
    void set_suspended(bool suspended);

    void give(unsigned endpoint, std::vector<std::uint8_t> transfer);
    void serve_all();
    // Returns whether the first transfer of the endpoint has ended.
    bool serve_first(unsigned queue_number, queue &transfers);
    std::optional<usb_result> exchange(unsigned queue_number, pending &transfer);
    usb_result answer(const pending &request);
    std::optional<usb_result> answer_standard(const usb_setup_packet &setup);
    void finish(pending transfer, usb_result result);
    void report_finished();

    static inline usb_host_port *installed_ = nullptr;

    std::function<bool()> has_power_ = [] { return true; };
    std::optional<host> host_;
    usb_module *module_ = nullptr;
    bool plugged_ = false, powered_ = false, attached_ = false, suspended_ = false;
    bool may_wake_ = false, has_woken_ = false;
    std::uint8_t configuration_ = 0;

    // By usb_endpoint::queue_number().
    std::map<unsigned, queue> waiting_;
    std::map<unsigned, std::deque<std::vector<std::uint8_t>>> offered_;
    std::map<unsigned, usb_status> faults_;
    // On the bus, in the order of their ends.
    std::deque<finished> finished_;
    transfer_id last_id_ = 0;
    nanoseconds busy_until_{};

    std::uint32_t command_ = 0, port_test_ = 0;
    event attaching_{[this] { attach(); }};
    event serving_{[this] { serve_all(); }};
    event finishing_{[this] { report_finished(); }};
};

}  // namespace machine
