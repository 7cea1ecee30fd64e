/*
 * Builds the page that helps a user join the printer's hotspot, by laying a QR code and the login
 * over a prebuilt body. The network's name and passphrase come from the settings each time they
 * are asked for, and the configuration page uses the same functions. The QR text joins them with
 * the printer's identity and a host name chosen by country. The host names are kept in a stored
 * record that a shell command can change, so ipage_wifi_wizard_init() has to open it before a page
 * is built.
 */
#include "common/print/reports/pages/wifi_wizard.h"

#include "common/base/digest/base64.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/print/reports/collector.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/pages/qr_code.h"
#include "common/print/reports/pages/report_page.h"
#include "common/print/reports/writer/environment.h"
#include "common/print/reports/writer/frame.h"
#include "common/print/reports/writer/text.h"
#include "common/settings/nvram/stored_record.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/platform/platform.h"
#include "common/system/platform/product.h"

namespace {

constexpr std::size_t longest_line = 32;

// The prebuilt page leaves room for these.
constexpr ipage_point qr_at = {758, 1280};
constexpr int second_line_y = 1928;  // of the passphrase
constexpr int chinese_value_x = 2231, english_value_x = 2471;

// The constructor fills in the product's own host names, which hold until stored ones replace
// them. The record is stored as a whole, so its layout matters to what is already saved.
struct site_settings {
    site_settings()
    {
        str_copy(mobile, sizeof mobile, product.setup_site_in_china);
        str_copy(global, sizeof global, product.setup_site);
    }

    char mobile[64] = {};  // in China
    char global[64] = {};
};
stored_record<site_settings> setup_sites;

// The print name without " Series".
std::string product_name()
{
    // The suffix counts 7 characters with its space. It is cut off by length, without a
    // comparison: "KS4150nw Series" has 15 characters, so 8 remain, "KS4150nw".
    constexpr std::size_t suffix_length = std::string_view{" Series"}.size(), longest = 31;
    std::string name = oid_text(OID_PLATFORM_PRINT_NAME_STRING);
    // Without this check the subtraction below would wrap around for a name shorter than the
    // suffix.
    if (name.size() <= suffix_length)
        return "";
    return name.substr(0, std::min(name.size() - suffix_length, longest));
}

void draw_login(ipage_writer &writer, int x)
{
    ipage_passphrase_lines password = ipage_hotspot_passphrase();
    // Characters of several bytes are masked for the page only. The QR code carries the name
    // unmasked.
    ipage_draw_text(writer, ipage_item_size, x, ipage_hotspot_name_y,
                    ui_mask_multibyte_chars(ipage_hotspot_name()));
    ipage_draw_text(writer, ipage_item_size, x, ipage_hotspot_passphrase_y, password.first);
    ipage_draw_text(writer, ipage_item_size, x, second_line_y, password.second);
}

// With both arguments it stores a new host name. With fewer it changes nothing and only prints the
// two names, which it also does after a change.
int change_site(int argc, char **argv)
{
    if (argc > 3)
        return CMD_USAGE_ERROR;
    if (argc == 3) {
        bool is_mobile = std::string_view{argv[1]} == "mobile";
        if (!is_mobile && std::string_view{argv[1]} != "global")
            return CMD_USAGE_ERROR;
        setup_sites.change([=](site_settings &sites) {
            // One size serves for both fields because they are equally long. If one of them
            // changes, this has to change too.
            str_copy(is_mobile ? sites.mobile : sites.global, sizeof sites.mobile, argv[2]);
        });
    }
    cmd_printf("mobile: %s\nglobal: %s\n", setup_sites->mobile, setup_sites->global);
    return CMD_OK;
}

}  // namespace

std::string ipage_hotspot_name()
{
    return wifi_network_name(oid_text(OID_WIFI_INTF_SSID_PREFIX, WIFI_INTF_UAP),
                             oid_text(OID_WIFI_INTF_SSID, WIFI_INTF_UAP));
}

ipage_passphrase_lines ipage_hotspot_passphrase()
{
    std::string whole = wifi_entered_key(wifi_intf_get_info(WIFI_INTF_UAP));
    std::size_t first = std::min(whole.size(), longest_line);
    // For 11 characters the second part begins at the very end, which substr() allows, and is
    // empty.
    return {whole.substr(0, first), whole.substr(first)};
}

std::string ipage_wifi_setup_text()
{
    // Mode and key are taken from one copy of the settings, so that they belong together even if
    // the settings change meanwhile.
    const wifi_intf_info_t info = wifi_intf_get_info(WIFI_INTF_UAP);
    const std::string key = wifi_entered_key(info);
    // An empty key is fine for an open network and gives "&PW=" with nothing after it. For a
    // secured one there is no usable login, and so no text at all.
    if (info.sec_mode != WIFI_SEC_OPEN && key.empty()) {
        ipage_log("base64_encode error, encLen<=0!\n");
        return {};
    }
    std::string site = oid_number(OID_PLATFORM_COUNTRY_CODE) == country_china
                           ? std::string{setup_sites->mobile}
                           : std::string{setup_sites->global} + "/global/app.html";
    return "http://" + site + "?PD=" + product_name() + "&FW=" + oid_text(OID_PLATFORM_FW_VERSION) +
           "&SN=" + oid_text(OID_PLATFORM_PRODUCT_SERIAL_NUM) + "&SSID=" + ipage_hotspot_name() +
           "&PW=" + base64_text(key);
}

int ipage_wifi_wizard_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    const bool is_chinese = language == ipage_chinese;
    const char *path = ipage_wizard_path(is_chinese);
    // The order matters: the prebuilt body has to follow the start of the job, and the code and
    // login are drawn over it before the job ends.
    ipage_begin_job(writer, language);
    ipage_log("Internal Page:file path = %s\n", path);
    int size = ipage_append_file(writer, path);
    ipage_log("Internal Page:file size = %d\n", size);
    // Without a text the code is left out, but the page is still printed with the login.
    if (std::string text = ipage_wifi_setup_text(); !text.empty())
        ipage_draw_qr_code(writer, qr_at.x, qr_at.y, text.c_str());
    draw_login(writer, is_chinese ? chinese_value_x : english_value_x);
    ipage_end_job(writer);
    ipage_page_count += 1;
    ipage_log_buffer(writer);
    return ipage_built;
}

void ipage_wifi_wizard_init()
{
    // The record is opened before the command is registered, since the command reads and changes
    // it.
    setup_sites.open("SITE", 1);
    cmd_register("ipage setup_site", "the host names that the Wi-Fi wizard's QR code leads to",
                 "[mobile|global <host name>]", "mobile: in China", change_site);
}
