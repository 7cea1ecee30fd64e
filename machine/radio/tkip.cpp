#include "machine/radio/tkip.h"

#include <algorithm>
#include <bit>

#include "common/base/bytes/byte_reader.h"

namespace machine {
namespace {

// --- the S-box: each value of AES's, multiplied by 2 and by 3

constexpr std::uint8_t times_2(std::uint8_t value)
{
    return static_cast<std::uint8_t>(value << 1 ^ (value & 0x80 ? 0x1B : 0));
}

// 3 generates all values but 0, so its powers and their inverses are found together.
constexpr std::array<std::uint16_t, 256> make_boxes()
{
    std::array<std::uint16_t, 256> boxes{};
    auto store = [&](std::uint8_t value, std::uint8_t inverse) {
        std::uint8_t box = 0x63;
        for (int turn = 0; turn < 5; ++turn)
            box ^= std::rotl(inverse, turn);
        std::uint8_t twice = times_2(box);
        boxes[value] = static_cast<std::uint16_t>(twice << 8 | (twice ^ box));
    };
    store(0, 0);
    std::uint8_t powers[255] = {1};
    for (int i = 1; i < 255; ++i)
        powers[i] = powers[i - 1] ^ times_2(powers[i - 1]);
    for (int i = 0; i < 255; ++i)
        store(powers[i], powers[(255 - i) % 255]);
    return boxes;
}

constexpr std::array<std::uint16_t, 256> boxes = make_boxes();

std::uint16_t substitute(std::uint16_t value)
{
    return boxes[value & 0xFF] ^ std::rotl(boxes[value >> 8], 8);
}

std::uint16_t word(std::uint8_t high, std::uint8_t low)
{
    return static_cast<std::uint16_t>(high << 8 | low);
}

using words_5 = std::array<std::uint16_t, 5>;

// Mixes the key with the transmitter and the counter's upper 32 bits.
words_5 first_phase(frame_view key, const mac_address &from, std::uint32_t high_counter)
{
    words_5 mixed{static_cast<std::uint16_t>(high_counter),
                  static_cast<std::uint16_t>(high_counter >> 16), word(from[1], from[0]),
                  word(from[3], from[2]), word(from[5], from[4])};
    for (unsigned round = 0; round < 8; ++round) {
        unsigned first = 2 * (round & 1);  // odd rounds take the odd words of the key
        for (unsigned i = 0; i < 5; ++i) {
            unsigned at = (4 * i + first) % 16;
            mixed[i] += substitute(mixed[(i + 4) % 5] ^ word(key[at + 1], key[at]));
        }
        mixed[4] += round;
    }
    return mixed;
}

}  // namespace

rc4_key tkip_mix(frame_view temporal_key, const mac_address &transmitter, std::uint64_t counter)
{
    auto low = static_cast<std::uint16_t>(counter);
    words_5 first =
        first_phase(temporal_key, transmitter, static_cast<std::uint32_t>(counter >> 16));
    std::array<std::uint16_t, 6> mixed{first[0], first[1],
                                       first[2], first[3],
                                       first[4], static_cast<std::uint16_t>(first[4] + low)};
    auto key_word = [&](unsigned i) { return word(temporal_key[2 * i + 1], temporal_key[2 * i]); };
    for (unsigned i = 0; i < 6; ++i)
        mixed[i] += substitute(mixed[(i + 5) % 6] ^ key_word(i));
    mixed[0] += std::rotr<std::uint16_t>(mixed[5] ^ key_word(6), 1);
    mixed[1] += std::rotr<std::uint16_t>(mixed[0] ^ key_word(7), 1);
    for (unsigned i = 2; i < 6; ++i)
        mixed[i] += std::rotr(mixed[i - 1], 1);

    // The second byte keeps away from the weak keys of RC4.
    auto high_byte = static_cast<std::uint8_t>(low >> 8);
    rc4_key key{high_byte, static_cast<std::uint8_t>((high_byte | 0x20) & 0x7F),
                static_cast<std::uint8_t>(low),
                static_cast<std::uint8_t>((mixed[5] ^ key_word(0)) >> 1)};
    for (unsigned i = 0; i < 6; ++i) {
        key[4 + 2 * i] = static_cast<std::uint8_t>(mixed[i]);
        key[5 + 2 * i] = static_cast<std::uint8_t>(mixed[i] >> 8);
    }
    return key;
}

michael_code michael(frame_view key, frame_view message)
{
    byte_reader key_in{key};
    std::uint32_t left = key_in.le32(), right = key_in.le32();
    // A mark follows the message, and 4 to 7 zeros, up to a whole word.
    bytes padded = copy_of(message);
    padded.push_back(0x5A);
    padded.resize((padded.size() + 4 + 3) / 4 * 4);
    for (byte_reader in{padded}; in.left() > 0;) {
        left ^= in.le32();
        right ^= std::rotl(left, 17);
        left += right;
        right ^= (left & 0xFF00FF00) >> 8 | (left & 0x00FF00FF) << 8;
        left += right;
        right ^= std::rotl(left, 3);
        left += right;
        right ^= std::rotr(left, 2);
        left += right;
    }
    michael_code code;
    for (unsigned i = 0; i < 4; ++i) {
        code[i] = static_cast<std::uint8_t>(left >> 8 * i);
        code[4 + i] = static_cast<std::uint8_t>(right >> 8 * i);
    }
    return code;
}

}  // namespace machine
