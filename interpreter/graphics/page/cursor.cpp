#include "interpreter/graphics/page/cursor.h"

#include "interpreter/graphics/page/font_hooks.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

int snapped(std::int64_t piu, int unit)
{
    piu = std::clamp<std::int64_t>(piu, -PDI_COORDINATE_LIMIT, PDI_COORDINATE_LIMIT);
    if (!PDI1global.cursorSnap || PDI1.spacingMode == PDI_FIXEDSPACE || unit == 0)
        return piu;
    return unit * PDIscaleRounded(piu, 1, unit);
}

void set_x(std::int64_t x)
{
    PDI1page.cursor.x = snapped(x, PDI1global.unit.x);
    PDI1page.cursorDots.x = PDI1piuToDots(PDI1page.cursor).x;
}

void set_y(std::int64_t y)
{
    PDI1page.cursor.y = snapped(y, PDI1global.unit.y);
    PDI1page.cursorDots.y = PDI1piuToDots(PDI1page.cursor).y;
}

}  // namespace

PDIipoint PDI1piuToDots(PDIipoint piu)
{
    PDIipoint dpi = PDI1logicalResolution();
    return {PDIscaleRounded(piu.x, dpi.x, PIU_PER_INCH),
            PDIscaleRounded(piu.y, dpi.y, PIU_PER_INCH)};
}

PDIipoint PDI1dotsToPiu(PDIipoint dots)
{
    PDIipoint dpi = PDI1logicalResolution();
    return {PDIscaleRounded(dots.x, PIU_PER_INCH, dpi.x),
            PDIscaleRounded(dots.y, PIU_PER_INCH, dpi.y)};
}

PDIipoint PDI1rotatePoint(PDIipoint dots)
{
    return PDIturnPixel(dots, PDI1page.rotation, PDI1page.size);
}

PDIpoint PDI1rotatePointF(PDIpoint dots)
{
    return PDIturnPixel(dots, PDI1page.rotation, PDI1page.size);
}

PDIrotation PDI1inverseRotation()
{
    return PDIturns(-PDI1page.rotation);
}

PDIpoint PDIwindow(PDIipoint piu)
{
    PDIipoint dpi = PDI1logicalResolution();
    PDIpoint device = PDI1rotatePointF({float(std::int64_t{piu.x} * dpi.x) / PIU_PER_INCH,
                                        float(std::int64_t{piu.y} * dpi.y) / PIU_PER_INCH});
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "PDIwindow(%d, %d) gives %g, %g\n", piu.x, piu.y, device.x,
             device.y);
    return device;
}

PDIipoint PDIunwind(PDIipoint device)
{
    PDIipoint logical_size = PDIturnSize(PDI1page.size, PDI1page.rotation);
    PDIipoint piu = PDI1dotsToPiu(PDIturnPixel(device, PDI1inverseRotation(), logical_size));
    DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "PDIunwind(%d, %d) gives %d, %d\n", device.x, device.y,
             piu.x, piu.y);
    return piu;
}

void PDI1setCursorX(int x)
{
    set_x(x);
}

void PDI1setCursorY(int y)
{
    set_y(y);
}

void PDIsetrelx(int dx)
{
    DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "PDIsetrelx(%d)\n", dx);
    set_x(std::int64_t{PDI1page.cursor.x} + dx);
}

void PDIsetrely(int dy)
{
    DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "PDIsetrely(%d)\n", dy);
    set_y(std::int64_t{PDI1page.cursor.y} + dy);
}

void PDIsetabsx(int x)
{
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "PDIsetabsx(%d)\n", x);
    PDI1flushUnderlineForMove(!PDIisSideways(PDI1.trotate));
    set_x(x);
}

void PDIsetabsy(int y)
{
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "PDIsetabsy(%d)\n", y);
    PDI1flushUnderlineForMove(PDIisSideways(PDI1.trotate));
    set_y(y);
}

void PDIrelmove(int distance)
{
    DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "PDIrelmove(%d)\n", distance);
    PDI1flushUnderlineForMove(true);
    PDIipoint direction = PDIdirectionVector(PDI1.trotate);
    if (PDIisSideways(PDI1.trotate))
        set_y(PDI1page.cursor.y + std::int64_t{distance} * direction.y);
    else
        set_x(PDI1page.cursor.x + std::int64_t{distance} * direction.x);
}

void PDI1dmoveto(PDIipoint device)
{
    PDIipoint piu = PDIunwind(device);
    PDIsetabsx(piu.x);
    PDIsetabsy(piu.y);
}

int PDI1getCursorX()
{
    return PDI1page.cursor.x;
}

int PDI1getCursorY()
{
    return PDI1page.cursor.y;
}

PDIipoint PDI1getPageOrigin()
{
    return PDI1page.origin;
}

void PDI1setUnits(PDIipoint unitsPerInch)
{
    PDI1.unitsPerInch = {std::max(unitsPerInch.x, 1), std::max(unitsPerInch.y, 1)};
    PDI1global.unit = {PIU_PER_INCH / PDI1.unitsPerInch.x, PIU_PER_INCH / PDI1.unitsPerInch.y};
    PDI1spacingUpdate();
}

void PDI1setCursorSnap(bool on)
{
    PDI1global.cursorSnap = on;
}

void PDIgrotate(PDIrotation rotation)
{
    DBGprint(DBGPDI1, PDI1_TRACE_ROTATION, "PDIgrotate(%d)\n", PDIdegrees(rotation));
    PDI1.graphicsRotation = rotation;
}
