// network_menu.cpp: settings and addresses of Ethernet and Wi-Fi.
#include <array>
#include <cstdio>
#include <string>

#include "common/network/interface/net_iface.h"
#include "common/network/wifi/settings/network_names.h"
#include "common/network/wps/wps.h"
#include "common/panel/display/panel_display.h"
#include "common/panel/lamps/panel_timers.h"
#include "common/panel/lamps/panel_wifi.h"
#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/menus/menu.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/screen.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/system_interface/ui_sys_network.h"
#include "common/panel/system_interface/ui_sys_wireless.h"
#include "common/system/platform/platform.h"

namespace {

// Serves as the .is_shown of the wired item, so one settings table fits models with and without
// Ethernet.
bool has_ethernet()
{
    return plat_net_supported();
}

void show_value(panel_text title, const std::string &value)
{
    lcd_show_lines(panel_text_get(title), std::string_view{value});
}

// --- how the printer gets its addresses

constexpr int ipv4_manual = NET_IFACE_IPV4_OPTION_MANUAL;
// Both flags go in together, so a single menu line stands for DHCP and AutoIP at once. A stored
// option with just one of the two equals neither item's value.
constexpr int ipv4_automatic = NET_IFACE_IPV4_OPTION_DHCP | NET_IFACE_IPV4_OPTION_AUTOIP;

// Changes the option only while the interface is in one of its two settled states; in any other
// state it logs, asks the user to retry and leaves the option as it was. Manual mode takes no
// address here, so the user is told to enter it on the web page.
void set_ipv4(int options)
{
    std::uint8_t state = ui_sys_net_iface_state();
    if (state != IPV4_UNCONFIGURED && state != IPV4_CONFIGURED) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "%s: can't change IPv4 setting<--\n", __func__);
        panel_inform(panel_text::configuring_ipv4, panel_text::retry_later);
        return;
    }
    ui_sys_net_set_ipv4_config_options(ui_sys_main_interface, options);
    if (options == ipv4_manual)
        panel_inform(panel_text::set_on_web_page, panel_text::ip_address);
}

constexpr panel_menu_item ipv4_methods[] = {
    {panel_text::automatic, ipv4_automatic},
    {panel_text::custom, ipv4_manual},
};
// The getter returns the raw option bits, which are compared as a whole with the items' values;
// the setter gets the chosen item's value back.
constexpr panel_menu ipv4_menu = {
    panel_text::ipv4, ipv4_methods,
    [] { return static_cast<int>(ui_sys_net_get_ipv4_config_options(ui_sys_main_interface)); },
    set_ipv4};

constexpr panel_menu ipv6_menu = {
    panel_text::ipv6, panel_switches,
    [] { return int{ui_sys_net_get_ipv6_enabled(ui_sys_main_interface)}; },
    [](int on) { ui_sys_net_set_ipv6_enabled(ui_sys_main_interface, on); }};

constexpr panel_menu_item wired_items[] = {
    {.text = panel_text::ipv4, .submenu = &ipv4_menu},
    {.text = panel_text::ipv6, .submenu = &ipv6_menu},
};
constexpr panel_menu wired_menu = {panel_text::wired_configuration, wired_items};

// --- joining a Wi-Fi network with a PIN, which the user types in at the router

enum class joining { runs, succeeded, failed };

// Called once per round of the PIN screen. The link is checked first, so a connection that comes
// up in the same round as UI_EVT_WPS_TIMEOUT still counts as a success.
joining follow_joining(std::uint32_t events)
{
    if (ui_sys_wireless_station_get_link_status() == Link_Connected) {
        // The time count has to end with the joining, or its timeout could still arrive after the
        // printer has joined.
        pnl_timeout_event_set(WPS_TIMEOUT_CNT_STOP_EVT);
        return joining::succeeded;
    }
    if (panel_wifi_wps_failed())
        return joining::failed;
    // While the joining runs, each round restarts the menu's time count, so the wait is limited by
    // the WPS timeout and not by the shorter patience of a menu.
    if (!(events & UI_EVT_WPS_TIMEOUT)) {
        pnl_timeout_event_set(MENU_TIMEOUT_CNT_RESTART_EVT);
        return joining::runs;
    }
    // On a timeout the station is still trying, so it has to be stopped here before the failure is
    // reported.
    ui_sys_wireless_station_stop_WPS();
    return joining::failed;
}

// Expects a finished joining; anything but succeeded is shown as a failure. After a success OK and
// Return lead to the menu, after a failure they give UI_STATE_STAY, and the Menu key leads to the
// menu in both cases.
uiapp_state_t show_outcome(joining outcome, uiapp_state_t state)
{
    bool is_good = outcome == joining::succeeded;
    panel_screen screen{state, screen_is_menu};
    while (screen.next()) {
        if (screen.key == KEY_OK || screen.key == KEY_RETURN)
            screen.leave(is_good ? UI_STATE_MENU : UI_STATE_STAY);
        else if (screen.key == KEY_MENU)
            screen.leave(UI_STATE_MENU);
        // Keys are handled in each round, but the text is drawn only in rounds that ask for it.
        if (screen.draws())
            panel_show(is_good ? panel_text::wps_connected : panel_text::wps_failed,
                       panel_text::confirm_back_ok);
    }
    return screen.result();
}

// Shows the PIN until the printer has joined. Of the keys, only the held Wi-Fi key ends that.
uiapp_state_t join_with_pin(uiapp_state_t state)
{
    // The same PIN goes to the station and onto the display, so it is generated once and kept; a
    // second call could give a number the station doesn't know.
    const std::string pin = wps_generate_pin();
    ui_sys_wireless_station_start_wps(pin.c_str());
    // Starts the count whose end follow_joining sees as UI_EVT_WPS_TIMEOUT.
    pnl_timeout_event_set(WPS_TIMEOUT_CNT_START_EVT);

    // Built before the loop because lcd_show_lines gets a view of it on each redraw.
    std::string line = panel_text_get(panel_text::wps_pin) + pin;
    panel_screen screen{state, screen_is_question};
    while (screen.next()) {
        // The user's cancel has to undo both starts from above, the station's WPS and the time
        // count, before it leaves for the menu.
        if (screen.key == KEY_WIFI_HOLD) {
            ui_sys_wireless_station_stop_WPS();
            pnl_timeout_event_set(WPS_TIMEOUT_CNT_STOP_EVT);
            return UI_STATE_MENU;
        }
        // Checked before drawing, so a finished joining goes straight to its outcome and the PIN
        // isn't drawn again. Other keys fall through to here and have no effect.
        if (joining progress = follow_joining(screen.events); progress != joining::runs)
            return show_outcome(progress, state);
        if (screen.draws())
            lcd_show_lines(panel_text_get(panel_text::linking_wps), std::string_view{line});
    }
    return screen.result();
}

// Gate in front of join_with_pin: it refuses while Wi-Fi is busy or a cable is linked, and returns
// UI_STATE_STAY so that the menu remains.
uiapp_state_t begin_pin_mode(uiapp_state_t state)
{
    // Any one of the three is enough to refuse: Wi-Fi not at rest, a WPS run under way, or a Wi-Fi
    // time count still running. This keeps a second joining from starting on top of the first.
    if (!panel_wifi_rests() || panel_wifi_wps_runs() || wifi_timeout_running()) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "%s:wifi connecting,can't start WPS PIN code,\n",
                 __func__);
        panel_inform(panel_text::connecting_wifi, panel_text::please_stop);
        return UI_STATE_STAY;
    }
    // Asked after the Wi-Fi check, so with both obstacles present the user first hears about the
    // running connection and about the cable on the next try.
    if (ui_sys_eth_link_state()) {
        panel_inform(panel_text::unplug_cable);
        return UI_STATE_STAY;
    }
    return join_with_pin(state);
}

constexpr panel_menu_item wireless_items[] = {
    {.text = panel_text::wps_pin_mode, .run = begin_pin_mode},
};
constexpr panel_menu wireless_menu = {panel_text::wireless_configuration, wireless_items};

constexpr panel_menu_item settings_items[] = {
    {.text = panel_text::wired_configuration, .is_shown = has_ethernet, .submenu = &wired_menu},
    {.text = panel_text::wireless_configuration,
     .is_shown = menu_has_wifi,
     .submenu = &wireless_menu},
};

// --- addresses

void show_ip()
{
    show_value(panel_text::ip_address, ui_sys_net_get_ipv4_addr(ui_sys_main_interface));
}

void show_mask()
{
    show_value(panel_text::subnet_mask, ui_sys_net_get_subnet_mask(ui_sys_main_interface));
}

void show_gateway()
{
    show_value(panel_text::gateway, ui_sys_net_get_gateway(ui_sys_main_interface));
}

constexpr panel_menu_item tcp_ip_items[] = {
    {.text = panel_text::ip_address, .run = panel_page<show_ip>},
    {.text = panel_text::subnet_mask, .run = panel_page<show_mask>},
    {.text = panel_text::gateway, .run = panel_page<show_gateway>},
};
constexpr panel_menu tcp_ip_menu = {panel_text::tcp_ip, tcp_ip_items};

// --- Wi-Fi

// The address is longer than a line, so its last byte stands in the lower one.
void show_mac()
{
    // Five pairs of digits with their dashes make 15 letters. For 00-11-22-33-44-55 the upper line
    // gets "00-11-22-33-44-" and the lower one "55".
    constexpr std::size_t top_letters = std::string_view{"XX-XX-XX-XX-XX-"}.size();
    std::uint8_t mac[6] = {};
    // Six pairs and five dashes are 17 letters, and the last place holds the terminating null that
    // the view below relies on.
    std::array<char, 18> text;
    ui_sys_wireless_station_get_mac(mac);
    std::snprintf(text.data(), text.size(), "%02X-%02X-%02X-%02X-%02X-%02X", mac[0], mac[1], mac[2],
                  mac[3], mac[4], mac[5]);
    std::string_view shown{text.data()};
    lcd_show_lines(shown.substr(0, top_letters), shown.substr(top_letters));
}

bool is_connected()
{
    return ui_sys_wireless_station_get_link_status() == Link_Connected;
}

// Why the station has no connection, or a warning that no other page of the panel gives: a stranger
// may have computed the PIN of the printer's own network (wps.h).
panel_text text_without_connection()
{
    // A wrong passphrase comes before the PIN warning, as it names the cause that the user can put
    // right. With neither, the text is that of a missing signal.
    if (ui_sys_wireless_station_has_bad_passphrase())
        return panel_text::wrong_passphrase;
    return wps_get_state() == WPS_STATE_PIN_KNOWN ? panel_text::pin_is_known
                                                  : panel_text::no_wifi_signal;
}

// Shows the value only when the station is connected and the value isn't empty. An empty string is
// thus the callers' way to say that there is nothing to show, and the text without connection
// takes its place.
void show_wifi_value(panel_text title, const std::string &value)
{
    if (is_connected() && !value.empty())
        show_value(title, value);
    else
        show_value(title, panel_text_get(text_without_connection()));
}

void show_wifi_status()
{
    // The word for "connected" is passed as if it were a value, so without a connection the reason
    // replaces it.
    show_wifi_value(panel_text::wifi_status, panel_text_get(panel_text::connected));
}

void show_channel()
{
    // Channel 0 leaves the text empty, which show_wifi_value takes as no value. Channel 6 becomes
    // "06" and channel 11 stays "11".
    unsigned channel = ui_sys_wireless_station_get_channel();
    char text[8] = "";
    if (channel != 0)
        std::snprintf(text, sizeof text, "%02u", channel);
    show_wifi_value(panel_text::wifi_channel, text);
}

void show_ssid()
{
    show_wifi_value(panel_text::ssid_information,
                    wifi_ssid_convert_charset(ui_sys_wireless_station_get_ssid()));
}

constexpr panel_menu_item wifi_items[] = {
    {.text = panel_text::mac_address, .run = panel_page<show_mac>},
    {.text = panel_text::wifi_status, .run = panel_page<show_wifi_status>},
    {.text = panel_text::wifi_channel, .run = panel_page<show_channel>},
    {.text = panel_text::ssid_information, .run = panel_page<show_ssid>},
};
constexpr panel_menu wifi_menu = {panel_text::wifi_information, wifi_items};

constexpr panel_menu_item information_items[] = {
    {.text = panel_text::tcp_ip, .submenu = &tcp_ip_menu},
    {.text = panel_text::wifi_information, .is_shown = menu_has_wifi, .submenu = &wifi_menu},
};

}  // namespace

// These two stand outside the unnamed namespace because the system menu links to them. A constexpr
// object is local to its file unless declared extern before, so that declaration must stay.
constexpr panel_menu network_settings_menu = {panel_text::network_set, settings_items};
constexpr panel_menu network_information_menu = {panel_text::network_info, information_items};
