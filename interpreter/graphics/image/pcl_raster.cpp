#include "interpreter/graphics/image/pcl_raster.h"

#include <algorithm>
#include <utility>

#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/cursor.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/raster_hooks.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/page/shared_state.h"

namespace {

// Rows that follow the cursor are drawn in pieces. A piece ends when the cursor has been moved, or
// when something else is drawn.
struct {
    PDI1rasterFormat format;
    IMGimage PDI1ImageInfo;
    bool is_open;
    bool is_drawing;  // installing the fill may call PDIgclose()
    bool has_failed;
    PDIipoint next_row;  // the cursor that continues the piece
} raster;

// Quarter turns of the rows against the page bitmap.
int raster_direction()
{
    return PDI1page.rotation + PDI1.graphicsRotation;
}

// Converts a destination size. A quarter of a dot or more is rounded up.
int destination_dots(int piu, int resolution)
{
    std::int64_t dot = PIU_PER_INCH / resolution;
    return std::max<int>((piu + dot - dot / 4) / dot, 1);
}

// The image begins with the pixel at the cursor. This is that pixel's outer corner: its four
// corners are turned like the pixels of a 2 x 2 image.
PDIdpoint device_cursor()
{
    PDIipoint corner = PDI1rotatePoint(PDI1page.cursorDots) +
                       PDIturnPixel(PDIipoint{}, PDIturns(raster_direction()), {2, 2});
    return {double(corner.x), double(corner.y)};
}

IMGsetupParams placement(const PDI1rasterFormat &format)
{
    int direction = raster_direction();
    PDIipoint dpi = PDIturnSize(PDI1res, direction);
    PDIdpoint scale{double(dpi.x) / format.resolution, double(dpi.y) / format.resolution};
    int height = format.height;
    if (format.destination) {
        scale = {double(destination_dots(format.destination->x, dpi.x)) / format.width,
                 double(destination_dots(format.destination->y, dpi.y)) / height};
    } else if (height < 0 || format.followsCursor) {
        // A height of whole inches, so that no rounding changes the scale, and beyond any page.
        const PDIdevice &device = pPDIstate->CurrentDevice;
        height =
            (2 * std::max(device.PageWidth, device.PageHeight) / dpi.y + 1) * format.resolution;
    }

    PDIipoint along = PDIdirectionVector(PDIturns(direction));
    PDIipoint down = PDIdirectionVector(PDIturns(direction + 1));
    PDIdpoint at = device_cursor();
    return {.swidth = format.width,
            .sheight = height,
            .srcFormat = format.mode,
            .Xform = {along.x * scale.x, along.y * scale.x, down.x * scale.y, down.y * scale.y,
                      at.x, at.y},
            .clipped = false};
}

// By IMGshortage.
constexpr const char *shortage_messages[] = {
    "PDI1imagesetup(): Not enough memory for patch table.  Discarding image.\n",
    "PDI1imagesetup(): Not enough memory for halftoning thresholds.  Discarding image.\n",
    "PDI1imagesetup(): Not enough memory for raster scan lines.  Discarding image.\n",
    "PDI1putgraph(): IMGCreateDLPatch failed.\n",
    "PDI1putgraph(): No memory for planes.\n",
    "PDI1putgraph(): No memory for shadow/mask.\n",
    "PDI1putgraph(): PDI1DrawDLPatch failed in memory allocation.\n",
};
static_assert(std::size(shortage_messages) == IMG_NO_DRAWING + 1);

// Runs a step of the image, and drops the page when that finds no memory.
bool attempt(auto step)
{
    raster.is_drawing = true;
    DLresult result = step();
    raster.is_drawing = false;
    if (result == DL_SUCCESS)
        return true;
    raster.has_failed = true;
    if (result != DL_STOP) {
        DBGwarn(DBGPDI1, "%sAborting page.\n", shortage_messages[raster.PDI1ImageInfo.shortage()]);
        DLabortpage();
        PDI1waitForMemory();
    }
    return false;
}

bool open_piece()
{
    raster.is_open = true;
    raster.PDI1ImageInfo = {};
    return attempt([] {
        // This may eject a page that was held back, and so turn the next one.
        if (DLresult error = PDIRprepareDrawing(pPDIstate))
            return error;
        return raster.PDI1ImageInfo.begin(pPDIstate, placement(raster.format));
    });
}

void close_piece()
{
    if (std::exchange(raster.is_open, false))
        attempt([] { return raster.PDI1ImageInfo.end(); });
}

// Rows may be finer than PCL's unit, to which the setters of the cursor would round.
void advance_cursor(int rows)
{
    int distance = PDItoInt(double(rows) * PIU_PER_INCH / raster.format.resolution);
    PDIipoint down = PDIdirectionVector(PDIturns(PDI1.graphicsRotation + 1));
    PDIipoint to = PDI1page.cursor + PDIipoint{down.x * distance, down.y * distance};
    PDI1page.cursor = {PDItoInt(to.x), PDItoInt(to.y)};
    PDI1page.cursorDots = PDI1piuToDots(PDI1page.cursor);
    raster.next_row = PDI1page.cursor;
}

}  // namespace

int PDI1rasterRoom()
{
    PDIibox page = PDIRpageBox(pPDIstate);
    PDIdpoint at = device_cursor();
    // In the order of PDIrotation: to the right, bottom, left and top edge.
    double dots[] = {page.x1 - at.x, page.y1 - at.y, at.x - page.x0, at.y - page.y0};
    PDIrotation direction = PDIturns(raster_direction());
    return PDItoInt(std::max(dots[direction], 0.0) * PIU_PER_INCH /
                    PDIturnSize(PDI1res, direction).x);
}

bool PDI1imagesetup(const PDI1rasterFormat &format)
{
    PDI1rasterEnd();
    PDI1beginObject(PDI_RASTER);
    raster.format = format;
    raster.has_failed = false;
    return format.followsCursor || open_piece();
}

bool PDIputgraph(int count, void (*fill)(std::span<std::uint8_t> row))
{
    if (raster.format.followsCursor && PDI1page.cursor != raster.next_row)
        close_piece();
    if (raster.has_failed || (!raster.is_open && !open_piece()))
        return false;
    if (raster.format.followsCursor)
        advance_cursor(count);
    return attempt([&] {
        IMGimage &image = raster.PDI1ImageInfo;
        DLresult result = DL_SUCCESS;
        for (int i = 0; i < count && !image.isComplete(); ++i) {
            if (image.wantsRow())
                fill(image.row());
            result = image.putRow();
        }
        return result;
    });
}

bool PDI1rasterEnd()
{
    close_piece();
    return !raster.has_failed;
}

void PDIgclose()
{
    if (raster.format.followsCursor && !raster.is_drawing)
        close_piece();
}

void PDI1freerasta()
{
    raster = {};
}
