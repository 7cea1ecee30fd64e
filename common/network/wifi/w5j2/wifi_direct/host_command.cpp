#include "common/network/wifi/w5j2/wifi_direct/host_command.h"

#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/wifi_log.h"

std::optional<wfd_answer> wifidirect_send_hostcmd(wfd_command code, byte_span body,
                                                  std::size_t largest)
{
    constexpr std::size_t length_size = 4, header_size = 8;
    constexpr std::uint16_t code_bits = 0x0FFF;  // the others mark an answer

    std::vector<std::uint8_t> buffer(wfd_largest_command);
    std::size_t command_size = header_size + body.size();
    std::size_t room = std::max(largest, length_size + command_size) - length_size;
    byte_writer out{buffer};
    out.le32(static_cast<std::uint32_t>(room));
    out.le16(code);
    out.le16(static_cast<std::uint16_t>(command_size));
    out.le32(0);
    out.bytes(body);
    if (out.failed())
        return std::nullopt;
    if (w5j2_command(wfd_interface, WIFIDIRECT_HOSTCMD, 0, buffer.data(), 0) < 0) {
        WIFI_LOG(LOG_ERR, "ERR:WIFIDIRECT_HOSTCMD is not supported by %s\n", wfd_interface);
        return std::nullopt;
    }
    byte_reader in{buffer};
    in.skip(length_size);
    wfd_answer answer{};
    answer.code = in.le16() & code_bits;
    std::size_t size = in.le16();
    in.skip(2);
    answer.result = in.le16();
    if (size > room) {
        WIFI_LOG(LOG_ERR, "ERR:Response size (%d) greater than buffer size (%d)! Aborting!\n", size,
                 room);
        return std::nullopt;
    }
    byte_span rest = in.bytes(std::max(size, header_size) - header_size);
    answer.body.assign(rest.begin(), rest.end());
    return answer;
}
