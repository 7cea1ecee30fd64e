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

#include "common/base/bytes/byte_reader.h"
#include "machine/core/entropy.h"
#include "machine/operator/operator.h"
#include "machine/radio/access_point_mac.h"
#include "machine/radio/wps_messages.h"

namespace machine {

using namespace wps;

namespace {

// A group element of 1536 bits takes 192 bytes. The 640 derived bits are 80 bytes, of which the
// code takes the first 48: 32 for authentication and then 16 for wrapping.
constexpr std::size_t prime_size = 192, nonce_size = 16, secret_size = 16, uuid_size = 16;
constexpr std::size_t hash_size = 32, half_key_size = 16, authenticator_size = 8;
constexpr std::size_t authentication_key_size = 32, wrapping_key_size = 16, derived_bits = 640;
constexpr std::size_t cipher_block = 16;
// An eight-character PIN is proven in two halves: "12345670" gives "1234" for half 0 and "5670"
// for half 1.
constexpr std::size_t half_pin_size = 4;

// Bits of the kinds of authentication, and of encryption.
constexpr std::uint16_t auth_open = 0x01, auth_wpa = 0x02, auth_wpa2 = 0x20;
constexpr std::uint16_t cipher_none = 0x01, cipher_tkip = 0x04, cipher_aes = 0x08;

// Bits of the configuration methods.
constexpr std::uint16_t by_display = 0x0008, by_keypad = 0x0100, by_button = 0x0280,
                        all_methods = by_display | by_keypad | by_button;

// Other attributes' values.
constexpr std::uint8_t version_1 = 0x10, is_configured = 2, is_access_point = 3, infrastructure = 1,
                       band_2_4_ghz = 1;
// A message that fails its authenticator is refused with no_error too; only a half of the PIN that
// isn't proven is reported as wrong_password.
constexpr unsigned no_error = 0, wrong_password = 18;

// Where EAP begins in an Ethernet frame.
constexpr std::size_t eap_start = ethernet_header_size + eapol_header_size;

// Each byte takes a random word of its own and keeps its low 8 bits.
bytes random_bytes(std::size_t count)
{
    bytes out(count);
    std::ranges::generate(out, [] { return static_cast<std::uint8_t>(random_word()); });
    return out;
}

// The left side comes by value, so a chain of sums goes on in the buffer of its first temporary,
// and named operands stay as they were.
bytes operator+(bytes a, const bytes &b)
{
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// No terminating zero goes along, so an attribute is exactly as long as its characters.
bytes text(std::string_view characters)
{
    return {characters.begin(), characters.end()};
}

// Big-endian, as EAP and WPS want their numbers: number(640, 2) shifts by 8 and then by 0, and
// gives 0x02, 0x80. Bits above `size` bytes are dropped.
bytes number(std::size_t value, unsigned size)
{
    bytes out;
    while (size-- > 0)
        out.push_back(static_cast<std::uint8_t>(value >> 8 * size));
    return out;
}

// Each attribute is an id (2), a size (2) and the value. A size that runs past the end makes the
// whole message read as empty, not just its last attribute. Of attributes with the same id the
// last one stays, and a rest too short for a head is ignored.
wps_registrar::attributes read(const bytes &message)
{
    wps_registrar::attributes found;
    for (byte_reader in{message}; in.left() >= attribute_head_size;) {
        unsigned id = in.be16();
        frame_view value = in.bytes(in.be16());
        if (in.failed())
            return {};
        found[id] = copy_of(value);
    }
    return found;
}

// A missing attribute looks like an empty one, so callers have to compare the size or the contents
// before they index the result.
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
    // This only shortens: callers ask for 8 bytes for authenticators, 16 for a half of the PIN, or
    // the whole 32.
    out.resize(size);
    return out;
}

const bytes generator = {2};

// base ^ exponent in the group of 1536 bits.
bytes power(const bytes &base, const bytes &exponent)
{
    BN_CTX *context = BN_CTX_new();
    BIGNUM *b = BN_bin2bn(base.data(), static_cast<int>(base.size()), nullptr);
    BIGNUM *e = BN_bin2bn(exponent.data(), static_cast<int>(exponent.size()), nullptr);
    // Called with nullptr, OpenSSL allocates the prime anew, so it's freed below together with the
    // other numbers.
    BIGNUM *prime = BN_get_rfc3526_prime_1536(nullptr), *result = BN_new();
    BN_mod_exp(result, b, e, prime, context);
    bytes out(prime_size);
    // Padded with leading zeros to 192 bytes. Both ends hash the shared secret and the public keys
    // as bytes, so a number written without its zeros would give other keys whenever the top byte
    // happens to be 0.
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
    // Padding adds 1 to 16 bytes when enciphering, so there must be room for another block: 32
    // bytes of settings become 48.
    bytes out(data.size() + cipher_block);
    int size = 0, last = 0;
    EVP_CipherInit_ex(context, EVP_aes_128_cbc(), nullptr, key.data(), iv.data(), encrypts);
    EVP_CipherUpdate(context, out.data(), &size, data.data(), static_cast<int>(data.size()));
    // When deciphering, this is the step that looks at the padding. Wrong padding, or data that
    // isn't whole blocks, fails here and leaves the result empty.
    bool is_good = EVP_CipherFinal_ex(context, out.data() + size, &last) == 1;
    EVP_CIPHER_CTX_free(context);
    out.resize(is_good ? static_cast<std::size_t>(size + last) : 0);
    return out;
}

bytes head(type what)
{
    return attribute(WPS_VERSION, {version_1}) +
           attribute(WPS_MSG_TYPE, {static_cast<std::uint8_t>(what)});
}

// The Wi-Fi Alliance's extension, with its attribute 0, of one byte: version 2.0.
const bytes version_2 = attribute(WPS_VENDOR_EXT, {0x00, 0x37, 0x2A, 0, 1, 0x20});
const bytes device =
    attribute(WPS_MANUFACTURER, text("Nimbra")) + attribute(WPS_MODEL_NAME, text("Router")) +
    attribute(WPS_MODEL_NUMBER, text("1")) + attribute(WPS_SERIAL_NUMBER, text("1")) +
    attribute(WPS_PRIMARY_DEV_TYPE, {0, 6, 0x00, 0x50, 0xF2, 0x04, 0, 1}) +  // an access point
    attribute(WPS_DEV_NAME, text("Router"));

const bytes registrar_uuid(uuid_size, 1);  // any would do

// The part that M2 and M2D have in common. The password id tells the guest which kind of password
// is expected here, which matters most in M2D, where its own was another.
bytes abilities(const bytes &password_id)
{
    return attribute(WPS_AUTH_TYPE_FLAGS, number(auth_open | auth_wpa | auth_wpa2, 2)) +
           attribute(WPS_ENCR_TYPE_FLAGS, number(cipher_none | cipher_tkip | cipher_aes, 2)) +
           attribute(WPS_CONN_TYPE_FLAGS, {infrastructure}) +
           attribute(WPS_CONFIG_METHODS, number(all_methods, 2)) + device +
           attribute(WPS_RF_BANDS, {band_2_4_ghz}) + attribute(WPS_ASSOC_STATE, {0, 0}) +
           attribute(WPS_CONFIG_ERROR, number(no_error, 2)) +
           attribute(WPS_DEV_PASSWORD_ID, password_id) + attribute(WPS_OS_VERSION, {0x80, 0, 0, 0});
}

}  // namespace

// A new button press or PIN replaces the one before and starts the 120 s again. An exchange under
// way is dropped, since `awaited_` no longer names its next message. announce() has to come last,
// because it asks is_waiting(), which looks at the limit.
void wps_registrar::begin(std::string pin, bool is_button)
{
    pin_ = std::move(pin);
    is_button_ = is_button;
    awaited_ = none;
    limit_.after(120s);
    announce();
}

// Reached when the time is over and after a guest's done. The limit is cancelled before
// announce(), which then finds nobody waiting and withdraws the WPS element.
void wps_registrar::end()
{
    limit_.cancel();
    awaited_ = none;
    announce();
}

void wps_registrar::announce()
{
    // Stays empty when no registration is open, which takes the element set before away again.
    bytes elements;
    if (is_waiting()) {
        // 16 - 6 = 10 zero bytes, so that the address fills up the UUID's 16.
        bytes uuid(uuid_size - mac_size);  // and the address behind it
        bytes content =
            attribute(WPS_VERSION, {version_1}) + attribute(WPS_STATE, {is_configured}) +
            attribute(WPS_SELECTED_REGISTRAR, {1}) + attribute(WPS_DEV_PASSWORD_ID, password_id()) +
            attribute(WPS_SELECTED_CONFIG_METHODS,
                      number(is_button_ ? by_button : by_display | by_keypad, 2)) +
            attribute(WPS_RESPONSE_TYPE, {is_access_point}) +
            attribute(WPS_UUID_E, uuid + bytes(point_.address().begin(), point_.address().end())) +
            device + attribute(WPS_CONFIG_METHODS, number(all_methods, 2)) + version_2;
        append_vendor_element(elements, vendor_wps, content);
    }
    point_.set_elements(elements, elements);
}

// --- EAP

void wps_registrar::send_eap(std::uint8_t code, bytes rest)
{
    bytes eap = bytes{code, identifier_} + number(rest.size() + eap_head_size, 2) + std::move(rest);
    point_.send(bytes(guest_.begin(), guest_.end()) +
                bytes(point_.address().begin(), point_.address().end()) + number(type_eapol, 2) +
                bytes{eapol_version, eapol_type_eap} + number(eap.size(), 2) + eap);
}

// Every request gets a new identifier, which the answer has to repeat. `last_message_` is replaced
// only after sending; by then authentic(), called for the argument, has already covered the
// message before it. The empty start message clears it.
void wps_registrar::send(std::uint8_t op_code, const bytes &message)
{
    ++identifier_;
    send_eap(eap_request, eap_content(op_code, message));
    last_message_ = message;
}

void wps_registrar::take(frame_view ethernet)
{
    // The size is checked first, since the source address and the EAPOL type are read at fixed
    // places.
    if (!is_waiting() || ethernet.size() < eap_start)
        return;
    mac_address from = ethernet_source(ethernet);
    // Whoever sends a start becomes the guest, even in the middle of another's exchange, whose
    // further frames then fail the comparison with `guest_` below. The protocol itself begins only
    // with the answer to the identity request.
    if (ethernet[ethernet_header_size + 1] == eapol_type_start) {
        guest_ = from;
        ++identifier_;
        send_eap(eap_request, {eap_identity});
        return;
    }
    bytes eap(ethernet.begin() + eap_start, ethernet.end());
    // A late or repeated answer has an older identifier and is dropped. After a first start, the
    // identity is answered with 1, the WPS start with 2 and M2 with 3.
    if (from != guest_ || eap.size() <= eap_type_place || eap[0] != eap_response ||
        eap[1] != identifier_)
        return;
    // EAP's own length decides, as a frame may have padding behind it: 0x01, 0x2C means 300 bytes.
    // It has to reach past the type byte and mustn't exceed what came.
    std::size_t length = eap[2] << 8 | eap[3];
    if (length <= eap_type_place || length > eap.size())
        return;
    eap.resize(length);
    if (eap[eap_type_place] == eap_identity &&
        bytes(eap.begin() + eap_type_place + 1, eap.end()) == text(guest_identity)) {
        // From any earlier state, a repeated identity answer starts the protocol over at M1.
        awaited_ = m1;
        send(op_start, {});
    } else if (eap[eap_type_place] == eap_expanded && eap.size() >= eap_message_place) {
        take_message(eap[eap_op_place], bytes(eap.begin() + eap_message_place, eap.end()));
    }
}

// --- the protocol

void wps_registrar::refuse(unsigned error)
{
    // With nack awaited, take_message() answers whatever comes next with a failure and throws the
    // guest out, without looking at its type.
    awaited_ = nack;
    send(op_nack, head(nack) + attribute(WPS_ENROLLEE_NONCE, guest_nonce_) +
                      attribute(WPS_REGISTRAR_NONCE, nonce_) +
                      attribute(WPS_CONFIG_ERROR, number(error, 2)) + version_2);
}

void wps_registrar::take_message(std::uint8_t op_code, const bytes &message)
{
    constexpr std::size_t last_attribute_size = attribute_head_size + authenticator_size;
    attributes received = read(message);
    bytes what = value_of(received, WPS_MSG_TYPE);
    // Only the exchange is over here. The limit goes on, so the guest may start again with the
    // same button press or PIN while time is left.
    if (op_code == op_nack || awaited_ == nack) {
        awaited_ = none;
        send_eap(eap_failure, {});
        point_.throw_out(guest_);
        return;
    }
    // A message out of turn is ignored, not refused, and the state stays as it is. The size check
    // also covers a message without a type, or one that read() gave up on.
    if (what.size() != 1 || what[0] != awaited_)
        return;
    if (awaited_ == m1)
        return answer_m1(received, message);
    if (awaited_ == done) {
        // WPS ends like this even when all went well: the guest comes back with the passphrase.
        send_eap(eap_failure, {});
        point_.throw_out(guest_);
        // The registration closes with its first successful guest; the next one needs another
        // button press or PIN.
        return end();
    }
    // Keeps the subtraction below from going before the message's start. An M3 of nothing but its
    // type has 4 + 1 = 5 bytes, less than the authenticator's 4 + 8 = 12, and is refused.
    if (message.size() < last_attribute_size)
        return refuse(no_error);
    // The authenticator is the last attribute and covers the message sent before as well as
    // everything in front of itself. For M3 that is M2 and then M3 without its last 12 bytes. M1
    // was dealt with above, as there are no keys until it is answered.
    bytes covered(message.begin(), message.end() - last_attribute_size);
    if (value_of(received, WPS_AUTHENTICATOR) !=
        hmac(authentication_key_, last_message_ + covered, authenticator_size))
        return refuse(no_error);
    // Has to be set before the answer is built, because the answer's authenticator covers this
    // message.
    last_message_ = message;
    bytes guest_nonce = attribute(WPS_ENROLLEE_NONCE, guest_nonce_);
    if (awaited_ == m3) {
        answer_m3(received);
    } else if (awaited_ == m5) {
        // The second secret leaves only after the first half of the PIN is proven, and the
        // networks only after the second.
        if (!proves_half(received, 0))
            return refuse(wrong_password);
        awaited_ = m7;
        send(op_message,
             authentic(head(m6) + guest_nonce + encrypt(attribute(WPS_R_SNONCE2, secret_[1]))));
    } else if (awaited_ == m7) {
        if (!proves_half(received, 1))
            return refuse(wrong_password);
        awaited_ = done;
        // One credential for each network: the point's own first, then the others in the order of
        // tell_also().
        bytes settings = credential(given_);
        for (const network &other : others_)
            settings = settings + credential(other);
        send(op_message, authentic(head(m8) + guest_nonce + encrypt(settings)));
    }
}

bytes wps_registrar::password_id() const
{
    return number(is_button_ ? password_of_button : password_of_device, 2);
}

bytes wps_registrar::credential(const network &told) const
{
    return attribute(WPS_CREDENTIAL,
                     attribute(WPS_NETWORK_INDEX, {1}) + attribute(WPS_SSID, text(told.name)) +
                         attribute(WPS_AUTH_TYPE, number(auth_wpa2, 2)) +
                         attribute(WPS_ENCR_TYPE, number(cipher_aes, 2)) +
                         attribute(WPS_NETWORK_KEY, text(told.passphrase)) +
                         attribute(WPS_MAC_ADDR, bytes(guest_.begin(), guest_.end())));
}

void wps_registrar::answer_m1(const attributes &received, const bytes &message)
{
    // Stored before the kind of password is compared, because M2D has to name both nonces too.
    guest_nonce_ = value_of(received, WPS_ENROLLEE_NONCE);
    guest_key_ = value_of(received, WPS_PUBLIC_KEY);
    nonce_ = random_bytes(nonce_size);
    if (value_of(received, WPS_DEV_PASSWORD_ID) != password_id())
        return answer_with_m2d();
    // One byte shorter than the prime, so the exponent is below it without any reduction.
    bytes private_key = random_bytes(prime_size - 1);
    key_ = power(generator, private_key);
    bytes shared = power(guest_key_, private_key), digest(hash_size);
    EVP_Digest(shared.data(), shared.size(), digest.data(), nullptr, EVP_sha256(), nullptr);
    // Both nonces go in, so every exchange has its own keys. The address is the one M1 names, not
    // the one in the Ethernet header.
    bytes seed = hmac(digest, guest_nonce_ + value_of(received, WPS_MAC_ADDR) + nonce_);
    bytes keys;
    // Each round gives 32 bytes and differs in its counter, which starts at 1. Three rounds make
    // 96 bytes, enough for the 80 that are announced in the hashed text.
    for (unsigned i = 1; i <= 3; ++i)
        keys = keys + hmac(seed, number(i, 4) + text("Wi-Fi Easy and Secure Key Derivation") +
                                     number(derived_bits, 4));
    auto wrapping_key = keys.begin() + authentication_key_size;
    authentication_key_.assign(keys.begin(), wrapping_key);
    wrapping_key_.assign(wrapping_key, wrapping_key + wrapping_key_size);
    // The authenticator of M2 covers M1, so this comes before authentic().
    last_message_ = message;
    awaited_ = m3;
    send(op_message,
         authentic(head(m2) + attribute(WPS_ENROLLEE_NONCE, guest_nonce_) +
                   attribute(WPS_REGISTRAR_NONCE, nonce_) + attribute(WPS_UUID_R, registrar_uuid) +
                   attribute(WPS_PUBLIC_KEY, key_) + abilities(password_id())));
}

// The guest comes with another kind of password. Whatever it answers, it is sent away.
void wps_registrar::answer_with_m2d()
{
    awaited_ = nack;
    send(op_message, head(m2d) + attribute(WPS_ENROLLEE_NONCE, guest_nonce_) +
                         attribute(WPS_REGISTRAR_NONCE, nonce_) +
                         attribute(WPS_UUID_R, registrar_uuid) + abilities(password_id()) +
                         version_2);
}

void wps_registrar::answer_m3(const attributes &received)
{
    // The guest is bound to these hashes before it sees any secret of the registrar's;
    // proves_half() compares with them at M5 and M7.
    promised_[0] = value_of(received, WPS_E_HASH1);
    promised_[1] = value_of(received, WPS_E_HASH2);
    // New for each M3. M4 commits to both by their hashes but reveals only the first.
    for (bytes &secret : secret_)
        secret = random_bytes(secret_size);
    awaited_ = m5;
    send(op_message, authentic(head(m4) + attribute(WPS_ENROLLEE_NONCE, guest_nonce_) +
                               attribute(WPS_R_HASH1, hash(secret_[0], 0)) +
                               attribute(WPS_R_HASH2, hash(secret_[1], 1)) +
                               encrypt(attribute(WPS_R_SNONCE1, secret_[0]))));
}

// What can't be deciphered, or lacks the secret, counts as an empty secret. A hash always has 32
// bytes, so a promise that was missing in M3, and is empty, never matches.
bool wps_registrar::proves_half(const attributes &received, unsigned half) const
{
    attributes settings = decrypt(value_of(received, WPS_ENCR_SETTINGS));
    bytes secret = value_of(settings, half == 0 ? WPS_E_SNONCE1 : WPS_E_SNONCE2);
    return hash(secret, half) == promised_[half];
}

// --- cryptography

bytes wps_registrar::authentic(bytes message) const
{
    // The version goes in before the authenticator is computed, since that must cover it and stay
    // last. `last_message_` must still hold the guest's message, so this is called before send()
    // replaces it.
    message = std::move(message) + version_2;
    return message + attribute(WPS_AUTHENTICATOR, hmac(authentication_key_, last_message_ + message,
                                                       authenticator_size));
}

bytes wps_registrar::encrypt(bytes settings) const
{
    // The HMAC is of the settings alone, before it is added to them. In M6 that is 20 bytes and 12
    // more, 32 in all, which become 48 enciphered.
    settings = settings + attribute(WPS_KEY_WRAP_AUTH,
                                    hmac(authentication_key_, settings, authenticator_size));
    // New for each attribute and put in front in the clear, where decrypt() finds it.
    bytes iv = random_bytes(cipher_block);
    return attribute(WPS_ENCR_SETTINGS, iv + aes(wrapping_key_, iv, settings, true));
}

wps_registrar::attributes wps_registrar::decrypt(const bytes &settings) const
{
    // The least there can be is the IV and one block, 32 bytes.
    if (settings.size() < 2 * cipher_block)
        return {};
    auto enciphered = settings.begin() + cipher_block;
    bytes iv(settings.begin(), enciphered), rest(enciphered, settings.end());
    return read(aes(wrapping_key_, iv, rest, false));
}

// The guest's key comes before the registrar's in the hashes of both ends, so the same function
// makes the registrar's and checks the guest's. The PIN must have all eight characters, or the
// second half can't be taken.
bytes wps_registrar::hash(const bytes &secret, unsigned half) const
{
    bytes half_key = hmac(authentication_key_,
                          text(pin_.substr(half * half_pin_size, half_pin_size)), half_key_size);
    return hmac(authentication_key_, secret + half_key + guest_key_ + key_);
}

// --- the operator

void add_wps_verb(printer_operator &person, wps_registrar &registrar)
{
    // The verb keeps a reference to the registrar, which therefore has to outlive its use by the
    // operator.
    person.add({"wps", "[PIN]", "press the WPS button of \"home\", or tell it a guest's PIN",
                [&](printer_operator::arguments words) {
                    using answer = printer_operator::answer;
                    // No word means the button, one word of eight characters is a PIN, and
                    // anything else is refused before it can replace a registration that is open.
                    if (words.size() > 1 ||
                        (words.size() == 1 && words[0].size() != 2 * half_pin_size))
                        return answer{answer::refused};
                    if (words.empty())
                        registrar.press_button();
                    else
                        registrar.tell_pin(words[0]);
                    return answer{answer::done};
                }});
}

}  // namespace machine
