// A downloaded pattern, with high bytes first:
//
//     0  format: 0, 1 (palette entries) or 20     6  width
//     2  bits of a pixel: 1, or 8 in format 1     8  format 20: resolution across, and down
//     4  height                                      then the rows, each in whole bytes
#include "interpreter/languages/pcl5/patterns.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/graphics/pattern/anchor.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/pattern/user_patterns.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/pool_array.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

constexpr int format_bitonal = 0, format_indexed = 1, format_with_resolution = 20;
constexpr int usual_resolution = 300;
constexpr std::size_t height_offset = 4, common_size = 8, size_with_resolution = 12;

// Each entry holds one use of its fill code, which has to be given back with PDI1deleteUDFP() when
// the entry is dropped or replaced.
HPpoolArray<UDFPentry> pUdfpList;

// The result points into the list's own block, so it must not be kept across an append or a
// deletion, which can move that block.
UDFPentry *find_entry(int id)
{
    std::span entries = pUdfpList.items();
    auto entry = std::ranges::find(entries, id, &UDFPentry::id);
    return entry == entries.end() ? nullptr : &*entry;
}

// Compacts the list in one pass: entries that stay slide to the front in their old order, and the
// fills of the others are given back. If the second of three is doomed, the third moves to index 1
// and `kept` ends as 2. The current pattern is applied again because it may be among the deleted.
void delete_if(auto is_doomed)
{
    std::span entries = pUdfpList.items();
    std::size_t kept = 0;
    for (UDFPentry entry : entries)
        if (is_doomed(entry))
            PDI1deleteUDFP(entry.fill);
        else
            entries[kept++] = entry;
    pUdfpList.truncate(kept);
    pUdfpList.shrinkToFit();
    HPApplyCurrentPattern();
}

struct pattern_header {
    PDIipoint size;
    UDFPkind kind;
    int resolution = usual_resolution;
};

// Takes the 8 common bytes from the command's data, and 4 more only for format 20, so that the
// rows begin at the next byte read. The result is empty when the common part is cut short, the
// format is unknown, a side is 0, or the two resolutions differ or are neither 300 nor 600.
std::optional<pattern_header> read_header()
{
    std::array<std::uint8_t, size_with_resolution> bytes{};
    bool complete = HPDataRead(std::span(bytes).first(common_size));
    int format = bytes[0], depth = bytes[2];
    bool is_known = format == format_indexed ? depth == 1 || depth == 8
                                             : depth == 1 && (format == format_bitonal ||
                                                              format == format_with_resolution);
    if (!complete || !is_known) {
        DBGwarn(DBGPCL, "Case UdfpStart in PCL() --\n"
                        "\tBAD header, no color pattern's header processing\n");
        return {};
    }
    pattern_header header{.kind = format != format_indexed ? UDFP_BITONAL
                                  : depth == 8             ? UDFP_INDEXED8
                                                           : UDFP_INDEXED1};
    // The reader looks at the array itself and not at a copy. That is why it can go on from the
    // width to the resolution at offset 8, which is filled in only further down.
    byte_reader in{byte_span(bytes).subspan(height_offset)};
    header.size.y = std::min<int>(in.be16(), PCL_MAX_VALUE);
    header.size.x = std::min<int>(in.be16(), PCL_MAX_VALUE);

    if (format == format_with_resolution) {
        HPDataRead(std::span(bytes).subspan(common_size));
        header.resolution = in.be16();
        if (in.be16() != header.resolution ||
            (header.resolution != 300 && header.resolution != 600)) {
            DBGwarn(DBGPCL, "Case UdfpStart in PCL() -- ignoring wacky header\n");
            return {};
        }
    }
    if (header.size.x == 0 || header.size.y == 0) {
        DBGwarn(DBGPCL, "Case UdfpStart in PCL() -- ignoring empty pattern\n");
        return {};
    }
    return header;
}

// Reads a row of `width` pixels, and writes each `scale` times.
void read_row(std::span<std::uint8_t> row, int width, int scale, bool byte_pixels)
{
    int byte = 0;
    for (int x = 0; x < width; ++x) {
        // One-bit pixels come eight to a byte, so a byte is fetched at x = 0, 8, 16 and so on, and
        // unused bits at the end of a row are skipped.
        if (byte_pixels || x % 8 == 0)
            byte = HPDataByte();
        if (byte < 0)
            return;
        // With a scale of 2, pixel 3 covers positions 6 and 7: its bit is 0x10 of the byte read,
        // and it sets 0x02 and 0x01 in the row. Clear pixels write nothing, so the row must start
        // out as zeros.
        for (int to = x * scale; to < (x + 1) * scale; ++to)
            if (byte_pixels)
                row[to] = byte;
            else if (byte << x % 8 & 0x80)
                row[to / 8] |= 0x80 >> to % 8;
    }
}

// The pattern goes to the ID in options.areaFillID. A header that is refused deletes the pattern
// that had this ID, while a lack of memory for the bitmap returns before the list is touched.
void download_pattern(const HPcommand &command)
{
    if (command.value == 0 || command.value >= PCL_MAX_VALUE)
        return;
    std::optional<pattern_header> header = read_header();
    if (!header)
        return UDFP_Control(UDFP_DELETE, options.areaFillID);

    // Enlarges by a whole factor: on a 600 dpi device an 8 by 8 pattern of 300 dpi becomes 16 by
    // 16. The lower limit of 1 is for patterns finer than the device, where the division gives 0.
    int scale = std::max(PDI1res.x / header->resolution, 1);
    PDIipoint size{header->size.x * scale, header->size.y * scale};
    UDFPbitmap bitmap = PDIallocbitmap(size, header->kind, UDFP_FROM_PCL);
    if (!bitmap.id)
        return PDI1waitForMemory();

    // Each row of data fills `scale` rows of the bitmap, the first by reading and the others by
    // copying it. When the data runs out early, the remaining rows stay as they were allocated.
    for (int y = 0; y < size.y && HPDataLeft(); y += scale) {
        std::span row = bitmap.bytes.subspan(y * bitmap.rowBytes, bitmap.rowBytes);
        read_row(row, header->size.x, scale, header->kind == UDFP_INDEXED8);
        for (int copy = 1; copy < scale; ++copy)
            std::ranges::copy(row, row.data() + copy * bitmap.rowBytes);
    }
    UDFP_Add(PDI1findDuplicateUDFP(bitmap.id), options.areaFillID);
}

constexpr HPcommandEntry commands[] = {
    {"*cW", download_pattern},
    {"*cQ", [](const HPcommand &command) { UDFP_Control(command.value, options.areaFillID); }},
};

}  // namespace

constinit const HPcommandTable HPpatternCommands = commands;

std::span<const UDFPentry> UDFP_List()
{
    return pUdfpList.items();
}

int UDFP_Lookup(int id)
{
    const UDFPentry *entry = find_entry(id);
    return entry ? entry->fill : 0;
}

// The caller gives up the fill in every case, so it is given back here if the list can't grow. On
// replacement the new entry is in place before the old fill is released, and the current pattern
// is applied again since its ID may now mean another fill.
void UDFP_Add(int fill, int id)
{
    UDFPentry fresh{std::int16_t(id), std::int16_t(fill), false};
    if (UDFPentry *entry = find_entry(id)) {
        PDI1deleteUDFP(std::exchange(*entry, fresh).fill);
        HPApplyCurrentPattern();
    } else if (!pUdfpList.append({&fresh, 1})) {
        PDI1deleteUDFP(fill);
        PDI1waitForMemory();
    }
}

void UDFP_Control(int control, int id)
{
    switch (control) {
    case UDFP_DELETE_ALL:
        return delete_if([](UDFPentry) { return true; });
    case UDFP_DELETE_TEMPORARY:
        return delete_if([](UDFPentry entry) { return !entry.permanent; });
    case UDFP_DELETE:
        return delete_if([&](UDFPentry entry) { return entry.id == id; });
    case UDFP_MAKE_TEMPORARY:
    case UDFP_MAKE_PERMANENT:
        if (UDFPentry *entry = find_entry(id))
            entry->permanent = control == UDFP_MAKE_PERMANENT;
    }
}

// Looks up the selected ID again, because the fill code in options.currentPattern may be out of
// date after a download or a deletion. Codes below UDFP_MIN don't come from a download and pass
// through unchanged.
void HPApplyCurrentPattern()
{
    // Equal patterns share a fill code, so only the ID tells which one was selected.
    if (options.currentPattern >= UDFP_MIN) {
        int fill = UDFP_Lookup(options.currentPatternID);
        options.currentPattern = fill ? fill : FILLblack;
    }
    PDIsetfill(options.currentPattern);
    PDI1setCharFill(options.currentPattern);
}

void HPApplyPatternAnchor()
{
    PDI1setPatternAnchor({printer.patternRefX_piu, printer.patternRefY_piu},
                         {printer.pageWidth_piu, printer.pageLength_piu}, printer.orientation,
                         PDIturns(printer.printDir), printer.patternFixed);
}

// The two calls get opposite turns: a print direction of 1 gives 1 and -1. A fixed pattern doesn't
// follow the print direction, so both get 0.
void HPApplyPatternRotation()
{
    int turns = printer.patternFixed ? 0 : printer.printDir;
    PDIurotate(PDIturns(turns));
    PDIbrotate(PDIturns(-turns));
}
