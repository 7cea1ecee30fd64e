// Scalable fonts: their records, from a download, a file or another font.
#include "interpreter/fonts/files/font_files.h"
#include "interpreter/fonts/files/reader_at.h"
#include "interpreter/fonts/scaler/soft_font.h"
#include "interpreter/fonts/store/soft_fonts.h"
#include "interpreter/fonts/store/store.h"

namespace {

// Builds the table records of scalable fonts. The scaler first turns a download or a file into a
// handle and an FRSfontinfo, then PDIsfadd() creates the record and take_information() fills it
// in. A copy takes its traits from the source's record instead and gets a handle of its own. A
// handle passed to PDIsfadd() belongs to it, even when it fails. PDI1SearchMassFont() also loads
// bitmap files, which it tries before outlines.
void take_information(FONT &font, const FRSfontinfo &info)
{
    PDIfsetName(&font, info.name);
    font.scalable = true;
    font.spacingFixed = info.monospaced;
    // The lowest bit of the style marks italics, so a style of 5 is italic and 4 is not.
    font.italic = info.style & 1;
    font.serif = info.serif;
    // For a soft font the scaler's information decides; for the others, a symbol set of 0 means
    // unbound.
    font.bound = font.isSoft() ? !info.isUnbound() : info.symbolSet != 0;
    font.twoByte = info.fontType == FONT_TWOBYTE;
    font.points72 = info.points72;
    font.symbolSet = info.symbolSet;
    font.typeface = info.typeface;
    font.style = info.style;
    font.weight = info.weight;
    font.fontType = info.fontType;
    // For fonts that aren't two-byte, FirstChar + NumChars is the limit that has_code() sets for
    // character codes.
    font.FirstChar = info.lowestCode();
    font.NumChars = info.codeCount();
    font.pitch = info.pitch;
    font.height = info.em;
    font.baseline = info.baseline;
    font.underDist = info.underline;
    font.capHeight = info.capHeight;
    font.canOblique = info.canOblique;
    font.weightMask = info.weightMask;
    font.charComplement = info.complement;
}

FONT *add_bitmap_file(std::string_view name, byte_span file, PDIbitmapHeader header)
{
    // The header was passed by value, so the caller's keeps its own name.
    header.name = name;
    FONT *font = PDIfaddBitmap(header, OrgFlash);
    if (!font || PDIfmassChars(file, header, font->tbheads))
        return font;
    DBGwarn(DBGPDI1FONTS, "PDI1SearchMassFont: PDIfaddMassStorage(%.*s) failed.\n",
            FONT_NAME(*font));
    // The record was made before its characters were loaded, so it has to go again, or a font with
    // missing characters would stay in the table.
    PDIfdestroy(font);
    return nullptr;
}

FONT *add_outline_file(std::string_view name, byte_span file)
{
    FRSfonthandle handle{};
    FRSfontinfo info{};
    // On success the handle passes to PDIsfadd(), which releases it if the table is full.
    if (FRSaddMassStorageFont(name, file, handle, info) == FRS_OK)
        return PDIsfadd(handle, info, OrgFlash);
    DBGwarn(DBGPDI1FONTS, "PDI1SearchMassFont: error from FRSaddMassStorageFont(%.*s).\n",
            int(name.size()), name.data());
    return nullptr;
}

}  // namespace

FONT *PDIsfadd(FRSfonthandle handle, const FRSfontinfo &info, FontOrigin origin,
               std::uint16_t numericID)
{
    FONT *font = PDIfcreate(numericID);
    if (!font) {
        FONT_TRACE(FAILURES, "No room for \"%.*s\" in the table!\n", FONT_NAME(info));
        // No record will hold the handle, so it is released here and callers have nothing to clean
        // up.
        FRSdeldlfont(handle);
        return nullptr;
    }
    // Set before isSoft() is asked, on the next line and again in take_information().
    font->Origin = origin;
    font->Temporary = font->isSoft();
    font->engineHandle = handle;
    take_information(*font, info);
    // Without a pitch of its own the font borrows the default font's proportion. With 1229 / 2048
    // there, a font of 1000 units per em gets 1000 * 1229 / 2048 = 600. The pitch stays 0 when
    // there is no default font.
    if (const FONT *usual = PDIfontPtr(DEFAULT_FONT); font->pitch == 0 && usual)
        font->pitch = font->height * usual->pitch / usual->height;
    FONT_TRACE(TABLE, "New scalable font \"%.*s\" on ID %d;  pitch is %d/%d = %.4g Em\n",
               FONT_NAME(*font), font->ID, font->pitch, font->height,
               double(font->pitch) / font->height);
    return font;
}

int PDIssfadd(byte_span descriptor, byte_span segments, std::uint16_t numericID)
{
    FRSfonthandle handle{};
    FRSfontinfo info{};
    if (FRSresult error = FRSsetdlfont(descriptor, segments, handle, info)) {
        // The scaler refused the font, so the name for the warning is read from the raw
        // descriptor.
        std::string_view name = readerAt(descriptor, FRS_NAME_OFFSET).text(PDIfontName{}.size());
        DBGwarn(DBGPDI1FONTS, "Font Socket failure (%d) adding \"%.*s\"!\n", error,
                int(name.size()), name.data());
        return NO_FONT;
    }
    FONT *font = PDIsfadd(handle, info, OrgRamDLL, numericID);
    if (!font)
        return NO_FONT;
    // A nonzero format makes has_whole_em() round the em, so this must be set before an instance
    // is derived.
    font->headerFormat = descriptor[FRS_FORMAT_OFFSET];
    FONT_TRACE(TABLE, "...soft scalable font \"%.*s\", charset %d, room for %d chars, FRS FID %p\n",
               FONT_NAME(*font), PDI1symsetType(font->symbolSet), font->NumChars, handle.soft);
    return font->ID;
}

FONT *PDIsfclone(const FONT &source)
{
    FONT *copy = PDIfcreate();
    if (!copy)
        return nullptr;
    PDIfcopyTraits(source, *copy);
    copy->Origin = source.Origin == OrgRamDLL ? OrgRamDLL : OrgRamCart;
    // A copy of a soft font inherits its parent instead of pointing to it: if font 100 is a copy
    // of resident font 5, a copy of 100 has parent 5 too.
    copy->parent = source.isSoft() ? source.parent : source.ID;
    if (FRScopydlfont(source.engineHandle, copy->engineHandle) == FRS_OK)
        return copy;
    FONT_TRACE(FAILURES, "allocation failure in PDIsfclone()!\n");
    // Emptied so that PDIfdestroy() doesn't get a handle from a copy that failed.
    copy->engineHandle = {};
    PDIfdestroy(copy);
    return nullptr;
}

int PDI1SearchMassFont(std::string_view name)
{
    PDIfile file = PDI1openFontFile(name);
    // The name is copied before loading, so a lack of memory here leaves no font to undo. A
    // missing file ends in the same null.
    PDIowned<char[]> own_name = file ? PDIfcopyText(name) : nullptr;
    if (!own_name)
        return NO_FONT;
    // Without a bitmap header the file is taken for an outline font.
    std::optional<PDIbitmapHeader> header = PDIfmassHeader(file.contents());
    FONT *font = header ? add_bitmap_file(name, file.contents(), *header)
                        : add_outline_file(name, file.contents());
    if (!font)
        return NO_FONT;
    font->FontID.idType = INVALID_ID;
    font->originalStringID = std::move(own_name);
    return font->ID;
}
