// network_names.cpp: names of networks in UTF-8 and in GBK, which Chinese access points use.
#include <algorithm>
#include <cstring>
#include <iconv.h>
#include <string>

#include "common/network/wifi/configuration/network_search.h"
#include "common/network/wifi/configuration/wifi_config_parts.h"
#include "common/network/wifi/wifi_log.h"

namespace {

bool continues(char c)
{
    return (c & 0xC0) == 0x80;
}

// Chinese characters have three bytes each. Other sequences count as GBK.
bool wifi_is_utf8_text(const char *text)
{
    while (*text) {
        bool is_chinese = (*text & 0xF0) == 0xE0;
        if (!(*text & 0x80))
            ++text;
        else if (is_chinese && continues(text[1]) && continues(text[2]))
            text += 3;
        else
            return false;
    }
    return true;
}

// Empty when the text can't be converted.
std::string wifi_iconv_convert(const char *from, const char *to, const char *text)
{
    iconv_t converter = iconv_open(to, from);
    if (converter == reinterpret_cast<iconv_t>(-1)) {
        WIFI_LOG(LOG_ERR, "iconv_open fail!, errno=%d\n", errno);
        return {};
    }
    char output[256] = {};
    char *input = const_cast<char *>(text), *out = output;
    std::size_t left = std::strlen(text), room = sizeof output - 1;
    bool failed = iconv(converter, &input, &left, &out, &room) == static_cast<std::size_t>(-1);
    iconv_close(converter);
    if (failed)
        WIFI_LOG(LOG_INFO, "iconv fail!, errno=%d\n", errno);
    return failed ? std::string{} : output;
}

}  // namespace

void wifi_ssid_convert_charset(char (&ssid)[wifi_ssid_field])
{
    if (wifi_is_utf8_text(ssid))
        return;
    std::string converted = wifi_iconv_convert("gbk", "utf-8", ssid);
    if (converted.empty())
        return;
    std::memset(ssid, 0, sizeof ssid);
    std::copy_n(converted.begin(), std::min(converted.size(), sizeof ssid - 1), ssid);
}

void wifi_ssid_convert_for_match(const char *ssid, char (&converted)[wifi_ssid_field])
{
    bool is_utf8 = wifi_is_utf8_text(ssid);
    std::string text = is_utf8 ? wifi_iconv_convert("utf-8", "gbk", ssid)
                               : wifi_iconv_convert("gbk", "utf-8", ssid);
    if (text.empty())
        text = ssid;
    std::memset(converted, 0, sizeof converted);
    std::copy_n(text.begin(), std::min<std::size_t>(text.size(), wifi_max_ssid), converted);
}
