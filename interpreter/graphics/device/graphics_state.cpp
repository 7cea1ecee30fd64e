#include "interpreter/graphics/device/graphics_state.h"

#include <algorithm>
#include <cmath>

#include "interpreter/graphics/device/memory.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/graphics/stroke/stroke.h"

namespace {

constexpr int dash_step = 50;  // entries by which the array grows

bool reserve_dashes(PDIstate *state, int count)
{
    PDIdash &dash = state->line.dash;
    if (count <= dash.capacity)
        return true;
    int capacity = (count + dash_step - 1) / dash_step * dash_step;
    if (!PDIresizeArray(dash.entries, capacity))
        return false;
    dash.capacity = capacity;
    std::fill_n(dash.entries, capacity, PDIdashEntry{});
    return true;
}

// Sums from the last entry to the first: the order decides how the sum is rounded.
float pattern_length(std::span<const PDIdashEntry> entries)
{
    float sum = 0;
    for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry)
        sum += entry->length;
    // With an odd count, dashes and gaps change places in the second round.
    return entries.size() % 2 ? 2 * sum : sum;
}

float phase_within(float phase, float length)
{
    phase = std::fmod(phase, length);
    if (phase < 0)
        phase += length;
    return std::isfinite(phase) && phase < length ? phase : 0;
}

}  // namespace

bool gsInit(PDIstate *state)
{
    state->line = {};
    if (!reserve_dashes(state, dash_step))
        return false;
    gsReset(state);
    return true;
}

void gsRelease(PDIstate *state)
{
    pdiFree(state->line.dash.entries);
    state->line.dash = {};
}

void gsReset(PDIstate *state)
{
    ctmResetToDevice(state);
    pathReset(state);
    clipResetToPage(state);

    PDIlineAttributes &line = state->line;
    std::fill_n(line.dash.entries, line.dash.capacity, PDIdashEntry{});
    gsSetDashPattern(state, 0, {});
    line.width = 1;
    line.join = PDI_JOIN_MITER;
    line.miterLimit = 10;
    line.flatness = 1;
    line.pixelPlacement = state->interpreter == PDI_UNCLAIMED ? AnyPixelTouched : CenterPixel;
}

bool gsSetDashPattern(PDIstate *state, float phase, std::span<const PDIdashEntry> entries,
                      PDIdashMode mode)
{
    if (!reserve_dashes(state, entries.size())) {
        DBGwarn(DBGPDI, "FAILED TO EXPAND DASH PATTERN SPACE\n");
        return false;
    }
    PDIdash &dash = state->line.dash;
    std::ranges::copy(entries, dash.entries);
    dash.count = entries.size();
    dash.mode = mode;
    dash.length = pattern_length(entries);
    dash.phase = phase_within(phase, dash.length);
    return true;
}

const PDIdash &gsGetDash(const PDIstate *state)
{
    return state->line.dash;
}

void gsSetLineCap(PDIstate *state, std::uint32_t cap)
{
    PDIdash &dash = state->line.dash;
    for (PDIdashEntry &entry : std::span(dash.entries, std::max(dash.count, 1)))
        entry.cap = cap;
}

void gsSetPixelPlacement(PDIstate *state, PDIpixelPlacement type)
{
    DBGassert(type == CenterPixel || type == AnyPixelTouched);
    state->line.pixelPlacement = type;
}

PDIpixelPlacement gsGetPixelPlacement(const PDIstate *state)
{
    return state->line.pixelPlacement;
}
