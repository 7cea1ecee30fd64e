/*
 * Records the drawing of one band as a list of entries of varying length, packed into chained
 * blocks. A call usually appends an entry, through record() or recordObject() where its size is
 * fixed, and then lets checkBudget() weigh blocks, counted glyphs and patches against a budget.
 * DL_COMPLEX_BUILDCONTEXT thus reports a list that still holds the new entry, while DL_ALLOCFAIL
 * means that an entry couldn't be added. Entries own references to the objects they use, and the
 * destructor drops these before it frees the blocks.
 */
#include "interpreter/render/display_list/builder.h"

#include <algorithm>
#include <iterator>

#include "interpreter/render/display_list/pattern.h"
#include "interpreter/render/display_list/trace.h"
#include "interpreter/render/screens/screen.h"

// The band index is added behind the caller's arguments, so the macro needs bandIndex in scope and
// at least one argument besides the format.
#define trace_entry(format, ...)                                                                   \
    DLtrace(DLTRACE_BUILDER, format " at band %d\n", __VA_ARGS__, bandIndex)

namespace {

// The step bits of both edges must fit into a block.
constexpr int max_trapezon_rows = 2048;
constexpr double postponement_factor = 1.5;

// Read only when a context is constructed, so a new factor leaves the budgets of existing contexts
// as they are.
double monster_threshold_factor = 1;

// Entries store 16-bit coordinates. Clamping keeps a far point on its side of the page: 40000
// becomes 32767, where a plain cast would wrap it to -25536.
std::int16_t narrow(int coordinate)
{
    return static_cast<std::int16_t>(std::clamp(coordinate, INT16_MIN, INT16_MAX));
}

std::uint32_t scaled_budget(std::uint32_t bytes, double factor)
{
    // The product is capped while it is still a double, because converting one beyond the range of
    // the integer type is undefined.
    return static_cast<std::uint32_t>(std::min<double>(bytes * factor, DL_NO_BUDGET));
}

const char *transparency_name(DLtransparency mode)
{
    // The mode is the index, so the names must stand in the order of the enumeration's values.
    static constexpr const char *names[] = {
        "SourceTransparentPatternTransparent", "SourceOpaquePatternTransparent",
        "SourceTransparentPatternOpaque", "SourceOpaquePatternOpaque", "TransparentMask"};
    return mode < std::size(names) ? names[mode] : "UnknownTransparency";
}

}  // namespace

void DLSetMonsterThresholdFactor(double factor)
{
    monster_threshold_factor = factor;
}

RefPtr<DLbuildContext> BuildContextCreate(DLcolorFormat colorFormat, PMspace *space,
                                          std::uint32_t maxBandSize, int bandTop, int bandHeight)
{
    // The height is a divisor, here and in the constructor.
    DBGassert(bandHeight > 0);
    DBGassert(maxBandSize > 0);
    DLtrace(DLTRACE_BUILDER, "BuildContextCreate() of band %d at Y=%d\n", bandTop / bandHeight,
            bandTop);
    return DLConstruct<DLbuildContext>(
        DLAllocatorAlloc(space, sizeof(DLbuildContext), DLALLOC_LIST), colorFormat, space,
        maxBandSize, bandTop, bandHeight);
}

// bandBottom is inclusive: a band of height 256 at Y=512 has index 2 and ends at row 767.
DLbuildContext::DLbuildContext(DLcolorFormat colorFormat, PMspace *space, std::uint32_t maxBandSize,
                               int bandTop, int bandHeight)
    : DLcontext(DLKIND_BUILD, colorFormat, space), bandTop(bandTop),
      bandBottom(bandTop + bandHeight - 1), bandIndex(bandTop / bandHeight),
      maxBandSize(maxBandSize), budget(scaled_budget(maxBandSize, monster_threshold_factor))
{
}

DLbuildContext::~DLbuildContext()
{
    // The references lie inside the blocks, so they must be dropped before any block is freed.
    forEachEntry([](DLentry &entry) {
        for (int i = 0; i < entry.referenceCount(); ++i)
            if (auto *object = entry.object<RefCountObject>(i))
                RefCountRemove(object);
        return true;
    });
    while (firstBlock) {
        DLblock *next = firstBlock->next;
        DLAllocatorFree(firstBlock);
        firstBlock = next;
    }
}

// On failure nothing has changed, and the list stays usable as it was. A block counts with its
// full capacity from the start, however little of it is used.
bool DLbuildContext::addBlock()
{
    auto *block = static_cast<DLblock *>(DLAllocatorAlloc(space, sizeof(DLblock), DLALLOC_LIST));
    if (!block)
        return false;
    block->next = nullptr;
    block->used = 0;
    if (currentBlock)
        currentBlock->next = block;
    else
        firstBlock = block;
    currentBlock = block;
    blockBytes += DLblock::capacity;
    return true;
}

// Appends an entry and returns it, or null if no block could be had. The `extra` bytes behind the
// fields are only reserved; the caller fills them in. An entry never spans two blocks, so it must
// fit into an empty one, and the rest of a block that is too full stays unused.
template <class... Fields>
DLentry *DLbuildContext::append(DLopcode opcode, std::size_t extra, const Fields &...fields)
{
    // Rounded up to a multiple of 4, so that the next entry starts aligned: 13 bytes take 16.
    std::size_t length = (sizeof(DLentry) + (sizeof fields + ... + extra) + 3) & ~std::size_t{3};
    if ((!currentBlock || currentBlock->used + length > DLblock::capacity) && !addBlock())
        return nullptr;
    DLentry *entry = currentBlock->entryAt(currentBlock->used);
    currentBlock->used += length;
    *entry = {opcode, static_cast<std::uint16_t>(length)};
    [[maybe_unused]] std::size_t offset = 0;
    ((entry->put(fields, offset), offset += sizeof fields), ...);
    previousEntry = lastEntry;
    lastEntry = entry;
    return entry;
}

template <class... Fields>
DLresult DLbuildContext::record(DLopcode opcode, const Fields &...fields)
{
    return append(opcode, 0, fields...) ? checkBudget() : DL_ALLOCFAIL;
}

// The entry takes over the reference.
template <class T, class... Fields>
DLresult DLbuildContext::recordObject(DLopcode opcode, RefPtr<T> object, const Fields &...fields)
{
    // The entry starts with an empty reference. If there is no memory, `object` still owns the
    // real one; take() hands it over only once the entry exists.
    DLentry *entry = append(opcode, 0, DLreference{}, fields...);
    if (!entry)
        return DL_ALLOCFAIL;
    entry->put<DLreference>(object.take());
    return checkBudget();
}

std::uint32_t DLbuildContext::totalBytes() const
{
    return blockBytes + glyphBytes + patches.count * sizeof(DLpatchSource) +
           patches.uncompressedBytes + patches.compressedBytes;
}

// Of the two debugging switches, the one for "always" wins if both are set. A list that exactly
// meets its budget still passes.
DLresult DLbuildContext::checkBudget() const
{
    std::uint32_t switches = DBGmask(DBGDISPLAYLIST);
    if (switches & DLTRACE_ALWAYS_COMPLEX)
        return DL_COMPLEX_BUILDCONTEXT;
    if (switches & DLTRACE_NEVER_COMPLEX)
        return DL_SUCCESS;
    return totalBytes() > budget ? DL_COMPLEX_BUILDCONTEXT : DL_SUCCESS;
}

// Makes room for a list that is to grow on: at 2400 bytes the budget becomes 3600. The maximum
// keeps a larger budget from shrinking.
void DLbuildContext::postponeOverflow()
{
    budget = std::max(budget, scaled_budget(totalBytes(), postponement_factor));
}

DLresult DLbuildContext::Stop()
{
    stopped = true;
    return DL_SUCCESS;
}

// Leaves the parenthesis open, so that the caller can close it with its own text.
void DLbuildContext::traceColor(const char *before, DLcolor color) const
{
    BIOSprintf("%s(%d", before, color[0]);
    for (int i = 1; i < std::min<int>(COLORFORMAT_COMPONENTS(colorFormat), color.size()); ++i)
        BIOSprintf(",%d", color[i]);
}

DLresult DLbuildContext::SetFillColor(DLcolor color)
{
    if (DLtracing(DLTRACE_BUILDER)) {
        if (colorToReplace) {
            traceColor("Changing previous SetFillColor", colorToReplace->get<DLcolor>());
            BIOSprintf(") --> ");
        }
        traceColor("SetFillColor", color);
        BIOSprintf(") at band %d\n", bandIndex);
    }
    if (!colorToReplace)
        return record(DLOP_SET_FILL_COLOR, color);
    // The waiting entry gets the new color in its old place, so the list doesn't grow. The pointer
    // is then cleared, and the next color gets an entry of its own.
    colorToReplace->put(color);
    colorToReplace = nullptr;
    return checkBudget();
}

DLresult DLbuildContext::SetFillGradient(const DLgradient &gradient)
{
    return record(DLOP_SET_FILL_GRADIENT, gradient);
}

DLresult DLbuildContext::SetFillPattern(RefPtr<DLpatternDesc> pattern)
{
    trace_entry("SetFillPattern(%p)", static_cast<void *>(pattern.get()));
    return recordObject(DLOP_SET_FILL_PATTERN, std::move(pattern));
}

DLresult DLbuildContext::SetFillPatternOrigin(int x, int y)
{
    trace_entry("SetFillPatternOrigin(%d,%d)", x, y);
    return record(DLOP_SET_FILL_PATTERN_ORIGIN, DLoriginEntry{x, y});
}

DLresult DLbuildContext::SetFillPatternColor(DLcolor color)
{
    if (DLtracing(DLTRACE_BUILDER)) {
        traceColor("SetFillPatternColor", color);
        BIOSprintf(") at band %d\n", bandIndex);
    }
    return record(DLOP_SET_FILL_PATTERN_COLOR, color);
}

DLresult DLbuildContext::SetScreen(DLscreens screens)
{
    DBGassert(screens.size() <= DL_MAX_SCREENS);
    DLentry *entry = append(DLOP_SET_SCREEN, screens.size() * sizeof(DLreference));
    if (!entry)
        return DL_ALLOCFAIL;
    // Nothing may return between append() and the end of this loop, or the destructor would find
    // references that were never filled in.
    for (std::size_t i = 0; i < screens.size(); ++i)
        entry->put<DLreference>(RefPtr(screens[i]).take(), i * sizeof(DLreference));
    return checkBudget();
}

DLresult DLbuildContext::ClipPush(RefPtr<DLclip> pushed)
{
    // `pushed` is copied here, since the entry and the base class each need a reference.
    DLresult result = recordObject(DLOP_CLIP_PUSH, pushed);
    if (result != DL_ALLOCFAIL)
        DLcontext::ClipPush(std::move(pushed));
    return result;
}

DLresult DLbuildContext::ClipPop()
{
    DBGassert(clip);
    DLresult result = record(DLOP_CLIP_POP);
    if (result != DL_ALLOCFAIL)
        DLcontext::ClipPop();
    return result;
}

DLresult DLbuildContext::SetRop(std::uint8_t code)
{
    trace_entry("SetRop(%d)", code);
    DLresult result = record(DLOP_SET_ROP, code);
    // The member mirrors what the list says. It must follow even if the budget is exceeded, as the
    // entry is there, but not after DL_ALLOCFAIL. The other setters with such a member do the
    // same.
    if (result != DL_ALLOCFAIL)
        rop = code;
    return result;
}

DLresult DLbuildContext::SetTransparency(DLtransparency mode)
{
    trace_entry("SetTransparency(%s)", transparency_name(mode));
    DLresult result = record(DLOP_SET_TRANSPARENCY, mode);
    if (result != DL_ALLOCFAIL)
        transparency = mode;
    return result;
}

DLresult DLbuildContext::SetNeutralAxis(DLneutralAxis axis)
{
    trace_entry("SetNeutralAxis(%d,%d,%d)", axis[0], axis[1], axis[2]);
    DLresult result = record(DLOP_SET_NEUTRAL_AXIS, axis);
    if (result != DL_ALLOCFAIL)
        neutralAxis = axis;
    return result;
}

DLresult DLbuildContext::SetStatePair(std::uint8_t first, std::uint8_t second)
{
    DLstatePair pair{first, second};
    // Repeating the last pair adds nothing. As lastPair changes only after a successful record, a
    // pair that failed for lack of memory can be tried again and isn't taken for a repetition.
    if (pair == lastPair)
        return DL_SUCCESS;
    DLresult result = record(DLOP_SET_STATE_PAIR, pair);
    if (result != DL_ALLOCFAIL)
        lastPair = pair;
    return result;
}

DLresult DLbuildContext::DrawCharacter(RefPtr<DLchar> glyph, int x, int y)
{
    trace_entry("DrawCharacter(%p,%d,%d)", static_cast<void *>(glyph.get()), x, y);
    return recordObject(DLOP_DRAW_CHARACTER, std::move(glyph), DLpointEntry{narrow(x), narrow(y)});
}

// DrawCharacter() accounts only for its entry. The glyph itself enters the total here: 5 bytes by
// 40 rows add 200 bytes and the size of the structure.
DLresult DLbuildContext::countGlyph(const DLchar &glyph)
{
    glyphBytes += sizeof glyph + std::uint32_t{glyph.widthBytes} * glyph.height;
    return checkBudget();
}

DLresult DLbuildContext::DrawRectangle(int x1, int y1, int x2, int y2)
{
    trace_entry("DrawRectangle(%d,%d,%d,%d)", x1, y1, x2, y2);
    return record(DLOP_DRAW_RECTANGLE,
                  DLrectangleEntry{narrow(x1), narrow(y1), narrow(x2), narrow(y2)});
}

DLresult DLbuildContext::DrawXLine(int y, int x1, int x2)
{
    trace_entry("DrawXLine(%d,%d,%d)", y, x1, x2);
    return record(DLOP_DRAW_XLINE, DLxlineEntry{narrow(y), narrow(x1), narrow(x2)});
}

DLresult DLbuildContext::DrawTrapezon(const DLtrapezon &trapezon)
{
    DLresult result = DL_SUCCESS;
    // A shape with rows 100 to 5099 is recorded in pieces that start at 100, 2148 and 4196. An
    // exceeded budget doesn't end the loop, which would leave the shape incomplete; only
    // DL_ALLOCFAIL does, and the pieces before it stay in the list.
    for (int y = trapezon.y; y <= trapezon.lastRow() && result != DL_ALLOCFAIL;
         y += max_trapezon_rows)
        result = recordTrapezon(trapezon.rows(y, y + max_trapezon_rows - 1));
    return result;
}

DLresult DLbuildContext::recordTrapezon(const DLtrapezon &shape)
{
    trace_entry("DrawTrapezon%s%s(%d,%d,%d,%d,%d,%d)", shape.leftBits ? "L" : "",
                shape.rightBits ? "R" : "", shape.y, shape.xLeft, shape.xRight, shape.height,
                shape.dxLeft, shape.dxRight);
    std::size_t left_bytes = shape.leftBits ? shape.stepBytes() : 0;
    std::size_t right_bytes = shape.rightBits ? shape.stepBytes() : 0;
    DLtrapezonEntry fields{narrow(shape.y),      narrow(shape.xLeft),  narrow(shape.xRight),
                           narrow(shape.height), narrow(shape.dxLeft), narrow(shape.dxRight)};
    DLentry *entry = append(DLtrapezonOpcode(shape), left_bytes + right_bytes, fields);
    if (!entry)
        return DL_ALLOCFAIL;
    // The left edge's bits come first. copy_n() returns the end of what it wrote, so the right
    // edge's bits follow directly, or take the first place if the left edge has none.
    std::uint8_t *bits = std::copy_n(shape.leftBits, left_bytes, entry->payload(sizeof fields));
    std::copy_n(shape.rightBits, right_bytes, bits);
    return checkBudget();
}

DLresult DLbuildContext::DrawPatch(RefPtr<DLpatchSource> source)
{
    trace_entry("DLBuildDrawPatch: source %p", static_cast<void *>(source.get()));
    // Only a failed allocation matters at this point. The budget is checked again below, when the
    // planes of the patch have been counted too.
    if (recordObject(DLOP_DRAW_PATCH, source) == DL_ALLOCFAIL)
        return DL_ALLOCFAIL;
    countPatch(*source);
    return checkBudget();
}

void DLbuildContext::countPatch(const DLpatchSource &source)
{
    ++patches.count;
    for (const DLsurfaceData &plane : source.surface.planes()) {
        DBGassert(plane.compressor || plane.uncompressedSize == plane.currentSize);
        if (plane.compressor)
            patches.compressedBytes += plane.currentSize;
        else
            patches.uncompressedBytes += plane.currentSize;
    }
}

DLresult DLbuildContext::Erase()
{
    return record(DLOP_ERASE);
}

std::uint32_t DLbuildContext::QueryUsage(int code)
{
    switch (code) {
    case DLUSAGE_LIST_BYTES:
        return blockBytes;
    case DLUSAGE_UNCOMPRESSED_PATCH_BYTES:
        return patches.uncompressedBytes;
    case DLUSAGE_COMPRESSED_PATCH_BYTES:
        return patches.compressedBytes;
    case DLUSAGE_ALL_BYTES:
        return totalBytes();
    case DLUSAGE_PATCH_COUNT:
        return patches.count;
    case DLUSAGE_SHARED_BYTES:
        return sharedBytes();
    }
    // An unknown code yields 0.
    return 0;
}

// Fonts and brushes that give up what they have cached leave it to the lists that draw with it.
// What countGlyph() has counted isn't counted again.
std::uint32_t DLbuildContext::sharedBytes()
{
    std::uint32_t bytes = 0;
    forEachEntry([&](DLentry &entry) {
        if (entry.opcode == DLOP_DRAW_CHARACTER) {
            const DLchar &glyph = *entry.object<DLchar>();
            // Each entry counts its share of the glyph: 1200 bytes with three references give 400
            // an entry, so three entries in this list add up to the whole.
            bytes += glyph.widthBytes * glyph.height / glyph.refCount;
        } else if (entry.opcode == DLOP_SET_FILL_PATTERN) {
            if (auto *pattern = entry.object<DLpatternDesc>())
                for (const DLsurfaceData &plane : pattern->patternSurface.planes())
                    bytes += plane.currentSize / pattern->refCount;
        }
        return true;
    });
    // The minimum keeps the unsigned difference from wrapping: 300 bytes with 500 already counted
    // give 0.
    return bytes - std::min(bytes, glyphBytes);
}
