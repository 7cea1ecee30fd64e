// usb_cable.h: the USB cable, with the host's controller at its far end.
//
// Each endpoint has a queue of transfers, so one that waits holds up no other. A transfer that was
// answered with NAK goes on when the firmware primes the endpoint; nothing polls.
#pragma once

#include <deque>

#include "machine/core/clock.h"
#include "machine/usb/device_controller.h"

namespace machine {

enum class usb_status { done, stalled, no_answer, overflow, disconnected };

struct usb_result {
    usb_status status;
    std::size_t length;              // of what was transferred
    std::vector<std::uint8_t> data;  // of an IN transfer
};

struct usb_transfer {
    usb_endpoint endpoint;
    usb_setup_packet setup{};          // for endpoint 0, whose direction is that of the data stage
    std::vector<std::uint8_t> data{};  // of an OUT transfer
    std::size_t wanted = 0;            // by an IN transfer
    bool ends_with_zero_length = false;
    std::function<void(usb_result)> done;
};

class usb_cable {
public:
    using transfer_id = std::uint64_t;

    struct host {
        bool has_high_speed = true;
        // The device has been reset and has an address.
        std::function<void(bool is_high_speed)> attached;
        // It has left the bus by itself. The cable is unplugged then.
        std::function<void()> detached = [] {};
    };

    explicit usb_cable(usb_device_controller &controller);

    // The host waits for the device, if that isn't on the bus yet.
    void plug(host plugged_in);
    // All transfers end as disconnected, here and at a reset.
    void unplug();
    // Ends with another call of `attached`.
    void reset();

    // Returns 0 when the transfer has failed at once: its `done` has been called by then.
    transfer_id submit(usb_transfer transfer);
    // Returns false when the transfer has ended already. Otherwise its `done` is never called.
    bool cancel(transfer_id id);

private:
    enum class port_state { unplugged, waiting_for_device, resetting, ending_reset, enabled };
    enum class stage { setup, data, status };

    struct pending : usb_transfer {
        transfer_id id;
        stage at;
        std::size_t length = 0;
    };

    void notice_change(std::uint32_t endpoint_bits);
    void advance_port();
    void give_address(bool is_high_speed);
    void fail_all();

    // Whether a transfer of the queue can go on.
    bool has_work(unsigned queue) const;
    void schedule();
    void serve_endpoints();
    void serve(std::deque<pending> &queue);
    std::optional<usb_status> exchange_packet(pending &transfer);
    std::optional<usb_status> end_or_wait(usb_handshake answer, usb_endpoint endpoint);

    usb_device_controller &controller_;
    host host_;
    port_state state_ = port_state::unplugged;
    event port_timer_{[this] { advance_port(); }};
    nanoseconds byte_time_{};

    // By usb_endpoint::queue_number().
    std::array<std::deque<pending>, 2 * usb_device_controller::endpoints> queues_;
    transfer_id last_id_ = 0;
    std::uint32_t waiting_ = 0;  // a bit for each queue whose transfer got a NAK
    nanoseconds busy_until_{};
    event serving_{[this] { serve_endpoints(); }};
};

}  // namespace machine
