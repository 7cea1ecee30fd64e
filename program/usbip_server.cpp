/*
 * Serves the USB cable to USB/IP clients through a local TCP port. The connections share one
 * device, but each gets a session of its own, which takes the arriving bytes and answers through
 * the stream's two callbacks. Start the server before announcing it, because the announcement
 * reads the port number that the start has stored.
 */
#include "program/usbip_server.h"

#include <string>
#include <utility>

#include "machine/usb/usbip_session.h"
#include "program/core_stream.h"
#include "program/local_port.h"
#include "program/terminal.h"

namespace {

constexpr std::uint16_t usual_port = 3240;
// Who has attached the printer may rest for ever. Others are asking for something, or have no
// business here.
constexpr std::chrono::seconds longest_silence{10};
std::uint16_t port;

class client : public core_session {
public:
    client(machine::usbip_device &device, core_client stream)
        : session_{device, {std::move(stream.send), std::move(stream.finish)}}
    {
    }

    bool receive(std::span<const std::uint8_t> arrived) override
    {
        session_.receive(arrived);
        return true;
    }
    bool may_be_silent() const override { return session_.has_device(); }

private:
    machine::usbip_session session_;
};

}  // namespace

void usbip_server_start(machine::usb_cable &cable)
{
    // Never destroyed: the host threads run until the program ends.
    auto *device = new machine::usbip_device{cable};
    port = local_port_open(
        {.name = "usbip", .number = usual_port, .most_clients = 8, .serve = [device](int socket) {
             local_client_limit_silence(socket, longest_silence);
             core_stream_serve(socket, [=](core_client stream) {
                 return std::make_unique<client>(*device, std::move(stream));
             });
         }});
}

void usbip_server_announce()
{
    // The usbip tool uses 3240 by itself, so the option is left out then. With port 3241 it reads
    // "--tcp-port 3241 ", and its last space separates it from "attach".
    std::string option = port == usual_port ? "" : "--tcp-port " + std::to_string(port) + " ";
    terminal_show("printer: USB        sudo usbip " + option + "attach -r 127.0.0.1 -b " +
                  machine::usbip_bus_id + "\n");
}
