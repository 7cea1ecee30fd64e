// LZW: codes of 9 to 12 bits stand for strings that came before.
//
// Codes lie most significant bit first. 0 to 255 are bytes, 256 forgets all strings, 257 ends the
// data. A code is 10 bits wide from the one on that follows string 511, and so on.

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <iterator>

#include "interpreter/output/compression/plane_memory.h"
#include "interpreter/output/compression/standard.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

constexpr std::uint32_t score = 6;  // above the adaptive compressor's

constexpr std::uint32_t clear_code = 256;
constexpr std::uint32_t end_code = 257;
constexpr std::uint32_t first_string = 258;
constexpr std::uint32_t max_codes = 4096;
constexpr int first_width = 9;

// Codes by keys of 20 bits. A place holds key * max_codes + code. There are twice as many places as
// codes.
class code_table {
public:
    // The place of a key, which is 0 as long as the key has no code.
    std::uint32_t &find(std::uint32_t key)
    {
        std::uint32_t place = key * 0x9E3779B1u >> (32 - place_bits);
        while (places[place] != 0 && places[place] / max_codes != key)
            place = (place + 1) % std::size(places);
        return places[place];
    }

    static void set(std::uint32_t &place, std::uint32_t key, std::uint32_t code)
    {
        place = key * max_codes + code;
    }

    static std::uint32_t code_in(std::uint32_t place) { return place % max_codes; }

    void clear() { std::memset(places, 0, sizeof places); }

private:
    static constexpr int place_bits = 13;
    std::uint32_t places[1 << place_bits];
};

// The strings that the encoder has seen: each is a shorter one and a byte. Strings of one byte only
// are known by their length too, so that a long run is found in one step.
struct string_table {
    code_table strings;
    code_table runs;
    std::uint32_t next;  // the code of the next new string
    struct {
        std::uint16_t length;
        std::uint16_t code;
    } longest_run[256];

    void clear()
    {
        strings.clear();
        runs.clear();
        next = first_string;
        for (int byte = 0; byte < 256; ++byte)
            longest_run[byte] = {1, static_cast<std::uint16_t>(byte)};
    }

    static std::uint32_t key(std::uint32_t string, std::uint8_t byte) { return string << 8 | byte; }

    void add(std::uint32_t &place, std::uint32_t string, std::uint8_t byte)
    {
        code_table::set(place, key(string, byte), next);
        auto &run = longest_run[byte];
        if (run.code == string) {
            run = {static_cast<std::uint16_t>(run.length + 1), static_cast<std::uint16_t>(next)};
            code_table::set(runs.find(key(run.length, byte)), key(run.length, byte), next);
        }
        ++next;
    }

    // The code of the longest known string that begins with `byte` and then goes on with the same
    // byte from `from` on. Moves `from` behind it.
    std::uint32_t begin_string(std::uint8_t byte, const std::uint8_t *&from,
                               const std::uint8_t *end)
    {
        std::size_t most = std::min<std::size_t>(end - from, longest_run[byte].length - 1);
        std::size_t more = equal_run(from - 1, most + 1) - 1;
        from += more;
        return more == 0 ? byte : code_table::code_in(runs.find(key(more + 1, byte)));
    }
};

struct lzw_area {
    bool in_use;
    plane_stage stage;
    union {
        string_table table;  // of the encoder
        // Decoder: where the output last held each string.
        struct {
            std::uint32_t start;
            std::uint32_t length;
        } strings[max_codes];
    };
};

struct lzw_compressor : CMPRCompressor {
    lzw_area area;
};

class code_writer {
public:
    explicit code_writer(plane_output &output) : output(output) {}

    void put(std::uint32_t code, int width, std::size_t consumed)
    {
        bits = bits << width | code;
        count += width;
        if (count >= 32) {
            count -= 32;
            write(static_cast<std::uint32_t>(bits >> count), 4, consumed);
        }
    }

    void finish(std::size_t consumed)
    {
        write(static_cast<std::uint32_t>(bits << (32 - count)), (count + 7) / 8, consumed);
    }

private:
    void write(std::uint32_t word, std::size_t bytes, std::size_t consumed)
    {
        if constexpr (std::endian::native == std::endian::little)
            word = __builtin_bswap32(word);
        output.put(&word, bytes, consumed);
    }

    plane_output &output;
    std::uint64_t bits = 0;
    int count = 0;
};

// The width of the codes once the next new string gets code `next`.
int code_width(std::uint32_t next)
{
    return static_cast<int>(std::bit_width(std::min(next, max_codes - 1)));
}

void encode(lzw_area &area, const DLsurfaceData &plane, plane_output &output)
{
    constexpr std::uint32_t none = ~0u;
    string_table &table = area.table;
    table.clear();
    code_writer codes(output);
    codes.put(clear_code, first_width, 0);
    std::uint32_t string = none;
    std::size_t consumed = 0;
    int width = first_width;
    DLpieces pieces(plane.allocator, plane.data, plane.currentSize);
    for (auto piece = pieces.next(); !piece.empty(); piece = pieces.next()) {
        const std::uint8_t *end = piece.data() + piece.size();
        for (const std::uint8_t *at = piece.data(); at < end;) {
            std::uint8_t byte = *at++;
            if (string == none) {
                string = table.begin_string(byte, at, end);
                continue;
            }
            std::uint32_t &longer = table.strings.find(table.key(string, byte));
            if (longer != 0) {
                string = code_table::code_in(longer);
                continue;
            }
            // The byte in hand is read again, to see whether it begins a run.
            std::size_t done = consumed + (at - 1 - piece.data());
            codes.put(string, width, done);
            table.add(longer, string, byte);
            width = code_width(table.next);
            if (table.next < max_codes) {
                string = table.begin_string(byte, at, end);
                continue;
            }
            // The table is full: the byte goes out alone, and all strings are forgotten.
            codes.put(byte, width, done);
            codes.put(clear_code, width, done);
            table.clear();
            width = first_width;
            string = none;
        }
        consumed += piece.size();
    }
    if (string != none) {
        codes.put(string, width, consumed);
        ++table.next;  // the decoder counts a string after every code
        width = code_width(table.next);
        if (table.next == max_codes) {
            codes.put(clear_code, width, consumed);
            width = first_width;
        }
    }
    codes.put(end_code, width, consumed);
    codes.finish(consumed);
}

class code_reader {
public:
    explicit code_reader(const DLsurfaceData &plane)
        : pieces(plane.allocator, plane.data, plane.currentSize)
    {
    }

    // The end code when no whole code is left.
    std::uint32_t get(int width)
    {
        while (count < width) {
            if (piece.empty())
                piece = pieces.next();
            if (piece.empty())
                return end_code;
            bits = bits << 8 | piece.front();
            piece = piece.subspan(1);
            count += 8;
        }
        count -= width;
        return bits >> count & ((1u << width) - 1);
    }

private:
    DLpieces pieces;
    std::span<const std::uint8_t> piece;
    std::uint64_t bits = 0;
    int count = 0;
};

// Returns the bytes written; 0 when the codes make no sense or the buffer is too small. A string is
// copied from where the output held it last: that place goes on with the byte that made it new.
std::size_t decode(lzw_area &area, const DLsurfaceData &plane, std::uint8_t *output,
                   std::size_t size)
{
    code_reader codes(plane);
    std::uint32_t next = first_string;
    std::size_t written = 0;
    for (;;) {
        std::uint32_t code = codes.get(code_width(next));
        if (code == end_code)
            return written;
        if (code == clear_code) {
            next = first_string;
            continue;
        }
        if (code >= next)
            return 0;
        std::uint32_t length = code < clear_code ? 1 : area.strings[code].length;
        if (length > size - written)
            return 0;
        std::uint8_t *string = output + written;
        if (code < clear_code) {
            *string = static_cast<std::uint8_t>(code);
        } else {
            const std::uint8_t *before = output + area.strings[code].start;
            for (std::uint32_t i = 0; i < length; ++i)  // may reach into what it writes
                string[i] = before[i];
        }
        if (next < max_codes)
            area.strings[next++] = {static_cast<std::uint32_t>(written), length + 1};
        written += length;
    }
}

lzw_area &area_of(CMPRCompressor *compressor)
{
    return static_cast<lzw_compressor *>(compressor)->area;
}

std::uint32_t CMPRLZWEvaluate(CMPRCompressor *, int, DLcolorFormat,
                              const DLsurfaceData *surfaceData, int *numSurfaceData, int)
{
    if (surfaceData->compressor || !surfaceData->data)
        return 0;
    *numSurfaceData = 1;
    return score;
}

std::int32_t CMPRLZWCompressSurfaceData(CMPRCompressor *compressor, DLcolorFormat,
                                        DLsurfaceData *surfaceData, int numSurfaceData,
                                        DLallocator *const *allocatorList, int mayReplace)
{
    DBGassert(numSurfaceData == 1);
    DBGassert(surfaceData->data && surfaceData->currentSize > 0);
    lzw_area &area = area_of(compressor);
    area_claim claim(area.in_use);
    if (!claim) {
        BIOSprintf("CMPRLZWCompressSurfaceData: failure in requestLZWArea()!\n");
        return 0;
    }
    plane_output output(*surfaceData, area.stage);
    encode(area, *surfaceData, output);
    if (DBGmask(DBGCOMPRESSION) & CMPR_TRACE_RATIO) {
        BIOSprintf("LZW lzwCmprTest:");
        CMPRprintRatio(*surfaceData, output.size());
    }
    if (!output.find_place(allocatorList, mayReplace))
        return 0;
    if (output.needs_second_run())
        encode(area, *surfaceData, output);
    return output.install(compressor);
}

std::int32_t CMPRLZWDecompressSurfaceData(CMPRCompressor *compressor, DLcolorFormat,
                                          const DLsurfaceData *surfaceData, void *outBuffer,
                                          std::uint32_t, std::uint32_t size)
{
    DBGassert(surfaceData->data && surfaceData->currentSize > 0);
    DBGassert(outBuffer && outBuffer != surfaceData->data);
    lzw_area &area = area_of(compressor);
    area_claim claim(area.in_use);
    if (!claim) {
        BIOSprintf("CMPRLZWDecompressSurfaceData: failure in requestLZWArea()!\n");
        return 0;
    }
    return static_cast<std::int32_t>(
        decode(area, *surfaceData, static_cast<std::uint8_t *>(outBuffer), size));
}

}  // namespace

CMPRCompressor *CMPRLZWCompressorCreate()
{
    auto *compressor = bitfieldNew<lzw_compressor>();
    if (!compressor)
        return nullptr;
    static_cast<CMPRCompressor &>(*compressor) = {{1, CMPRCompressorDestroy},
                                                  CMPRLZWEvaluate,
                                                  CMPRLZWCompressSurfaceData,
                                                  CMPRLZWDecompressSurfaceData,
                                                  "LZW"};
    return compressor;
}
