/*
 * Reads, verifies and updates the record that a cartridge carries on an I2C chip. The chip holds
 * the identity, a digest of it made with a key, and then the counters. consumable_init() must run
 * first, since it opens the handle that reading and writing share.
 */
#include "common/print/toner/cartridge_chip.h"

#include <algorithm>

#include <openssl/crypto.h>
#include <openssl/hmac.h>

#include "common/base/bytes/byte_writer.h"
#include "common/base/debug/assert.h"
#include "common/devices/i2c/i2c.h"
#include "kits/board/cpu.h"
#include "ports/openssl/openssl_port.h"

namespace {

constexpr std::uint32_t device_address = 0x50;  // with the read/write bit
constexpr std::uint32_t address_size = 1;

constexpr std::uint32_t identity_size = 16;
// Two numbers of four bytes and three of two: 4 + 4 + 2 + 2 + 2. Reading and writing must both
// keep to this layout.
constexpr std::uint32_t counters_size = 14;
constexpr std::uint32_t counters_address = identity_size + sizeof(cartridge_digest);
constexpr std::uint32_t chip_size = counters_address + counters_size;

i2c_handle_t *chip;

}  // namespace

cartridge_digest cartridge_sign(byte_span key, byte_span identity)
{
    openssl_port_init();
    std::uint8_t code[EVP_MAX_MD_SIZE];
    const bool is_made = HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()),
                              identity.data(), identity.size(), code, nullptr);
    DBG_ASSERT(is_made);
    cartridge_digest digest;
    // HMAC-SHA256 makes 32 bytes, of which the digest keeps as many as it has room for, from the
    // front.
    std::copy_n(code, digest.size(), digest.begin());
    return digest;
}

chip_verdict cartridge_chip_read(byte_span key, cartridge_record *record)
{
    // i2c_read_addr() needs whole cache lines.
    alignas(cpu_cache_line_size) static std::uint8_t content[2 * cpu_cache_line_size];
    static_assert(chip_size <= sizeof content);
    // Any failed read counts as an absent chip. `record` is left untouched then, and also for a
    // foreign one.
    if (i2c_read_addr(chip, content, 0, chip_size) < 0)
        return chip_verdict::absent;
    byte_reader in{content};
    byte_span identity = in.bytes(identity_size);
    const cartridge_digest expected = cartridge_sign(key, identity);
    // The digest covers only the identity, so the counters can change without a new one.
    // CRYPTO_memcmp() takes equally long wherever the first difference is.
    if (CRYPTO_memcmp(expected.data(), in.bytes(expected.size()).data(), expected.size()) != 0)
        return chip_verdict::foreign;

    *record = {};
    byte_reader identity_in{identity};
    // Leaves the last byte of `model`, zeroed above, to end the string.
    identity_in.text(sizeof record->model - 1).copy(record->model, sizeof record->model - 1);
    record->yield_pages = identity_in.be32();
    // Elements in braces are evaluated from left to right, so these reads follow the order on the
    // chip.
    record->counters = {.toner_used = in.be32(),
                        .sheets = in.be32(),
                        .a4_letter_sheets = in.be16(),
                        .a5_sheets = in.be16(),
                        .b5_executive_sheets = in.be16()};
    return chip_verdict::genuine;
}

int cartridge_chip_write(const cartridge_counters &counters)
{
    std::uint8_t bytes[counters_size];
    byte_writer out{bytes};
    out.be32(counters.toner_used);
    out.be32(counters.sheets);
    out.be16(counters.a4_letter_sheets);
    out.be16(counters.a5_sheets);
    out.be16(counters.b5_executive_sheets);
    // Starts behind the identity and the digest, which stay as they are.
    return i2c_write_addr(chip, bytes, counters_address, sizeof bytes) < 0 ? -1 : 0;
}

void consumable_init()
{
    int result = i2c_open(device_address, address_size, &chip);
    DBG_ASSERT(result == 0);
}
