// w5j2_shim.h: single requests to the driver of a W5J2. Those that return an int give 0, a value,
// or -1 for a failure.
#pragma once

#include <cstddef>
#include <cstdint>

#include <string>
#include <string_view>
#include <vector>

#include "common/network/wifi/frames/headers.h"
#include "common/network/wifi/w5j2/control/w5j2_control.h"

// The driver, while there is one. Its entries fail when the module has gone meanwhile.
const w5j2_driver &w5j2_current_driver();
// The module has gone, and whoever is busy with it must return soon.
bool w5j2_is_leaving();

int WlanSetMode(wifi_comm_mode_t mode);
// Joins the network with this name, and returns when that is done or has failed. With `skip` the
// driver doesn't scan before, so it must know the network already.
int WlanSetEssid(const char *ssid, bool skip);
int WlanSetChannel(std::uint8_t channel);  // for ad hoc networks; 0 stands for 7
int WlanGetChannel();                      // of the station's network
int WlanGetRate();                         // in bits per second
// Unless it is fixed, the module chooses the power. `disabled` switches the radio off.
int WlanSetTxPower(int dbm, int fixed, int disabled);
int WlanGetTxPower();  // in dBm
// Whether the driver brings the station back to a network that it loses.
void WlanSetReassocCtrl(bool on);
int WlanSetRegion(std::uint32_t code);  // such as wifi_region_us
int WlanSetWwsConfig(bool on);          // the mode "World Wide Safe"
int WlanSetTxAntenna();                 // lets the module choose the antenna
int WlanGetSignal(std::int32_t *dbm);   // of the beacons on average
// See get_version, read_register and write_register in ../../chip.h.
int WlanGetFwVersion(bool extended, char *text, std::size_t size);
int WlanReadRegister(std::uint32_t type, std::uint32_t offset, std::uint32_t *value);
int WlanWriteRegister(std::uint32_t type, std::uint32_t offset, std::uint32_t value);
// The limits of the transmit power: reads the module's whole answer, of up to
// wifi_power_limits_size bytes, and sets what a region allows.
int WlanGetTxPwrlimitCfg(std::uint8_t *limits);
int WlanSetTxPwrlimitCfg(std::uint8_t region);
// Has the module wait while it senses energy on the channel. The thresholds are in its own units.
int WlanEnableEdMAC(std::uint8_t lower, std::uint8_t upper);

// Scans all channels that may be scanned now, for one name, or with null for all. The networks are
// then in the driver's table. Returns -1 when the driver has refused a channel, and at once when
// `is_cancelled` says so.
int WlanSetUserScan(const char *ssid, bool (*is_cancelled)() = w5j2_is_leaving);
struct w5j2_network {
    wifi_address bssid;
    std::uint8_t channel;
    std::uint8_t signal_weakness;  // in dB below 0 dBm
    bool is_ad_hoc;
    std::string ssid;
    std::vector<std::uint8_t> elements;  // all that were in its beacon
};
// Appends the networks of that table, up to 128 in all.
int WlanGetScanList(std::vector<w5j2_network> &found);
// Joins the network with this address. Returns when that is done, or has failed. For WPS, which
// only registers there.
int WlanSetWAP(const wifi_address &bssid);
// The same for the network in which the station stays. The printer's own network then follows to
// its channel.
int WlanJoinAccessPoint(const wifi_address &bssid);
// Leaves the network.
void WlanShimCDeauth();

// Gives WEP keys to the module, and a passphrase to the supplicant, which then joins the network.
int WlanSetEncryption(const wifi_intf_info_t &info);
// Also stops the supplicant.
int WlanDisableEncryption();

// Sends the station a request of the wireless extensions, such as SIOCSIWMODE. Returns 0 or -1.
int w5j2_send_request(std::uint32_t number, wireless_request &request);
// A private command of the station, by its name: see ../ioctls/private_commands.h. `length` counts
// the data in units of the command's type: "regrdwr" and most others take numbers of 4 bytes, while
// "hostcmd", "setuserscan" and "getscantable" take bytes. Returns the length of the reply, or -1.
int w5j2_station_command(std::string_view name, void *data, std::uint16_t length);
constexpr char station_interface[] = "dlan0", uap_interface[] = "uap0";
// The same for either interface. `sub` is 0 for a command that has its number for itself.
int w5j2_command(const char *iface, std::uint32_t number, std::uint16_t sub, void *data,
                 std::uint16_t length);
// Numbers of commands for uap_interface, which ignore `length`.
constexpr std::uint32_t WIFIDIRECT_HOSTCMD = 0x89F1;      // takes a command of the module's own
constexpr std::uint32_t UAP_BSS_CONFIG = 0x89F6;          // sets or gets a dlan_uap_bss_config_rec
constexpr std::uint32_t deauthenticate_command = 0x89F7;  // throws a station out
constexpr std::uint32_t station_list_command = 0x89FB;    // asks for a wifi_uap_station_list
constexpr std::uint32_t custom_ie_command = 0x89FD;  // elements for its frames: a custom_ie_list

constexpr int first_5ghz_channel = 15;  // those below are on 2.4 GHz

// --- entries of the Wi-Fi layer's record: see ../../chip.h

void wConfigApplyStaSettings();
void wConfigApplyUapSettings();
int w5j2_scan(const char *ssid, scan_info &found);
bool w5j2_finds_ad_hoc(const char *ssid);
// The element is sent again whenever the access point starts. With a mask of 0 and the same bytes,
// it is taken away.
int wifi_intf_set_custom_ie(std::uint8_t index, std::uint16_t mask, const std::uint8_t *bytes,
                            std::uint16_t length);
int wifi_intf_get_custom_ie(std::uint8_t index, std::uint16_t *mask, std::uint16_t *length);
