// Whatever a document holds, reading it ends. And any text can be written into a document that is
// well-formed, and gives printable text back unchanged.
#include <cstdint>
#include <cstdlib>

#include "common/network/web/markup.h"
#include "common/network/web/settings_xml.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    std::string text{reinterpret_cast<const char *>(data), size};
    settings_xml_read(text);

    http_pairs values = {{text, text}};
    std::optional<http_pairs> again = settings_xml_read(settings_xml_write(values));
    if (!again || (markup_is_printable(text) && again != values))
        std::abort();
    return 0;
}
