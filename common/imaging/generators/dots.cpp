/*
 * Packs and unpacks dots in memory that belongs to the caller, and keeps no state between calls.
 * Turning and enlarging go dot by dot through dot_at(), so they are templates on the depth, and
 * with_depth() picks the instance at run time. Laying over moves runs of bits instead, and needs
 * the depth only to turn dots into bits. It keeps what the sheet already holds, while the other
 * two overwrite their destination.
 */
#include "common/imaging/generators/dots.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "kits/board/cpu.h"

namespace {

unsigned bits_of(std::byte value)
{
    return std::to_integer<unsigned>(value);
}

// Reads any dot of a row.
template <std::uint32_t depth>
unsigned dot_at(const std::byte *row, std::uint32_t x)
{
    constexpr std::uint32_t per_byte = 8 / depth;
    // With 2 bits a dot, dot 5 lies in byte 1 and is shifted down by 8 - 2 - 1 * 2 = 4, which
    // leaves bits 5 and 4.
    return bits_of(row[x / per_byte]) >> (8 - depth - x % per_byte * depth) & ((1u << depth) - 1);
}

// The column, or the row, that the dot (x, y) of a turned image comes from:
// start + x * by_x + y * by_y.
struct source_coordinate {
    std::int32_t start, by_x, by_y;
};

template <std::uint32_t depth>
void turn(const dots &image, source_coordinate column, source_coordinate row, const dots &turned)
{
    constexpr std::int32_t per_byte = 8 / depth;
    auto width = static_cast<std::int32_t>(turned.width);
    // Column by column of bytes, so that a quarter turn reads along a few rows.
    for (std::int32_t left = 0; left < width; left += per_byte) {
        std::int32_t count = std::min(per_byte, width - left);
        for (std::int32_t y = 0; y < static_cast<std::int32_t>(turned.rows); ++y) {
            std::int32_t from_x = column.start + left * column.by_x + y * column.by_y;
            std::int32_t from_y = row.start + left * row.by_x + y * row.by_y;
            unsigned packed = 0;
            for (std::int32_t i = 0; i < count; ++i) {
                packed =
                    packed << depth |
                    dot_at<depth>(image.data + static_cast<std::uint32_t>(from_y) * image.row_bytes,
                                  static_cast<std::uint32_t>(from_x));
                // One dot to the right in the turned image is one step along a column of the
                // source in a quarter turn. The last step may lead to -1, which is never read.
                from_x += column.by_x;
                from_y += row.by_x;
            }
            // A last byte that isn't full keeps its dots in the highest bits: 21 dots of 1 bit
            // leave 5, which move up by 3.
            packed <<= (per_byte - count) * static_cast<std::int32_t>(depth);
            turned.data[static_cast<std::uint32_t>(y) * turned.row_bytes +
                        static_cast<std::uint32_t>(left / per_byte)] = std::byte(packed);
        }
        cpu_relax();
    }
}

// Writes the dots from `first` on of an enlarged row.
template <std::uint32_t depth>
void enlarge_row(const std::byte *row, std::uint32_t factor, std::uint32_t first, std::byte *to,
                 std::uint32_t count)
{
    constexpr std::uint32_t per_byte = 8 / depth;
    // The part may begin amid the copies of a dot: `first` 13 with factor 3 starts at dot 4 with
    // one copy already passed, so two more follow.
    std::uint32_t x = first / factor, repeated = first % factor;
    unsigned packed = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        // Never cleared: older dots move up past bit 7, and the conversion to a byte cuts them
        // off.
        packed = packed << depth | dot_at<depth>(row, x);
        if (++repeated == factor) {
            repeated = 0;
            ++x;
        }
        if (i % per_byte == per_byte - 1)
            to[i / per_byte] = std::byte(packed);
    }
    if (std::uint32_t rest = count % per_byte; rest != 0)
        to[count / per_byte] = std::byte(packed << (per_byte - rest) * depth);
}

// Calls `kernel` with the depth as a constant.
void with_depth(std::uint32_t depth, auto kernel)
{
    // The depth can't be deduced from arguments, so the kernel's call operator is named with it.
    // For other depths no kernel runs.
    switch (depth) {
    case 1:
        return kernel.template operator()<1>();
    case 2:
        return kernel.template operator()<2>();
    case 4:
        return kernel.template operator()<4>();
    case 8:
        return kernel.template operator()<8>();
    default:
        DBG_ASSERT_VALUE(0, depth);
    }
}

// Ors `count` bits of `from`, from bit `from_bit` on, into those of `to` from bit `to_bit` on.
void add_bits(std::byte *to, std::uint32_t to_bit, const std::byte *from, std::uint32_t from_bit,
              std::uint32_t count)
{
    to += to_bit / 8;
    from += from_bit / 8;
    to_bit %= 8;
    from_bit %= 8;
    while (count != 0) {
        // As many bits as the first byte of `to` still takes.
        std::uint32_t taken = std::min(8 - to_bit, count);
        unsigned bits = bits_of(from[0]) << 8;
        // The second byte is read only when the bits reach into it, so nothing behind the last
        // wanted bit's byte is touched.
        if (from_bit + taken > 8)
            bits |= bits_of(from[1]);
        bits = bits >> (16 - from_bit - taken) & ((1u << taken) - 1);
        *to++ |= std::byte(bits << (8 - to_bit - taken));
        from_bit += taken;
        from += from_bit / 8;
        from_bit %= 8;
        to_bit = 0;
        count -= taken;
    }
}

}  // namespace

dots dots_of_size(std::uint32_t width, std::uint32_t rows, std::uint32_t depth)
{
    // Rounded up to whole bytes: 37 dots of 2 bits are 74 bits, so 10 bytes. The data pointer
    // stays null for the caller to set.
    return {.width = width, .rows = rows, .depth = depth, .row_bytes = (width * depth + 7) / 8};
}

void dots_lay_over(const dots &sheet, const dots &image, std::int32_t x, std::int32_t y)
{
    DBG_ASSERT(sheet.depth == image.depth);
    auto end = [](std::uint32_t sheet_end, std::uint32_t image_end, std::int32_t at) {
        return std::min(static_cast<std::int32_t>(sheet_end),
                        at + static_cast<std::int32_t>(image_end));
    };
    // Signed, since x and y may be negative. An image 19 wide at x = -7 covers columns 0 to 11 of
    // the sheet, starting from its own dot 7.
    std::int32_t left = std::max(x, 0), right = end(sheet.width, image.width, x);
    std::int32_t top = std::max(y, 0), bottom = end(sheet.rows, image.rows, y);
    // A negative difference would become a huge unsigned count. Rows need no such check, as their
    // loop then doesn't run.
    if (left >= right)
        return;
    auto bits = [&](std::int32_t count) { return static_cast<std::uint32_t>(count) * sheet.depth; };
    for (std::int32_t row = top; row < bottom; ++row)
        add_bits(sheet.data + static_cast<std::uint32_t>(row) * sheet.row_bytes, bits(left),
                 image.data + static_cast<std::uint32_t>(row - y) * image.row_bytes, bits(left - x),
                 bits(right - left));
}

void dots_turn(const dots &image, unsigned quarters, const dots &turned)
{
    auto last_column = static_cast<std::int32_t>(image.width) - 1;
    auto last_row = static_cast<std::int32_t>(image.rows) - 1;
    // After one quarter the upper left dot comes from column 0 of the last row, so the lower left
    // corner has moved up.
    const struct {
        source_coordinate column, row;
    } turns[] = {
        // By the number of quarters.
        {{0, 1, 0}, {0, 0, 1}},
        {{0, 0, 1}, {last_row, -1, 0}},
        {{last_column, -1, 0}, {last_row, 0, -1}},
        {{last_column, 0, -1}, {0, 1, 0}},
    };
    const auto &chosen = turns[quarters % 4];
    DBG_ASSERT(turned.width == (quarters % 2 ? image.rows : image.width) &&
               turned.rows == (quarters % 2 ? image.width : image.rows));
    with_depth(image.depth,
               [&]<std::uint32_t depth> { turn<depth>(image, chosen.column, chosen.row, turned); });
}

void dots_enlarge(const dots &image, std::uint32_t factor, std::uint32_t left, std::uint32_t top,
                  const dots &part)
{
    std::uint32_t enlarged_width = image.width * factor;
    // An image 23 wide, enlarged by 3, has 69 columns: from 60 on 9 are left, and from 95 on none,
    // where the subtraction would wrap around.
    std::uint32_t count = left < enlarged_width ? std::min(part.width, enlarged_width - left) : 0;
    // enlarge_row() writes only the bytes that `count` reaches, and the loop ends at the image's
    // last row. The rest stays white through this.
    std::fill_n(part.data, part.size(), std::byte{0});
    for (std::uint32_t y = 0; y < part.rows; ++y) {
        std::uint32_t from = (top + y) / factor;
        if (from >= image.rows)
            return;
        std::byte *row = part.data + y * part.row_bytes;
        // Rows from the same source row are copied from the one above. The first has none above
        // it, so it is drawn even when `top` falls amid the copies.
        if (y != 0 && (top + y) % factor != 0)
            std::copy_n(row - part.row_bytes, part.row_bytes, row);
        else
            with_depth(image.depth, [&]<std::uint32_t depth> {
                enlarge_row<depth>(image.data + from * image.row_bytes, factor, left, row, count);
            });
    }
    cpu_relax();
}
