// wifi_cmd.h: what the sources of the commands "wifi" share. Functions whose name begins with
// "run_" are handlers, as cmd.h describes them.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "common/base/shell/cmd.h"

void wifi_register_interface_cmds();

// The interface that a command's path names: "wifi sta ...", "wifi uap ..." or "wifi uap_pri0_...".
// The station for any other path.
std::uint8_t wifi_cmd_iface(const char *path);

// A word for a value of a setting. A value may have several, of which the first one is shown.
struct wifi_word {
    const char *text;
    std::uint8_t value;
};
// Nothing for an unknown word.
std::optional<std::uint8_t> wifi_cmd_value(std::span<const wifi_word> words, std::string_view text);
// Null for a value without a name.
const char *wifi_cmd_word(std::span<const wifi_word> words, std::uint8_t value);

constexpr char wifi_info_help[] = "Print current values of assorted configuration info";
int run_wifi_intf_info(int argc, char **argv);
int run_wifi_info(int argc, char **argv);
int run_wifi_scan(int argc, char **argv);
int run_wifi_storedscan(int argc, char **argv);
int run_wifi_mac_filter_count(int argc, char **argv);

// "iperf3", which measures a connection.
void iperf_register_cmd();

// What only some modules can do. Others answer that the module can't.
int run_wifi_version(int argc, char **argv);
int run_wifi_readreg(int argc, char **argv);
int run_wifi_writereg(int argc, char **argv);
int run_wifi_pwr(int argc, char **argv);
int run_wifi_pwrcfg(int argc, char **argv);
int run_wifi_customie(int argc, char **argv);
