/*
 * Loads glyph outlines through FreeType, in the units of their fonts, and renders outlines into
 * one-bit bitmaps. One library, opened on demand and fed from the font pool, serves a small cache
 * of resident faces and a single face that stands in for all soft fonts, whose glyphs reach it
 * through callbacks. This state is global, and a shape points into its face, so it lasts only
 * until the next load from that face. The library can be closed only while no FRSkit exists. The
 * font files must have been acquired before a resident face is loaded.
 */
#include "interpreter/fonts/scaler/scaler_kit.h"

#include <freetype/ftincrem.h>
#include <freetype/ftmodapi.h>
#include <freetype/ftoutln.h>
#include <freetype/ftparams.h>

#include <algorithm>
#include <cstring>

#include "interpreter/fonts/files/font_files.h"

// The request for a glyph of a soft font. FreeType only declares this type, and hands the request
// to giveOutline() and giveMetrics().
struct FT_IncrementalRec_ {
    const scl_font_idx *font;
    const scl_glyph *glyph;
    // Set anew for each load, and counted down by giveOutline().
    int partsLeft;

    std::optional<scl_glyph> find(FT_UInt id) const
    {
        // The glyph asked for comes from the request itself. Other IDs, such as the parts of a
        // composite, are looked up in the font.
        return id == glyph->glyph_id ? *glyph : font->byGlyphID(id);
    }
};

namespace {

constexpr int cached_faces = 6;
constexpr int most_parts = 64;  // of a composite glyph, which bounds its depth and its work
// Unscaled, so outlines and advances come in font units and without hinting.
constexpr FT_Int32 load_flags = FT_LOAD_NO_SCALE;

struct OpenFace {
    FRSfaceID id;
    // Null in a free slot, whose id then means nothing.
    FT_Face face;
};

int PDI1FRSusers;
int kits;  // that exist now
std::array<byte_span, FRSfontFiles.size()> files;
FT_Library library;
std::array<OpenFace, cached_faces> faces;  // the most recently used first
FT_Face softFace;
FT_IncrementalRec_ request;

// FreeType's reader of PostScript outlines crashes on some failed allocations. So while it runs,
// requests that the pool refuses are served from here. Closing the library resets the reserve.
struct Reserve {
    alignas(std::max_align_t) std::array<std::uint8_t, 64 * 1024> bytes;
    std::size_t used;
    bool isOpen;

    void *take(std::size_t size)
    {
        // Rounds up past the size, so that the next block is aligned as well: with an alignment of
        // 16, a size of 20 takes 32 bytes, and 16 also takes 32.
        size = (size / alignof(std::max_align_t) + 1) * alignof(std::max_align_t);
        if (!isOpen || size > bytes.size() - used)
            return nullptr;
        void *block = &bytes[used];
        used += size;
        return block;
    }

    bool holds(const void *block) const
    {
        // Compared as integers, since the order of pointers into unrelated blocks is unspecified.
        std::uintptr_t address = std::uintptr_t(block), first = std::uintptr_t(bytes.data());
        return address >= first && address < first + bytes.size();
    }
} reserve;

void *allocate(FT_Memory, long size)
{
    void *block = PDI1fontAlloc(size);
    return block ? block : reserve.take(size);
}

void release(FT_Memory, void *block)
{
    // A block of the reserve isn't reused by itself; its room comes back when the library is
    // closed.
    if (!reserve.holds(block))
        PDI1fontFree(block);
}

void *reallocate(FT_Memory, long oldSize, long size, void *old)
{
    void *block = allocate(nullptr, size);
    // On failure the old block stays valid, as FreeType expects of a reallocation.
    if (block) {
        std::memcpy(block, old, std::min(oldSize, size));
        release(nullptr, old);
    }
    return block;
}

FT_MemoryRec_ memory{.alloc = allocate, .free = release, .realloc = reallocate};

FT_Error openLibrary()
{
    if (library)
        return FT_Err_Ok;
    if (FT_Error error = FT_New_Library(&memory, &library))
        return error;
    // A module that lacks memory is left out without an error.
    FT_Add_Default_Modules(library);
    for (const char *module : {"truetype", "cff", "sfnt", "psaux", "psnames", "raster1"})
        if (!FT_Get_Module(library, module)) {
            // Closing it all lets the next request start afresh, instead of keeping a library that
            // lacks a module.
            FT_Done_Library(std::exchange(library, nullptr));
            return FT_Err_Out_Of_Memory;
        }
    return FT_Err_Ok;
}

FT_Error openFace(byte_span data, FT_Face &face, std::span<FT_Parameter> parameters = {})
{
    if (FT_Error error = openLibrary())
        return error;
    // Font files with PostScript outlines begin with this tag. Naming the driver spares FreeType
    // from trying the others.
    bool postScript = as_text(data).starts_with("OTTO");
    FT_Open_Args source{.flags = FT_OPEN_MEMORY | FT_OPEN_DRIVER | FT_OPEN_PARAMS,
                        .memory_base = data.data(),
                        .memory_size = FT_Long(data.size()),
                        .driver = FT_Get_Module(library, postScript ? "cff" : "truetype"),
                        .num_params = FT_Int(parameters.size()),
                        .params = parameters.data()};
    // FreeType reads the data in place, so it must outlive the face.
    return FT_Open_Face(library, &source, 0, &face);
}

// --- resident faces

FT_Error findFace(FRSfaceID id, FT_Face &face)
{
    auto cached = std::ranges::find_if(faces, [&](OpenFace &f) { return f.face && f.id == id; });
    if (cached == faces.end()) {
        --cached;  // the least recently used one makes room
        // The slot is null before the new face is opened, so a failure leaves it free at the end
        // of the list.
        FT_Done_Face(std::exchange(cached->face, nullptr));
        if (FT_Error error = openFace(FRSfaceData(files[id.file], id.number), cached->face))
            return error;
        cached->id = id;
    }
    // A hit in slot 3 moves to slot 0, and slots 0 to 2 move up by one; the later ones stay.
    std::rotate(faces.begin(), cached, cached + 1);
    face = faces.front().face;
    return FT_Err_Ok;
}

// --- the face of all soft fonts

// A TrueType file that allows for any glyph, and has none.
constexpr auto empty_font = [] {
    // The directory takes 12 bytes and 16 for each of three tables, which makes 60. The tables
    // then start at 60, 116 and 152, and the file ends at 184.
    constexpr int head = 60, hhea = head + 56, maxp = hhea + 36, end = maxp + 32;
    std::array<std::uint8_t, end> file{};
    auto put = [&](int at, std::initializer_list<std::uint32_t> words) {
        for (std::uint32_t word : words)
            for (int shift : {24, 16, 8, 0})
                file[at++] = word >> shift;
    };
    put(0, {0x10000, 3 << 16});  // three tables: tag, checksum, offset and size
    put(12, {FT_MAKE_TAG('h', 'e', 'a', 'd'), 0, head, hhea - head});
    put(28, {FT_MAKE_TAG('h', 'h', 'e', 'a'), 0, hhea, maxp - hhea});
    put(44, {FT_MAKE_TAG('m', 'a', 'x', 'p'), 0, maxp, end - maxp});
    // The last word holds two fields of 16 bits: flags of 0, then the em of 2048.
    put(head, {0x10000, 0, 0, 0x5f0f3cf5, FRS_EM});  // the magic number comes before the em
    put(hhea, {0x10000});
    put(maxp, {0x10000, 0xffffu << 16});  // the number of glyphs
    return file;
}();

FT_Error giveOutline(FT_Incremental asked, FT_UInt id, FT_Data *data)
{
    std::optional<scl_glyph> glyph = asked->find(id);
    // The glyph itself counts too, so 64 outlines pass and the 65th fails. This also ends a
    // composite that contains itself.
    if (!glyph || --asked->partsLeft < 0)
        return FT_Err_Invalid_Composite;
    *data = {glyph->outline.data(), FT_UInt(glyph->outline.size())};
    return FT_Err_Ok;
}

FT_Error giveMetrics(FT_Incremental asked, FT_UInt id, FT_Bool, FT_Incremental_MetricsRec *metrics)
{
    if (std::optional<scl_glyph> glyph = asked->find(id)) {
        auto [leftBearing, advance] = asked->font->metrics(*glyph);
        *metrics = {.bearing_x = leftBearing, .advance = advance};
    }
    // An unknown glyph isn't an error here; giveOutline() reports it.
    return FT_Err_Ok;
}

FT_Error openSoftFace()
{
    static constexpr FT_Incremental_FuncsRec calls{giveOutline, [](FT_Incremental, FT_Data *) {},
                                                   giveMetrics};
    // Static, because the face keeps a pointer to it after opening. The callbacks find the current
    // glyph through `request`.
    static FT_Incremental_InterfaceRec source{&calls, &request};
    FT_Parameter parameter{FT_PARAM_TAG_INCREMENTAL, &source};
    return softFace ? FT_Err_Ok : openFace(empty_font, softFace, {&parameter, 1});
}

}  // namespace

FRSresult FRSerrcode(FT_Error error)
{
    return error == FT_Err_Ok ? FRS_OK : error == FT_Err_Out_Of_Memory ? FRS_LIMCHEK : FRS_NOCHAR;
}

FRSkit::FRSkit()
{
    ++kits;
}

FRSkit::~FRSkit()
{
    --kits;
    // The count has gone down already, so the last kit can close the library and thereby empty the
    // reserve. With other kits left, the call does nothing.
    if (reserve.used != 0)
        FRSreleasefont();
}

FRSresult FRSkit::load(FRSfaceID id, std::uint32_t code, FRSshape &shape)
{
    // These files are sound. So whatever FreeType calls a failure here, it was short of memory. It
    // may also have left out the character map.
    FT_Face face;
    if (findFace(id, face) != FT_Err_Ok)
        return FRS_LIMCHEK;
    if (face->num_charmaps == 0) {
        // findFace() has just put this face in front. Dropping it makes the next request open it
        // again, perhaps with its character map.
        FT_Done_Face(std::exchange(faces.front().face, nullptr));
        return FRS_LIMCHEK;
    }
    FT_UInt glyph = FT_Get_Char_Index(face, code);
    // Index 0 means that the face lacks the character, and the search may go on to another face.
    if (glyph == 0)
        return FRS_NOCHAR;
    reserve.isOpen = true;
    FT_Error error = FT_Load_Glyph(face, glyph, load_flags);
    reserve.isOpen = false;
    if (error != FT_Err_Ok)
        return FRS_LIMCHEK;
    shape = {&face->glyph->outline, face->units_per_EM, int(face->glyph->metrics.horiAdvance)};
    return FRS_OK;
}

FRSresult FRSkit::load(const scl_font_idx &font, const scl_glyph &glyph, FRSshape &shape)
{
    if (openSoftFace() != FT_Err_Ok)
        return FRS_LIMCHEK;
    // Must come before the load, whose callbacks read it.
    request = {&font, &glyph, most_parts};
    if (FT_Error error = FT_Load_Glyph(softFace, glyph.glyph_id, load_flags))
        return FRSerrcode(error);
    // The em and advance come from the font's own tables, since the shared face states an em of
    // 2048 for every font.
    shape = {&softFace->glyph->outline, font.tables.unitsPerEm, font.metrics(glyph).advance};
    // Downloaded data may describe contours that don't fit its points, and later steps walk the
    // outline by them.
    return FRSerrcode(FT_Outline_Check(shape.outline));
}

FRSresult FRSkit::render(FT_Outline &outline, DLCharacter &bitmap)
{
    FT_Bitmap target{.rows = bitmap.height,
                     .width = bitmap.width,
                     .pitch = bitmap.widthBytes,
                     .buffer = reinterpret_cast<std::uint8_t *>(bitmap.bits),
                     .pixel_mode = FT_PIXEL_MODE_MONO};
    // Strokes that are thinner than a dot stay whole.
    outline.flags = FT_OUTLINE_HIGH_PRECISION | FT_OUTLINE_SMART_DROPOUTS;
    FT_Error error = FT_Outline_Get_Bitmap(library, &outline, &target);
    // FreeType writes bytes with the leftmost pixel first. The bytes 80 00 00 01 become the word
    // 0x80000001, whatever the byte order of the processor.
    for (std::uint32_t &word : bitmap.words())
        word = byte_reader{{reinterpret_cast<std::uint8_t *>(&word), sizeof word}}.be32();
    return FRSerrcode(error);
}

bool FRSreleasefont()
{
    if (!library || kits > 0)
        return false;
    // This closes the faces as well, so their pointers are only cleared. The reserve may be reset
    // only afterwards, as the library's blocks can lie in it.
    FT_Done_Library(std::exchange(library, nullptr));
    faces = {};
    softFace = nullptr;
    reserve.used = 0;
    return true;
}

bool PDI1fontResourcesAcquire()
{
    if (PDI1FRSusers == 0)
        std::ranges::transform(FRSfontFiles, files.begin(), PDI1openPFRFile);
    // The user isn't counted on failure, so the next call tries to open the files again.
    if (std::ranges::any_of(files, &byte_span::empty))
        return false;
    ++PDI1FRSusers;
    return true;
}

void PDI1fontResourcesRelease()
{
    --PDI1FRSusers;
    DBGassert(PDI1FRSusers >= 0);
    if (PDI1FRSusers == 0)
        FRSreleasefont();
}
