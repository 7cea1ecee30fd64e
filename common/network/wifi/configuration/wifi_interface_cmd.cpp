// wifi_interface_cmd.cpp: the commands that show and change the settings of one interface. Those of
// the station, of the printer's own network and of its second configuration differ by the
// interface's number only.
#include <string>

#include "common/base/text/str.h"
#include "common/network/wifi/configuration/wifi_cmd.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/configuration/wifi_config_parts.h"
#include "common/network/wifi/frames/headers.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "kits/kernel/kernel.h"

namespace {

// How often, and how long at most, restart_on_channel() looks whether the network is back. Both
// are in ticks, so the loop can add the one up to the other.
constexpr std::uint32_t poll_ticks = 10, longest_restart_ticks = 20 * TX_TICKS_PER_SECOND;

// --- settings with named values

constexpr wifi_word securities[] = {
    {"open", WIFI_SEC_OPEN}, {"wep", WIFI_SEC_WEP}, {"wpa", WIFI_SEC_WPA}, {"wpa2", WIFI_SEC_WPA2}};
constexpr wifi_word wep_auth_modes[] = {
    {"open", WIFI_WEP_OPEN}, {"shared", WIFI_WEP_SHARED}, {"auto", WIFI_WEP_AUTO}};
// "aes" and "ccmp" have the same value. wifi_cmd_word() takes the first match, so "aes" has to
// stand before "ccmp" to be the word that is shown, whichever was typed.
constexpr wifi_word enc_modes[] = {{"tkip", WIFI_ENC_TKIP},
                                   {"aes", WIFI_ENC_AES},
                                   {"both", WIFI_ENC_BOTH},
                                   {"ccmp", WIFI_ENC_AES}};
constexpr wifi_word comm_modes[] = {{"infrastructure", WIFI_INFRASTRUCTURE},
                                    {"adhoc", WIFI_AD_HOC}};
constexpr wifi_word filter_modes[] = {{"disable", WIFI_FILTER_OFF},
                                      {"whitelist", WIFI_FILTER_WHITELIST},
                                      {"blacklist", WIFI_FILTER_BLACKLIST}};

// Shows the setting, after storing the given word.
template <typename Load, typename Store>
int run_words(std::span<const wifi_word> words, int argc, char **argv, Load load, Store store)
{
    // One argument is the command alone, which only shows. With two, the word is looked up before
    // anything is stored, so an unknown one changes nothing and shows the usage.
    auto value = argc == 2 ? wifi_cmd_value(words, argv[1]) : std::nullopt;
    if (argc > 2 || (argc == 2 && !value))
        return CMD_USAGE_ERROR;
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    if (value)
        store(iface, *value);
    // Read back instead of repeating the typed word, so the answer is what the settings hold now.
    const std::uint8_t now = load(iface);
    // A stored number without a word in the table is shown as it is, such as "error (9)".
    if (const char *text = wifi_cmd_word(words, now))
        cmd_append_result("%s", text);
    else
        cmd_append_result("error (%d)", now);
    return CMD_OK;
}

template <wifi_number number, const auto &words>
int run_word(int argc, char **argv)
{
    // The setting and its words are template arguments, since a command's entry holds a plain
    // function that can carry no data. Each pair thus becomes a function of its own.
    return run_words(
        words, argc, argv, [](std::uint8_t iface) { return wifi_intf_get_var(iface, number); },
        [](std::uint8_t iface, std::uint8_t value) { wifi_intf_set_var(iface, number, value); });
}

// Differs from run_word() because this setting is read from the interface's whole record and has a
// function of its own to store it.
int run_mac_filter_mode(int argc, char **argv)
{
    return run_words(
        filter_modes, argc, argv,
        [](std::uint8_t iface) { return wifi_intf_get_info(iface).mac_filter_mode; },
        wifi_intf_set_var_mac_filter_mode);
}

// --- texts and keys. Secrets are never shown.

// Ends a search for a router's button, during which the station joins no other network. While the
// station is off, what is stored for it has no effect.
void network_was_entered(std::uint8_t iface)
{
    // Called after the new value is stored, for names, passphrases and WEP keys alike. Other
    // interfaces pass through without effect.
    if (iface == WIFI_INTF_STA && wifi_intf_is_station_in_wps())
        wifi_intf_stop_wps();
    if (iface == WIFI_INTF_STA && !wifi_intf_get_var(iface, WIFI_IS_ENABLED))
        cmd_printf("The station is off. \"wifi sta enable\" switches it on.\n");
}

template <wifi_text text>
int run_text(int argc, char **argv)
{
    // An empty text in quotation marks is still an argument, so it is stored and doesn't count as
    // a question.
    if (argc > 2)
        return CMD_USAGE_ERROR;
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    if (argc == 2) {
        wifi_intf_set_text(iface, text, argv[1]);
        network_was_entered(iface);
    }
    cmd_append_result("%s", wifi_intf_get_text(iface, text).c_str());
    return CMD_OK;
}

int run_wpa_passphrase(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    // Without an argument it succeeds silently: there is nothing it may show.
    if (argc == 1)
        return CMD_OK;
    // An empty passphrase passes, as the way to remove the stored one. Anything else must have a
    // valid form before it reaches the settings.
    if (argv[1][0] != '\0' && !wifi_is_passphrase(argv[1])) {
        cmd_printf("A passphrase has 8 to 63 characters, or 64 hexadecimal digits.\n");
        return CMD_ERROR;
    }
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    wifi_intf_set_passphrase(iface, argv[1]);
    network_was_entered(iface);
    return CMD_OK;
}

// Gives nothing for text that isn't a number and for an index past the last key. The callers can
// therefore use the result as an index without a further check.
std::optional<std::uint8_t> read_key_index(const char *text)
{
    std::uint32_t index;
    if (str_to_u32(text, &index) != 0 || index >= wifi_wep_keys)
        return std::nullopt;
    return static_cast<std::uint8_t>(index);
}

int run_wep_key(int argc, char **argv)
{
    // argv[1] is read only when there is one. A wrong count of arguments and a wrong index both
    // end as a usage error.
    auto index = argc == 2 || argc == 3 ? read_key_index(argv[1]) : std::nullopt;
    if (!index)
        return CMD_USAGE_ERROR;
    if (argc == 3) {
        std::uint8_t iface = wifi_cmd_iface(argv[0]);
        std::string_view key = argv[2];
        // wifi_read_wep_key() returns nothing for a key of the wrong form. An empty key is let
        // through on purpose, as it stands for removing the key.
        if (!key.empty() && wifi_read_wep_key(key).empty()) {
            cmd_printf("A WEP key has 5 or 13 characters, or 10 or 26 hexadecimal digits.\n");
            return CMD_ERROR;
        }
        // The security follows the key: a key switches to WEP, and an empty one opens the network.
        wifi_intf_set_var(iface, WIFI_SEC_MODE, key.empty() ? WIFI_SEC_OPEN : WIFI_SEC_WEP);
        wifi_intf_set_var_wep_key(iface, *index, key);
        // The length of the text as typed, not of the key in bytes: "abcde" gives 5, and the same
        // key as ten hexadecimal digits gives 10.
        wifi_intf_set_var(iface, WIFI_WEP_KEY_LEN, static_cast<std::uint8_t>(key.size()));
        network_was_entered(iface);
    }
    // Answers with the index alone, also when no key was given, so the key itself never appears.
    cmd_append_result("%u", *index);
    return CMD_OK;
}

int run_wep_cur_key(int argc, char **argv)
{
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    auto index = argc == 2 ? read_key_index(argv[1]) : std::nullopt;
    if (argc > 2 || (argc == 2 && !index))
        return CMD_USAGE_ERROR;
    // Chooses which of the stored keys is used, and leaves the keys as they are. The index is
    // checked before, so a wrong one changes nothing.
    if (index)
        wifi_intf_set_var_wep_cur_key(iface, *index);
    cmd_append_result("%u", wifi_intf_get_info(iface).wep_cur_key);
    return CMD_OK;
}

// The module has the last word, so the network has to be on the air again first.
void restart_on_channel(std::uint8_t wanted)
{
    // Taken before the timer starts. Read afterwards, it might already include the restart, and
    // the loop would then wait for another one until its time is over.
    const unsigned count_before = wifi_config_uap_apply_count();
    startApplyUapTimer();
    for (std::uint32_t ticks = 0; ticks < longest_restart_ticks; ticks += poll_ticks) {
        // The count can't change before the 1.75 s of the timer are over, so the first rounds
        // always find it unchanged. The wait also ends when the radio is off, since no restart is
        // to be expected then, or when cmd_sleep() returns false.
        bool has_restarted = wifi_config_uap_apply_count() != count_before;
        if (has_restarted || !WlanIsRadioOn() || !cmd_sleep(poll_ticks))
            break;
    }
    // Read again, because the stored channel may have been replaced by the one in use. After
    // choosing 13 it may be 7 here, and then the reason is printed.
    std::uint8_t used = wifi_intf_get_var(WIFI_INTF_UAP, WIFI_CHANNEL);
    if (used == wanted)
        return;
    cmd_printf("Channel %d isn't used: %s.\n", wanted,
               wlan_sta_is_connected()
                   ? "the module has one channel at a time, and the station's network comes first"
                   : "while the station has no network, the module's driver chooses");
}

int run_channel(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    if (argc == 2) {
        std::uint32_t channel;
        // Checked as a 32-bit number, before it is made a byte. Otherwise 262 would become 6 and
        // be accepted.
        if (str_to_u32(argv[1], &channel) != 0 || channel < 1 || channel > wifi_last_channel) {
            cmd_printf("A channel is a number from 1 to %d.\n", wifi_last_channel);
            return CMD_ERROR;
        }
        auto wanted = static_cast<std::uint8_t>(channel);
        wifi_intf_set_var(iface, WIFI_CHANNEL, wanted);
        // Only the first configuration waits for the result. For the second one the timer is
        // started and the command ends at once, so it shows the channel that was asked for.
        if (iface == WIFI_INTF_UAP)
            restart_on_channel(wanted);
        else
            startApplyUapPri0Timer();
    }
    cmd_printf(iface == WIFI_INTF_UAP ? "Current uAP channel is set to %d\n"
                                      : "Current uAP Pri0 channel is set to %d\n",
               wifi_intf_get_var(iface, WIFI_CHANNEL));
    return CMD_OK;
}

int run_mac_filter_add(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    // A failure to add the address becomes the command's error, while removing one reports success
    // whether or not it was in the list.
    return wifi_intf_add_mac_filter(wifi_cmd_iface(argv[0]), argv[1]) == 0 ? CMD_OK : CMD_ERROR;
}

int run_mac_filter_remove(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    wifi_intf_remove_mac_filter(wifi_cmd_iface(argv[0]), argv[1]);
    return CMD_OK;
}

int run_mac_filter_flush(int, char **argv)
{
    wifi_intf_flush_mac_filter(wifi_cmd_iface(argv[0]));
    cmd_printf("Flushed the uAP MAC filter list.\n");
    return CMD_OK;
}

// --- on and off

template <bool on>
int run_enable(int argc, char **argv)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    // Only stores the switch. The passphrase, name and channel stay, so the interface can be
    // enabled again as it was.
    wifi_intf_set_var(iface, WIFI_IS_ENABLED, on);
    if (iface == WIFI_INTF_STA)
        cmd_printf("WiFi STA: %s\n", on ? "Enabled" : "Disabled");
    return CMD_OK;
}

int run_defaults(int argc, char **argv)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // Affects the one interface that the command names, with all its groups of settings.
    wifi_intf_var_restore_defaults(wifi_cmd_iface(argv[0]), wifi_all_groups);
    return CMD_OK;
}

constexpr char ssid_help[] = "Set (or view) the current SSID";
constexpr char prefix_usage[] = "[<ssid_prefix>]";
constexpr char security_usage[] = "[open|wep|wpa|wpa2]";
constexpr char wep_key_usage[] = "<index> [<key value>]";
constexpr char wep_key_notes[] = "<index> valid range is 0-3";
constexpr char cur_key_notes[] = "<index> is optional, allowable values are 0-3";
constexpr char passphrase_notes[] = "This command automatically sets the security mode to WPA/WPA2 "
                                    "if it is not already set and you "
                                    "give a supply a <new passphrase>";
constexpr char enc_help[] = "Set (or view) the wpa encryption mode";
constexpr char enc_notes[] = "both means tkip and aes. aes may also be known as ccmp";
constexpr char filter_usage[] = "[disable|whitelist|blacklist]";

// Where a command exists: for the station, for the printer's own network, for its second
// configuration. See `prefixes`.
enum forms : std::uint8_t {
    // One bit for each interface, so that an entry can name several: access_points is 2 + 4 = 6,
    // and every is 1 + 6 = 7.
    sta = 1,
    uap = 2,
    pri0 = 4,
    access_points = uap | pri0,
    every = sta | access_points
};
// The path in `command` is only the last part, such as "ssid". The prefix of each interface is put
// before it when the commands are registered.
struct intf_command {
    forms where;
    cmd_definition command;
};
// Ten of the 19 entries exist in all three forms, one for the station only and eight for both
// configurations of the printer's own network. That makes 30 + 1 + 16 = 47 commands.
constexpr intf_command intf_commands[] = {
    {every, {"enable", "enable this interface", nullptr, nullptr, run_enable<true>}},
    {every, {"disable", "disable this interface", nullptr, nullptr, run_enable<false>}},
    {every, {"defaults", "Restore the default settings", nullptr, nullptr, run_defaults}},
    {every, {"info", wifi_info_help, nullptr, nullptr, run_wifi_intf_info, cmd_harmless}},
    {every, {"ssid", ssid_help, "[<ssid>]", nullptr, run_text<WIFI_SSID>}},
    {access_points,
     {"ssid_prefix", "Set (or view) the SSID prefix", prefix_usage, nullptr,
      run_text<WIFI_SSID_PREFIX>}},
    {every,
     {"security", "Set (or view) the security mode", security_usage, nullptr,
      run_word<WIFI_SEC_MODE, securities>}},
    {every,
     {"wep_auth_mode", "Set (or view) the wep auth mode", "[shared|open|auto]", nullptr,
      run_word<WIFI_WEP_AUTH_MODE, wep_auth_modes>}},
    {every, {"wep_key", "Set (or view) wep key", wep_key_usage, wep_key_notes, run_wep_key}},
    {every,
     {"wep_cur_key", "Set (or view) index of active wep key", "[<index>]", cur_key_notes,
      run_wep_cur_key}},
    {every,
     {"wpa_passphrase", "Set (or view) the wpa passphrase", "[<new passphrase>]", passphrase_notes,
      run_wpa_passphrase}},
    {sta,
     {"comm_mode", "Set (or view) communication mode", "[infrastructure|adhoc]", nullptr,
      run_word<WIFI_COMM_MODE, comm_modes>}},
    {access_points,
     {"wpa_enc_mode", enc_help, "[tkip|aes|both]", enc_notes, run_word<WIFI_ENC_MODE, enc_modes>}},
    {access_points,
     {"channel", "Set (or view) the current uAP channel", "wifi uap channel <channel_number>",
      nullptr, run_channel}},
    {access_points,
     {"mac_filter_mode", "Set (or view) the uAP MAC filter mode", filter_usage, nullptr,
      run_mac_filter_mode}},
    {access_points,
     {"mac_filter_add", "Add entry into the uAP MAC filter list",
      "command followed by MAC address to be added", nullptr, run_mac_filter_add}},
    {access_points,
     {"mac_filter_remove", "Remove entry into the uAP MAC filter list",
      "command followed by MAC address to be removed", nullptr, run_mac_filter_remove}},
    {access_points,
     {"mac_filter_count", "Count for uAP MAC filter list", nullptr, nullptr,
      run_wifi_mac_filter_count, cmd_harmless}},
    {access_points,
     {"mac_filter_flush", "Flush for uAP MAC filter list", nullptr, nullptr, run_mac_filter_flush}},
};

// The last character belongs to the prefix. With its space, "wifi uap " doesn't match "wifi
// uap_pri0_ssid", so the order of the rows doesn't matter. wifi_cmd_iface() reads the same table
// backwards, from the path to the interface.
constexpr struct {
    forms form;
    std::string_view prefix;
    std::uint8_t iface;
} prefixes[] = {
    {sta, "wifi sta ", WIFI_INTF_STA},
    {uap, "wifi uap ", WIFI_INTF_UAP},
    {pri0, "wifi uap_pri0_", WIFI_INTF_UAP_PRI0},
};

}  // namespace

// The whole word must match, in small letters as in the table: "wpa2" is found, "WPA2" and "wp"
// aren't.
std::optional<std::uint8_t> wifi_cmd_value(std::span<const wifi_word> words, std::string_view text)
{
    for (auto [name, value] : words)
        if (text == name)
            return value;
    return std::nullopt;
}

// Returns the first word with that value, or null if there is none. The callers have to check for
// null before they print it.
const char *wifi_cmd_word(std::span<const wifi_word> words, std::uint8_t wanted)
{
    for (auto [name, value] : words)
        if (value == wanted)
            return name;
    return nullptr;
}

// Expects the full path in argv[0], such as "wifi uap channel", and not just its last word. A path
// with none of the prefixes counts as the station's.
std::uint8_t wifi_cmd_iface(const char *path)
{
    for (auto [form, prefix, iface] : prefixes)
        if (std::string_view{path}.starts_with(prefix))
            return iface;
    return WIFI_INTF_STA;
}

void wifi_register_interface_cmds()
{
    for (const intf_command &each : intf_commands) {
        for (auto [form, prefix, iface] : prefixes) {
            // "channel" has the bits 6: the station's bit 1 isn't among them and is skipped, 2 and
            // 4 are. So "wifi uap channel" and "wifi uap_pri0_channel" come to be.
            if (!(each.where & form))
                continue;
            // A copy, because the table is constant and the path differs for each interface.
            cmd_definition command = each.command;
            std::string path = std::string{prefix} + command.path;
            command.path = path.c_str();
            cmd_register_all({&command, 1});
        }
    }
}
