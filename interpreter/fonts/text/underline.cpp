#include "interpreter/fonts/text/underline.h"

#include <optional>
#include <utility>

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/graphics/page/cursor.h"
#include "interpreter/graphics/page/font_hooks.h"
#include "interpreter/graphics/page/rectangle.h"
#include "interpreter/graphics/page/shared_state.h"

namespace {

// Bits of PDI1.textFlags. `flounder` marks a floating underline, which lies as deep as the fonts of
// its text ask for. Without it the underline is fixed: its depth depends on the resolution only.
constexpr std::uint16_t flounder = 0x10, underline_on = 0x20, second_stroke = 0x80, spaces = 0x200;
constexpr std::uint16_t any_kind = flounder | underline_on | second_stroke;

constexpr std::uint16_t flags_of_kind[] = {
    0,                                        // UNDERLINE_OFF
    underline_on,                             // UNDERLINE_FIXED
    underline_on | flounder | second_stroke,  // UNDERLINE_FLOATING_DOUBLE
    underline_on | flounder,                  // UNDERLINE_FLOATING
    underline_on | flounder,                  // UNDERLINE_FLOATING_NOW
    underline_on | second_stroke,             // UNDERLINE_FIXED_DOUBLE
    underline_on | flounder | second_stroke,  // UNDERLINE_FLOATING_DOUBLE_NOW
};

// From the first stroke of a fixed underline to the second, in device dots at any resolution.
constexpr int second_distance = 8;

// In dots of the logical page. The pixel at `to` is not part of it.
struct underline_run {
    std::uint16_t flags;
    PDIrotation direction;
    PDIipoint from, to;
};

struct {
    std::optional<underline_run> run;
    std::optional<int> depth;  // of a floating underline, below the baseline
} underline;

int dots_of(int dots_at_300_dpi)
{
    return PDI1res.y * dots_at_300_dpi / 300;
}

void stamp_line(const underline_run &run, int depth, int thickness)
{
    PDIipoint along = PDIdirectionVector(run.direction);
    auto below = [&](PDIipoint p, int dots) {
        return PDI1rotatePoint({p.x - along.y * dots, p.y + along.x * dots});
    };
    PDIipoint a = below(run.from, depth);
    PDIipoint b = below(run.to == run.from ? run.to : run.to - along, depth + thickness - 1);
    if (DLsolidrect({std::min(a.x, b.x), std::min(a.y, b.y)},
                    {std::abs(a.x - b.x) + 1, std::abs(a.y - b.y) + 1}) == DL_ALLOCFAIL)
        PDI1waitForMemory();
}

// A floating underline takes the depth of the current font, if that is greater.
void sink_to_font(const char *caller)
{
    int depth = PDIsf ? PDIsf->ulpos : PDIf ? PDIf->underDist : 0;
    if (underline.depth && depth <= *underline.depth)
        return;
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "%s:  underline %s to %d\n", caller,
             underline.depth ? "sinking" : "distance set", depth);
    underline.depth = depth;
}

}  // namespace

void PDI1extendUnderline(int start, int end, bool hasInk)
{
    if (!(PDI1.textFlags & any_kind))
        return;
    if (PDI1.textFlags & flounder)
        sink_to_font("PDIprintchar");
    if (!hasInk && !(PDI1.textFlags & spaces))
        return;

    auto moved_to = [](PDIipoint p, int position) {
        return PDIisSideways(PDI1.trotate) ? PDIipoint{p.x, position} : PDIipoint{position, p.y};
    };
    if (!underline.run) {
        underline.run = {PDI1.textFlags, PDI1.trotate, moved_to(PDI1page.cursorDots, start)};
        DBGprint(DBGPDI1, PDI1_TRACE_STATE, "Underline %X begin at %d, %d\n", PDI1.textFlags,
                 underline.run->from.x, underline.run->from.y);
    }
    underline.run->to = moved_to(underline.run->from, end);
}

// The run is closed before it is drawn, since drawing may call this function again.
void PDI1flushUnderline()
{
    if (!underline.run) {
        underline.depth.reset();
        return;
    }
    auto [run, floating_depth] = std::exchange(underline, {});
    int distance = dots_of(5), thickness = dots_of(3);
    bool floats = run->flags & flounder;
    int depth = floats ? floating_depth.value_or(distance) : distance;
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "Drawing underline from %d, %d to %d, %d;  depth %d\n",
             run->from.x, run->from.y, run->to.x, run->to.y, depth);
    stamp_line(*run, depth, thickness);
    if (run->flags & second_stroke)
        stamp_line(*run, depth + (floats ? thickness + distance / 2 : second_distance), thickness);
}

void PDI1flushUnderlineForMove(bool alongLine)
{
    std::optional<int> depth = underline.depth;
    PDI1flushUnderline();
    if (alongLine)
        underline.depth = depth;
}

void PDI1underlineFontChanges()
{
    if (!(PDI1.textFlags & flounder) || (underline.run && !(underline.run->flags & flounder)))
        PDI1flushUnderline();
}

void PDI1resetUnderline()
{
    underline = {};
}

void PDIunderline(PDIunderlineKind kind)
{
    std::uint16_t flags = (PDI1.textFlags & ~any_kind) | flags_of_kind[kind];
    bool changes = std::exchange(PDI1.textFlags, flags) != flags;
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "PDIunderline(%d) %s\n", kind,
             changes ? "done" : "no change");
    if (changes)
        PDI1flushUnderline();
    if (kind == UNDERLINE_FLOATING_NOW || kind == UNDERLINE_FLOATING_DOUBLE_NOW) {
        underline.depth.reset();
        sink_to_font("PDIunderline");
    }
}

void PDIunderspace(bool on)
{
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "PDIunderspace(%s)\n", on ? "ON" : "off");
    PDI1.textFlags = on ? PDI1.textFlags | spaces : PDI1.textFlags & ~spaces;
}
