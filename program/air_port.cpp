/*
 * Lets outside radios join the printer's air through a local TCP port. For a client, the port's
 * host thread runs core_stream_serve(), which builds the session on the core's thread; arriving
 * bytes go to its far_end, which got the stream's `send` for the way back. Sessions list
 * themselves, and air_port_has() searches that list.
 */
#include "program/air_port.h"

#include <algorithm>
#include <vector>

#include "machine/radio/far_end.h"
#include "program/core_stream.h"
#include "program/local_port.h"

namespace {

constexpr std::uint16_t usual_port = 8211;

class client;
std::vector<const client *> clients;  // for the core's thread only

class client : public core_session {
public:
    client(machine::air &around, core_client stream) : radio_{around, std::move(stream.send)}
    {
        clients.push_back(this);
    }
    // The list holds bare pointers, so a client has to leave it as it dies. The connection resets
    // its session on the core's thread, so this needs no lock.
    ~client() override { std::erase(clients, this); }

    bool receive(std::span<const std::uint8_t> arrived) override { return radio_.receive(arrived); }
    bool has(const machine::mac_address &address) const { return radio_.owns(address); }

private:
    machine::far_end radio_;
};

}  // namespace

void air_port_open(machine::air &around)
{
    local_port_open(
        {.name = "air", .number = usual_port, .most_clients = 8, .serve = [&around](int socket) {
             core_stream_serve(socket, [&](core_client stream) {
                 return std::make_unique<client>(around, std::move(stream));
             });
         }});
}

bool air_port_has(const machine::mac_address &address)
{
    return std::ranges::any_of(clients, [&](const client *each) { return each->has(address); });
}
