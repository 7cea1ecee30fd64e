// WPS elements, and EAP packets to a station that registers, whatever a stranger makes of them.
//
// An input is a list of packets: length (2), bytes.
#include <cstdlib>
#include <memory>

#include "common/network/wps/eap_wsc.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    constexpr wps_device_data device{.device_name = "printer", .type = {}};
    wps_parse_attr attributes;
    if (wps_parse_msg({data, size}, attributes) == 0 && attributes.credentials().size() > 5)
        std::abort();
    eap_wsc_data station{.session = {.device = &device, .password = "12345670"}};
    for (byte_reader in{{data, size}}; in.left() > 2;) {
        byte_span packet = in.bytes(in.be16());
        std::vector<std::uint8_t> answer = eap_wsc_answer(station, packet);
        if (answer.size() > 1500 || station.incoming.size() > 10240)
            std::abort();
    }
    // Nobody proved that he knows the PIN.
    if (!station.session.network.ssid.empty())
        std::abort();
    return 0;
}
