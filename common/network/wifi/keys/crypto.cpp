/*
 * Puts libcrypto's digests, MACs, AES modes and RC4 behind functions that take spans. The digests
 * and MACs go through the templates digest_of and hmac, the AES functions through run_cipher,
 * which reports failure as an empty optional. crypto_prf calls crypto_hmac_sha1 repeatedly to
 * stretch a key to the length of its output. No state stays behind after a call, so the functions
 * need no order.
 */
#include "common/network/wifi/keys/crypto.h"

#define OPENSSL_SUPPRESS_DEPRECATED  // plain RC4, which the newer interface has in a plug-in only
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rc4.h>

#include <algorithm>
#include <memory>

#include "common/base/debug/assert.h"
#include "common/base/text/str.h"
#include "kits/board/entropy.h"

namespace {

using bytes = std::vector<std::uint8_t>;

constexpr int psk_iterations = 4096;
constexpr std::size_t block_size = 16, wrap_block = 8;
constexpr std::size_t psk_digits = 64;
constexpr std::size_t skipped_key_stream = 256;

// The caller must pair Digest with `kind`: libcrypto writes as many bytes as `kind` gives, 20 for
// SHA-1 and 32 for SHA-256, and isn't told the size of the array.
template <typename Digest>
Digest digest_of(const EVP_MD *kind, byte_span data)
{
    Digest digest;
    DBG_ASSERT(EVP_Digest(data.data(), data.size(), digest.data(), nullptr, kind, nullptr) == 1);
    return digest;
}

template <typename Digest>
Digest hmac(const EVP_MD *kind, byte_span key, byte_span data)
{
    Digest digest;
    DBG_ASSERT(HMAC(kind, key.data(), static_cast<int>(key.size()), data.data(), data.size(),
                    digest.data(), nullptr));
    return digest;
}

struct cipher_free {
    void operator()(EVP_CIPHER_CTX *context) const { EVP_CIPHER_CTX_free(context); }
};

// Nothing when the text can't be deciphered.
std::optional<bytes> run_cipher(const EVP_CIPHER *kind, const crypto_key &key,
                                const std::uint8_t *iv, byte_span in, bool encrypt)
{
    std::unique_ptr<EVP_CIPHER_CTX, cipher_free> context{EVP_CIPHER_CTX_new()};
    DBG_ASSERT(context);
    // The wrap ciphers refuse to initialise without this flag, so it comes before
    // EVP_CipherInit_ex.
    EVP_CIPHER_CTX_set_flags(context.get(), EVP_CIPHER_CTX_FLAG_WRAP_ALLOW);
    // Room for the most that a text grows: CBC's padding adds up to 16 bytes, key wrap 8.
    bytes out(in.size() + block_size);
    int length = 0, last = 0;
    if (EVP_CipherInit_ex(context.get(), kind, nullptr, key.data(), iv, encrypt) != 1 ||
        EVP_CipherUpdate(context.get(), out.data(), &length, in.data(),
                         static_cast<int>(in.size())) != 1 ||
        length < 0 || EVP_CipherFinal_ex(context.get(), out.data() + length, &last) != 1)
        return std::nullopt;
    // The size is known only after the final step, which handles CBC's padding: 17 bytes become
    // 32, and deciphering these gives 17 again.
    out.resize(static_cast<std::size_t>(length + last));
    return out;
}

}  // namespace

crypto_sha1_digest crypto_sha1(byte_span data)
{
    return digest_of<crypto_sha1_digest>(EVP_sha1(), data);
}

crypto_sha256_digest crypto_sha256(byte_span data)
{
    return digest_of<crypto_sha256_digest>(EVP_sha256(), data);
}

crypto_md5_mac crypto_hmac_md5(byte_span key, byte_span data)
{
    return hmac<crypto_md5_mac>(EVP_md5(), key, data);
}

crypto_sha1_digest crypto_hmac_sha1(byte_span key, byte_span data)
{
    return hmac<crypto_sha1_digest>(EVP_sha1(), key, data);
}

crypto_sha256_digest crypto_hmac_sha256(byte_span key, byte_span data)
{
    return hmac<crypto_sha256_digest>(EVP_sha256(), key, data);
}

bool crypto_equal(byte_span a, byte_span b)
{
    // The sizes must be compared first, since CRYPTO_memcmp reads a.size() bytes from both.
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

void crypto_random(std::span<std::uint8_t> out)
{
    std::ranges::generate(out, [] { return static_cast<std::uint8_t>(board_random_word()); });
}

void crypto_prf(byte_span key, std::string_view label, byte_span data, std::span<std::uint8_t> out)
{
    bytes text{label.begin(), label.end()};
    text.push_back(0);
    text.insert(text.end(), data.begin(), data.end());
    text.push_back(0);  // counts the blocks
    // Each turn hashes the same text with the next counter. 64 bytes take four digests, the last
    // of which gives only 4 bytes. The counter is a single byte, so output past 256 blocks, or
    // 5120 bytes, would repeat.
    while (!out.empty()) {
        crypto_sha1_digest block = crypto_hmac_sha1(key, text);
        std::size_t length = std::min(out.size(), block.size());
        std::copy_n(block.begin(), length, out.begin());
        out = out.subspan(length);
        ++text.back();
    }
}

crypto_psk crypto_psk_of(std::string_view passphrase, byte_span ssid)
{
    crypto_psk psk{};
    // A passphrase of WPA has at most 63 characters, so the length alone tells it from a key in
    // digits. Each pair gives one byte: "1f" becomes 0x1F.
    if (passphrase.size() == psk_digits) {
        for (std::size_t i = 0; i < psk.size(); ++i)
            psk[i] = static_cast<std::uint8_t>(hex_digit_value(passphrase[2 * i]) << 4 |
                                               hex_digit_value(passphrase[2 * i + 1]));
        return psk;
    }
    DBG_ASSERT(PKCS5_PBKDF2_HMAC(passphrase.data(), static_cast<int>(passphrase.size()),
                                 ssid.data(), static_cast<int>(ssid.size()), psk_iterations,
                                 EVP_sha1(), static_cast<int>(psk.size()), psk.data()) == 1);
    return psk;
}

bool crypto_can_wrap(std::size_t size)
{
    return size % wrap_block == 0 && size >= 2 * wrap_block;
}

std::optional<bytes> crypto_wrap(const crypto_key &key, byte_span plain)
{
    if (!crypto_can_wrap(plain.size()))
        return std::nullopt;
    // Without an IV, libcrypto takes the initial value of the RFC, which unwrapping then checks to
    // notice changes.
    return run_cipher(EVP_aes_128_wrap(), key, nullptr, plain, true);
}

std::optional<bytes> crypto_unwrap(const crypto_key &key, byte_span wrapped)
{
    // Wrapping adds 8 bytes to at least 16, so the shortest wrapped text has 24.
    if (wrapped.size() % wrap_block != 0 || wrapped.size() < 3 * wrap_block)
        return std::nullopt;
    return run_cipher(EVP_aes_128_wrap(), key, nullptr, wrapped, false);
}

bytes crypto_cbc_encrypt(const crypto_key &key, const crypto_key &iv, byte_span plain)
{
    std::optional<bytes> text = run_cipher(EVP_aes_128_cbc(), key, iv.data(), plain, true);
    DBG_ASSERT(text);
    return *text;
}

std::optional<bytes> crypto_cbc_decrypt(const crypto_key &key, const crypto_key &iv, byte_span text)
{
    return run_cipher(EVP_aes_128_cbc(), key, iv.data(), text, false);
}

void crypto_rc4_skip(byte_span key, std::span<std::uint8_t> data)
{
    RC4_KEY state;
    RC4_set_key(&state, static_cast<int>(key.size()), key.data());
    std::array<std::uint8_t, skipped_key_stream> skipped{};
    // Enciphering the scratch bytes only moves `state` on by 256 bytes, so the data meets the key
    // stream after them.
    RC4(&state, skipped.size(), skipped.data(), skipped.data());
    RC4(&state, data.size(), data.data(), data.data());
}
