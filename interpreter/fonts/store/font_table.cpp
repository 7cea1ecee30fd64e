// The table is one array of records in the order of their IDs. The resident fonts have no gaps, so
// their ID is their position.
#include <algorithm>
#include <memory>
#include <new>
#include <span>

#include "interpreter/fonts/files/bitmap_files.h"
#include "interpreter/fonts/files/font_files.h"
#include "interpreter/fonts/scaler/soft_font.h"
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/soft_fonts.h"
#include "interpreter/fonts/store/store.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/runtime/memory/memory_space.h"
#include "interpreter/runtime/memory/trace.h"

namespace {

constexpr std::size_t table_growth = 128;
constexpr int max_fonts = 32767;  // with IDs below NUMERIC_BASE_ID

// The records are sorted by ID, without duplicates, and position_of() relies on that. PDIfcreate()
// and PDIfdestroy() keep the order. firstSoftID is the number of resident fonts.
struct {
    FONT **records;
    std::size_t count, capacity;
    int firstSoftID;
    bool ready;
    std::uint8_t reclaimer;
} table;

std::span<FONT *> all_records()
{
    return {table.records, table.count};
}

// The position of the first font whose ID is this one or higher.
std::size_t position_of(int id)
{
    // Resident fonts are found directly. A negative ID turns into a huge unsigned number, fails
    // this test and goes to the search, which gives position 0.
    if (std::size_t(id) < table.count && table.records[id]->ID == id)
        return id;
    return std::ranges::lower_bound(all_records(), id, {}, &FONT::ID) - all_records().begin();
}

bool make_room()
{
    if (table.count < table.capacity)
        return true;
    int capacity = table.capacity + table_growth;
    if (!PDIresizeArray(table.records, capacity))
        return false;
    // Set only after success, so that a failure leaves the old array in use.
    table.capacity = capacity;
    FONT_TRACE(TABLE, "PDI1 font table grows to %d\n", capacity);
    return true;
}

// The lowest unused ID: the first position that isn't the ID of its font.
int FreeFontEntry()
{
    int id = 0;
    // With the IDs 0, 1 and 3, position 2 holds 3, so 2 is free. Without a gap the result is the
    // position after the last.
    while (id < int(table.count) && table.records[id]->ID == id)
        ++id;
    return id < max_fonts ? id : NO_FONT;
}

// Each call frees the first kind of cache that holds anything.
int ReclaimFontCachePCL(int)
{
    auto reclaim = [](const char *name, bool (*discard)()) {
        bool freed = discard();
        DBGprint(DBGMEMORY, MEMORY_TRACE_SHORTAGE,
                 "ReclaimFontCachePCL: %s memory reclaimed by %s()\n", freed ? "SOME" : "NO", name);
        return freed;
    };
    return reclaim("PDIfdelunused", PDIfdelunused) || reclaim("PDIsfdelunused", PDIsfdelunused) ||
           reclaim("FRSreleasefont", FRSreleasefont);
}

bool add_resident_outlines()
{
    FRSfonthandle handle{};
    FRSfontinfo info{};
    for (int position = 0; FRSpclfindfont(position, handle, info) == FRS_OK; ++position)
        if (!PDIsfadd(handle, info, OrgRomSys)) {
            DBGwarn(DBGPDI1FONTS, "PDIfscan: error from PDIsfadd(%.*s)\n", FONT_NAME(info));
            return false;
        }
    if (table.count == 0)
        DBGwarn(DBGPDI1FONTS, "\aACHTUNG!!!  \aWARNING!!!  No scalable fonts!!!\a\n");
    return true;
}

bool add_resident_bitmaps(const char *name, byte_span file)
{
    FONT *font = PDIfaddBitmap(PDIfbuiltInHeader(file), OrgRomSys);
    if (font)
        font->builtIn = file;
    else
        DBGwarn(DBGPDI1FONTS, "PDIfscan: error from PDIfadd(%s)\n", name);
    return font;
}

bool delete_each(auto is_chosen)
{
    bool deleted = false;
    // Derived fonts are passed over here because PDIfdelete() removes them with their parent.
    for (const FONT *font : PDIfonts{table.firstSoftID})
        if (font->Status == StatUsed && is_chosen(*font)) {
            PDIfdelete(font->ID);
            deleted = true;
        }
    return deleted;
}

}  // namespace

int PDI1fontinit()
{
    if (table.ready)
        return table.firstSoftID;
    FONT_TRACE(TABLE, "Size of FONT %d, SFONT %d bytes\n", int(sizeof(FONT)), int(sizeof(SFONT)));
    if (!add_resident_outlines() || !PDI1scanBitmapFiles(add_resident_bitmaps) ||
        !PDIfontPtr(DEFAULT_FONT)) {
        PDIfdelder();
        return 0;
    }
    FONT *usual = PDIfontPtr(DEFAULT_FONT);
    usual->DefPrimary = usual->DefSecondary = true;
    // Right only at this point, while the table holds nothing but resident fonts.
    table.firstSoftID = table.count;
    table.ready = true;
    table.reclaimer = PMRegisterReclaimSimple("ReclaimFontCachePCL", &PMGlobalSpace,
                                              PM_STEP_PCL_FONTS, ReclaimFontCachePCL);
    FONT_TRACE(TABLE, "Total of %d fonts discovered by PDI1fontinit()\n", table.firstSoftID);
    return table.firstSoftID;
}

bool PDIfontsReady()
{
    return table.ready;
}

void PDIfdelder()
{
    FONT_TRACE(TABLE, "PDIfdelder()\n");
    if (table.reclaimer != PM_NO_RID)
        PMUnregisterReclaim(&PMGlobalSpace, table.reclaimer);
    // Going from the back, no records have to move up. PDIfdelete() wouldn't do here, as it spares
    // resident fonts.
    while (table.count)
        PDIfdestroy(all_records().back());
    PDI1fontFree(table.records);
    table = {};
    PDI1symsetDeleteDownloaded(true);
    PDI1resetSymbolSet();
}

FONT *PDIfontPtr(int id)
{
    std::size_t position = position_of(id);
    return position < table.count && table.records[position]->ID == id ? table.records[position]
                                                                       : nullptr;
}

FONT *PDIfontAfter(int id)
{
    // NO_FONT leads to the first font, and an ID that has just been deleted to its successor.
    std::size_t position = position_of(id + 1);
    return position < table.count ? table.records[position] : nullptr;
}

int PDIfirstSoftID()
{
    return table.firstSoftID;
}

FONT *PDIfbase(FONT *font)
{
    return font->Origin == OrgDerived ? PDIfontPtr(font->parent) : font;
}

FONT *PDIfcreate(std::uint16_t numericID)
{
    bool is_numeric = numericID != NO_NUMERIC_ID;
    // A font made under a number that is in use replaces the old one.
    if (is_numeric)
        PDIfdelete(NUMERIC_BASE_ID + numericID);
    // The ID is chosen last, since allocations may delete derived fonts.
    void *memory = make_room() ? PDI1fontAlloc(sizeof(FONT)) : nullptr;
    int id = is_numeric ? NUMERIC_BASE_ID + numericID : FreeFontEntry();
    if (!memory || id == NO_FONT) {
        FONT_TRACE(FAILURES, "\aDANGER!  Cannot allocate another font ID!\n");
        PDI1fontFree(memory);
        return nullptr;
    }
    auto *font = new (memory) FONT{.ID = id, .Status = StatUsed};
    font->FontID.name.numericID = numericID;

    // The position is looked up after the allocations too, as they may remove records. Higher IDs
    // move up one place, into the slot that make_room() has ensured.
    FONT **place = table.records + position_of(id), **end = table.records + table.count;
    std::copy_backward(place, end, end + 1);
    *place = font;
    ++table.count;
    return font;
}

// The font must still be in the table; its origin doesn't matter. If it is current, PDIf becomes
// null, so a caller that needs a current font selects another one first, as PDIfdelete() does.
void PDIfdestroy(FONT *font)
{
    PDIdiscarded cache = PDIsfdiscard(font);
    int characters = font->tbheads.clear();
    if (font->scalable)
        FONT_TRACE(TABLE, "Font ID %d \"%.*s\":  %d subfonts & %d chars freed from cache\n",
                   font->ID, FONT_NAME(*font), cache.instances, cache.characters);
    else
        FONT_TRACE(TABLE, "Font ID %d \"%.*s\",  going down, %d chars freed\n", font->ID,
                   FONT_NAME(*font), characters);
    FRSdeldlfont(font->engineHandle);
    if (PDIf == font)
        PDIf = nullptr;
    FONT **place = table.records + position_of(font->ID);
    std::copy(place + 1, table.records + table.count, place);
    --table.count;
    // The object was made by placement new in memory from PDI1fontAlloc(), so the destructor,
    // which frees the texts, has to be called by hand before the memory goes.
    std::destroy_at(font);
    PDI1fontFree(font);
}

void PDIfdelete(int fontID)
{
    FONT *target = PDIfontPtr(fontID);
    if (!target || target->Origin == OrgRomSys)
        return;
    FONT_TRACE(TABLE, "PDIfdelete(%d)\n", fontID);
    // A current font derived from the target would go with it, so the default font takes over
    // first.
    if (PDIf && (PDIf == target || PDIfbase(PDIf) == target))
        PDIfselect(DEFAULT_FONT);
    // The selection allocates, so a derived font may be gone by now.
    target = PDIfontPtr(fontID);
    if (!target)
        return;

    for (FONT *font : PDIunnumberedFonts()) {
        if (font->isDerivedFrom(fontID)) {
            PDIfdestroy(font);
        } else if (font->parent == fontID) {  // a copy outlives its source
            // FreeFontEntry() may give the ID to another font, which the copy would then take for
            // its source. As OrgRamDLL it still counts as soft.
            font->parent = NO_FONT;
            font->Origin = OrgRamDLL;
        }
    }
    // Closing a gap in the array moves only pointers, not the records, so target is still valid
    // after the loop.
    PDIfdestroy(target);
}

bool PDIfdelall()
{
    FONT_TRACE(TABLE, "PDIfdelall()\n");
    return delete_each([](const FONT &font) { return font.isSoft(); });
}

void PDIfdeltemps()
{
    FONT_TRACE(TABLE, "PDIfdeltemps()\n");
    delete_each([](const FONT &font) { return font.Temporary; });
}

bool PDIfdelunused()
{
    bool freed = false;
    // An allocation can end up here through ReclaimFontCachePCL(), so a pointer to a derived font
    // that is neither current nor PDI1.fontNumber must not be kept across one.
    for (FONT *font : PDIunnumberedFonts())
        if (font->Status == StatDerived && font != PDIf && font->ID != PDI1.fontNumber) {
            PDIfdestroy(font);
            freed = true;
        }
    return freed;
}

void PDIfsetName(FONT *font, std::string_view name)
{
    // The cut to 16 characters comes before the blanks are removed, so leading blanks use up room.
    // For a name of blanks alone the search gives npos, and the minimum then removes everything.
    name = name.substr(0, font->name.size());
    name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
    font->name.fill(' ');
    std::ranges::replace_copy(name, font->name.begin(), '\0', ' ');
}

int PDIfnameSearch(std::string_view name)
{
    for (const FONT *font : PDIfonts()) {
        std::string_view own(font->name.data(), font->name.size());
        // Courier matches a record padded with blanks, but not Courier Bold. A name longer than 16
        // characters matches none, and an empty one only a blank record.
        if (own.starts_with(name) && own.find_first_not_of(' ', name.size()) == own.npos)
            return font->ID;
    }
    return NO_FONT;
}

void PDIfsetTemporary(int id, bool temporary)
{
    if (FONT *font = PDIfontPtr(id); font && font->Origin != OrgRomSys)
        font->Temporary = temporary;
}

PDIowned<char[]> PDIfcopyText(std::string_view text)
{
    PDIowned<char[]> copy = PDInewArray<char>(text.size() + 1);
    // copy() writes no terminator; the extra element has to come zeroed from PDInewArray().
    if (copy)
        text.copy(copy.get(), text.size());
    return copy;
}

DLCharacter *PDIcget(FONT *font, std::uint16_t code)
{
    // Only a font with a built-in file can supply characters that aren't in tbheads yet.
    return font->builtIn.empty() ? font->tbheads.get(code)
                                 : PDIfbuiltInChar(font->builtIn, font->tbheads, code);
}
