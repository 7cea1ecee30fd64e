// Chooses how an image is drawn, and cuts it into patches.
#include <algorithm>
#include <cmath>
#include <tuple>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip_state.h"
#include "interpreter/graphics/image/image_state.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/graphics/pattern/halftone.h"

namespace {

constexpr double least_fast_fill_area = 600;  // of a sample, in device pixels
constexpr double most_bypass_enlargement = 256;
constexpr int most_held_bytes = 1 << 20;      // of source rows
constexpr int most_bypass_bytes = 128 << 10;  // of one patch
constexpr int column_width = 256;             // of patches, unless the image is upright
constexpr int least_slanted_side = 32;  // of a slanted image's patches, which bounds their number

int source_row_bytes(const IMGstate &image)
{
    return image.srcFormat == IMGSrc1Bit ? (image.swidth + 7) / 8 : image.swidth;
}

// Device pixels for each sample, along the source's two axes.
PDIdpoint enlargement(const IMGmapping &mapping)
{
    const PDIdmatrix &m = mapping.Xform;
    return {std::hypot(m.a, m.b), std::hypot(m.c, m.d)};
}

bool context_says(const IMGstate &image, DLquery query)
{
    std::int32_t answer = 0;
    image.state->CurrentDevice.context->DLQueryValue(query, &answer);
    return answer != 0;
}

// Every shape is clipped anew, so a complex clip is better turned into a few masks. Slanted shapes
// can't be drawn without the clip.
bool suits_fast_fill(const IMGstate &image)
{
    const PDIdmatrix &m = image.mapping.Xform;
    bool simple_clip = image.clipped
                           ? image.state->ClipRegion && image.state->ClipRegion->isRectangle()
                           : image.mapping.isOrthogonal;
    return simple_clip && std::abs(m.a * m.d - m.b * m.c) >= least_fast_fill_area &&
           IMGFastFillSupported(image.state);
}

// A transparent image needs a mask at the device's resolution, which would undo the saving.
bool suits_bypass(const IMGstate &image)
{
    auto [across, down] = enlargement(image.mapping);
    return image.depth > 1 && image.mapping.isOrthogonal && PDI1.sourceOpaque &&
           PDI1.patternOpaque && std::min(across, down) >= 1 &&
           std::max(across, down) <= most_bypass_enlargement &&
           context_says(image, DLQUERY_SCALES_PATCHES) &&
           context_says(image, DLQUERY_TURNS_PATCHES);
}

// Makes a patch of each part of `area` that lies in one cell of a grid through (0, 0).
bool build_table(IMGstate &image, const DLbox &area, PDIipoint cell, auto patch_of)
{
    if (area.empty())
        return true;
    DLbox cells{area.xMin / cell.x, area.yMin / cell.y, area.xMax / cell.x, area.yMax / cell.y};
    image.patchrec =
        PDInewArray<IMGpatch>(std::size_t(cells.width()) * cells.height(), PDI_MEM_RASTER);
    if (!image.patchrec)
        return false;

    std::size_t count = 0;
    for (int y = cells.yMin; y <= cells.yMax; ++y)
        for (int x = cells.xMin; x <= cells.xMax; ++x) {
            IMGpatch pt = patch_of(area & DLbox::ofSize(x * cell.x, y * cell.y, cell.x, cell.y));
            if (!pt.source.empty() && !pt.device.empty())
                image.patchrec[count++] = pt;
        }
    image.patchptr = {image.patchrec.get(), count};
    return true;
}

// A band high at most, and smaller where a strong reduction would need too many source rows.
PDIipoint transform_patch_size(const IMGstate &image)
{
    const IMGmapping &mapping = image.mapping;
    const PDIdevice &device = image.state->CurrentDevice;
    bool is_upright = mapping.isOrthogonal && !mapping.isSideways;
    PDIipoint size{is_upright ? device.PageWidth : column_width, device.BandHeight};

    IMGfixed most_rows = std::max(most_held_bytes / source_row_bytes(image), 1) * IMG_ONE;
    int least = mapping.isOrthogonal ? 1 : least_slanted_side;
    auto limit = [&](int &pixels, IMGfixed rows_per_pixel) {
        while (pixels > least && std::abs(rows_per_pixel) > most_rows / pixels)
            pixels /= 2;
    };
    limit(size.x, mapping.perDX.y);
    limit(size.y, mapping.perDL.y);
    return size;
}

bool build_transform_patches(IMGstate &image)
{
    const IMGmapping &mapping = image.mapping;
    PDIipoint size = transform_patch_size(image);
    int widest = std::min(size.x, mapping.box.width());
    // Samples are packed to whole words of bits.
    image.samples = PDInewArray<std::uint8_t>(DLrowBytes(widest, 1) * 8, PDI_MEM_RASTER);
    image.indexes = PDInewArray<std::int32_t>(widest, PDI_MEM_RASTER);
    if (!image.samples || !image.indexes)
        return false;
    return build_table(image, mapping.box, size, [&](const DLbox &device) {
        return IMGpatch{device, mapping.sourceOf(device)};
    });
}

// Bypass and fast fill cut the source, so that a patch has whole samples.
bool build_source_patches(IMGstate &image, PDIipoint size)
{
    const IMGmapping &mapping = image.mapping;
    return build_table(image, mapping.sourceOf(mapping.box), size, [&](const DLbox &source) {
        return IMGpatch{mapping.deviceOf(source), source};
    });
}

// Each patch is about a band high on the page. An upright one is as wide as most_bypass_bytes
// allows: DEVCOORD_MAX / 2 is wider than any page.
bool IMGBuildBypassPatches(IMGstate &image)
{
    auto [across, down] = enlargement(image.mapping);
    int band = image.state->CurrentDevice.BandHeight;
    int most_rows = std::max(most_held_bytes / image.swidth, 1);
    int rows = std::min<int>(std::ceil((image.mapping.isSideways ? column_width : band) / down),
                             most_rows);
    int columns = std::ceil((image.mapping.isSideways ? band : DEVCOORD_MAX / 2) / across);
    return build_source_patches(image, {std::min(columns, most_bypass_bytes / rows), rows});
}

bool build_patches(IMGstate &image)
{
    switch (image.method) {
    case IMG_BYPASS:
        return IMGBuildBypassPatches(image);
    case IMG_FAST_FILL:
        return build_source_patches(
            image, {image.swidth,
                    std::clamp(most_held_bytes / source_row_bytes(image), 1, IMG_FAST_FILL_ROWS)});
    default:
        return build_transform_patches(image);
    }
}

void IMGsortPatches(std::span<IMGpatch> patches)
{
    std::ranges::sort(patches, {}, [](const IMGpatch &pt) {
        return std::tuple{pt.source.yMin, pt.device.yMin, pt.device.xMin};
    });
}

}  // namespace

void IMGSetup(IMGstate &image)
{
    if (image.srcFormat == IMGSrc8Bit)
        image.depth = COLORFORMAT_BPC(image.state->CurrentDevice.deviceColorFormat);
    if (DBGmask(DBGSHAREDIMAGE) & IMG_ALWAYS_TRANSFORM)
        return;
    if (suits_fast_fill(image)) {
        image.method = IMG_FAST_FILL;
    } else if (suits_bypass(image)) {
        image.method = IMG_BYPASS;
        image.depth = 8;
    }
}

DLresult IMGSelectTransform(IMGstate &image)
{
    if (!build_patches(image))
        return image.fail(IMG_NO_PATCH_TABLE);
    IMGsortPatches(image.patchptr);

    if (image.method == IMG_TRANSFORM && image.srcFormat == IMGSrc8Bit && image.depth < 8) {
        image.threshold = PDI1currentScreen();
        if (!image.threshold)
            return image.fail(IMG_NO_THRESHOLDS);
    }

    int rowsPerStep = 1;
    for (const IMGpatch &pt : image.patchptr)
        rowsPerStep = std::max(rowsPerStep, pt.source.height());
    if (!image.pixarray.allocate(rowsPerStep, source_row_bytes(image)))
        return image.fail(IMG_NO_SCAN_LINES);
    return DL_SUCCESS;
}

void IMGremapPatches(IMGstate &image)
{
    IMGmapping &mapping = image.mapping;
    mapping.source.yMax = image.linesread - 1;
    DLbox covered = mapping.deviceOf(mapping.source);
    std::size_t kept = 0;
    for (IMGpatch pt : image.patchptr) {
        pt = {pt.device & covered, pt.source & mapping.source};
        if (!pt.source.empty() && !pt.device.empty())
            image.patchptr[kept++] = pt;
    }
    image.patchptr = image.patchptr.first(kept);
}
