// cartridge_chip.h: the chip on the toner cartridge. Both transfers wait for the I2C bus.
//
//     0x00  identity  the model's name (12 bytes), its yield in pages at 5% coverage (4)
//     0x10  digest    the first 16 bytes of the identity's HMAC-SHA256
//     0x20  counters  toner used (4), sheets (4), of these A4 or Letter (2), A5 (2), B5 or
//                     Executive (2)
//
// Numbers are big-endian. The counters are one write, so a power failure leaves them old or new.
#pragma once

#include <array>
#include <cstdint>

#include "common/base/bytes/byte_reader.h"

// Toner is counted in ten-thousandths of what an A4 page at 5% coverage takes.
constexpr std::uint32_t toner_units_per_page = 10'000;
constexpr std::uint32_t black_dots_per_toner_unit = 174;  // at 600 dpi
constexpr std::uint32_t standard_coverage_percent = 5;

struct cartridge_counters {
    std::uint32_t toner_used = 0;
    std::uint32_t sheets = 0;
    std::uint16_t a4_letter_sheets = 0;
    std::uint16_t a5_sheets = 0;
    std::uint16_t b5_executive_sheets = 0;
};

struct cartridge_record {
    char model[13] = {};
    std::uint32_t yield_pages = 0;
    cartridge_counters counters;
};

// What the maker of genuine cartridges writes beside the identity.
using cartridge_digest = std::array<std::uint8_t, 16>;
cartridge_digest cartridge_sign(byte_span key, byte_span identity);

enum class chip_verdict : std::uint8_t { genuine, absent, foreign };

// Fills the record only for a cartridge whose digest was made with `key`.
chip_verdict cartridge_chip_read(byte_span key, cartridge_record *record);
// Returns 0, or -1 when the chip doesn't answer.
int cartridge_chip_write(const cartridge_counters &counters);

// Opens the chip on the I2C bus, whose driver must have started.
void consumable_init();
