// wfd_frames.cpp: frames of service discovery. Only the responses have a status and a comeback
// delay, and only the comeback response a fragment and the 0. A comeback request ends with the
// token.
//
//     peer (6) | 4 | action (1) | token (1) | status (1) | fragment (1) | comeback delay (2)
//     | advertisement protocol (4) | length (2) | DD DD | length (2) | 0 | 00 50 F2 09
//     | update indicator (2) | length (2) | protocol (1) | transaction (1) | status (1) | data
#include "common/network/wifi/w5j2/wifi_direct/wfd_frames.h"

#include <array>

#include "common/network/wifi/w5j2/wifi_direct/host_command.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr std::uint8_t public_action = 4, dialog_token = 1;
constexpr std::size_t as_command = 0;  // the answer is no longer than the command

enum sd_action : std::uint8_t {
    SD_REQUEST = 10,
    SD_RESPONSE = 11,
    SD_COMEBACK_REQUEST = 12,
    SD_COMEBACK_RESPONSE = 13,
};

void write_header(byte_writer &out, const wifi_address &peer, std::uint8_t action)
{
    out.bytes(peer);
    out.u8(public_action);
    out.u8(action);
}

// Reserves a length, and fills it in at the end of its scope: the bytes that were written since.
class length_field {
public:
    explicit length_field(byte_writer &out) : out_{out}, field_{out.reserve(2)}, start_{out.size()}
    {
    }
    ~length_field() { field_.le16(static_cast<std::uint16_t>(out_.size() - start_)); }

private:
    byte_writer &out_;
    byte_writer field_;
    std::size_t start_;
};

void write_service_data(byte_writer &out, const wfd_service &service)
{
    if (service.protocol == wfd_service::BONJOUR) {
        out.text(service.name);
        out.u8(service.record_type);
    }
    out.u8(service.version);
    out.text(service.text);
}

void write_service(byte_writer &out, sd_action action, const wfd_service &service)
{
    constexpr std::uint8_t advertisement_protocol = 108;     // an element
    constexpr std::uint8_t query_limit = 0x7F;               // an answer may have any length
    constexpr std::uint16_t vendor_specific = 0xDDDD;        // an information ID of 802.11u
    constexpr std::uint32_t service_discovery = 0x0050F209;  // OUI and type
    bool is_answer = action != SD_REQUEST;
    out.u8(advertisement_protocol);
    out.u8(2);  // the element's length
    out.u8(is_answer ? query_limit : 0);
    out.u8(0);  // the usual protocol
    length_field information_length{out};
    out.be16(vendor_specific);
    length_field content_length{out};
    if (action == SD_COMEBACK_RESPONSE)
        out.u8(0);
    out.be32(service_discovery);
    out.le16(0);  // update indicator
    length_field service_length{out};
    out.u8(service.protocol);
    out.u8(service.transaction);
    if (is_answer)
        out.u8(0);  // status: success
    write_service_data(out, service);
}

int send_service_frame(sd_action action, const wifi_address &peer, const wfd_service *service,
                       std::uint8_t fragment = 0, std::uint16_t comeback_delay = 0)
{
    std::vector<std::uint8_t> buffer(wfd_largest_command);
    byte_writer out{buffer};
    write_header(out, peer, action);
    out.u8(dialog_token);
    if (action == SD_RESPONSE || action == SD_COMEBACK_RESPONSE) {
        out.u8(0);  // status: success
        if (action == SD_COMEBACK_RESPONSE)
            out.u8(fragment);
        out.le16(comeback_delay);
    }
    if (service)
        write_service(out, action, *service);
    if (!out.failed() &&
        wifidirect_send_hostcmd(WFD_CMD_SERVICE_DISCOVERY, out.written(), as_command))
        return 0;
    WIFI_LOG(LOG_ERR, "ERR:Ioctl error!\n");
    return -1;
}

}  // namespace

int wifidirect_send_sd_request(const wifi_address &peer, const wfd_service &service)
{
    return send_service_frame(SD_REQUEST, peer, &service);
}

int wifidirect_send_sd_response(const wifi_address &peer, const wfd_service &service,
                                std::uint16_t comeback_delay)
{
    return send_service_frame(SD_RESPONSE, peer, &service, 0, comeback_delay);
}

int wifidirect_send_sd_comeback_request(const wifi_address &peer)
{
    return send_service_frame(SD_COMEBACK_REQUEST, peer, nullptr);
}

int wifidirect_send_sd_comeback_response(const wifi_address &peer, const wfd_service &service,
                                         std::uint8_t fragment)
{
    return send_service_frame(SD_COMEBACK_RESPONSE, peer, &service, fragment);
}

// peer (6) | 4 | vendors_action | OUI and type (4) | subtype (1) | token (1) | elements
int wifidirect_send_action_frame(const wifi_address &peer, std::uint8_t subtype, byte_span elements)
{
    constexpr std::uint8_t vendors_action = 0;         // in this command; 802.11 numbers it 9
    constexpr std::uint32_t wifi_direct = 0x506F9A09;  // OUI and type
    constexpr std::size_t header_size = 14;            // up to the elements
    std::vector<std::uint8_t> body(header_size + elements.size());
    byte_writer out{body};
    write_header(out, peer, vendors_action);
    out.be32(wifi_direct);
    out.u8(subtype);
    out.u8(dialog_token);
    out.bytes(elements);
    if (wifidirect_send_hostcmd(WFD_CMD_ACTION_FRAME, body, as_command)) {
        WIFI_LOG(LOG_INFO, "Action Frame successful\n");
        return 0;
    }
    WIFI_LOG(LOG_ERR, "ERR:Error executing Action Frame command\n");
    return -1;
}
