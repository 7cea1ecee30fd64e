// What the trace mask of DBGSHAREDIMAGE prints about an image.
#include "interpreter/graphics/image/image_state.h"

namespace {

// Only the signs matter here, and zero counts as positive. Rows that run towards greater y (b >
// 0), with the next row at smaller x (c < 0), pick sideways[0][1], which is "o270".
const char *orientation_name(const IMGmapping &mapping)
{
    // By the direction of the rows, and then of the step from one row to the next. "m" is mirrored.
    constexpr const char *upright[2][2] = {{"o000", "m180"}, {"m000", "o180"}};
    constexpr const char *sideways[2][2] = {{"m090", "o270"}, {"o090", "m270"}};
    const PDIdmatrix &m = mapping.Xform;
    // Tested first, since the signs of a slanted matrix name no quarter turn.
    if (!mapping.isOrthogonal)
        return "NOTO";
    return mapping.isSideways ? sideways[m.b < 0][m.c < 0] : upright[m.a < 0][m.d < 0];
}

void print_summary(const IMGstate &image)
{
    // Indexed by image.method, so the names must stand in the order of its values.
    constexpr const char *methods[] = {"NOBYPS", "BYPASS", "FASTF"};
    const DLbox &box = image.mapping.box;
    BIOSprintf("\nImage     destColorFormat is %s srcFormat is %s\n",
               DLcolorFormatName(colorFormat(1, image.depth)),
               image.srcFormat == IMGSrc1Bit ? "IMGSrc1Bit" : "IMGSrc8Bit");
    BIOSprintf("                dxmin  dxmax  dymin  dymax : dwidth dheight | patches  mode colors "
               " ortho : swidth sheight\n");
    BIOSprintf("Image          %6d %6d %6d %6d : ", box.xMin, box.xMax, box.yMin, box.yMax);
    BIOSprintf("%6d %6d  | ", box.width(), box.height());
    // The 1 under "colors" is fixed, like the first argument of colorFormat() above.
    BIOSprintf("   %3d  %s     1   %s : ", int(image.patchptr.size()), methods[image.method],
               orientation_name(image.mapping));
    BIOSprintf("%6d %6d\n", image.swidth, image.sheight);
}

// Prints one line for each patch, its device box first and then the source box it is drawn from.
// The number is the patch's place in the table, so it can change when the table is sorted or
// thinned out.
void print_patches(std::span<const IMGpatch> patches)
{
    if (patches.empty())
        BIOSprintf(" -- no patches --\n");
    for (int number = 0; const IMGpatch &pt : patches) {
        BIOSprintf("Patch %3d: ", number++);
        for (const DLbox &box : {pt.device, pt.source})
            BIOSprintf("    %6d %6d %6d %6d : %6d %6d", box.xMin, box.xMax, box.yMin, box.yMax,
                       box.width(), box.height());
        BIOSprintf("\n");
    }
}

// The page is Letter at 600 dpi.
void print_outlines(std::span<const IMGpatch> patches)
{
    // Moves the origin to the top left corner of a page 792 points high and turns y downwards. A
    // dot is 72 / 600 = 0.12 points, so dot (600, 1200) lies 72 points from the left edge and 792
    // - 144 = 648 from the bottom.
    BIOSprintf("%%!PS\n0 792 translate 0.12 -0.12 scale\n");
    for (const IMGpatch &pt : patches)
        BIOSprintf("%d %d %d %d rectstroke\n", pt.device.xMin, pt.device.yMin, pt.device.width(),
                   pt.device.height());
    BIOSprintf("showpage\n");
}

// The division is done in double to keep the fraction: half of IMG_ONE gives 0.5.
double IMGfixedToDouble(IMGfixed value)
{
    return double(value) / IMG_ONE;
}

}  // namespace

// The bits of the mask are independent, so these parts can be printed alone or together.
void IMGreport(const IMGstate &image)
{
    if (DBGmask(DBGSHAREDIMAGE) & IMG_TRACE_SUMMARY)
        print_summary(image);
    if (DBGmask(DBGSHAREDIMAGE) & IMG_TRACE_PATCH_LIST)
        print_patches(image.patchptr);
    if (DBGmask(DBGSHAREDIMAGE) & IMG_TRACE_POSTSCRIPT)
        print_outlines(image.patchptr);
}

void imgTracePatch(const IMGstate &image, const IMGpatch &pt)
{
    if (!(DBGmask(DBGSHAREDIMAGE) & IMG_TRACE_MAPPING))
        return;
    const IMGmapping &mapping = image.mapping;
    const PDIdmatrix &m = mapping.Xform, &inverse = mapping.inverseXform;
    // Where the patch's first device pixel falls in the source, with its fraction; pt.source has
    // only whole samples.
    IMGposition start = mapping.positionOf(pt.device.xMin, pt.device.yMin);
    BIOSprintf("  imgPatch->sxmin/max = %d, %d, source right edge = %d, imgPatch->symin/max = %d, "
               "%d.\n",
               pt.source.xMin, pt.source.xMax, mapping.source.xMax, pt.source.yMin, pt.source.yMax);
    BIOSprintf("  imgPatch->dxmin/max = %d, %d, imgPatch->dymin/max = %d, %d.\n", pt.device.xMin,
               pt.device.xMax, pt.device.yMin, pt.device.yMax);
    BIOSprintf("  info->Xform: [ %.6f %.6f %.6f %.6f %.6f %.6f ]\n", m.a, m.b, m.c, m.d, m.tx,
               m.ty);
    BIOSprintf("  info->inverseXform: [ %.6f %.6f %.6f %.6f %.6f %.6f ]\n", inverse.a, inverse.b,
               inverse.c, inverse.d, inverse.tx, inverse.ty);
    BIOSprintf("  Accurate source origin X/Y: imgPatch->sxdmin = %f, imgPatch->sydmin = %f\n",
               IMGfixedToDouble(start.x), IMGfixedToDouble(start.y));
    // The SL values are source rows for each device pixel, the same ones that limit the size of a
    // transform patch in setup.cpp.
    BIOSprintf("  DX: imgpatch->SXperDX = %.6f, imgpatch->SLperDX = %.6f\n",
               IMGfixedToDouble(mapping.perDX.x), IMGfixedToDouble(mapping.perDX.y));
    BIOSprintf("  DY: imgpatch->SXperDL = %.6f, imgpatch->SLperDL = %.6f\n",
               IMGfixedToDouble(mapping.perDL.x), IMGfixedToDouble(mapping.perDL.y));
}
