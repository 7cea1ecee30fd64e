/*
 * Works out once per scan which stretches of a sensor row move where, then applies that plan to
 * each row. chipgap_set_params changes only the gap positions;
 * chipgap_precalculate_segment_positions turns them into two parallel tables, and the row
 * functions copy by these tables and compute the pixel before each segment but the first. All of
 * it shares the one `chipgap` record, so the plan must be made after the parameters are set and
 * before the first row, and again when either the margins or the depth change.
 */
#include "common/scan/pipeline/chipgap.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "common/base/debug/assert.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr std::int32_t MAX_SEGMENTS = 20;
constexpr std::uint32_t most_pixels = 65536;

struct chipgap_segment {
    std::int32_t start_pixel, num_pixels, start_byte, num_bytes;
};

struct {
    std::uint32_t first_gap = 429;
    std::uint32_t segsize = 432;
    // Segment i of a row from the sensor becomes segment i of the new row.
    chipgap_segment src_segment[MAX_SEGMENTS], dst_segment[MAX_SEGMENTS];
    std::int32_t num_segments = 0;
} chipgap;

// Sets pixel positions only. The byte fields stay 0 until the end of
// chipgap_precalculate_segment_positions, which knows the depth.
void add_segment(std::int32_t from, std::int32_t to, std::int32_t pixels)
{
    DBG_ASSERT_TEXT("num_segments < MAX_SEGMENTS", chipgap.num_segments < MAX_SEGMENTS);
    chipgap.src_segment[chipgap.num_segments] = {.start_pixel = from, .num_pixels = pixels};
    chipgap.dst_segment[chipgap.num_segments] = {.start_pixel = to, .num_pixels = pixels};
    ++chipgap.num_segments;
}

// Returns the distance from `left` to the first gap at or after it. With gaps at 429, 861 and so
// on, a left of 500 lies 71 beyond the first, so the next is 432 - 71 = 361 pixels on.
std::uint32_t find_first_gap(std::uint32_t left)
{
    if (chipgap.first_gap >= left)
        return chipgap.first_gap - left;
    // Also keeps the remainder below from dividing by zero.
    if (chipgap.segsize == 0)
        return most_pixels;  // there is but one gap, and it lies outside
    const std::uint32_t beyond = (left - chipgap.first_gap) % chipgap.segsize;
    return beyond == 0 ? 0 : chipgap.segsize - beyond;
}

// The rows must not overlap, since memcpy copies between them and segments move towards the end.
// `pixel` must match the depth that the byte positions were computed for.
template <typename pixel>
void interpolate_row(const std::uint8_t *src_row, std::uint8_t *dst_row,
                     std::uint32_t dst_row_bytes)
{
    for (std::int32_t i = 0; i < chipgap.num_segments; ++i) {
        const chipgap_segment &from = chipgap.src_segment[i], &to = chipgap.dst_segment[i];
        DBG_ASSERT_TEXT("dst_row+ds+dst_segment[i].num_bytes <= endptr",
                        static_cast<std::uint32_t>(to.start_byte + to.num_bytes) <= dst_row_bytes);
        // The length is the new segment's: the last one is shorter than its source, and that is
        // where the end of the row is cut off.
        std::memcpy(dst_row + to.start_byte, src_row + from.start_byte,
                    static_cast<std::size_t>(to.num_bytes));
    }
    auto *out = reinterpret_cast<pixel *>(dst_row);
    for (std::int32_t i = 1; i < chipgap.num_segments; ++i) {
        pixel *gap = out + chipgap.dst_segment[i].start_pixel - 1;
        // A row that begins right at a gap has an empty first segment, so its first pixel has no
        // left neighbour and takes the value of the right one. The sum has 32 bits, so two 16-bit
        // pixels can't overflow it; the mean is rounded down: 10 and 13 give 11.
        const std::uint32_t after = gap[1], before = gap == out ? after : gap[-1];
        *gap = static_cast<pixel>((before + after) >> 1);
    }
}

void dump(std::span<const chipgap_segment> segments)
{
    for (const auto &[start_pixel, num_pixels, start_byte, num_bytes] : segments)
        scanlog_print1("%d %d %d %d, ", start_pixel, num_pixels, start_byte, num_bytes);
    scanlog_print1("\n");
}

}  // namespace

SCANERR chipgap_set_params(std::uint32_t first_gap, std::uint32_t segsize)
{
    // Both values are checked before either is stored, so a refused call leaves the old pair in
    // place.
    if (first_gap > most_pixels || segsize > most_pixels)
        return SCANERR_INVALID_PARAM;
    chipgap.first_gap = first_gap;
    chipgap.segsize = segsize;
    return SCANERR_NONE;
}

void chipgap_get_params(std::uint32_t &first_gap, std::uint32_t &segsize)
{
    first_gap = chipgap.first_gap;
    segsize = chipgap.segsize;
}

void chipgap_precalculate_segment_positions(std::uint32_t left, std::uint32_t right,
                                            std::uint32_t bits_per_pixel)
{
    scanlog_print2("%s left=%d right=%d bpp=%d first_gap=%d segsize=%d\n", __func__, left, right,
                   bits_per_pixel, chipgap.first_gap, chipgap.segsize);
    DBG_ASSERT_TEXT("pic_right_margin > pic_left_margin+4", right > left + 4);
    DBG_ASSERT(bits_per_pixel == 8 || bits_per_pixel == 16);
    const auto width = static_cast<std::int32_t>(right - left + 1);
    const auto pixel_pos = static_cast<std::int32_t>(find_first_gap(left));
    scanlog_print2("%s pixel_pos=%d\n", __func__, pixel_pos);

    chipgap.num_segments = 0;
    add_segment(0, 0, pixel_pos);
    const auto chip = static_cast<std::int32_t>(chipgap.segsize ? chipgap.segsize : most_pixels);
    // The target moves one pixel further than the source each time, which leaves the hole for the
    // gap. For pixels 0 to 999 with the default gaps, the segments go from 0 to 0, 429 to 430 and
    // 861 to 863.
    for (std::int32_t from = pixel_pos, to = pixel_pos + 1; to < width;
         from += chip, to += chip + 1)
        add_segment(from, to, chip);

    // The last one ends with the row.
    const std::int32_t last = chipgap.num_segments - 1;
    // In that example the last segment has 139 pixels in the source but 137 in the new row, so two
    // are lost for two gaps.
    chipgap.src_segment[last].num_pixels = width - chipgap.src_segment[last].start_pixel;
    chipgap.dst_segment[last].num_pixels = width - chipgap.dst_segment[last].start_pixel;
    const auto bytes = static_cast<std::int32_t>(bits_per_pixel / 8);
    // Converts the whole tables, entries left from an earlier plan included; the row functions
    // stop at num_segments.
    for (auto &table : {std::span{chipgap.src_segment}, std::span{chipgap.dst_segment}}) {
        for (chipgap_segment &segment : table) {
            segment.start_byte = segment.start_pixel * bytes;
            segment.num_bytes = segment.num_pixels * bytes;
        }
    }
}

void chipgap_interpolate_row_8(const std::uint8_t *src_row, std::uint8_t *dst_row,
                               std::uint32_t dst_row_bytes)
{
    interpolate_row<std::uint8_t>(src_row, dst_row, dst_row_bytes);
}

void chipgap_interpolate_row_16(const std::uint8_t *src_row, std::uint8_t *dst_row,
                                std::uint32_t dst_row_bytes)
{
    interpolate_row<std::uint16_t>(src_row, dst_row, dst_row_bytes);
}

void chipgap_dump_segments()
{
    const auto count = static_cast<std::size_t>(chipgap.num_segments);
    dump(std::span{chipgap.src_segment}.first(count));
    dump(std::span{chipgap.dst_segment}.first(count));
}
