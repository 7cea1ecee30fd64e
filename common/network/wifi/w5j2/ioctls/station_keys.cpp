// station_keys.cpp: keys and authentication of the station. The flags of <linux/wireless.h> that
// begin with IW_ENCODE_ hold a key's number, whether there is a key, and how to authenticate.
#include <algorithm>

#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/w5j2/ioctls/station_wext.h"

namespace {

int set_key(dlan_interface &iface, const dlan_key &key)
{
    dlan_request_rec request{WLAN_REQ_KEY, DLAN_SET};
    request.write(key);
    return error_of(wosl_request_ioctl(iface, request));
}

// The request counts keys from 1, and 0 means the current one.
std::uint32_t key_index(std::uint16_t flags)
{
    unsigned number = flags & IW_ENCODE_INDEX;
    return number == 0 ? dlan_current_wep_key : number - 1;
}

}  // namespace

// --- WEP

// Stores a key, or selects one when none is given, or switches WEP off.
int wosl_wext_set_encode(dlan_interface &iface, wireless_request &request)
{
    const auto &given = request.data;
    dlan_key key{};
    if ((given.flags & IW_ENCODE_INDEX) > wifi_wep_keys)
        return -EINVAL;
    if (!(given.flags & IW_ENCODE_NOKEY) && given.length != 0) {
        if (given.length > dlan_wep104_key_size)
            return -EINVAL;
        key.index = key_index(given.flags);
        key.length =
            given.length <= dlan_wep40_key_size ? dlan_wep40_key_size : dlan_wep104_key_size;
        std::copy_n(static_cast<const std::uint8_t *>(given.pointer), given.length, key.bytes);
    } else if (given.flags & IW_ENCODE_DISABLED) {
        key.disable = 1;
    } else {
        key.index = key_index(given.flags);
        key.make_current = 1;
    }
    int result = set_key(iface, key);
    if (result != 0 || !(given.flags & (IW_ENCODE_OPEN | IW_ENCODE_RESTRICTED)))
        return result;
    std::uint16_t mode = given.flags & IW_ENCODE_MODE;
    return error_of(wosl_set_value(iface, WLAN_REQ_AUTH_MODE,
                                   mode == IW_ENCODE_OPEN         ? DLAN_AUTH_OPEN
                                   : mode == IW_ENCODE_RESTRICTED ? DLAN_AUTH_SHARED_KEY
                                                                  : DLAN_AUTH_AUTOMATIC));
}

// Always sets IW_ENCODE_NOKEY, though the caller gets the key.
int wosl_wext_get_encode(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t room = 16;
    auto &answer = request.data;
    if ((answer.flags & IW_ENCODE_INDEX) > wifi_wep_keys)
        return -EINVAL;
    std::uint32_t mode = 0;
    if (wosl_get_value(iface, WLAN_REQ_AUTH_MODE, mode) != 0)
        return -EFAULT;
    dlan_request_rec wanted{WLAN_REQ_KEY, DLAN_GET};
    wanted.write(dlan_key{.index = key_index(answer.flags)});
    if (wosl_request_ioctl(iface, wanted) != 0)
        return -EFAULT;
    auto key = wanted.read<dlan_key>();

    answer.flags = mode == DLAN_AUTH_SHARED_KEY || mode == DLAN_AUTH_NETWORK_EAP
                       ? IW_ENCODE_RESTRICTED
                   : mode == DLAN_AUTH_AUTOMATIC ? IW_ENCODE_OPEN | IW_ENCODE_RESTRICTED
                                                 : IW_ENCODE_OPEN;
    auto *out = static_cast<std::uint8_t *>(answer.pointer);
    std::fill_n(out, room, 0);
    if (key.length != 0) {
        answer.length = static_cast<std::uint16_t>(std::min<std::size_t>(key.length, room));
        std::copy_n(key.bytes, answer.length, out);
        answer.flags |= static_cast<std::uint16_t>(key.index + 1);
    }
    if (key.length == 0 && key.disable)
        answer.flags |= IW_ENCODE_DISABLED;
    answer.flags |= IW_ENCODE_NOKEY;
    return 0;
}

// --- keys of any kind

int wosl_wext_set_encode_ext(dlan_interface &iface, wireless_request &request)
{
    constexpr std::uint16_t wapi = 0x20;  // beside the algorithms IW_ENCODE_ALG_...
    const auto &given = *static_cast<const iw_encode_ext *>(request.data.pointer);
    unsigned number = request.data.flags & IW_ENCODE_INDEX;
    if (number < 1 || number > wifi_wep_keys ||
        request.data.length < sizeof given + given.key_len ||
        given.key_len > sizeof dlan_key::bytes)
        return -EINVAL;

    dlan_key key{.index = number - 1, .length = given.key_len};
    std::copy_n(given.addr.sa_data, key.peer.size(), key.peer.begin());
    std::copy_n(given.key, given.key_len, key.bytes);
    if (given.key_len == 0 && request.data.flags & IW_ENCODE_DISABLED) {
        key.remove = 1;
    } else if (given.key_len <= dlan_wep104_key_size) {
        key.make_current = (given.ext_flags & IW_ENCODE_EXT_SET_TX_KEY) != 0;
    } else if (given.alg == wapi) {
        key.is_wapi = 1;
        std::ranges::copy(given.rx_seq,
                          std::ranges::copy(given.tx_seq, key.wapi_packet_number).out);
    }
    return set_key(iface, key);
}

// --- elements for association requests

int wosl_wext_set_genie(dlan_interface &iface, wireless_request &request)
{
    byte_span element{static_cast<const std::uint8_t *>(request.data.pointer), request.data.length};
    bool is_wps = !wifi_find_vendor_element(element, WIFI_VENDOR_WPS).empty();
    if (is_wps && wosl_set_value(iface, WLAN_REQ_WPS_SESSION, 1) != 0)
        return -EFAULT;
    return error_of(wosl_req_generic_ie(iface, element));
}

int wosl_wext_get_genie(dlan_interface &iface, wireless_request &request)
{
    using namespace dlan_generic_ie;
    constexpr std::size_t longest = 256;
    dlan_request_rec element{WLAN_REQ_GENERIC_IE, DLAN_GET};
    if (wosl_request_ioctl(iface, element) != 0)
        return -EFAULT;
    std::size_t length =
        std::min<std::size_t>({element.get(length_at), longest, request.data.length});
    std::ranges::copy(element.bytes(bytes_at, length),
                      static_cast<std::uint8_t *>(request.data.pointer));
    request.data.length = static_cast<std::uint16_t>(length);
    return 0;
}

// --- parameters of the authentication

namespace {

// The extensions' cipher for each dlan_encrypt_mode.
constexpr std::uint32_t cipher_of_mode[] = {IW_AUTH_CIPHER_NONE, IW_AUTH_CIPHER_WEP40,
                                            IW_AUTH_CIPHER_TKIP, IW_AUTH_CIPHER_CCMP,
                                            IW_AUTH_CIPHER_WEP104};

// The mode of the weakest cipher of a set.
dlan_encrypt_mode mode_of_ciphers(std::uint32_t ciphers)
{
    for (dlan_encrypt_mode mode : {DLAN_ENCRYPT_NONE, DLAN_ENCRYPT_WEP_40, DLAN_ENCRYPT_WEP_104,
                                   DLAN_ENCRYPT_TKIP, DLAN_ENCRYPT_CCMP})
        if (ciphers & cipher_of_mode[mode])
            return mode;
    return DLAN_ENCRYPT_NONE;
}

// The core has no use for these two.
std::uint8_t wpa_version, key_management;

}  // namespace

int wosl_wext_set_auth(dlan_interface &iface, wireless_request &request)
{
    constexpr std::uint16_t wapi_enabled = 32;  // beside the parameters IW_AUTH_...
    auto value = static_cast<std::uint32_t>(request.parameter.value);
    switch (request.parameter.flags & IW_AUTH_INDEX) {
    case IW_AUTH_WPA_VERSION:
        wpa_version = static_cast<std::uint8_t>(value);
        return 0;
    case IW_AUTH_KEY_MGMT:
        key_management = static_cast<std::uint8_t>(value);
        return 0;
    case IW_AUTH_CIPHER_PAIRWISE:
    case IW_AUTH_CIPHER_GROUP:
        return error_of(wosl_set_value(iface, WLAN_REQ_ENCRYPT_MODE, mode_of_ciphers(value)));
    case IW_AUTH_80211_AUTH_ALG:
        return error_of(wosl_set_value(iface, WLAN_REQ_AUTH_MODE,
                                       value == IW_AUTH_ALG_OPEN_SYSTEM  ? DLAN_AUTH_OPEN
                                       : value == IW_AUTH_ALG_SHARED_KEY ? DLAN_AUTH_SHARED_KEY
                                       : value == IW_AUTH_ALG_LEAP       ? DLAN_AUTH_NETWORK_EAP
                                                                         : DLAN_AUTH_AUTOMATIC));
    case IW_AUTH_WPA_ENABLED:
        return error_of(wosl_set_value(iface, WLAN_REQ_WPA_ENABLED, value));
    case wapi_enabled:
        return error_of(wosl_set_value(iface, WLAN_REQ_WAPI_ENABLED, value));
    case IW_AUTH_TKIP_COUNTERMEASURES:
    case IW_AUTH_DROP_UNENCRYPTED:
    case IW_AUTH_RX_UNENCRYPTED_EAPOL:
    case IW_AUTH_ROAMING_CONTROL:
    case IW_AUTH_PRIVACY_INVOKED:
        return 0;
    default:
        return -EOPNOTSUPP;
    }
}

int wosl_wext_get_auth(dlan_interface &iface, wireless_request &request)
{
    std::uint32_t value = 0;
    std::int32_t &answer = request.parameter.value;
    switch (request.parameter.flags & IW_AUTH_INDEX) {
    case IW_AUTH_WPA_VERSION:
        answer = wpa_version;
        return 0;
    case IW_AUTH_KEY_MGMT:
        answer = key_management;
        return 0;
    case IW_AUTH_CIPHER_PAIRWISE:
    case IW_AUTH_CIPHER_GROUP:
        if (wosl_get_value(iface, WLAN_REQ_ENCRYPT_MODE, value) != 0)
            return -EFAULT;
        if (value < std::size(cipher_of_mode))
            answer = static_cast<std::int32_t>(cipher_of_mode[value]);
        return 0;
    case IW_AUTH_80211_AUTH_ALG:
        if (wosl_get_value(iface, WLAN_REQ_AUTH_MODE, value) != 0)
            return -EFAULT;
        answer = value == DLAN_AUTH_SHARED_KEY    ? IW_AUTH_ALG_SHARED_KEY
                 : value == DLAN_AUTH_NETWORK_EAP ? IW_AUTH_ALG_LEAP
                                                  : IW_AUTH_ALG_OPEN_SYSTEM;
        return 0;
    case IW_AUTH_WPA_ENABLED:
        if (wosl_get_value(iface, WLAN_REQ_WPA_ENABLED, value) != 0)
            return -EFAULT;
        answer = static_cast<std::int32_t>(value);
        return 0;
    default:
        return -EOPNOTSUPP;
    }
}
