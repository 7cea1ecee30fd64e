#include "common/network/dhcp_server/requests.h"

#include <optional>

#include "common/base/bytes/byte_order.h"
#include "common/base/bytes/byte_writer.h"
#include "common/network/dhcp_server/dhcp_log.h"
#include "common/network/dhcp_server/leases.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "kits/tcpip/address.h"

namespace {

constexpr std::size_t fixed_size = 240;       // of all before the options
constexpr std::size_t names_size = 64 + 128;  // sname and file
constexpr std::uint8_t op_request = 1, op_reply = 2, type_ethernet = 1, ethernet_address_size = 6;

struct dhcp_request {
    std::uint8_t op, hardware_type, hardware_size;
    std::uint32_t xid;
    std::uint16_t flags;
    std::uint32_t ciaddr, giaddr;  // in network byte order
    byte_span chaddr;
    std::uint32_t cookie;
    byte_span options;

    // The data of the first such option. One that leads past the message's end doesn't count.
    std::optional<byte_span> find(dhcp_option wanted) const
    {
        byte_reader in{options};
        while (in.left() > 0) {
            std::uint8_t code = in.u8();
            if (code == option_pad)
                continue;
            if (code == option_end)
                break;
            byte_span data = in.bytes(in.u8());
            if (code == wanted && !in.failed())
                return data;
        }
        return std::nullopt;
    }

    bool has(dhcp_option wanted) const { return find(wanted).has_value(); }

    // Nothing when the option isn't one address.
    std::optional<std::uint32_t> find_address(dhcp_option wanted) const
    {
        std::optional<byte_span> data = find(wanted);
        return data && data->size() == 4 ? std::optional{byte_reader{*data}.le32()} : std::nullopt;
    }

    dhcpd_client client() const
    {
        byte_span id = find(option_client_id).value_or(byte_span{});
        return {.id = as_text(id.empty() ? chaddr : id),
                .hw_addr = as_text(chaddr.first(ethernet_address_size)),
                .hostname = as_text(find(option_host_name).value_or(byte_span{}))};
    }
};

// An address is in network byte order already, so it is read and written with the low byte first.
dhcp_request read_request(byte_span packet)
{
    byte_reader in{packet};
    dhcp_request request{};
    request.op = in.u8();
    request.hardware_type = in.u8();
    request.hardware_size = in.u8();
    in.skip(1);  // hops
    request.xid = in.be32();
    in.skip(2);  // secs
    request.flags = in.be16();
    request.ciaddr = in.le32();
    in.skip(8);  // yiaddr and siaddr
    request.giaddr = in.le32();
    request.chaddr = in.bytes(16);
    in.skip(names_size);
    request.cookie = in.be32();
    request.options = in.rest();
    return request;
}

bool isGoodDHCPPacket(const dhcp_request &request, std::size_t size)
{
    if (size < fixed_size)
        DHCPD_DEBUG("WARNING: (%s) Received too few bytes (%d, vs. min. of %d)\n", __func__, size,
                    fixed_size);
    else if (request.op != op_request)
        DHCPD_DEBUG("WARNING: (%s) Bad message op code (%d)\n", __func__, request.op);
    else if (request.hardware_type != type_ethernet)
        DHCPD_DEBUG("WARNING: (%s) Unsupported hardware type (%d)\n", __func__,
                    request.hardware_type);
    else if (request.hardware_size != ethernet_address_size)
        DHCPD_DEBUG("WARNING: (%s) Unsupported hardware address length (%d)\n", __func__,
                    request.hardware_size);
    else if (request.cookie != dhcp_magic_cookie)
        DHCPD_DEBUG("WARNING: (%s) Bad magic cookie (%x)\n", __func__, request.cookie);
    else
        return true;
    return false;
}

class dhcp_conversation {
public:
    dhcp_conversation(dhcpd_leases &leases, const dhcp_request &request,
                      std::span<std::uint8_t> reply, std::uint32_t &client_address)
        : leases_{leases}, request_{request}, client_{request.client()}, reply_{reply},
          client_address_{client_address}
    {
    }

    // Each handler writes a reply, or none.
    void handle(std::uint8_t message_type)
    {
        switch (message_type) {
        case DHCPDISCOVER:
            return handleDHCPDiscovery();
        case DHCPREQUEST:
            return handleDHCPRequest();
        case DHCPDECLINE:
            return handleDHCPDecline();
        case DHCPRELEASE:
            return handleDHCPRelease();
        case DHCPINFORM:
            return handleDHCPInform();
        default:
            DHCPD_TRACE("dhcpd: Unexpected message type (%d)\n", message_type);
        }
    }

    std::size_t reply_size() const { return reply_.failed() ? 0 : reply_.size(); }

private:
    void handleDHCPDiscovery()
    {
        std::optional<std::uint32_t> address = leases_.find_reserved(client_);
        if (!address)
            address = leases_.find_client(client_);
        if (!address) {
            address = leases_.find_free_address();
            if (address)
                leases_.markAddressAsOffered(*address, client_);
        }
        if (address)
            write_reply(DHCPOFFER, *address, leases_.configData().leaseTimeSecs);
        else
            DHCPD_DEBUG("WARNING: (%s) Couldn't find an IP address for use\n", __func__);
    }

    // A client names the server while it chooses among offers, and only then.
    void handleDHCPRequest()
    {
        std::optional<std::uint32_t> wanted = request_.find_address(option_requested_address);
        if (!request_.has(option_server)) {
            if (!request_.has(option_requested_address) && request_.ciaddr != 0)
                return answer(request_.ciaddr, leases_.extend(request_.ciaddr, client_));
            return wanted ? handleDHCPInitReboot(*wanted) : complain_about_address();
        }
        std::optional<std::uint32_t> server = request_.find_address(option_server);
        if (server && *server != leases_.configData().serverAddress)
            return leases_.drop_offers(client_);
        if (!server || !wanted)
            return complain_about_address();
        answer(*wanted, leases_.assign(*wanted, client_));
    }

    // A client that this server doesn't know may be another's, and gets no answer.
    void handleDHCPInitReboot(std::uint32_t wanted)
    {
        const dhcpd_info_t &config = leases_.configData();
        if ((wanted ^ config.serverAddress) & config.subnetMask)
            return write_nak();
        if (std::optional<std::uint32_t> lease_s = leases_.check(wanted, client_))
            answer(wanted, lease_s);
    }

    // Clients probe an address after they have got it, so it is mostly in use by then.
    void handleDHCPDecline()
    {
        std::optional<std::uint32_t> address = leases_.find_client(client_);
        if (!address || address != request_.find_address(option_requested_address))
            return;
        DHCPD_DEBUG("ADMIN: (%s) Received 'declined' message: marking address %s as forbidden!\n",
                    __func__, inet_addr_to_text(*address).c_str());
        leases_.markAddressAsForbidden(*address);
    }

    void handleDHCPRelease()
    {
        if (request_.ciaddr == 0) {
            DHCPD_DEBUG("ERROR: (%s) Bad request: ciaddr is not specified on a 'release'\n",
                        __func__);
            return;
        }
        leases_.release(request_.ciaddr, client_);
    }

    void handleDHCPInform()
    {
        static constexpr struct {
            dhcp_option code;
            const char *name;
        } refused[] = {{option_requested_address, "requested IP"},
                       {option_lease_time, "lease time"},
                       {option_server, "server ID"}};
        for (auto [code, name] : refused) {
            if (request_.has(code)) {
                DHCPD_DEBUG("ERROR: (%s) Invalid request: INFORM packet included '%s' option\n",
                            __func__, name);
                return;
            }
        }
        if (request_.ciaddr == 0) {
            DHCPD_DEBUG(
                "ERROR: (%s) Invalid request: INFORM packet didn't specify client address\n",
                __func__);
            return;
        }
        client_address_ = request_.ciaddr;
        write_reply(DHCPACK, 0, 0);
    }

    static void complain_about_address()
    {
        DHCPD_DEBUG("ERROR: (handleDHCPRequest) Request is missing requested IP address "
                    "(required): ignored\n");
    }

    void answer(std::uint32_t address, std::optional<std::uint32_t> lease_s)
    {
        if (!lease_s)
            return write_nak();
        write_reply(DHCPACK, address, *lease_s);
        wifi_uap_client joined{.name = std::string{client_.hostname}, .ipv4_addr = address};
        std::ranges::copy(client_.hw_addr, joined.mac_addr.begin());
        wifi_intf_uap_client_joined(joined);
    }

    // --- replies

    void write_nak()
    {
        write_header(DHCPNAK, 0);
        reply_.u8(option_end);
    }

    // The client gets its options in the order in which it asks for them, each once. A lease time
    // of 0 isn't sent.
    void write_reply(dhcp_message_type type, std::uint32_t address, std::uint32_t lease_s)
    {
        write_header(type, address);
        bool has_mask = false, has_lease_time = false;
        byte_span wanted_options = request_.find(option_wanted_options).value_or(byte_span{});
        for (std::uint8_t wanted : wanted_options) {
            if (wanted == option_subnet_mask && !has_mask) {
                write_option(option_subnet_mask, leases_.configData().subnetMask);
                has_mask = true;
            }
            if (wanted == option_lease_time && !has_lease_time) {
                write_lease_time(lease_s);
                has_lease_time = true;
            }
        }
        if (!has_lease_time)
            write_lease_time(lease_s);
        reply_.u8(option_end);
    }

    void write_lease_time(std::uint32_t lease_s)
    {
        if (lease_s != 0)
            write_option(option_lease_time, cpu_to_be32(lease_s));
    }

    void write_header(dhcp_message_type type, std::uint32_t address)
    {
        for (std::uint8_t byte : {op_reply, type_ethernet, ethernet_address_size})
            reply_.u8(byte);
        reply_.fill(1);  // hops
        reply_.be32(request_.xid);
        reply_.fill(2);  // secs
        reply_.be16(request_.flags);
        reply_.fill(4);  // ciaddr
        reply_.le32(address);
        reply_.le32(leases_.configData().serverAddress);
        reply_.le32(request_.giaddr);
        reply_.bytes(request_.chaddr);
        reply_.fill(names_size);
        reply_.be32(dhcp_magic_cookie);
        reply_.u8(option_message_type);
        reply_.u8(sizeof type);
        reply_.u8(type);
        write_option(option_server, leases_.configData().serverAddress);
    }

    // `value` is in network byte order.
    void write_option(dhcp_option option, std::uint32_t value)
    {
        reply_.u8(option);
        reply_.u8(sizeof value);
        reply_.le32(value);
    }

    dhcpd_leases &leases_;
    const dhcp_request &request_;
    const dhcpd_client client_;
    byte_writer reply_;
    std::uint32_t &client_address_;
};

}  // namespace

std::size_t dhcpd_process_request(dhcpd_leases &leases, byte_span packet,
                                  std::span<std::uint8_t> reply, std::uint32_t &client_address)
{
    dhcp_request request = read_request(packet);
    if (!isGoodDHCPPacket(request, packet.size())) {
        DHCPD_TRACE("dhcpd: packet failed validity check\n");
        return 0;
    }
    std::optional<byte_span> type = request.find(option_message_type);
    if (!type || type->size() != 1) {
        DHCPD_TRACE("dhcpd: Can't find DHCP Message Type information\n");
        return 0;
    }
    if (request.has(option_overload)) {
        DHCPD_TRACE("dhcpd: Option overloading detected: ignoring packet\n");
        return 0;
    }
    DHCPD_TRACE("dhcpd: Message type: %d\n", type->front());
    dhcp_conversation conversation{leases, request, reply, client_address};
    conversation.handle(type->front());
    return conversation.reply_size();
}
