// A page's life, and what it answers to queries.
#include <algorithm>
#include <memory>

#include "interpreter/render/display_list/color_queries.h"
#include "interpreter/render/display_list/page_context.h"
#include "interpreter/render/display_list/requirements.h"
#include "interpreter/render/display_list/trace.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

constexpr std::uint32_t least_reserve_per_bit = 12288;  // bytes, for each bit of a component

int count_bands(int height, int bandHeight)
{
    // Rounds up: 3300 rows in bands of 128 make 26 bands, the last with 100 rows.
    return (height + bandHeight - 1) / bandHeight;
}

// PCL's colour pages need more buffers.
std::uint32_t requirement_type(const DLrenderState &state, DLcolorFormat format)
{
    bool is_pcl = state.interpreterKind == DL_INTERPRETER_PCL5 ||
                  state.interpreterKind == DL_INTERPRETER_PCLXL;
    if (is_pcl && COLORFORMAT_COLORSPACE(format) == COLORSPACE_CMY)
        return DLREQUIRE_PAGE | DLREQUIRE_CMY;
    if (is_pcl && COLORFORMAT_COLORSPACE(format) == COLORSPACE_CMYK)
        return DLREQUIRE_PAGE | DLREQUIRE_CMYK;
    return DLREQUIRE_PAGE;
}

// For four components, either the first three at full strength or the fourth alone is enough.
// Formats with more than 8 bits a component, or with a number of components not handled below,
// give a message and false.
bool DLIsColorBlack(DLcolorFormat format, DLcolor color)
{
    constexpr const char *unsupported = "DLIsColorBlack called with unsupported ColorFormat:%s\n";
    if (COLORFORMAT_BPC(format) > 8) {
        DLwarn(unsupported, DLcolorFormatName(format));
        return false;
    }
    // Additive formats are dark at 0, the others at 255.
    std::uint8_t dark = IS_COLORFORMAT_ADDITIVE(format) ? 0 : 255;
    bool three_are_dark = color[0] == dark && color[1] == dark && color[2] == dark;
    switch (COLORFORMAT_COMPONENTS(format)) {
    case 1:
        return color[0] == dark;
    case 3:
        return three_are_dark;
    case 4:
        return three_are_dark || color[3] == dark;
    }
    DLtrace(DLTRACE_ERRORS, unsupported, DLcolorFormatName(format));
    return false;
}

// The bytes of a colour summary that stand for a plane.
std::uint32_t summary_mask(DLcolorFormat format, std::uint8_t plane)
{
    if (COLORFORMAT_COMPONENTS(format) == 1)
        return 0xff;
    switch (plane) {
    case planeR:
    case planeC:
        return 0xff;
    case planeG:
    case planeM:
        return 0xff00;
    case planeB:
    case planeY:
        return 0xff0000;
    case planeRGB:
        return 0xffffff;
    case planeK:
        return 0xff000000;
    }
    return 0xffffffff;
}

// The colours of the dashes that drawStripes() draws in turn.
std::array<DLcolor, 2> stripe_colors(DLcolorFormat format)
{
    if (COLORFORMAT_COMPONENTS(format) == 1)
        return {{{255}, {0}}};
    if (COLORFORMAT_COMPONENTS(format) == 3)
        return {{{0, 0, 0}, {255, 255, 255}}};
    DBGassert(COLORFORMAT_COLORSPACE(format) == COLORSPACE_CMYK);
    return {{{0, 0, 0, 0}, {0, 0, 0, 255}}};
}

// `type_identity_t` keeps T from being deduced, so each call must name the type and with it the
// number of bytes written. The copy puts no demand on the alignment of `valuePtr`.
template <class T>
DLresult answer(void *valuePtr, std::type_identity_t<T> value)
{
    std::memcpy(valuePtr, &value, sizeof value);
    return DL_SUCCESS;
}

}  // namespace

DLbandLock::DLbandLock(DLpageBand &band, const char *file, int line) : band(band)
{
    // A non-null `lockFile` marks the band as locked. Locks don't nest: a second one prints both
    // places and stops the interpreter.
    if (band.lockFile) {
        BIOSprintf("DLPageBandSetLocked(TRUE %s:%d) previous %s:%d\n", file, line, band.lockFile,
                   band.lockLine);
        DBGstop();
    }
    band.lockFile = file;
    band.lockLine = line;
}

RefPtr<DLcontext> DLpageContextCreate(DLrenderState *state, DLcolorFormat colorFormat, int width,
                                      int height, int bandHeight, bool noReserve,
                                      bool registerRequirements)
{
    // The width must still fit when it is rounded up to whole words.
    if (!state || std::min({width, height, bandHeight}) <= 0 ||
        std::max(height, bandHeight) > INT16_MAX || width > (INT16_MAX & ~31))
        return nullptr;
    // One allocation holds the page and, directly behind it, its array of bands. The constructor
    // relies on this layout.
    std::size_t size = sizeof(DLpageContext) + count_bands(height, bandHeight) * sizeof(DLpageBand);
    auto page = DLConstruct<DLpageContext>(DLAllocatorAlloc(state->space, size, DLALLOC_LIST),
                                           colorFormat, state->space, width, height, bandHeight);
    // When open() fails, the return drops the reference to the page, so its destructor must cope
    // with a page that is only partly opened.
    if (!page || !page->open(state, noReserve, registerRequirements))
        return nullptr;
    return page;
}

DLsurface DLBandSurface(DLcolorFormat format, int width, int top, int height)
{
    int bits = COLORFORMAT_BPP(format);
    int row_bytes = DLrowBytes(width, bits);
    DLsurface surface{};
    surface.top = static_cast<std::int16_t>(top);
    // Without interleaving, the surface takes in the padding of a row as well: a row of 16 bytes
    // at 1 bit a pixel is 128 pixels wide, even on a page of 100.
    surface.width = static_cast<std::int16_t>(
        IS_COLORFORMAT_INTERLEAVED(format) ? width : row_bytes * 8 / bits);
    surface.height = static_cast<std::int16_t>(height);
    surface.colorFormat = format;
    DLSurfaceInitPlanes(&surface, surface.width, height, row_bytes, nullptr, nullptr);
    return surface;
}

DLpageContext::DLpageContext(DLcolorFormat colorFormat, PMspace *space, int width, int height,
                             int bandHeight)
    : DLcontext(DLKIND_PAGE, colorFormat, space), width(width), height(height),
      bandHeight(bandHeight),
      pageBands(reinterpret_cast<DLpageBand *>(this + 1), count_bands(height, bandHeight)),
      bandBytes(DLrowBytes(width, COLORFORMAT_BPP(colorFormat)) * bandHeight)
{
    int top = 0;
    for (DLpageBand &band : pageBands) {
        // The bands lie in raw memory behind the page, so they are constructed by hand here and
        // destroyed by hand in the destructor.
        std::construct_at(&band);
        // The last band gets only the rows that remain, which may be fewer than `bandHeight`.
        band.surface = DLBandSurface(colorFormat, width, top, std::min(bandHeight, height - top));
        top += bandHeight;
    }
    // This takes the width of the surface, which padding may make larger than `width`.
    pageBox = DLbox::ofSize(0, 0, pageBands.front().surface.width, height);
}

// The page enters the render state last, after the steps that can fail. A page that couldn't be
// opened therefore never displaces the current one.
bool DLpageContext::open(DLrenderState *state, bool noReserve, bool registerRequirements)
{
    for (DLpageBand &band : pageBands) {
        band.context = newBandContext(band);
        if (!band.context)
            return false;
    }
    if (registerRequirements) {
        BMrequirementRecord *list;
        if (DLRequirementsBuild(this, requirement_type(*state, colorFormat), &list) != DL_SUCCESS)
            return false;
        int result = BuffMgrAddRequirements(space, this, list);
        BuffMgrFreeRequirementList(list);
        if (result != BM_OK) {
            // `requirementsRegistered` is still false here, so the destructor wouldn't remove what
            // may have been added.
            BuffMgrRemoveRequirements(space, this);
            return false;
        }
        requirementsRegistered = true;
    }
    // Room for a dense band after its compression. Rendering one in advance then frees what its
    // list holds, even when nothing else is left.
    if (!noReserve)
        reserveSize = std::max(leastReserve(), bandBytes / 2);
    takeReserve(DLALLOC_LIST);
    // The former page must let go first. Otherwise its destructor would later clear the pointer
    // that by then names this page.
    if (state->pageContext)
        state->pageContext->leaveRenderState();
    state->pageContext = this;
    renderState = state;
    return true;
}

// The bands need an explicit destroy because they aren't members. Requirements are removed only if
// open() registered them, and a failure there is merely reported.
DLpageContext::~DLpageContext()
{
    leaveRenderState();
    DLAllocatorFree(reserve);
    std::ranges::destroy(pageBands);
    if (!requirementsRegistered)
        return;
    if (int result = BuffMgrRemoveRequirements(space, this))
        DLwarn("DLPageDestroy: BuffMgrRemoveRequirements returned %d\n", result);
}

void DLpageContext::leaveRenderState()
{
    // Clears the link on both sides. A second call does nothing, which matters because both Stop()
    // and the destructor come here.
    if (renderState)
        std::exchange(renderState, nullptr)->pageContext = nullptr;
}

std::uint32_t DLpageContext::leastReserve() const
{
    // 8 bits a component give 98304 bytes, and 1 bit gives 12288.
    return least_reserve_per_bit * COLORFORMAT_BPC(colorFormat);
}

// Lowers only the size to ask for. A block already held keeps its size, and the new one counts
// from the next takeReserve(). False means that there is nothing left to give up, as after Stop(),
// which sets the size to 0.
bool DLpageContext::shrinkReserve()
{
    if (reserveSize <= leastReserve())
        return false;
    reserveSize = leastReserve();
    return true;
}

// A page does without its reserve when there is none, and asks again after the next reclaim.
void DLpageContext::takeReserve(int flags)
{
    // This overwrites `reserve`, so a block still held must be freed before the call.
    if (reserveSize > 0)
        reserve = DLAllocatorAlloc(space, reserveSize, flags);
}

RefPtr<DLbuildContext> DLpageContext::newBandContext(const DLpageBand &band) const
{
    // The context is given the full `bandHeight` even for a shorter last band, and a size that
    // counts every plane.
    return BuildContextCreate(colorFormat, space, bandBytes * COLORFORMAT_PLANES(colorFormat),
                              band.surface.top, bandHeight);
}

void DLpageContext::startList(DLpageBand &band, RefPtr<DLbuildContext> context)
{
    // Both are replaced together, so that nothing noted for the old list carries over to the new
    // one.
    band.context = std::move(context);
    band.known = {};
}

// Compression and stripes come first, while the band contexts are still open. What follows runs
// even after a failure, so a failed page also stops its bands, gives back its reserve and leaves
// the render state.
DLresult DLpageContext::Stop()
{
    DLresult result = compressAsTraced();
    int stripe = OMGetCurrentInt(OMSTRIPE, OMQA);
    if (result == DL_SUCCESS && stripe > 0)
        result = drawStripes(std::min(stripe, width));
    for (DLpageBand &band : pageBands)
        band.context->Stop();
    DLAllocatorFree(std::exchange(reserve, nullptr));
    // With a size of 0, takeReserve() won't allocate again for a stopped page.
    reserveSize = 0;
    leaveRenderState();
    return result;
}

// Trace levels force the kinds of compression that otherwise only a lack of memory brings about.
// All failures are printed, but only the last action's is returned.
DLresult DLpageContext::compressAsTraced()
{
    auto force = [this](std::uint32_t action, const char *name) {
        DLresult result = Reclaim(action);
        // DL_COMPRESSFAIL passes for success and isn't printed: a forced attempt that finds
        // nothing to gain doesn't fail the page.
        if (result == DL_SUCCESS || result == DL_COMPRESSFAIL)
            return DL_SUCCESS;
        BIOSprintf("DLPageStop %s returned %s\n", name, DLresultName(result));
        return result;
    };
    if (DLtracing(DLTRACE_FORCE_PATCH_COMPRESSION)) {
        BIOSprintf("DLPageStop: forcing patch compression\n");
        force(DLRECLAIM_COMPRESS_PATCH, "patch compression");
        force(DLRECLAIM_MEM_CRUNCH, "defragment");
    }
    if (!DLtracing(DLTRACE_FORCE_BAND_COMPRESSION))
        return DL_SUCCESS;
    BIOSprintf("DLPageStop: forcing band compression\n");
    force(DLRECLAIM_COMPRESS_BAND, "compress bands");
    return force(DLRECLAIM_MONSTERIZE_AND_COMPRESS, "monsterize and compress");
}

// A test aid: the first row of each band becomes a dashed line.
DLresult DLpageContext::drawStripes(int length)
{
    // Opaque mode lets the dashes cover whatever the page has drawn in these rows.
    SetTransparency(SourceOpaquePatternOpaque);
    // The second colour starts one dash further on and fills the gaps. With a length of 100, the
    // first colour draws from 0 and 200 and the second from 100 and 300. The length must be at
    // least 1, or the loop over x would never end; Stop() sees to that.
    int start = 0;
    for (DLcolor color : stripe_colors(colorFormat)) {
        SetFillColor(color);
        for (int y = 0; y < height; y += bandHeight)
            for (int x = start; x < width; x += 2 * length)
                if (DLresult result = DrawXLine(y, x, x + length - 1))
                    return result;
        start += length;
    }
    return DL_SUCCESS;
}

// DL_SOLID1 means that all bits of the plane are set in every band, DL_SOLID0 that none is set
// anywhere, and DL_SUCCESS that the plane is mixed. A band of 0x00 beside one of 0xff is mixed:
// the AND gives 0 and the OR 0xff. An empty range answers DL_SOLID1, since `all` keeps its first
// value.
DLresult DLpageContext::solidTest(std::uint8_t plane, std::span<const DLpageBand> range) const
{
    std::uint32_t mask = summary_mask(colorFormat, plane);
    std::uint32_t all = mask;
    std::uint32_t any = 0;
    for (const DLpageBand &band : range) {
        all &= band.summary.colorAnd;
        any |= band.summary.colorOr & mask;
    }
    if (all == mask)
        return DL_SOLID1;
    return any == 0 ? DL_SOLID0 : DL_SUCCESS;
}

// The code fixes the type written, from a 16-bit band height to four 16-bit numbers or a pointer,
// and the memory behind `valuePtr` must have room for it. An unlisted code writes nothing and
// gives DL_INVALIDPARAM.
DLresult DLpageContext::DLQueryValue(int code, void *valuePtr)
{
    DBGassert(valuePtr != NULL);
    auto is_neutral = [](const DLpageBand &band) { return band.summary.neutralOnly; };
    auto is_empty = [this](DLplane plane) { return solidTest(plane, pageBands) == DL_SOLID0; };
    switch (code) {
    case DLQUERY_SCALES_PATCHES:
    case DLQUERY_TURNS_PATCHES:
        return answer<std::int32_t>(valuePtr, 1);
    case DLQUERY_COLORSPACE:
    case DLQUERY_DEVICE_COLORS:
    case DLQUERY_PATCH_COLORFORMAT:
    case DLQUERY_PATTERN_COLORFORMAT:
        return DLQueryColorsOpaque(colorFormat, code, valuePtr);
    case DLQUERY_BAND_BYTES:
        return answer<std::int32_t>(valuePtr, bandBytes);
    case DLQUERY_ALPHA_BYTES:
    case DLQUERY_BLEND_BYTES:
        return answer<std::int32_t>(valuePtr, 0);
    case DLQUERY_BAND_HEIGHT:
        return answer<std::int16_t>(valuePtr, bandHeight);
    case DLQUERY_PAGE_RECTANGLE:
        // The rectangle has the width that the page was created with, without the padding that
        // `pageBox` may include.
        return answer<std::array<std::int16_t, 4>>(
            valuePtr, {0, 0, static_cast<std::int16_t>(width), static_cast<std::int16_t>(height)});
    case DLQUERY_IS_NEUTRAL:
        return answer<std::int32_t>(valuePtr, std::ranges::all_of(pageBands, is_neutral));
    case DLQUERY_IS_BLACK_ONLY:
        return answer<std::int32_t>(valuePtr,
                                    is_empty(planeC) && is_empty(planeM) && is_empty(planeY));
    case DLQUERY_BAND_ALLOCATOR:
        return answer<DLallocator *>(valuePtr, &DLBMBandAllocator);
    case DLQUERY_FILL_IS_BLACK:
        // Judges the current fill colour, whereas the neutral and black-only answers come from the
        // summaries of the bands.
        return answer<std::int32_t>(valuePtr, DLIsColorBlack(colorFormat, fillColor));
    }
    return DL_INVALIDPARAM;
}

std::uint32_t DLpageContext::QueryUsage(int code)
{
    if (code == DLUSAGE_BAND_HEIGHT)
        return (bandHeight + 31) & ~31;
    if (code == DLUSAGE_COLOR_FORMAT)
        return colorFormat;
    // Other codes go to each band's context, and the answers are added up.
    std::uint32_t sum = 0;
    for (DLpageBand &band : pageBands)
        sum += band.context->QueryUsage(code);
    return sum;
}
