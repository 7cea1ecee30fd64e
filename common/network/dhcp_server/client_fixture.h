// client_fixture.h: DHCP clients that write their own messages.
#pragma once

#include <array>
#include <map>
#include <optional>
#include <string>

#include "common/base/bytes/byte_writer.h"
#include "common/network/dhcp_server/requests.h"
#include "kits/tcpip/address.h"

// Options by their code, with their data.
using dhcp_options = std::map<int, std::string>;

// The data of an option that is an address.
inline std::string dhcp_address(std::uint32_t address)
{
    return {reinterpret_cast<const char *>(&address), sizeof address};
}

struct dhcp_client {
    explicit dhcp_client(std::uint8_t number) : number{number} {}

    std::uint8_t number;
    static constexpr std::uint32_t first_xid = 0x1000;  // that of number 0

    std::array<std::uint8_t, 6> hw_addr() const { return {2, 0, 0, 0, 3, number}; }

    // `message` adds the type to the options. `ciaddr` is the address that the client has.
    std::string message(dhcp_message_type type, dhcp_options options = {},
                        std::uint32_t ciaddr = 0) const
    {
        std::uint8_t bytes[dhcpd_message_size];
        byte_writer out{bytes};
        out.be32(0x01010600);  // a request over Ethernet
        out.be32(first_xid + number);
        out.be32(0x8000);  // secs, and the flag that asks for a broadcast
        out.le32(ciaddr);
        out.fill(12);  // yiaddr, siaddr, giaddr
        out.bytes(hw_addr());
        out.fill(10 + 192);  // the rest of chaddr, sname, file
        out.be32(dhcp_magic_cookie);
        options[option_message_type] = {static_cast<char>(type)};
        for (const auto &[code, data] : options) {
            out.u8(static_cast<std::uint8_t>(code));
            out.u8(static_cast<std::uint8_t>(data.size()));
            out.text(data);
        }
        out.u8(option_end);
        return std::string{as_text(out.written())};
    }
};

// What the server has answered.
struct dhcp_reply {
    explicit dhcp_reply(std::string_view message)
    {
        byte_reader in{as_byte_span(message)};
        in.skip(4);  // op, htype, hlen, hops
        xid = in.be32();
        in.skip(8);  // secs, flags, ciaddr
        address = in.le32();
        in.skip(220);  // all up to the options
        for (std::uint8_t code; (code = in.u8()) != option_end && !in.failed();)
            options[code] = in.text(in.u8());
        is_whole = !in.failed() && in.left() == 0;
    }

    dhcp_message_type type() const { return dhcp_message_type(options.at(option_message_type)[0]); }
    std::uint32_t lease_s() const
    {
        return byte_reader{as_byte_span(options.at(option_lease_time))}.be32();
    }

    std::uint32_t xid = 0;
    std::uint32_t address = 0;  // yiaddr, the one that the client gets
    dhcp_options options;
    bool is_whole = false;  // the options end where the message does
};
