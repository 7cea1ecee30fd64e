// Whatever a client posts, the settings that come of it have known codes.
#include <cstdlib>
#include <iterator>

#include "common/services/escl/escl_terms.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    std::vector<char> exact(data, data + size);  // for the address sanitizer
    ippscan_settings_t settings = eSCL_GetScanJobInfo({exact.data(), exact.size()});
    if (settings.color_mode >= std::size(escl_color_modes) ||
        settings.document_format >= std::size(escl_formats) ||
        settings.input_source >= std::size(escl_input_sources) ||
        settings.cookie != ippscan_settings_t::expected_cookie ||
        settings.region_units != ippscan_settings_t{}.region_units)
        std::abort();
    return 0;
}
