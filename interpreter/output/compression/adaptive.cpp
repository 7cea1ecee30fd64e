// Adaptive: each row in whichever of four encodings is shortest, and runs of equal rows as one.
//
// A command begins with 3 bytes: its method in the top 4 bits, and a parameter in the other 20. For
// an encoded row that is the number of bytes that follow. Blank and duplicate rows have their
// number there, and no further bytes. Encodings of a row are those of PCL raster data.

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <iterator>

#include "interpreter/output/compression/plane_memory.h"
#include "interpreter/output/compression/standard.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

constexpr std::uint32_t score = 4;  // below LZW's, which is preferred

constexpr std::size_t CMPR_ADAP_MAXW = 1875;  // bytes of a row: the first width that is too large
constexpr std::size_t header_bytes = 3;

constexpr std::uint32_t trace_statistics = 0x8;
constexpr int commands_in_a_trace = 1000;

enum method : std::uint8_t {
    unencoded,
    run_length,  // pairs: how often a byte is repeated, and the byte
    pack_bits,   // a count of bytes that follow, or of copies of one byte
    delta_row,   // what differs from the row before, the seed
    blank,       // rows without a mark
    duplicate,   // rows like the seed
    methods
};

constexpr std::uint8_t blank_row[CMPR_ADAP_MAXW] = {};  // the seed where there is no row before

struct command_statistics {
    int commands[methods];
    int all_commands;
    int bytes_in, bytes_out;
};

struct adaptive_area {
    bool in_use;
    plane_stage stage;
    std::uint8_t rows[2][CMPR_ADAP_MAXW];  // encodings of a row: the best one and the next try
    int commands[methods];                 // of the latest plane, for its trace
    command_statistics statistics;
};

struct adaptive_compressor : CMPRCompressor {
    adaptive_area area;
};

// Takes the encoding of a row, and gives up as soon as it is not shorter than `limit`.
class row_output {
public:
    row_output(std::uint8_t *bytes, std::size_t limit) : bytes(bytes), limit(limit) {}

    bool put(std::size_t byte)
    {
        if (count + 1 >= limit)
            return false;
        bytes[count++] = static_cast<std::uint8_t>(byte);
        return true;
    }

    bool put(const std::uint8_t *from, std::size_t size)
    {
        if (count + size >= limit)
            return false;
        std::memcpy(bytes + count, from, size);
        count += size;
        return true;
    }

    std::size_t size() const { return count; }

private:
    std::uint8_t *bytes;
    std::size_t limit;
    std::size_t count = 0;
};

// Each delta replaces up to 8 bytes, `offset` bytes after those of the delta before. Its first byte
// holds the count less 1 in the top 3 bits, and the offset in the others. 31 there means that bytes
// follow which are added to it, up to the first that isn't 255.
bool encode_change(const std::uint8_t *bytes, std::size_t size, std::size_t offset,
                   row_output &output)
{
    while (size > 0) {
        std::size_t part = std::min<std::size_t>(size, 8);
        if (!output.put((part - 1) << 5 | std::min<std::size_t>(offset, 31)))
            return false;
        if (offset >= 31) {
            for (offset -= 31; offset >= 255; offset -= 255)
                if (!output.put(255))
                    return false;
            if (!output.put(offset))
                return false;
        }
        if (!output.put(bytes, part))
            return false;
        bytes += part;
        size -= part;
        offset = 0;
    }
    return true;
}

// A change goes on over a single byte that stayed the same.
bool encode_delta(const std::uint8_t *row, const std::uint8_t *seed, std::size_t width,
                  row_output &output)
{
    for (std::size_t at = 0;;) {
        std::size_t first = at + equal_bytes(row + at, seed + at, width - at);
        if (first == width)
            return true;
        std::size_t end = first + 1;
        while (end < width &&
               (row[end] != seed[end] || end + 1 == width || row[end + 1] != seed[end + 1]))
            ++end;
        if (!encode_change(row + first, end - first, first - at, output))
            return false;
        at = end;
    }
}

// `gain_of_runs` grows by the bytes that encode_runs() may save, as its runs are twice as long, and
// shrinks by those that it needs more.
bool encode_pack_bits(const std::uint8_t *row, std::size_t width, row_output &output,
                      int &gain_of_runs)
{
    constexpr std::size_t longest = 128;
    for (std::size_t at = 0; at < width;) {
        std::size_t left = width - at;
        const std::uint8_t *next = row + at;
        if (left >= 3 && next[0] == next[1]) {
            std::size_t count = equal_run(next, std::min(left, longest));
            if (!output.put(257 - count) || !output.put(*next))
                return false;
            if (count == longest)
                gain_of_runs += 2;
            at += count;
            continue;
        }
        std::size_t count = left < 3 ? left : 1;
        while (left - count >= 3 && count < longest &&
               (next[count] != next[count + 1] || next[count] != next[count + 2]))
            ++count;
        if (!output.put(count - 1) || !output.put(next, count))
            return false;
        gain_of_runs -= static_cast<int>(count - 1);
        at += count;
    }
    return true;
}

bool encode_runs(const std::uint8_t *row, std::size_t width, row_output &output)
{
    for (std::size_t at = 0; at < width;) {
        std::size_t count = equal_run(row + at, std::min<std::size_t>(width - at, 256));
        if (!output.put(count - 1) || !output.put(row[at]))
            return false;
        at += count;
    }
    return true;
}

struct command {
    method how;
    std::size_t rows;
    const std::uint8_t *bytes;
    std::size_t size;
};

// The shortest encoding of the next row, or of as many equal rows as there are.
command cmprchoose_adap(adaptive_area &area, const std::uint8_t *row, const std::uint8_t *seed,
                        std::size_t width, std::size_t rows_left)
{
    if (row[0] == 0)
        if (std::size_t rows = equal_run(row, width * rows_left) / width)
            return {blank, rows, nullptr, 0};
    command best{unencoded, 1, row, width};
    std::uint8_t *free = area.rows[0];
    auto keep = [&](method how, const row_output &output) {
        best = {how, 1, free, output.size()};
        free = free == area.rows[0] ? area.rows[1] : area.rows[0];
    };
    row_output delta(free, width);
    if (encode_delta(row, seed ? seed : blank_row, width, delta))
        keep(delta_row, delta);
    // The seed lies right above the row, so bytes stay equal for as long as rows repeat.
    if (best.size == 0)
        return {duplicate, equal_bytes(row, seed, width * rows_left) / width, nullptr, 0};
    int gain_of_runs = 0;
    row_output packed(free, best.size);
    if (encode_pack_bits(row, width, packed, gain_of_runs))
        keep(pack_bits, packed);
    if (gain_of_runs > 0) {
        row_output pairs(free, best.size);
        if (encode_runs(row, width, pairs))
            keep(run_length, pairs);
    }
    return best;
}

// Counts a command, and prints the counts when there are enough.
void cmprstats_adap(command_statistics &counts, const command &next, std::size_t width)
{
    ++counts.commands[next.how];
    counts.bytes_in += static_cast<int>(next.rows * width);
    counts.bytes_out += static_cast<int>(header_bytes + next.size);
    if (++counts.all_commands < commands_in_a_trace)
        return;
    BIOSprintf("ADAPCMPR: Clear %d, RunLength %d, Tiff %d, Delta %d, Blank %d, Duplicate %d: "
               "%d bytes in, %d out\n",
               counts.commands[unencoded], counts.commands[run_length], counts.commands[pack_bits],
               counts.commands[delta_row], counts.commands[blank], counts.commands[duplicate],
               counts.bytes_in, counts.bytes_out);
    counts = {};
}

// Writes the plane's commands.
void univsquash_adap(adaptive_area &area, const DLsurfaceData &plane, plane_output &output)
{
    std::fill(std::begin(area.commands), std::end(area.commands), 0);
    std::size_t width = plane.widthBytes;
    const std::uint8_t *row = static_cast<const std::uint8_t *>(plane.data);
    const std::uint8_t *seed = nullptr;
    for (std::size_t left = plane.height; left > 0;) {
        command next = cmprchoose_adap(area, row, seed, width, left);
        bool counts_rows = next.how == blank || next.how == duplicate;
        std::size_t parameter = counts_rows ? next.rows : next.size;
        const std::uint8_t header[header_bytes] = {
            static_cast<std::uint8_t>(next.how << 4 | parameter >> 16),
            static_cast<std::uint8_t>(parameter >> 8), static_cast<std::uint8_t>(parameter)};
        row += next.rows * width;
        left -= next.rows;
        seed = next.how == blank ? nullptr : row - width;
        // The seed is still needed for the next row.
        std::size_t consumed = (seed ? seed : row) - static_cast<const std::uint8_t *>(plane.data);
        output.put(header, sizeof header, consumed);
        if (next.size > 0)
            output.put(next.bytes, next.size, consumed);
        ++area.commands[next.how];
        if (DBGmask(DBGCOMPRESSION) & trace_statistics)
            cmprstats_adap(area.statistics, next, width);
    }
}

bool expand_runs(std::span<const std::uint8_t> bytes, std::span<std::uint8_t> row)
{
    if (bytes.size() % 2 != 0)
        return false;
    for (; !bytes.empty(); bytes = bytes.subspan(2)) {
        std::size_t count = bytes[0] + 1;
        if (count > row.size())
            return false;
        std::memset(row.data(), bytes[1], count);
        row = row.subspan(count);
    }
    return row.empty();
}

bool expand_pack_bits(std::span<const std::uint8_t> bytes, std::span<std::uint8_t> row)
{
    while (!bytes.empty()) {
        std::uint8_t control = bytes[0];
        bytes = bytes.subspan(1);
        bool copies = control > 128;
        std::size_t count = copies ? 257 - control : control + 1;
        std::size_t taken = copies ? 1 : count;
        if (control == 128 || count > row.size() || taken > bytes.size())
            return false;
        if (copies)
            std::memset(row.data(), bytes[0], count);
        else
            std::memcpy(row.data(), bytes.data(), count);
        bytes = bytes.subspan(taken);
        row = row.subspan(count);
    }
    return row.empty();
}

// The row holds its seed already.
bool expand_delta(std::span<const std::uint8_t> bytes, std::span<std::uint8_t> row)
{
    while (!bytes.empty()) {
        std::size_t count = (bytes[0] >> 5) + 1;
        std::size_t offset = bytes[0] & 31;
        bytes = bytes.subspan(1);
        bool more = offset == 31;
        while (more) {
            if (bytes.empty())
                return false;
            offset += bytes[0];
            more = bytes[0] == 255;
            bytes = bytes.subspan(1);
        }
        if (count > bytes.size() || offset + count > row.size())
            return false;
        std::memcpy(row.data() + offset, bytes.data(), count);
        bytes = bytes.subspan(count);
        row = row.subspan(offset + count);
    }
    return true;
}

class command_reader {
public:
    explicit command_reader(const DLsurfaceData &plane)
        : pieces(plane.allocator, plane.data, plane.currentSize)
    {
    }

    bool read(std::uint8_t *bytes, std::size_t size)
    {
        while (size > 0) {
            if (at_end())
                return false;
            std::size_t part = std::min(size, piece.size());
            std::memcpy(bytes, piece.data(), part);
            piece = piece.subspan(part);
            bytes += part;
            size -= part;
        }
        return true;
    }

    bool at_end()
    {
        if (piece.empty())
            piece = pieces.next();
        return piece.empty();
    }

private:
    DLpieces pieces;
    std::span<std::uint8_t> piece;
};

// Expands a row whose encoding has `size` bytes. Returns false when it is damaged.
bool expand_row(adaptive_area &area, command_reader &commands, int how, std::size_t size,
                std::span<std::uint8_t> row, const std::uint8_t *seed)
{
    if (how == unencoded)
        return size == row.size() && commands.read(row.data(), size);
    std::uint8_t *payload = area.rows[0];
    if (how >= methods || size >= row.size() || !commands.read(payload, size))
        return false;
    if (how == run_length)
        return expand_runs({payload, size}, row);
    if (how == pack_bits)
        return expand_pack_bits({payload, size}, row);
    std::memcpy(row.data(), seed ? seed : blank_row, row.size());
    return expand_delta({payload, size}, row);
}

// Expands one command to the rows from `row` on and returns their number, 0 for a damaged one.
std::size_t expand_command(adaptive_area &area, command_reader &commands, std::uint8_t *row,
                           std::size_t width, std::size_t rows_left, const std::uint8_t *seed)
{
    std::uint8_t header[header_bytes];
    if (!commands.read(header, sizeof header))
        return 0;
    std::size_t parameter = (header[0] & 15) << 16 | header[1] << 8 | header[2];
    int how = header[0] >> 4;
    if (how >= methods && DBGenabled(DBGCOMPRESSION))
        BIOSprintf("Illegal tag %X in cmprexpand_adap()\n", how << 4);
    if (how == blank || how == duplicate) {
        if (parameter > rows_left || (how == duplicate && !seed))
            return 0;
        for (std::size_t i = 0; i < parameter; ++i)
            std::memcpy(row + i * width, how == blank ? blank_row : seed, width);
        return parameter;
    }
    return expand_row(area, commands, how, parameter, {row, width}, seed) ? 1 : 0;
}

bool cmprexpand_adap(adaptive_area &area, const DLsurfaceData &plane, std::uint8_t *row)
{
    std::size_t width = plane.widthBytes;
    command_reader commands(plane);
    const std::uint8_t *seed = nullptr;
    for (std::size_t left = plane.height; left > 0;) {
        std::size_t rows = expand_command(area, commands, row, width, left, seed);
        if (rows == 0)
            return false;
        row += rows * width;
        left -= rows;
        seed = row - width;
    }
    return commands.at_end();
}

adaptive_area &area_of(CMPRCompressor *compressor)
{
    return static_cast<adaptive_compressor *>(compressor)->area;
}

// Rows of 1 or 2 bytes are shorter than a command.
bool has_good_width(const DLsurfaceData &plane)
{
    return plane.widthBytes > 2 && plane.widthBytes < std::int32_t{CMPR_ADAP_MAXW};
}

std::uint32_t CMPRAdaptiveEvaluate(CMPRCompressor *, int, DLcolorFormat,
                                   const DLsurfaceData *surfaceData, int *numSurfaceData, int)
{
    if (surfaceData->compressor || !surfaceData->data || !has_good_width(*surfaceData) ||
        DLIsDiscoAllocator(surfaceData->allocator))
        return 0;
    *numSurfaceData = 1;
    return score;
}

std::int32_t CMPRAdaptiveCompressSurfaceData(CMPRCompressor *compressor, DLcolorFormat,
                                             DLsurfaceData *surfaceData, int numSurfaceData,
                                             DLallocator *const *allocatorList, int mayReplace)
{
    DBGassert(numSurfaceData == 1);
    DBGassert(!DLIsDiscoAllocator(surfaceData->allocator));
    DBGassert(surfaceData->height * surfaceData->widthBytes == surfaceData->currentSize);
    adaptive_area &area = area_of(compressor);
    area_claim claim(area.in_use);
    if (!claim) {
        BIOSprintf("CMPRAdaptiveCompressSurfaceData: failure in requestAdaptiveArea()!\n");
        return 0;
    }
    if (!has_good_width(*surfaceData))
        return 0;
    plane_output output(*surfaceData, area.stage);
    univsquash_adap(area, *surfaceData, output);
    if (DBGmask(DBGCOMPRESSION) & CMPR_TRACE_RATIO) {
        BIOSprintf("cmprtest_adap: %d blank, %d unencoded, %d run-length, %d pack-bits, "
                   "%d delta-row, %d duplicate;",
                   area.commands[blank], area.commands[unencoded], area.commands[run_length],
                   area.commands[pack_bits], area.commands[delta_row], area.commands[duplicate]);
        CMPRprintRatio(*surfaceData, output.size());
    }
    if (!output.find_place(allocatorList, mayReplace))
        return 0;
    if (output.needs_second_run())
        univsquash_adap(area, *surfaceData, output);
    return output.install(compressor);
}

std::int32_t CMPRAdaptiveDecompressSurfaceData(CMPRCompressor *compressor, DLcolorFormat,
                                               const DLsurfaceData *surfaceData,
                                               void *decompressBuffer, std::uint32_t,
                                               std::uint32_t decompressSize)
{
    adaptive_area &area = area_of(compressor);
    area_claim claim(area.in_use);
    if (!claim) {
        BIOSprintf("CMPRAdaptiveDecompressSurfaceData: failure in requestAdaptiveArea()!\n");
        return 0;
    }
    std::int32_t size = surfaceData->height * surfaceData->widthBytes;
    if (!has_good_width(*surfaceData) || size < 0 ||
        static_cast<std::uint32_t>(size) > decompressSize ||
        !cmprexpand_adap(area, *surfaceData, static_cast<std::uint8_t *>(decompressBuffer)))
        return 0;
    return size;
}

}  // namespace

CMPRCompressor *CMPRAdaptiveCompressorCreate()
{
    auto *compressor = bitfieldNew<adaptive_compressor>();
    if (!compressor)
        return nullptr;
    static_cast<CMPRCompressor &>(*compressor) = {{1, CMPRCompressorDestroy},
                                                  CMPRAdaptiveEvaluate,
                                                  CMPRAdaptiveCompressSurfaceData,
                                                  CMPRAdaptiveDecompressSurfaceData,
                                                  "Adaptive"};
    return compressor;
}
