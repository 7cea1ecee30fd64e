/*
 * Keeps the raster patterns of a job in a table, and builds new ones in one shared definition.
 * Beginning a pattern notes its format, ID and scope; the first block of rows allocates the
 * pixels, and each block stores its rows behind those of the last. Ending it lets the device merge
 * duplicates and puts the entry into the table. Scope is a number that decides both lookup and
 * lifetime: the highest one with an ID is found, and ending a scope frees its entries and those of
 * higher scopes.
 */
#include "interpreter/languages/pclxl/patterns.h"

#include <algorithm>

#include "interpreter/graphics/pattern/table.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/jpeg.h"
#include "interpreter/languages/pclxl/reader.h"
#include "interpreter/languages/pclxl/row_decoder.h"

namespace {

using enum XLattr;

// How long a pattern lasts; a higher scope ends earlier. That of a temporary pattern is the number
// of graphics states that were saved when it was defined.
constexpr int session_scope = -2, page_scope = -1;

struct xlRastPatEntry : XLrasterPattern {
    // An ID of 0 marks an entry without pixels: a free one, or a definition for which no rows have
    // been read.
    bool inUse() const { return handle->id != 0; }

    int patternDefineID = 0;
    int scope = 0;
};

PDItable<xlRastPatEntry, 32, 32> xlRastPatList;

// The pattern that is being defined.
struct {
    xlRastPatEntry entry;
    PDIrastPatFormat format;
    bool is_rgb;  // a pixel has three values, else one
    // Null until the first block of rows arrives, which is how doReadRastPattern() knows that it
    // must allocate.
    std::uint8_t *pixels;
    // The distance from one stored row to the next, as the device gives it.
    int row_bytes;
    // Counts the rows stored so far, and so is also the row that the next block is checked
    // against.
    int next_line;
    XLrowDecoder decoder;
} definition;

// From page_scope, -1, this frees page patterns and temporary ones, whose scopes are 0 or more,
// but leaves session patterns at -2.
void drop_from_scope(int scope)
{
    xlRastPatList.freeIf([&](const xlRastPatEntry &entry) { return entry.scope >= scope; });
}

int get_scope()
{
    // In the order of XLpatternPersistence.
    const int scopes[] = {XLsavedGraphicsStates(), page_scope, session_scope};
    return scopes[XLgetAttrUbyte(PatternPersistence, eSessionPattern)];
}

void require_area(PDIipoint size)
{
    XLcheck(size.x > 0 && size.y > 0, XLerror::IllegalAttributeValue);
}

bool allocate_pattern()
{
    const PDIrastPatFormat &format = definition.format;
    PDIrastPatPixels pixels = PDIstartRastPatEntry(format);
    // The handle takes the ID before it is checked. After a failure the ID is 0, and
    // doEndRastPattern() then drops the definition.
    definition.entry.handle = XLuse(XLpatternHandle{pixels.id});
    definition.pixels = pixels.bytes.data();
    definition.row_bytes = pixels.rowBytes;
    // The decoder counts values, not pixels: a row of 8 RGB pixels has 24.
    int values = format.size.x * (definition.is_rgb ? 3 : 1);
    return XLcheck(pixels.id != 0, XLerror::InsufficientMemory) &&
           definition.decoder.start(values, format.depth);
}

std::uint8_t *take_next_line()
{
    // The row is a std::size_t so that the offset isn't computed as an int.
    std::size_t line = definition.next_line++;
    return definition.pixels + line * definition.row_bytes;
}

// A pattern has one byte for each pixel: an index, or a gray.
void store_row(byte_span row)
{
    std::uint8_t *to = take_next_line();
    const PDIrastPatFormat &format = definition.format;
    // Grays are stretched to the full range of a byte. With 4 bits the highest value is 15 and the
    // factor 17, so 10 becomes 170; with 1 bit the factor is 255. An index must stay as it is.
    int bits = format.depth, highest = (1 << bits) - 1;
    auto value = [&](int i) {
        int given = XLrowValue(row.data(), i, bits);
        return format.indexed ? given : given * (255 / highest);
    };
    // Pixel 2 of an RGB row is made from the values 6, 7 and 8, which become a single gray.
    for (int x = 0; x < format.size.x; ++x)
        to[x] = definition.is_rgb ? XLgrayOf(value(3 * x), value(3 * x + 1), value(3 * x + 2))
                                  : value(x);
}

void store_jpeg_row(byte_span row)
{
    std::ranges::copy(row, take_next_line());
}

void XLaddPatToList(const xlRastPatEntry &pattern)
{
    int index = xlRastPatList.find([&](const xlRastPatEntry &entry) {
        // The test for use matters because a fresh entry has ID 0 and scope 0, which a real
        // temporary pattern can have too. A pattern replaces its equal in ID and scope, while one
        // ID may exist in several scopes at once.
        return entry.inUse() && entry.patternDefineID == pattern.patternDefineID &&
               entry.scope == pattern.scope;
    });
    if (index == PDI1_NO_ENTRY)
        index = xlRastPatList.take();
    if (index == PDI1_NO_ENTRY) {
        DBGwarn(DBGPCLXL, "XLaddPatToList: No memory for raster pattern\n");
        return XLreportError(XLerror::InsufficientMemory);
    }
    xlRastPatList[index] = pattern;
}

}  // namespace

void doBeginRastPattern()
{
    // This also lets go of a definition that was begun but never ended.
    definition = {};
    xlRastPatEntry &entry = definition.entry;
    entry.patternDefineID = XLgetAttrSint16(PatternDefineID);
    entry.scope = get_scope();
    entry.destinationSize = XLgetAttrUint16XY(DestinationSize);
    definition.format = {.size = {XLgetAttrUint16(SourceWidth), XLgetAttrUint16(SourceHeight)},
                         .depth = XLgetAttrDepth(ColorDepth),
                         .indexed = XLisIndexedImage()};
    // Indexed pixels have one value each whatever the color space is.
    definition.is_rgb = !definition.format.indexed && !XLisGrayColorSpace();
    require_area(entry.destinationSize);
    require_area(definition.format.size);
}

void doReadRastPattern()
{
    PDIipoint size = definition.format.size;
    XLrowBlock block = XLgetRowBlock(definition.next_line, size.y);
    // Allocation waits for the first block and is tried only while there is no error. When the
    // block can't be used, its data is still passed over.
    if (XLfailed() || (!definition.pixels && !allocate_pattern()))
        return XLskipEmbeddedData();

    XLdataBlock data(XLReadDataLength());
    if (XLfailed())
        return;
    if (block.mode == eJPEGCompression)
        XLReadJPEGPattern(data, size.x, block.count, store_jpeg_row);
    else if (definition.decoder.decodeBlock(data, block, store_row))
        XLcheck(data.left() == 0, XLerror::ExtraData);
}

void doEndRastPattern()
{
    // Emptying the definition leaves the entry as the sole holder of the pattern, and the next
    // definition starts afresh.
    xlRastPatEntry entry = std::exchange(definition, {}).entry;
    if (!entry.inUse())
        return;
    // When the device has an equal pattern, it frees the new one and returns a reference to the old
    // one. Indexed patterns aren't compared.
    constexpr bool compares_indexed = false;
    // take() gives the ID away, since the device may free that pattern. If new pattern 9 equals
    // pattern 4, then 9 is gone and 4 is wrapped in a handle instead.
    int id = PDIXLfindDuplicateRasterPattern(entry.handle.take().id, compares_indexed);
    entry.handle = XLuse(XLpatternHandle{id});
    XLaddPatToList(entry);
}

const XLrasterPattern *XLfindRastPat(int patternDefineID)
{
    const xlRastPatEntry *found = nullptr;
    for (const xlRastPatEntry &entry : xlRastPatList)
        if (entry.inUse() && entry.patternDefineID == patternDefineID &&
            (!found || entry.scope > found->scope))
            found = &entry;
    return found;
}

void XLpopRastPatGS()
{
    // The count has already gone down. After a pop from 3 saved states to 2, the patterns of scope
    // 3 must go and those of scope 2 stay.
    drop_from_scope(XLsavedGraphicsStates() + 1);
}

void XLendPageRastPats()
{
    // A definition still open at the end of the page is dropped too, with its pixels.
    definition = {};
    drop_from_scope(page_scope);
}

void XLendSessionRastPats()
{
    // This is the lowest scope, so the whole table is emptied.
    drop_from_scope(session_scope);
}

bool XLsetupRastPatList()
{
    if (xlRastPatList.create())
        return true;
    DBGwarn(DBGPCLXL, "XLsetupRastPatList: No memory for raster pattern list\n");
    return false;
}

void XLfreeRastPatList()
{
    xlRastPatList.destroy();
}
