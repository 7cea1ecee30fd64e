// The path is turned into a frame in which the hatch lines are rows, at the multiples of the
// spacing. It is filled there into a context that keeps the spans of those rows, and each span is
// turned back and stroked.
#include "interpreter/graphics/stroke/hatch.h"

#include "interpreter/graphics/curve/vector.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/fill/scan.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/graphics/pattern/anchor.h"
#include "interpreter/graphics/stroke/stroke.h"
#include "interpreter/host/cancel.h"
#include "interpreter/render/display_list/hatch.h"

namespace {

constexpr double least_spacing = 1, most_spacing = 8000;  // pixels

// Lines within this part of a half turn of the vertical are drawn exactly vertical.
constexpr double vertical_margin = 0.005;

struct hatch_frame {
    PDImatrix from_device, to_device;
    float spacing;
    PDIpoint anchor;
    NFpath shape;
};

NFpath transformed(const NFpath &path, const PDImatrix &m)
{
    NFpath result;
    for (auto [point, optype] : path.segments) {
        if (optype == NF_MOVE)
            NFmoveTo(result, matrixTransformPoint(m, point));
        else
            NFlineTo(result, matrixTransformPoint(m, point));
    }
    return result;
}

// The shape lies at the frame's left edge, and less than a spacing below its top.
hatch_frame frame_for(const PDIstate *state, const PDIhatching &hatching, const NFpath &shape)
{
    hatch_frame frame;
    double spacing = PDIlength(ctmTransformDelta(state, {hatching.spacing, 0}));
    frame.spacing = spacing > least_spacing ? std::min(spacing, most_spacing) : least_spacing;

    PDImatrix &m = frame.from_device;
    m = matrixRotate(-std::fmod(hatching.angle + matrixDecompose(ctmGet(state)).angle, 360));
    NFpath turned = transformed(shape, m);
    const PDIbox &box = turned.box;
    float anchor_y = matrixTransformPoint(m, gsGetAnchor(state)).y;
    m.tx = -box.x0;
    m.ty = std::ceil((anchor_y - box.y0) / frame.spacing) * frame.spacing - anchor_y;

    matrixInvert(m, frame.to_device);
    frame.anchor = matrixTransformPoint(m, gsGetAnchor(state));
    frame.shape = turned.failed() ? std::move(turned) : transformed(shape, m);
    return frame;
}

// Draws into `context` as into a page of that size, with the state's device and clip set aside.
PDIresult fill_in_frame(PDIstate *state, hatch_frame &frame, NFfillRule rule, PDIipoint size,
                        RefPtr<DLcontext> context)
{
    PDIdevice page = PDIdevsave(state);
    NFclipState *clip = std::exchange(state->ClipRegion, nullptr);
    PDIdevice &device = state->CurrentDevice;
    device.type = DEV_HATCH;
    device.context = std::move(context);
    device.PageWidth = size.x;
    device.PageHeight = size.y;
    device.origin = {};

    PDIresult result = clipResetToPage(state);
    if (result == PDI_OK)
        result = NFresultToPDI(
            NFfillPath(state, std::move(frame.shape), rule, gsGetPixelPlacement(state)));

    clipStackFree(state, &state->ClipRegion);
    state->ClipRegion = clip;
    PDIdevrestore(state, std::move(page));
    return result;
}

bool is_nearly_vertical(const PDIhatching &hatching)
{
    bool is_sideways = PDIisSideways(hatching.rotation / 90 + PDI1page.rotation);
    double half_turns = (std::abs(hatching.angle) + (is_sideways ? 0 : 90)) / 180;
    return std::abs(half_turns - std::round(half_turns)) < vertical_margin;
}

// Sets the state up for stroking hatch lines, and back at the end of its scope.
class hatch_pen {
public:
    hatch_pen(PDIstate *state, const PDIhatching &hatching)
        : state(state), matrix(ctmGet(state)), phase(gsGetDash(state).phase),
          is_vertical(is_nearly_vertical(hatching))
    {
        // Lines of one pixel could fall between the pixel centres.
        if (PDI1pixelPlacementMode() &&
            PDIlength(ctmTransformDelta(state, {state->line.width, 0})) <= 1)
            state->line.pixelPlacement = AnyPixelTouched;
        if (hatching.penMatrix)
            ctmSet(state, *hatching.penMatrix);
    }
    hatch_pen(const hatch_pen &) = delete;

    ~hatch_pen()
    {
        ctmSet(state, matrix);
        state->line.dash.phase = phase;
        state->line.pixelPlacement = placement;
    }

    PDIresult draw(const hatch_frame &frame, const DLhatchSpan &span)
    {
        constexpr PDIpoint half_down{0, 0.5f};  // to the middle of the row of pixels
        PDIpoint left{float(span.x1), span.row + span.offset};
        PDIpoint from = matrixTransformPoint(frame.to_device, left) + half_down;
        PDIpoint to = matrixTransformPoint(frame.to_device, {float(span.x2), left.y}) + half_down;
        if (is_vertical)
            to.x = from.x;
        align_dashes(frame, left - frame.anchor);

        pathReset(state);
        PDIresult result = pathMoveTo(state, from);
        if (result == PDI_OK)
            result = pathLineToDevice(state, to);
        return result == PDI_OK ? pathStroke(state) : result;
    }

private:
    // The pattern begins at the anchor, and half a pattern later on every other line.
    void align_dashes(const hatch_frame &frame, PDIpoint from_anchor)
    {
        PDIdash &dash = state->line.dash;
        if (dash.count == 0 || dash.mode != PDI_DASH_FIXED || !(dash.length > 0))
            return;
        PDIpoint along = matrixTransformDistance(frame.to_device, {from_anchor.x, 0});
        ctmInverseTransformDelta(state, along);
        double line = std::round(from_anchor.y / frame.spacing);
        double shift = phase + std::copysign(PDIlength(along), from_anchor.x) +
                       std::fmod(line, 2) * dash.length / 2;
        dash.phase = shift - std::floor(shift / dash.length) * dash.length;
    }

    PDIstate *const state;
    const PDImatrix matrix;
    const float phase;
    const bool is_vertical;
    const PDIpixelPlacement placement = gsGetPixelPlacement(state);
};

PDIresult draw_lines(PDIstate *state, const PDIhatching &hatching, const hatch_frame &frame,
                     std::span<const DLhatchSpan> spans)
{
    pathScratch scratch{state};
    hatch_pen pen{state, hatching};
    for (const DLhatchSpan &span : spans) {
        if (hostYieldAndCheckCancel())
            break;
        if (PDIresult error = pen.draw(frame, span))
            return error;
    }
    return PDI_OK;
}

PDIresult hatch(PDIstate *state, const PDIhatching &hatching, const NFpath &shape)
{
    hatch_frame frame = frame_for(state, hatching, shape);
    PDIipoint size{PDItoInt(frame.shape.box.x1) + 1, PDItoInt(frame.shape.box.y1) + 1};
    if (shape.failed() || frame.shape.failed() || size.x > DEVCOORD_MAX || size.y > DEVCOORD_MAX)
        return PDI_LIMCHEK;

    RefPtr<DLcontext> context =
        DLHatchContextCreate(state->CurrentDevice.deviceColorFormat, state->space, size.y);
    if (!context || !DLHatchSetSpacing(context.get(), frame.spacing))
        return PDI_LIMCHEK;
    if (PDIresult error = fill_in_frame(state, frame, hatching.rule, size, context))
        return error;
    return draw_lines(state, hatching, frame, DLHatchSpans(context.get()));
}

NFpath current_shape(PDIstate *state)
{
    pathBusy busy{state};
    return NFconvertPath(state, pathGetDescriptor(state));
}

}  // namespace

PDIresult PDIhatch(PDIstate *state, const PDIhatching &hatching)
{
    if (pathPointCount(state) > 1 && ctmCheckFinite(state) == PDI_OK &&
        std::isfinite(hatching.angle))
        if (PDIresult error = hatch(state, hatching, current_shape(state)))
            return error;
    pathReset(state);
    return PDI_OK;
}
