// usbip_session.h: the server's side of one USB/IP connection, without its socket.
//
// A client lists the device or imports it. An import plugs the cable in, and the end of the session
// pulls it. For the core's host thread only.
#pragma once

#include <map>

#include "common/base/bytes/byte_reader.h"
#include "machine/usb/usb_cable.h"

namespace machine {

constexpr const char *usbip_bus_id = "1-1";

// What a list or an import says about the device, from its descriptors.
struct usbip_description {
    std::vector<std::uint8_t> device, configuration;
    bool is_high_speed = false;
};

// What all connections share.
struct usbip_device {
    usb_cable &cable;
    const class usbip_session *user = nullptr;  // who has the cable
    usbip_description description = {};         // as it was last read
};

class usbip_session {
public:
    struct connection {
        std::function<void(std::vector<std::uint8_t>)> send;
        // Closes the connection after what was sent. It must not destroy the session at once.
        std::function<void()> close;
    };

    usbip_session(usbip_device &device, connection client)
        : device_{device}, client_{std::move(client)}
    {
    }
    ~usbip_session() { release_cable(); }
    usbip_session(const usbip_session &) = delete;
    usbip_session &operator=(const usbip_session &) = delete;

    // Takes what the client has sent, in any pieces.
    void receive(byte_span data);
    // Whether the client has the cable, after an import.
    bool has_device() const { return state_ == state::imported; }

private:
    enum class state { greeting, answering, imported, closed };

    // These return false when the message isn't whole yet.
    bool take_request(byte_reader &in);
    bool take_command(byte_reader &in);
    bool take_submit(byte_reader &in, std::uint32_t sequence, usb_endpoint endpoint);

    void read_descriptors(std::function<void()> then);
    void answer_list();
    void answer_import(std::uint32_t status);
    void answer_command(std::uint32_t command, std::uint32_t sequence, std::int32_t status,
                        const usb_result &result = {});
    void release_cable();
    void close();

    struct submitted {
        usb_cable::transfer_id id;
        std::size_t size;
    };

    usbip_device &device_;
    connection client_;
    state state_ = state::greeting;
    std::vector<std::uint8_t> unread_;
    std::map<std::uint32_t, submitted> transfers_;  // by their sequence numbers
};

}  // namespace machine
