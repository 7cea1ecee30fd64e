/*
 * Keeps the fonts in one growable array of pointers, where null marks a free entry and a font's
 * position never changes while it lives. XLfontinit() must run first: it makes the array,
 * registers a callback that frees instances when memory is short, and enters the resident fonts.
 * XLuseInstance() then picks the font and instance to draw with and leaves them in XLf and XLsf,
 * which the removal functions clear when they free what these point to. An allocation can run the
 * callback, so pointers into an instance list don't outlive one.
 */
#include "interpreter/fonts/pclxl/font_table.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "interpreter/fonts/files/bitmap_files.h"
#include "interpreter/fonts/files/font_files.h"
#include "interpreter/fonts/scaler/soft_font.h"
#include "interpreter/runtime/memory/memory_space.h"
#include "interpreter/runtime/memory/trace.h"

XLFONT *XLf;
XLinstance *XLsf;

namespace {

constexpr int initial_size = 150, growth_step = 50, most_fonts = 32767;
constexpr int most_instances = 64;  // of one font

struct {
    XLFONT **fonts;
    int size;
    std::uint8_t reclaimer_id;
} table;

// Records are built by placement new in memory from PDI1fontAlloc(), so the destructor has to run
// by hand, or the name and the character tables that they own would leak.
template <class T>
void destroy(T *record)
{
    std::destroy_at(record);
    PDI1fontFree(record);
}

bool grow_table(int size)
{
    // Sizes run 150, 200 and so on up to 32750. The next step, 32800, is over the limit and is
    // refused before the array is touched.
    if (size > most_fonts || !PDIresizeArray(table.fonts, size))
        return false;
    // Only the new tail is cleared, which is why table.size still has to hold the old size here.
    std::fill(table.fonts + table.size, table.fonts + size, nullptr);
    table.size = size;
    return true;
}

int free_id()
{
    // The lowest free ID is used again first. In a full table the search ends at table.size, which
    // is the first new entry once the table has grown: with 150 fonts the result is 150.
    int id = std::find(table.fonts, table.fonts + table.size, nullptr) - table.fonts;
    if (id < table.size)
        return id;
    if (!grow_table(table.size + growth_step)) {
        DBGwarn(DBGPDI1FONTS, "DANGER!  Cannot allocate another font ID!\n");
        return XL_NO_FONT;
    }
    FONT_TRACE(TABLE, "XL font table grows to %d\n", table.size);
    return id;
}

// Frees the instances from `link` on, but for the one to keep. Returns how many there were.
int drop_instances(XLinstance **link, const XLinstance *keep = nullptr)
{
    // The kept instance isn't counted: from A, B, C with B kept, A and C are freed and the result
    // is 2.
    int count = 0;
    while (*link)
        if (*link == keep) {
            link = &(*link)->next;
        } else {
            if (*link == XLsf)
                XLsf = nullptr;
            // The record is unlinked before it is freed, and link stays where it is, since it now
            // leads to the successor.
            destroy(std::exchange(*link, (*link)->next));
            ++count;
        }
    return count;
}

int ReclaimFontCacheXL(int)
{
    // The current instance survives, as a caller may be using XLsf while it allocates. The scaler
    // is asked to release a font only when this step has freed nothing.
    bool freed = XLfdelunused(false);
    DBGprint(DBGMEMORY, MEMORY_TRACE_SHORTAGE,
             "ReclaimFontCacheXL: %s memory reclaimed by XLfdelunused()\n", freed ? "SOME" : "NO");
    return freed || FRSreleasefont();
}

bool add_scalable_fonts()
{
    FRSfonthandle handle;
    FRSfontinfo info;
    int position = 0;
    for (; FRSpclxlfindfont(position, handle, info) == FRS_OK; ++position) {
        if (!XLsfadd({as_byte_span(info.name)}, XL_RESIDENT, handle, info.symbolSet)) {
            DBGwarn(DBGPDI1FONTS, "XLfscan: error from XLsfadd(%.*s)\n", FONT_NAME(info));
            return false;
        }
    }
    // An empty catalogue earns just a warning, whereas a font that can't be entered makes
    // initialisation fail.
    if (position == 0)
        DBGwarn(DBGPDI1FONTS, "\aACHTUNG!!!  \aWARNING!!!  No scalable XL fonts!!!\a\n");
    return true;
}

bool XLfadd(const char *file_name, byte_span file)
{
    XLFONT *font = XLFreeFontEntry({as_byte_span(XL_LINE_PRINTER)}, XL_RESIDENT);
    if (!font) {
        DBGwarn(DBGPDI1FONTS, "XLfscan: error from PDIfadd(%s)\n", file_name);
        return false;
    }
    font->layout = PDIfbuiltInHeader(file).layout();
    // This is a view of the file and not a copy, so the file's data has to outlive the font.
    font->builtIn = file;
    return true;
}

}  // namespace

bool XLfontinit()
{
    if (table.fonts)
        return true;
    FONT_TRACE(TABLE, "XLfontinit: size of FONT %d, SFONT %d bytes\n", int(sizeof(XLFONT)),
               int(sizeof(XLinstance)));
    if (!grow_table(initial_size)) {
        DBGwarn(DBGPDI1FONTS, "XLfontinit: cannot allocate %d XLFONT array\n", initial_size);
        return false;
    }
    table.reclaimer_id = PMRegisterReclaimSimple("ReclaimFontCacheXL", &PMGlobalSpace,
                                                 PM_STEP_XL_FONTS, ReclaimFontCacheXL);
    if (!add_scalable_fonts() || !PDI1scanBitmapFiles(XLfadd)) {
        // XLfontterm() copes with a partly filled table, so it also undoes a start that failed
        // halfway.
        XLfontterm();
        return false;
    }
    FONT_TRACE(TABLE, "Total of %d fonts discovered by XLfontinit()\n",
               table.size -
                   static_cast<int>(std::count(table.fonts, table.fonts + table.size, nullptr)));
    return true;
}

void XLfontterm()
{
    if (!table.fonts)
        return;
    for (XLFONT *font : std::span(table.fonts, table.size))
        if (font)
            XLremovescData(font);
    if (table.reclaimer_id != PM_NO_RID)
        PMUnregisterReclaim(&PMGlobalSpace, table.reclaimer_id);
    // Resetting the whole record makes every ID invalid, because the size becomes 0, and lets
    // XLfontinit() start afresh.
    PDI1fontFree(std::exchange(table, {}).fonts);
}

XLFONT *XLfontPtr(int id)
{
    return id >= 0 && id < table.size ? table.fonts[id] : nullptr;
}

int XLfontCount()
{
    return table.size;
}

XLFONT *XLFreeFontEntry(XLFontName name, XLfontOrigin origin)
{
    // The ID isn't reserved yet: the entry stays null until the last statement, so a failure needs
    // no undoing, and the copied name frees itself.
    int id = free_id();
    auto copy = PDInewArray<std::uint8_t>(name.bytes.size() + 1);
    void *memory = id != XL_NO_FONT && copy ? PDI1fontAlloc(sizeof(XLFONT)) : nullptr;
    if (!memory) {
        DBGwarn(DBGPDI1FONTS, "No room for font in the table!\n");
        return nullptr;
    }
    std::ranges::copy(name.bytes, copy.get());
    FONT_TRACE(TABLE, "new font \"%s\" assigned ID %d\n",
               name.twoByte ? "" : reinterpret_cast<const char *>(copy.get()), id);
    return table.fonts[id] = new (memory) XLFONT{.ID = id,
                                                 .origin = origin,
                                                 .nameBytes = std::move(copy),
                                                 .nameSize = name.bytes.size(),
                                                 .nameIsTwoByte = name.twoByte};
}

XLFONT *XLsfadd(XLFontName name, XLfontOrigin origin, FRSfonthandle handle, int symbolSet)
{
    XLFONT *font = XLFreeFontEntry(name, origin);
    if (!font) {
        FRSdeldlfont(handle);
        return nullptr;
    }
    font->scalable = true;
    font->engineHandle = handle;
    font->symbolSet = symbolSet;
    return font;
}

void XLremovescData(XLFONT *font)
{
    // The entry becomes free first; the record itself goes last, since its ID, instances and
    // handle are still needed. Bitmap fonts pass their empty handle to the scaler too.
    table.fonts[font->ID] = nullptr;
    if (font == XLf)
        XLf = nullptr;
    drop_instances(&font->instances);
    FRSdeldlfont(font->engineHandle);
    destroy(font);
}

bool XLuseInstance(XLFONT *font, const XLshape &shape)
{
    // Both are cleared at the start so that a failure leaves no font current.
    XLf = nullptr;
    XLsf = nullptr;
    XLinstance **link = &font->instances;
    // The walk stops at a match, at the end of the list, or at the 64th instance. If that one
    // doesn't match either, it is dropped with all behind it, and the new one brings the count
    // back to 64.
    for (int count = 1; *link && (*link)->shape != shape && count < most_instances; ++count)
        link = &(*link)->next;

    if (*link && (*link)->shape == shape) {
        XLsf = std::exchange(*link, (*link)->next);
    } else {
        drop_instances(link);  // the least recently used one, when the font has too many
        // With XLsf null, a shortage here may free all instances of this font. link may then
        // dangle, so the code below starts again from font->instances.
        void *memory = PDI1fontAlloc(sizeof(XLinstance));
        if (!memory) {
            DBGwarn(DBGPDI1FONTS, "Insufficient memory in DeriveBitmapFont()\n");
            return false;
        }
        XLsf = new (memory) XLinstance{shape};
    }
    // A found instance was taken out of the list above, so both cases insert at the front, which
    // keeps the list in order of use.
    XLsf->next = std::exchange(font->instances, XLsf);
    XLf = font;
    return true;
}

void XLcpurge(XLFONT *font, std::uint16_t code, bool others)
{
    // Each instance holds its own images of a code, so all of them are visited. The font's own
    // character table isn't touched.
    for (XLinstance *instance = font->instances; instance; instance = instance->next)
        if (others)
            instance->characters.clear();
        else
            instance->characters.remove(code);
}

bool XLsameName(XLFontName a, XLFontName b)
{
    return a.twoByte == b.twoByte && std::ranges::equal(a.bytes, b.bytes);
}

bool XLfdelunused(bool all)
{
    // This comes before the loop, which sets XLsf to null when the current instance goes too.
    int characters = XLsf ? XLsf->characters.clear() : 0, instances = 0;
    for (XLFONT *font : std::span(table.fonts, table.size))
        if (font)
            instances += drop_instances(&font->instances, all ? nullptr : XLsf);
    FONT_TRACE(INSTANCES,
               "XLfdelunused(%d):\n\tDiscarded %d instances, and %d chars from the current one.\n",
               all, instances, characters);
    return characters + instances > 0;
}

void XLfdeldownloaded()
{
    for (XLFONT *font : std::span(table.fonts, table.size))
        if (font && font->origin >= XL_DOWNLOADED)
            XLremovescData(font);
}

int XLfaddPCLfont(byte_span selection)
{
    // The same selection string gives the same ID again. The test of the origin keeps an ordinary
    // font with an equal name from matching.
    for (XLFONT *font : std::span(table.fonts, table.size))
        if (font && font->origin == XL_PCL_FONT && XLsameName(font->name(), {selection}))
            return font->ID;
    XLFONT *font = XLFreeFontEntry({selection}, XL_PCL_FONT);
    return font ? font->ID : XL_NO_FONT;
}

bool XLisPCLfont(int fontID)
{
    return XLfontPtr(fontID) && XLfontPtr(fontID)->origin == XL_PCL_FONT;
}

byte_span XLgetPCLfontName(int fontID)
{
    // The ID must have a font, as XLisPCLfont() can tell. The view points into the entry and ends
    // with it.
    return XLfontPtr(fontID)->name().bytes;
}
