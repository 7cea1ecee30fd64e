/*
 * Places the plot on the page and keeps pen, window and clip in step with it. GLsetFrameMatrix()
 * builds a frame from the sizes and anchor in GLlink, and GLfollowFrame() stores it in GL2data,
 * carries over or resets pen and window, and then reapplies the scaling. GLsetSoftClip() derives
 * the device's clip from that frame and the window. The two cursor functions convert between PCL's
 * units and device space through the frame's page matrix, so they depend on the frame last stored.
 */
#include "interpreter/languages/hpgl/frame.h"

#include "interpreter/graphics/curve/vector.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/fill/polygon.h"
#include "interpreter/graphics/page/cursor.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/languages/hpgl/plot.h"
#include "interpreter/languages/hpgl/scaling.h"

namespace {

// 32767 decipoints; at 1200 dpi half of that, which is as many dots as the whole at 600 dpi.
constexpr int largest_frame_piu = 327670, largest_frame_at_1200_dpi_piu = 163835;
constexpr float plu_per_piu = PLU_PER_INCH / PIU_PER_INCH;

// In pixels. A line along the edge still shows.
constexpr float frame_margin = 1.001f, window_margin = 0.5f;

// Positions are corners between pixels here, so that a plot is the same in every orientation. A
// page has one corner more than pixels. Without a size, `turned` turns a distance.
PDImatrix page_matrix()
{
    // The matrix takes PIU on the logical page to device pixels. Its columns are found by turning
    // one PIU along x, one along y, and the page's corner.
    PDIpoint dots = PDItoReal(PDI1logicalResolution());
    auto turned = [](PDIpoint p, PDIipoint size) {
        return PDIturnPixel(p, PDI1page.rotation, size + PDIipoint{1, 1});
    };
    PDIpoint x = turned({dots.x / PIU_PER_INCH, 0}, {}), y = turned({0, dots.y / PIU_PER_INCH}, {});
    PDIpoint origin = turned({}, PDI1page.size);
    return {x.x, x.y, y.x, y.y, origin.x, origin.y};
}

// Only works the frame out: GLfollowFrame() puts it in force.
GLframe GLsetFrameMatrix(const GLPCLLink &link)
{
    bool is_fine = PDI1res == PDIipoint{1200, 1200};
    int largest = is_fine ? largest_frame_at_1200_dpi_piu : largest_frame_piu;
    // At least 1 each way, so neither the ratio nor its inverse can become zero or infinite.
    PDIpoint size = PDItoReal(
        {std::clamp(link.frameWidth, 1, largest), std::clamp(link.frameHeight, 1, largest)});
    // A plot size that isn't positive means the frame's own size and a ratio of 1. A frame 7200
    // wide with a plot 3600 wide has a ratio of 2, so the plot is drawn at twice its size.
    PDIpoint plot{link.plotWidth > 0 ? link.plotWidth : size.x,
                  link.plotHeight > 0 ? link.plotHeight : size.y};

    GLframe frame{
        .page = page_matrix(),
        // Multiplied first, so that whole inches stay exact.
        .hardClip = {plot.x * PLU_PER_INCH / PIU_PER_INCH, plot.y * PLU_PER_INCH / PIU_PER_INCH},
        .ratio = {size.x / plot.x, size.y / plot.y},
        .savedOrientation = PDI1.orientation,
        .pageOrigin = PDI1page.origin};
    // Plotter y runs up and page y runs down, hence the negative scale and the offset to the
    // frame's bottom edge. Plotter y 0 lands on anchorY + size.y, and the plot's full height lands
    // on anchorY.
    PDImatrix to_piu{.a = frame.ratio.x / plu_per_piu,
                     .d = -frame.ratio.y / plu_per_piu,
                     .tx = float(link.anchorX),
                     .ty = link.anchorY + size.y};
    // Plotter units go to PIU first and to device pixels second; the order matters.
    frame.matrix = GLconcat(to_piu, frame.page);
    return frame;
}

void trace_frame()
{
    // Reads the frame from GL2data, so the new one must already be stored.
    const GLPCLLink &link = *GLlink;
    const GLframe &frame = GL2data.frame;
    PDIpoint origin = matrixTransformPoint(frame.page, PDItoReal({link.anchorX, link.anchorY}));
    PDIpoint pels = PDItoReal(PDI1piuToDots({link.frameWidth, link.frameHeight}));
    GL_TRACE(FRAME, "GLcomeFromPCL:  plot size %d x %d\n", link.plotWidth, link.plotHeight);
    GL_TRACE(SCALING, "GLsetuppaper: setting hardClip size %g, %g\n", frame.hardClip.x,
             frame.hardClip.y);
    GL_TRACE(WARNINGS, "GLsetuppaper: bitmap size %gx%g; scales %g/%g\n", pels.x, pels.y,
             pels.x / frame.hardClip.x, pels.y / frame.hardClip.y);
    GL_TRACE(SCALING, "   orientation %d, scaling on: %d\n", frame.savedOrientation,
             GL2data.scalingOn);
    GL_TRACE(FRAME, "GLcomeFromPcl: resized during PCL\n");
    GL_TRACE(FRAME, "  anchor point: (%d,%d) = (%f,%f) pels\n", link.anchorX, link.anchorY,
             origin.x, origin.y);
    GL_TRACE(FRAME, "  plot size %d x %d, = %g x %g inches(?)\n", link.plotWidth, link.plotHeight,
             frame.hardClip.x / PLU_PER_INCH, frame.hardClip.y / PLU_PER_INCH);
    GL_TRACE(FRAME, "  picture frame %d x %d, = %f x %f pels\n", link.frameWidth, link.frameHeight,
             pels.x, pels.y);
}

// Device space can be turned on the back of a sheet. The pen keeps its place on the logical page.
void carry_pen_over(const GLframe &old)
{
    GLdata &gl = GL2data;
    if (old.page.tx == gl.frame.page.tx && old.page.ty == gl.frame.page.ty)
        return;
    // Back from the old device space to the logical page, then out through the new page matrix.
    PDImatrix turn = GLconcat(GLinverse(old.page), gl.frame.page);
    for (PDIpoint *point : {&gl.currentPoint, &gl.carriageReturnPoint})
        *point = matrixTransformPoint(turn, *point);
}

// Window and pen keep their place on the paper while the logical page moves.
void undo_registration(PDIpoint shift)
{
    GLdata &gl = GL2data;
    // The corners are kept in user or plotter units, so the device shift is converted as a
    // distance, without the offset. The pen is already in device space and takes the shift as it
    // is.
    PDImatrix to_window = gl.iwUserUnits ? gl.inverseUCTM : GLinverse(gl.Saved_PCTM);
    for (PDIpoint &corner : gl.iwWindow)
        corner = corner - matrixTransformDistance(to_window, shift);
    gl.currentPoint = gl.currentPoint - shift;
}

// In device space, and wider by `margin` all round.
PDIbox box_of(const PDImatrix &m, PDIpoint from, PDIpoint to, float margin)
{
    // The y axis is mirrored, so `from` needn't be the lesser corner in device space. The box is
    // built around both points.
    const PDIpoint corners[] = {matrixTransformPoint(m, from), matrixTransformPoint(m, to)};
    return NFboxWidened(NFboxAround(corners), margin);
}

PDIresult clip_everything()
{
    // An empty path encloses nothing, so clipping to it shuts out all painting.
    pathScratch empty{pPDIstate};
    return pathClipNonZero(pPDIstate);
}

}  // namespace

bool GLfollowFrame(bool reset)
{
    GLdata &gl = GL2data;
    GLPCLLink &link = *GLlink;
    // The old frame is kept because moving the pen and the window needs both.
    GLframe old = std::exchange(gl.frame, GLsetFrameMatrix(link));
    bool rebuilt = reset || link.frameChanged || old.savedOrientation != gl.frame.savedOrientation;
    bool resized = rebuilt || link.offsetsChanged;
    // The window survives when nothing changed, or when only the offsets moved while a window was
    // active. In all other cases it is dropped and the pen goes to the user origin.
    bool keeps_window = !resized || (!rebuilt && gl.iwActive);

    if (keeps_window) {
        carry_pen_over(old);
        // Pixels that the page's origin has moved, new minus old. Subtracting them leaves pen and
        // window where they were on the paper.
        if (link.offsetsChanged)
            undo_registration(PDItoReal(gl.frame.pageOrigin - old.pageOrigin));
    }
    if (resized) {
        trace_frame();
        gl.iwActive = keeps_window;
        // P1 and P2 return to their defaults only for a new page size. The flag is cleared only
        // here, so it waits until a call that finds the frame changed.
        if (std::exchange(link.pageSizeChanged, false))
            GLdefaultP1P2();
    }
    // Cleared after their last use above, so the next call doesn't apply the same change twice.
    link.frameChanged = link.offsetsChanged = false;
    // The scaling depends on the frame and on P1 and P2, so it comes after both. The pen is placed
    // last, since GLuserToDevice() needs the new scaling.
    GLapplyScaling();
    GLapplyAnchorCorner();
    if (keeps_window)
        GLmoveToDevice(gl.currentPoint);
    else
        GLplacePen(GLuserToDevice({}));
    return resized;
}

void GLsetSoftClip()
{
    const GLdata &gl = GL2data;
    PDIbox box{0, 0, float(PDI1page.size.x), float(PDI1page.size.y)};
    // The clip is what the page, the plot's hard limits and, if active, the window have in common.
    box = NFboxIntersection(box, box_of(gl.frame.matrix, {}, gl.frame.hardClip, frame_margin));
    if (gl.iwActive)
        box = NFboxIntersection(box, box_of(gl.iwUserUnits ? gl.Saved_UCTM : gl.Saved_PCTM,
                                            gl.iwWindow[0], gl.iwWindow[1], window_margin));
    // Boxes that don't overlap give a reversed or empty box, which is replaced by an explicit clip
    // of everything.
    bool is_open = box.x0 < box.x1 && box.y0 < box.y1;
    if ((is_open ? pathClipRectangle(pPDIstate, box) : clip_everything()) == PDI_LIMCHEK)
        GLoutOfMemory();
}

PDIpoint GLcursorToDevice()
{
    return matrixTransformPoint(GL2data.frame.page,
                                PDItoReal({GLlink->pclCursorX, GLlink->pclCursorY}));
}

void GLhandOverCursor(PDIpoint device)
{
    PDIpoint piu = matrixTransformPoint(GLinverse(GL2data.frame.page), device);
    // Rounded to whole PIU, so a position handed over and read back can differ by up to half a PIU
    // each way.
    GLlink->pclCursorX = PDItoInt(std::round(piu.x));
    GLlink->pclCursorY = PDItoInt(std::round(piu.y));
}
