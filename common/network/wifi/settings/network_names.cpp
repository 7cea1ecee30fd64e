#include "common/network/wifi/settings/network_names.h"

#include <cerrno>
#include <iconv.h>

#include "common/base/text/str.h"
#include "common/network/wifi/wifi_log.h"

namespace {

// Hardly any name in GBK looks like UTF-8.
bool wifi_is_utf8_text(std::string_view text)
{
    while (!text.empty())
        if (!str_take_utf8(text))
            return false;
    return true;
}

// Returns the text as it is when it can't be converted.
std::string wifi_iconv_convert(const char *from, const char *to, std::string text)
{
    iconv_t converter = iconv_open(to, from);
    if (converter == reinterpret_cast<iconv_t>(-1)) {
        WIFI_LOG(LOG_ERR, "iconv_open fail!, errno=%d\n", errno);
        return text;
    }
    char output[256];
    char *input = text.data(), *out = output;
    std::size_t left = text.size(), room = sizeof output;
    bool failed = iconv(converter, &input, &left, &out, &room) == static_cast<std::size_t>(-1);
    iconv_close(converter);
    if (failed)
        WIFI_LOG(LOG_INFO, "iconv fail!, errno=%d\n", errno);
    return failed ? text : std::string{output, out};
}

}  // namespace

std::string wifi_ssid_convert_charset(std::string ssid)
{
    return wifi_is_utf8_text(ssid) ? ssid : wifi_iconv_convert("gbk", "utf-8", std::move(ssid));
}

std::string wifi_ssid_convert_for_match(std::string ssid)
{
    return wifi_is_utf8_text(ssid) ? wifi_iconv_convert("utf-8", "gbk", std::move(ssid))
                                   : wifi_iconv_convert("gbk", "utf-8", std::move(ssid));
}
