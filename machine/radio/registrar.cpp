// registrar.cpp: WPS in EAP frames, at the access point's end.
//
//     guest                                         registrar
//       M1: nonce, public key            ------>
//                                        <------      M2: the same of its own
//       M3: hashes of its two secrets    ------>
//                                        <------      M4: the same of its own, first secret
//       M5: first secret                 ------>
//                                        <------      M6: second secret
//       M7: second secret                ------>
//                                        <------      M8: names and passphrases
//       done                             ------>
//
// A hash covers a secret and one half of the PIN, so whoever names the secret afterwards has known
// that half. Secrets and passphrases are enciphered with keys that come from the public ones.
#include "machine/radio/registrar.h"

#include <openssl/bn.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <algorithm>

#include "machine/core/entropy.h"
#include "machine/operator/operator.h"
#include "machine/radio/access_point_mac.h"

namespace machine {
namespace {

constexpr std::size_t prime_size = 192, nonce_size = 16, secret_size = 16, uuid_size = 16;
constexpr std::size_t hash_size = 32, half_key_size = 16, authenticator_size = 8;
constexpr std::size_t authentication_key_size = 32, wrapping_key_size = 16, derived_bits = 640;
constexpr std::size_t cipher_block = 16;
constexpr std::size_t attribute_head_size = 4;  // id and length

enum op : unsigned { op_start = 1, op_nack = 3, op_message = 4, op_done = 5 };
// M2D answers a guest that comes with another kind of password.
enum type : unsigned { m1 = 4, m2, m2d, m3, m4, m5, m6, m7, m8, ack, nack, done };

enum attribute_id : unsigned {
    id_association_state = 0x1002,
    id_authentication_type = 0x1003,
    id_authentication_types = 0x1004,
    id_authenticator = 0x1005,
    id_config_methods = 0x1008,
    id_config_error = 0x1009,
    id_connection_types = 0x100D,
    id_credential = 0x100E,
    id_encryption_type = 0x100F,
    id_encryption_types = 0x1010,
    id_device_name = 0x1011,
    id_password_id = 0x1012,
    id_guest_hash_1 = 0x1014,
    id_guest_hash_2 = 0x1015,
    id_guest_secret_1 = 0x1016,
    id_encrypted_settings = 0x1018,
    id_guest_nonce = 0x101A,
    id_key_wrap_authenticator = 0x101E,
    id_mac_address = 0x1020,
    id_manufacturer = 0x1021,
    id_message_type = 0x1022,
    id_model_name = 0x1023,
    id_model_number = 0x1024,
    id_network_index = 0x1026,
    id_network_key = 0x1027,
    id_os_version = 0x102D,
    id_public_key = 0x1032,
    id_registrar_nonce = 0x1039,
    id_response_type = 0x103B,
    id_bands = 0x103C,
    id_registrar_hash_1 = 0x103D,
    id_registrar_hash_2 = 0x103E,
    id_registrar_secret_1 = 0x103F,
    id_registrar_secret_2 = 0x1040,
    id_is_selected = 0x1041,
    id_serial_number = 0x1042,
    id_state = 0x1044,
    id_network_name = 0x1045,
    id_uuid = 0x1047,
    id_registrar_uuid = 0x1048,
    id_vendor_extension = 0x1049,
    id_version = 0x104A,
    id_selected_methods = 0x1053,
    id_device_type = 0x1054,
};

// Bits of the kinds of authentication, and of encryption.
constexpr std::uint16_t auth_open = 0x01, auth_wpa = 0x02, auth_wpa2 = 0x20;
constexpr std::uint16_t cipher_none = 0x01, cipher_tkip = 0x04, cipher_aes = 0x08;

// Bits of the configuration methods, and the kinds of password that go with them.
constexpr std::uint16_t by_display = 0x0008, by_keypad = 0x0100, by_button = 0x0280,
                        all_methods = by_display | by_keypad | by_button;
constexpr std::uint16_t password_of_device = 0, password_of_button = 4;

// Other attributes' values.
constexpr std::uint8_t version_1 = 0x10, is_configured = 2, is_access_point = 3, infrastructure = 1,
                       band_2_4_ghz = 1;
constexpr unsigned no_error = 0, wrong_password = 18;

// An EAPOL frame:
//     Ethernet header | version | type | size (2) | EAP
constexpr std::size_t ethernet_header = 14, eap_start = 18;
constexpr std::uint8_t eapol_version = 1, eapol_packet = 0, eapol_start = 1;

// EAP, with what follows in WPS:
//     code | identifier | size (2) | type | 00 37 2A 00 00 00 01 | op | flags | message
constexpr std::uint8_t eap_request = 1, eap_response = 2, eap_failure = 4;
constexpr std::uint8_t eap_identity = 1, eap_expanded = 254;
constexpr std::size_t eap_head_size = 4, eap_type_place = 4, eap_op_place = 12,
                      eap_message_place = 14;

bytes random_bytes(std::size_t count)
{
    bytes out(count);
    std::ranges::generate(out, [] { return static_cast<std::uint8_t>(random_word()); });
    return out;
}

bytes operator+(bytes a, const bytes &b)
{
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

bytes text(std::string_view characters)
{
    return {characters.begin(), characters.end()};
}

bytes number(std::size_t value, unsigned size)
{
    bytes out;
    while (size-- > 0)
        out.push_back(static_cast<std::uint8_t>(value >> 8 * size));
    return out;
}

bytes attribute(unsigned id, const bytes &value)
{
    return number(id, 2) + number(value.size(), 2) + value;
}

wps_registrar::attributes read(const bytes &message)
{
    wps_registrar::attributes found;
    for (std::size_t at = 0; at + 4 <= message.size();) {
        unsigned id = message[at] << 8 | message[at + 1];
        std::size_t length = message[at + 2] << 8 | message[at + 3];
        at += 4;
        if (length > message.size() - at)
            return {};
        auto value = message.begin() + static_cast<std::ptrdiff_t>(at);
        found[id] = bytes{value, value + static_cast<std::ptrdiff_t>(length)};
        at += length;
    }
    return found;
}

bytes value_of(const wps_registrar::attributes &message, unsigned id)
{
    auto found = message.find(id);
    return found == message.end() ? bytes{} : found->second;
}

// The first `size` bytes of the HMAC.
bytes hmac(const bytes &key, const bytes &data, std::size_t size = hash_size)
{
    bytes out(hash_size);
    HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), data.data(), data.size(),
         out.data(), nullptr);
    out.resize(size);
    return out;
}

// base ^ exponent in the group of 1536 bits; an empty base is the generator, 2.
bytes power(const bytes &base, const bytes &exponent)
{
    BN_CTX *context = BN_CTX_new();
    BIGNUM *b =
        base.empty() ? BN_new() : BN_bin2bn(base.data(), static_cast<int>(base.size()), nullptr);
    if (base.empty())
        BN_set_word(b, 2);
    BIGNUM *e = BN_bin2bn(exponent.data(), static_cast<int>(exponent.size()), nullptr);
    BIGNUM *prime = BN_get_rfc3526_prime_1536(nullptr), *result = BN_new();
    BN_mod_exp(result, b, e, prime, context);
    bytes out(prime_size);
    BN_bn2binpad(result, out.data(), prime_size);
    for (BIGNUM *used : {b, e, prime, result})
        BN_free(used);
    BN_CTX_free(context);
    return out;
}

// Empty when `data` can't be decrypted.
bytes aes(const bytes &key, const bytes &iv, const bytes &data, bool encrypts)
{
    EVP_CIPHER_CTX *context = EVP_CIPHER_CTX_new();
    bytes out(data.size() + cipher_block);
    int size = 0, last = 0;
    EVP_CipherInit_ex(context, EVP_aes_128_cbc(), nullptr, key.data(), iv.data(), encrypts);
    EVP_CipherUpdate(context, out.data(), &size, data.data(), static_cast<int>(data.size()));
    bool is_good = EVP_CipherFinal_ex(context, out.data() + size, &last) == 1;
    EVP_CIPHER_CTX_free(context);
    out.resize(is_good ? static_cast<std::size_t>(size + last) : 0);
    return out;
}

bytes head(type what)
{
    return attribute(id_version, {version_1}) +
           attribute(id_message_type, {static_cast<std::uint8_t>(what)});
}

// The Wi-Fi Alliance's extension, with its attribute 0, of one byte: version 2.0.
const bytes version_2 = attribute(id_vendor_extension, {0x00, 0x37, 0x2A, 0, 1, 0x20});
const bytes device =
    attribute(id_manufacturer, text("Nimbra")) + attribute(id_model_name, text("Router")) +
    attribute(id_model_number, text("1")) + attribute(id_serial_number, text("1")) +
    attribute(id_device_type, {0, 6, 0x00, 0x50, 0xF2, 0x04, 0, 1}) +  // an access point
    attribute(id_device_name, text("Router"));

const bytes registrar_uuid(uuid_size, 1);  // any would do

bytes abilities(const bytes &password_id)
{
    return attribute(id_authentication_types, number(auth_open | auth_wpa | auth_wpa2, 2)) +
           attribute(id_encryption_types, number(cipher_none | cipher_tkip | cipher_aes, 2)) +
           attribute(id_connection_types, {infrastructure}) +
           attribute(id_config_methods, number(all_methods, 2)) + device +
           attribute(id_bands, {band_2_4_ghz}) + attribute(id_association_state, {0, 0}) +
           attribute(id_config_error, number(no_error, 2)) +
           attribute(id_password_id, password_id) + attribute(id_os_version, {0x80, 0, 0, 0});
}

}  // namespace

void wps_registrar::begin(std::string pin, bool is_button)
{
    pin_ = is_button ? "00000000" : std::move(pin);
    is_button_ = is_button;
    awaited_ = 0;
    limit_.after(120s);
    announce();
}

void wps_registrar::end()
{
    limit_.cancel();
    awaited_ = 0;
    announce();
}

void wps_registrar::announce()
{
    bytes elements;
    if (is_waiting()) {
        bytes uuid(uuid_size - mac_size);  // and the address behind it
        bytes content =
            attribute(id_version, {version_1}) + attribute(id_state, {is_configured}) +
            attribute(id_is_selected, {1}) +
            attribute(id_password_id,
                      number(is_button_ ? password_of_button : password_of_device, 2)) +
            attribute(id_selected_methods,
                      number(is_button_ ? by_button : by_display | by_keypad, 2)) +
            attribute(id_response_type, {is_access_point}) +
            attribute(id_uuid, uuid + bytes(point_.address().begin(), point_.address().end())) +
            device + attribute(id_config_methods, number(all_methods, 2)) + version_2;
        append_vendor_element(elements, vendor_wps, content);
    }
    point_.set_elements(elements, elements);
}

// --- EAP

void wps_registrar::send_eap(unsigned code, bytes rest)
{
    bytes eap = bytes{static_cast<std::uint8_t>(code), identifier_} +
                number(rest.size() + eap_head_size, 2) + std::move(rest);
    point_.send(bytes(guest_.begin(), guest_.end()) +
                bytes(point_.address().begin(), point_.address().end()) + number(type_eapol, 2) +
                bytes{eapol_version, eapol_packet} + number(eap.size(), 2) + eap);
}

void wps_registrar::send(unsigned op_code, const bytes &message)
{
    ++identifier_;
    send_eap(eap_request, bytes{eap_expanded, 0x00, 0x37, 0x2A, 0, 0, 0, 1,
                                static_cast<std::uint8_t>(op_code), 0} +
                              message);
    last_message_ = message;
}

void wps_registrar::take(frame_view ethernet)
{
    if (!is_waiting() || ethernet.size() < eap_start)
        return;
    mac_address from = ethernet_source(ethernet);
    if (ethernet[ethernet_header + 1] == eapol_start) {
        guest_ = from;
        ++identifier_;
        send_eap(eap_request, {eap_identity});
        return;
    }
    bytes eap(ethernet.begin() + eap_start, ethernet.end());
    if (from != guest_ || eap.size() <= eap_type_place || eap[0] != eap_response ||
        eap[1] != identifier_)
        return;
    std::size_t length = eap[2] << 8 | eap[3];
    if (length <= eap_type_place || length > eap.size())
        return;
    eap.resize(length);
    if (eap[eap_type_place] == eap_identity && bytes(eap.begin() + eap_type_place + 1, eap.end()) ==
                                                   text("WFA-SimpleConfig-Enrollee-1-0")) {
        awaited_ = m1;
        send(op_start, {});
    } else if (eap[eap_type_place] == eap_expanded && eap.size() >= eap_message_place) {
        take_message(eap[eap_op_place], bytes(eap.begin() + eap_message_place, eap.end()));
    }
}

// --- the protocol

void wps_registrar::refuse(unsigned error)
{
    awaited_ = nack;
    send(op_nack, head(nack) + attribute(id_guest_nonce, guest_nonce_) +
                      attribute(id_registrar_nonce, nonce_) +
                      attribute(id_config_error, number(error, 2)) + version_2);
}

void wps_registrar::take_message(unsigned op_code, const bytes &message)
{
    constexpr std::size_t last_attribute_size = attribute_head_size + authenticator_size;
    attributes received = read(message);
    bytes what = value_of(received, id_message_type);
    if (op_code == op_nack || awaited_ == nack) {
        awaited_ = 0;
        send_eap(eap_failure, {});
        point_.throw_out(guest_);
        return;
    }
    if (what.size() != 1 || what[0] != awaited_)
        return;
    if (awaited_ == m1)
        return answer_m1(received, message);
    if (awaited_ == done) {
        // WPS ends like this even when all went well: the guest comes back with the passphrase.
        send_eap(eap_failure, {});
        point_.throw_out(guest_);
        return end();
    }
    if (message.size() < last_attribute_size)
        return refuse(no_error);
    bytes covered(message.begin(), message.end() - last_attribute_size);
    if (value_of(received, id_authenticator) !=
        hmac(authentication_key_, last_message_ + covered, authenticator_size))
        return refuse(no_error);
    last_message_ = message;
    bytes begun = attribute(id_guest_nonce, guest_nonce_);
    if (awaited_ == m3) {
        answer_m3(received);
    } else if (awaited_ == m5) {
        if (!proves_half(received, 0))
            return refuse(wrong_password);
        awaited_ = m7;
        send(op_message,
             authentic(head(m6) + begun + encrypt(attribute(id_registrar_secret_2, secret_[1]))));
    } else if (awaited_ == m7) {
        if (!proves_half(received, 1))
            return refuse(wrong_password);
        awaited_ = done;
        bytes settings = credential(given_);
        for (const network &other : others_)
            settings = settings + credential(other);
        send(op_message, authentic(head(m8) + begun + encrypt(settings)));
    }
}

bytes wps_registrar::credential(const network &told) const
{
    return attribute(id_credential,
                     attribute(id_network_index, {1}) +
                         attribute(id_network_name, text(told.name)) +
                         attribute(id_authentication_type, number(auth_wpa2, 2)) +
                         attribute(id_encryption_type, number(cipher_aes, 2)) +
                         attribute(id_network_key, text(told.passphrase)) +
                         attribute(id_mac_address, bytes(guest_.begin(), guest_.end())));
}

void wps_registrar::answer_m1(const attributes &received, const bytes &message)
{
    guest_nonce_ = value_of(received, id_guest_nonce);
    guest_key_ = value_of(received, id_public_key);
    nonce_ = random_bytes(nonce_size);
    bytes own_password = number(is_button_ ? password_of_button : password_of_device, 2);
    if (value_of(received, id_password_id) != own_password)
        return answer_with_m2d(own_password);
    bytes private_key = random_bytes(prime_size - 1);
    key_ = power({}, private_key);
    bytes shared = power(guest_key_, private_key), digest(hash_size);
    EVP_Digest(shared.data(), shared.size(), digest.data(), nullptr, EVP_sha256(), nullptr);
    bytes seed = hmac(digest, guest_nonce_ + value_of(received, id_mac_address) + nonce_);
    bytes keys;
    for (unsigned i = 1; i <= 3; ++i)
        keys = keys + hmac(seed, number(i, 4) + text("Wi-Fi Easy and Secure Key Derivation") +
                                     number(derived_bits, 4));
    auto wrapping_key = keys.begin() + authentication_key_size;
    authentication_key_.assign(keys.begin(), wrapping_key);
    wrapping_key_.assign(wrapping_key, wrapping_key + wrapping_key_size);
    last_message_ = message;
    awaited_ = m3;
    send(op_message, authentic(head(m2) + attribute(id_guest_nonce, guest_nonce_) +
                               attribute(id_registrar_nonce, nonce_) +
                               attribute(id_registrar_uuid, registrar_uuid) +
                               attribute(id_public_key, key_) + abilities(own_password)));
}

// The guest comes with another kind of password. Whatever it answers, it is sent away.
void wps_registrar::answer_with_m2d(const bytes &own_password)
{
    awaited_ = nack;
    send(op_message, head(m2d) + attribute(id_guest_nonce, guest_nonce_) +
                         attribute(id_registrar_nonce, nonce_) +
                         attribute(id_registrar_uuid, registrar_uuid) + abilities(own_password) +
                         version_2);
}

void wps_registrar::answer_m3(const attributes &received)
{
    promised_[0] = value_of(received, id_guest_hash_1);
    promised_[1] = value_of(received, id_guest_hash_2);
    for (bytes &secret : secret_)
        secret = random_bytes(secret_size);
    awaited_ = m5;
    send(op_message, authentic(head(m4) + attribute(id_guest_nonce, guest_nonce_) +
                               attribute(id_registrar_hash_1, hash(secret_[0], 0)) +
                               attribute(id_registrar_hash_2, hash(secret_[1], 1)) +
                               encrypt(attribute(id_registrar_secret_1, secret_[0]))));
}

bool wps_registrar::proves_half(const attributes &received, unsigned half) const
{
    attributes settings = decrypt(value_of(received, id_encrypted_settings));
    return hash(value_of(settings, id_guest_secret_1 + half), half) == promised_[half];
}

// --- cryptography

bytes wps_registrar::authentic(bytes message) const
{
    message = std::move(message) + version_2;
    return message + attribute(id_authenticator, hmac(authentication_key_, last_message_ + message,
                                                      authenticator_size));
}

bytes wps_registrar::encrypt(bytes settings) const
{
    settings = settings + attribute(id_key_wrap_authenticator,
                                    hmac(authentication_key_, settings, authenticator_size));
    bytes iv = random_bytes(cipher_block);
    return attribute(id_encrypted_settings, iv + aes(wrapping_key_, iv, settings, true));
}

wps_registrar::attributes wps_registrar::decrypt(const bytes &settings) const
{
    if (settings.size() < 2 * cipher_block)
        return {};
    auto enciphered = settings.begin() + cipher_block;
    bytes iv(settings.begin(), enciphered), rest(enciphered, settings.end());
    return read(aes(wrapping_key_, iv, rest, false));
}

bytes wps_registrar::hash(const bytes &secret, unsigned half) const
{
    bytes half_key = hmac(authentication_key_, text(pin_.substr(half * 4, 4)), half_key_size);
    return hmac(authentication_key_, secret + half_key + guest_key_ + key_);
}

// --- the operator

void add_wps_verb(printer_operator &person, wps_registrar &registrar)
{
    person.add({"wps", "[PIN]", "press the WPS button of \"home\", or tell it a guest's PIN",
                [&](printer_operator::arguments words) {
                    using answer = printer_operator::answer;
                    if (words.size() > 1 || (words.size() == 1 && words[0].size() != 8))
                        return answer{answer::refused};
                    if (words.empty())
                        registrar.press_button();
                    else
                        registrar.tell_pin(words[0]);
                    return answer{answer::done};
                }});
}

}  // namespace machine
