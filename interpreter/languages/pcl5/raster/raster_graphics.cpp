#include "interpreter/languages/pcl5/raster/raster_graphics.h"

#include <algorithm>
#include <utility>

#include "interpreter/graphics/image/pcl_raster.h"
#include "interpreter/graphics/page/language_hooks.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/raster_hooks.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/patterns.h"
#include "interpreter/languages/pcl5/raster/color_commands.h"
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/raster/raster_row.h"
#include "interpreter/languages/pcl5/raster/row_decoding.h"
#include "interpreter/languages/pcl5/state.h"

namespace {

constexpr std::size_t most_transfer_bytes = 32767;

struct {
    bool Active, Suppressed;
    bool FillToHeight;  // at the end, white rows complete the height that was announced
    int StartMode;      // RAS_START_ bits
    int StartPos;       // position_of_row() of the first row
    PDI1rasterFormat format;
    RASTER In;
    int CurrentPlane;           // the next one to come
    std::size_t longest_plane;  // of the row that is being sent, in bytes
    int RowsPrinted;
    PDIcolor SavedPaint;  // these two are brought back after the image
    std::uint8_t saved_render_method;
} RasMgr;

// Rows run along x and follow each other toward greater y. Rotated ones run along y, and follow
// each other toward smaller x.
int position_along_row()
{
    return HPRasterRotated() ? HPGetY() : HPGetX();
}

void set_position_along_row(int position)
{
    if (HPRasterRotated())
        HPSetY(position);
    else
        HPSetX(position);
}

int position_of_row()
{
    return HPRasterRotated() ? HPGetX() : HPGetY();
}

// What is left of the logical page: along a row, and for further rows.
PDIipoint room_on_page()
{
    if (HPRasterRotated())
        return {printer.pageLength_piu - HPGetY(), HPGetX()};
    return {printer.pageWidth_piu - HPGetX(), printer.pageLength_piu - HPGetY()};
}

void move_to_row(int from, std::int64_t distance)
{
    if (HPRasterRotated())
        HPSetX(std::clamp<std::int64_t>(from - distance, 0, printer.pageWidth_piu));
    else
        HPSetY(std::clamp<std::int64_t>(from + distance, 0, printer.pageLength_piu));
}

// Rotated rows would begin on the paper's edge, so they keep to the printable area.
int default_left_margin()
{
    PDIipoint origin = PDIturnSize(PDI1page.origin, PDI1page.LongScanPaper);
    return HPRasterRotated() ? std::max(-origin.x, 0) * printer.dotX_piu : 0;
}

void take_start_position(int mode)
{
    RasMgr.FillToHeight = mode == RAS_START_IMPLICITLY || (mode & RAS_START_AT_CURSOR);
    if (mode != RAS_START_IMPLICITLY) {
        RasMgr.StartMode = mode;
        options.rasterLeft_piu =
            mode & RAS_START_AT_CURSOR ? position_along_row() : default_left_margin();
    }
    if (position_along_row() != options.rasterLeft_piu)
        set_position_along_row(options.rasterLeft_piu);
    RasMgr.StartPos = position_of_row();
}

int pixels_in(std::int64_t piu)
{
    return std::max<std::int64_t>(piu, 0) * options.rasterResolution / PIU_PER_INCH;
}

// A size that isn't given keeps the proportions. Without both, the image fills the page.
PDIipoint destination_of(PDIipoint source)
{
    double width = options.destWidth_piu, height = options.destHeight_piu;
    if (width <= 0 && height <= 0) {
        PDIipoint room = room_on_page();
        if (double(source.x) * room.y < double(source.y) * room.x)
            height = room.y;
        else
            width = room.x;
    }
    return {PDItoInt(width > 0 ? width : height * source.x / source.y),
            PDItoInt(height > 0 ? height : width * source.y / source.x)};
}

// The pixels of a row that isn't scaled, as far as they are on the paper.
int HPRasterClipWidth()
{
    int visible = pixels_in(PDI1rasterRoom());
    return options.rasterWidth < 0 ? visible : std::min(options.rasterWidth, visible);
}

PDI1rasterFormat geometry()
{
    PDI1rasterFormat format{.width = options.rasterWidth,
                            .height = options.rasterHeight,
                            .resolution = options.rasterResolution};
    bool has_destination = options.destWidth_piu >= 0 || options.destHeight_piu >= 0;
    if ((RasMgr.StartMode & RAS_START_SCALED) && format.height > 0 &&
        (has_destination || format.width > 0)) {
        if (format.width < 0)
            format.width = pixels_in(room_on_page().x);
        if (format.width > 0)
            format.destination = destination_of({format.width, format.height});
        return format;
    }
    format.width = HPRasterClipWidth();
    format.followsCursor = true;
    return format;
}

// The foreground colour tints an image, unless it is left over from a palette that is gone.
void select_paint(const PALETTE *palette)
{
    RasMgr.SavedPaint = PDI1getPaintState();
    RasMgr.saved_render_method = PDI1.renderMethod;
    HPApplyCurrentPattern();
    HPsetRendAlg();
    bool is_unused_default = palette && PALETTE_IsFixed(*palette) && palette->BitsPerIndex == 1 &&
                             !palette->ColorFetched;
    bool is_solid = PDI1.areaFill == FILLsolid ||
                    (PDI1.areaFill == FILLblack && !PDI1.foregroundIsDefaultBlack);
    if (is_unused_default || (is_solid && HPtakeCMYbeforeRGB()))
        PDI1setcolorApply(nullptr);
}

void restore_paint()
{
    PDI1setcolorrend(RasMgr.saved_render_method);
    if (PDI1getPaintState() != RasMgr.SavedPaint)
        PDI1setPaintState(RasMgr.SavedPaint, true);
}

void print_rows(int count)
{
    if (RasMgr.format.height > 0) {
        count = std::min(count, RasMgr.format.height - RasMgr.RowsPrinted);
        RasMgr.RowsPrinted += count;
    }
    if (count > 0)
        PDIputgraph(count, [](std::span<std::uint8_t> ink) { RasMgr.In.convert(ink); });
}

void print_blank_rows(int count)
{
    RasMgr.In.skipRow();
    print_rows(count);
}

// Each block has a method and a count of two bytes: of its data, or of rows.
void transfer_adaptive(std::size_t bytes)
{
    constexpr std::size_t header_bytes = 3;
    RasMgr.In.skipRow();  // the first block has no seed row
    if (bytes < header_bytes)
        return print_rows(1);  // a white one
    std::uint8_t header[header_bytes];
    while (bytes >= header_bytes && HPDataRead(header)) {
        bytes -= header_bytes;
        int method = header[0];
        std::size_t count = header[1] << 8 | header[2];
        if (method <= RAS_DELTA_ROW) {
            count = std::min(count, bytes);
            bytes -= count;
            RasMgr.In.setDataLen(HPdecodeRow(method, count, RasMgr.In.plane(0)).length);
            print_rows(1);
        } else if (method == RAS_DUPLICATE_ROWS && count > 0) {
            print_rows(count);
        } else if (method == RAS_EMPTY_ROWS || method == RAS_DUPLICATE_ROWS) {
            // No rows at all, of either kind, still clear the row that the next block builds on.
            print_blank_rows(count);
        } else {
            return RasMgr.In.clearPlanes();
        }
    }
}

// Each plane from `first` up to `end` starts as a copy of one that came before it.
void take_seed_rows(int first, int end)
{
    int planes = RasMgr.In.planes(), back = options.seedRowSource % planes;
    if (back == 0)
        return;
    for (int index = first; index < std::min(end, planes); ++index)
        std::ranges::copy(RasMgr.In.plane((index - back + planes) % planes),
                          RasMgr.In.plane(index).begin());
}

// Moves the row to the right. One with a seed row stays, and only its start becomes white.
void apply_x_offset(std::size_t offset, bool has_seed_row)
{
    if (offset == 0)
        return;
    for (int index = 0; index < RasMgr.In.planes(); ++index) {
        std::span plane = RasMgr.In.plane(index);
        if (!has_seed_row)
            std::shift_right(plane.begin(), plane.end(), offset);
        std::fill_n(plane.begin(), std::min(offset, plane.size()), 0);
    }
}

void transfer_plane(std::size_t bytes, bool is_last)
{
    RASTER &in = RasMgr.In;
    int method = options.compressionMethod, index = RasMgr.CurrentPlane;
    bool has_seed_row = HPusesSeedRow(method);
    if (has_seed_row) {
        // A row that ends without data takes the seed rows of all planes that are missing.
        bool ends_early = is_last && bytes == 0;
        take_seed_rows(index, ends_early ? in.planes() : index + 1);
    }
    HPdecodedRow decoded{.usedAllInput = true};
    if (index < in.planes())
        decoded = HPdecodeRow(method, bytes, in.plane(index));
    if (index == 0)
        RasMgr.longest_plane = 0;
    RasMgr.longest_plane = std::max(RasMgr.longest_plane, decoded.length);
    RasMgr.CurrentPlane = is_last ? 0 : std::min(index + 1, in.planes());
    if (!is_last)
        return;
    // Planes that are missing keep their seed rows, unless this one had too much data.
    if (!has_seed_row || !decoded.usedAllInput)
        in.clearPlanes(index + 1);
    std::size_t offset = std::exchange(options.rasterXOffset, 0) / 8;
    apply_x_offset(offset, has_seed_row);
    in.setDataLen(offset + RasMgr.longest_plane);
    print_rows(1);
}

}  // namespace

void InitColorRasterGraphics(int mode)
{
    if (RasMgr.Active || RasMgr.Suppressed || options.rasterHeight == 0)
        return;
    HPTouchPage();
    take_start_position(mode);
    RasMgr.format = geometry();
    if (room_on_page().y <= 0 || RasMgr.format.width < 1)
        return;

    bool in_color = parse.colorUsed || (RasMgr.StartMode & RAS_START_SCALED);
    PALETTE *palette = in_color ? HPactivePalette() : nullptr;
    if (in_color && !palette)
        return DBGwarn(DBGPCL, "InitColorRasterGraphics(): not enough memory for the palette!\n");
    select_paint(palette);
    if (!RasMgr.In.create(RasMgr.format.width, palette)) {
        DBGwarn(DBGPCL, "InitColorRasterGraphics(): not enough memory!\naborting the page!\n");
        DLabortpage();
        return restore_paint();
    }
    RasMgr.Active = true;
    RasMgr.CurrentPlane = RasMgr.RowsPrinted = 0;
    RasMgr.format.mode = RasMgr.In.mode();
    if (!PDI1imagesetup(RasMgr.format))
        DBGwarn(DBGPCL, "InitColorRasterGraphics(): Call PDI1imagesetup() failed!\n");
}

void HPrasterTransfer(bool isLastPlane)
{
    InitColorRasterGraphics(RAS_START_IMPLICITLY);
    if (!RasMgr.Active)
        return;
    HPMarkPage();
    RasMgr.FillToHeight = true;
    std::size_t bytes = std::min(HPDataLeft(), most_transfer_bytes);
    if (options.compressionMethod != RAS_ADAPTIVE)
        return transfer_plane(bytes, isLastPlane);
    transfer_adaptive(bytes);
    RasMgr.CurrentPlane = 0;
}

void HPrasterYOffset(int rows)
{
    if (RasMgr.Active)
        print_blank_rows(std::max(rows, 0));
}

void HPrasterSeedSource(int offset)
{
    const PALETTE *palette = parse.colorUsed ? HPactivePalette() : nullptr;
    if (offset >= 0 && offset < (palette ? PALETTE_NumPlanes(*palette) : 1))
        options.seedRowSource = offset;
}

bool HPrasterActive()
{
    return RasMgr.Active;
}

// Rows that aren't scaled have moved the cursor themselves, perhaps off the page.
void HPrasterUpdateCursor()
{
    if (!RasMgr.Active)
        return;
    if (!RasMgr.format.destination)
        return move_to_row(position_of_row(), 0);
    move_to_row(RasMgr.StartPos, std::int64_t{RasMgr.format.destination->y} * RasMgr.RowsPrinted /
                                     RasMgr.format.height);
}

void HPrasterEnd()
{
    if (!RasMgr.Active)
        return;
    const PDI1rasterFormat &format = RasMgr.format;
    if (format.height > RasMgr.RowsPrinted && RasMgr.FillToHeight)
        print_blank_rows(format.height);  // as many as are missing
    PDI1rasterEnd();

    int row_piu = PIU_PER_INCH / format.resolution;
    if (format.destination)
        move_to_row(RasMgr.StartPos, format.destination->y);
    else
        move_to_row(position_of_row(), std::max(format.height - RasMgr.RowsPrinted, 0) * row_piu);
    RasMgr.In = {};
    RasMgr.Active = false;
    PDIopcode(options.rop);
    restore_paint();
}

void HPrasterSuppress()
{
    RasMgr.Suppressed = true;
}

void HPrasterAllowStart()
{
    RasMgr.Suppressed = false;
}

void HPrasterReset()
{
    PDI1freerasta();
    RasMgr = {};
}
