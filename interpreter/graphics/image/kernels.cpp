// Fills a patch at the device's resolution.
//
// A walk gathers the samples of one device row, a byte each. One of three operations then makes
// pixels of them: it packs them to bits, halftones them, or copies them. Along the device's axes
// many rows have the same samples, and those are gathered once.
#include <algorithm>
#include <cstring>

#include "common/base/bytes/byte_order.h"
#include "interpreter/graphics/image/image_state.h"
#include "interpreter/render/blit/rows.h"

namespace {

constexpr DLpixelLayout one_bit{1};

// Rows are counted from the plane's own top, so callers subtract the patch's yMin first. The
// stride is kept in bytes and divided by 4 because the pointer steps in words.
std::uint32_t *row_of(const DLsurfaceData &plane, int y)
{
    return static_cast<std::uint32_t *>(plane.data) + y * (plane.widthBytes / 4);
}

// Sets the pixels from first to last, both included, a word at a time, and leaves other bits as
// they are. For 5 to 40, the first pass masks pixels 5 to 31 of word 0, then x becomes 32 and the
// second masks 32 to 40 in word 1. With last = first - 1 nothing is set.
void set_bits(std::uint32_t *row, int first, int last)
{
    for (int x = first; x <= last; x = (x | 31) + 1)
        row[x >> 5] |= one_bit.leftMask(x) & one_bit.rightMask(std::min(x | 31, last));
}

template <IMGsourceMode mode>
class patch_walk {
public:
    patch_walk(const IMGstate &image, const IMGpatch &pt)
        : mapping(image.mapping), pt(pt), width(pt.device.width()),
          rows(image.pixarray.from(pt.source.yMin)), samples(image.samples.get()),
          indexes(image.indexes.get())
    {
        // The padding of the last word of bits.
        std::fill(samples + width, samples + DLrowBytes(width, 1) * 8, 0);
        // A slanted walk changes both coordinates at every pixel, so it has no use for a table of
        // indexes.
        if (!mapping.isOrthogonal)
            return;
        // Along the axes, the source index of a pixel depends on its place in the row and not on
        // y, so the first device row gives the table for all of them. It holds source lines for a
        // sideways image and columns otherwise.
        IMGposition at = mapping.positionOf(pt.device.xMin, pt.device.yMin);
        for (int i = 0; i < width; ++i, at = at + mapping.perDX)
            indexes[i] = mapping.isSideways ? line_at(at) : column_at(at);
    }

    // Whether each sample of a source row is one pixel, from left to right.
    bool is_unscaled() const { return mapping.isOrthogonal && mapping.perDX.x == IMG_ONE; }

    // The pointer is to the start of the source row, not to the patch's first sample: the caller
    // still has to skip pt.source.xMin.
    const std::uint8_t *source_row(int y) const { return rows[line_at(start_of(y))]; }

    // False when the samples are those of the row before.
    bool gather(int y, DLclip *shadow)
    {
        IMGposition at = start_of(y);
        if (!mapping.isOrthogonal) {
            gather_slanted(at, y, shadow);
            return true;
        }
        int index = mapping.isSideways ? column_at(at) : line_at(at);
        // Indexes are never negative, so the initial -1 makes the first row gather. When an image
        // is enlarged three times down the page, three device rows share an index and the last two
        // return here, with the samples still in place.
        if (index == gathered)
            return false;
        gathered = index;
        if (mapping.isSideways)
            gather_each([index, rows = rows](int line) { return sample(rows[line], index); });
        else if (mode == IMGSrc8Bit && is_unscaled())
            std::memcpy(samples, rows[index] + pt.source.xMin, width);
        else
            gather_each([row = rows[index]](int column) { return sample(row, column); });
        return true;
    }

private:
    static std::uint8_t sample(const std::uint8_t *row, int x) { return IMGsample(mode, row, x); }

    IMGposition start_of(int y) const { return mapping.positionOf(pt.device.xMin, y); }

    // Clamping gives a position rounded just past the patch's edge the sample at that edge.
    // Columns count from the start of the source row, unlike the lines of line_at.
    int column_at(IMGposition at) const
    {
        return std::clamp(IMGfloor(at.x), pt.source.xMin, pt.source.xMax);
    }

    // From the patch's first source row.
    int line_at(IMGposition at) const
    {
        return std::clamp(IMGfloor(at.y), pt.source.yMin, pt.source.yMax) - pt.source.yMin;
    }

    // Needs the table of indexes, so it serves only walks along the axes. Bytes may alias any
    // object: without __restrict, each store to the samples would force the indexes to be loaded
    // again.
    void gather_each(auto sample_at) const
    {
        std::uint8_t *__restrict to = samples;
        const std::int32_t *__restrict from = indexes;
#pragma GCC unroll 8
        for (int i = 0, count = width; i < count; ++i)
            to[i] = sample_at(from[i]);
    }

    // A straight walk is inside the source for one run of pixels at most.
    void gather_slanted(IMGposition at, int y, DLclip *shadow)
    {
        // Here positions are tested, not clamped: a pixel outside the source must get no sample,
        // rather than the nearest one.
        auto is_inside = [&] {
            int x = IMGfloor(at.x), line = IMGfloor(at.y);
            return !(DLbox{x, line, x, line} & pt.source).empty();
        };
        std::fill_n(samples, width, 0);
        int i = 0;
        for (; i < width && !is_inside(); ++i)
            at = at + mapping.perDX;
        int first = i;
        for (; i < width && is_inside(); ++i, at = at + mapping.perDX)
            samples[i] = sample(rows[IMGfloor(at.y) - pt.source.yMin], IMGfloor(at.x));
        // Mask bits count from maskLeft(), so the patch begins at bit `left`. If pixels 3 to 6 are
        // inside, first is 3 and i ends at 7, which sets left + 3 to left + 6. A row that misses
        // the source has first and i both equal to width, and sets nothing.
        if (shadow) {
            int left = pt.device.xMin - shadow->maskLeft();
            set_bits(shadow->maskRow(y), left + first, left + i - 1);
        }
    }

    const IMGmapping &mapping;
    const IMGpatch &pt;
    const int width;
    const std::uint8_t *const *const rows;
    // The buffer belongs to the image. Callers read it there after gather(), so it must stay
    // untouched between rows for a repeated row to be right.
    std::uint8_t *const samples;
    std::int32_t *const indexes;
    int gathered = -1;  // the source row or column that `samples` were last taken from
};

// Shifts a row of bits left so that bit `first` becomes the first pixel. For first = 10, one byte
// is skipped, each word moves up by 2, and the top 2 bits of the fifth byte fill the gap. At a
// shift of 0 that byte is still read, but shifted by 8 it adds nothing.
void copy_bits(const std::uint8_t *from, int first, std::uint32_t *to, int words)
{
    from += first / 8;
    for (int i = 0; i < words; ++i, from += 4) {
        std::uint32_t word;
        std::memcpy(&word, from, sizeof word);
        to[i] = be32_to_cpu(word) << first % 8 | from[4] >> (8 - first % 8);
    }
}

void imgTransformIntoPatch_1_K1(const IMGstate &image, const IMGpatch &pt, const IMGpatchRows &to)
{
    patch_walk<IMGSrc1Bit> walk(image, pt);
    int words = to.plane->widthBytes / 4;
    for (int y = pt.device.yMin; y <= pt.device.yMax; ++y) {
        std::uint32_t *row = row_of(*to.plane, y - pt.device.yMin);
        // Unscaled rows skip the samples and copy bits directly. Otherwise a repeated row is
        // copied from the packed row above it, which exists because the first gather() never
        // returns false.
        if (walk.is_unscaled())
            copy_bits(walk.source_row(y), pt.source.xMin, row, words);
        else if (walk.gather(y, to.shadow))
            byteRowPack(one_bit, image.samples.get(), row, words);
        else
            std::copy_n(row - words, words, row);
    }
}

// Any sample but 0 sets its bit, so an ink of 1 counts as much as 255. Samples are taken 32 to a
// word, beyond the patch's width too, where the walk has cleared them.
void mask_inked_samples(const std::uint8_t *samples, std::uint32_t *mask, int words)
{
    for (int i = 0; i < words; ++i, samples += 32) {
        std::uint8_t inked[32];
        std::transform(samples, samples + 32, inked, [](int ink) { return ink ? 255 : 0; });
        byteRowPack(one_bit, inked, mask + i, 1);
    }
}

void imgTransformIntoPatch_8(const IMGstate &image, const IMGpatch &pt, const IMGpatchRows &to)
{
    patch_walk<IMGSrc8Bit> walk(image, pt);
    const std::uint8_t *samples = image.samples.get();
    int words = to.plane->widthBytes / 4;
    for (int y = pt.device.yMin; y <= pt.device.yMax; ++y) {
        // The result is ignored: a halftone depends on the device row as well as the samples, so
        // even repeated samples are made into pixels again.
        walk.gather(y, to.shadow);
        std::uint32_t *row = row_of(*to.plane, y - pt.device.yMin);
        if (image.threshold)
            image.threshold->imageSpan(samples, row, pt.device.xMin, y, words);
        else
            std::memcpy(row, samples, to.plane->widthBytes);
        if (to.mask)
            mask_inked_samples(samples, row_of(*to.mask, y - pt.device.yMin),
                               to.mask->widthBytes / 4);
    }
}

}  // namespace

// Allocates nothing: the planes, and the shadow if there is one, must already cover pt.device. The
// 1-bit path doesn't look at the mask.
void IMGTransformPatch(const IMGstate &image, const IMGpatch &pt, const IMGpatchRows &to)
{
    imgTracePatch(image, pt);
    if (image.srcFormat == IMGSrc1Bit)
        imgTransformIntoPatch_1_K1(image, pt, to);
    else
        imgTransformIntoPatch_8(image, pt, to);
}
