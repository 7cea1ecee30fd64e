// From a font's name to its entry: aliases, files on mass storage, and substitutes.
#include <algorithm>
#include <charconv>
#include <optional>

#include "interpreter/fonts/files/bitmap_files.h"
#include "interpreter/fonts/files/font_files.h"
#include "interpreter/fonts/pclxl/font_table.h"
#include "interpreter/fonts/scaler/soft_font.h"

namespace {

using enum XLfontResult;

constexpr std::string_view line_printer_prefix = "Line Printer ";

// Names are compared byte for byte over all 16 characters, so the blanks in the middle and at the
// end count.
constexpr std::pair<std::string_view, std::string_view> aliases[] = {
    {"ITCBookman    Lt", "Revival711    Lt"}, {"ITCBookman    Db", "Revival711    Bd"},
    {"ITCBookman  DbIt", "Revival711  BdIt"}, {"ITCBookman  LtIt", "Revival711  LtIt"},
    {"ITCAvantGard  Bk", "Geometric711    "}, {"ITCAvantGardBkOb", "Geometric711  Ob"},
    {"ITCAvantGard  Db", "Geometric711  Bd"}, {"ITCAvantGardDbOb", "Geometric711BdOb"},
    {"David           ", "Dorit           "}, {"David         Bd", "Dorit         Bd"},
    {"Narkis          ", "Naamit          "}, {"Narkis        Bd", "Naamit        Bd"},
};

constexpr int line_printer_sets[] = {
    PDIsymbolSet(0, 'N'),  PDIsymbolSet(1, 'U'),  PDIsymbolSet(2, 'N'), PDIsymbolSet(5, 'N'),
    PDIsymbolSet(6, 'N'),  PDIsymbolSet(8, 'U'),  PDIsymbolSet(9, 'N'), PDIsymbolSet(10, 'U'),
    PDIsymbolSet(11, 'U'), PDIsymbolSet(12, 'U'),
};

// No font can print these.
constexpr int refused_sets[] = {SYMSET_ROMAN_EXTENSION, PDIsymbolSet(6, 'M'), PDIsymbolSet(13, 'J'),
                                PDIsymbolSet(14, 'J')};

// Only the fonts that are bound to them can print these.
constexpr int picture_sets[] = {SYMSET_SYMBOL, SYMSET_WINGDINGS, SYMSET_DINGBATS};

bool is_among(int value, std::span<const int> values)
{
    return std::ranges::find(values, value) != values.end();
}

bool asks_for_line_printer(XLFontName name)
{
    // The prefix has 13 characters and the whole name 16, which leaves exactly three for the
    // symbol set.
    return !name.twoByte && name.bytes.size() == XL_LINE_PRINTER.size() &&
           as_text(name.bytes).starts_with(line_printer_prefix);
}

// The name of the line printer font ends in a symbol set, such as " 8U".
std::optional<int> XLsymbolSetFromFontName(XLFontName name)
{
    if (!asks_for_line_printer(name))
        return std::nullopt;
    std::string_view tail = as_text(name.bytes).substr(line_printer_prefix.size());
    if (tail.starts_with(' '))
        tail.remove_prefix(1);
    unsigned number = 0;
    // The digits are all that lies before the last character, and the number must use them up. "
    // 8U" loses its blank, gives 8 and 'U', and makes PDIsymbolSet(8, 'U'); "10U" needs no
    // stripping. Three blanks leave no digits, so there is no set.
    if (std::from_chars(&tail.front(), &tail.back(), number).ptr != &tail.back())
        return std::nullopt;
    int set = PDIsymbolSet(number, tail.back());
    return is_among(set, line_printer_sets) ? std::optional{set} : std::nullopt;
}

XLFontName alias_of(XLFontName name)
{
    // All accepted symbol sets share the one resident entry, so " 8U" and "10U" lead to the same
    // font.
    if (XLsymbolSetFromFontName(name))
        return {as_byte_span(XL_LINE_PRINTER)};
    for (const auto &[alias, resident] : aliases)
        if (XLsameName(name, {as_byte_span(alias)}))
            return {as_byte_span(resident)};
    return name;
}

XLFONT *XLfaddMassStorage(XLFontName name, byte_span file, const PDIbitmapHeader &header)
{
    XLFONT *font = XLFreeFontEntry(name, XL_MASS_STORAGE);
    if (!font)
        return nullptr;
    font->symbolSet = header.symbolSet;
    font->layout = header.layout();
    // The characters go straight into the new entry, so it has to exist before they are read, and
    // it is removed as a whole if they can't be.
    if (PDIfmassChars(file, header, font->characters))
        return font;
    XLremovescData(font);
    return nullptr;
}

XLFONT *add_scalable_file(XLFontName name, byte_span file)
{
    FRSfonthandle handle;
    FRSfontinfo info;
    if (FRSaddMassStorageFont(as_text(name.bytes), file, handle, info) != FRS_OK) {
        DBGwarn(DBGPDI1FONTS, "XLSearchMassFont: error from FRSaddMassStorageFont(%.*s).\n",
                int(name.bytes.size()), as_text(name.bytes).data());
        return nullptr;
    }
    return XLsfadd(name, XL_MASS_STORAGE, handle, info.symbolSet);
}

XLFONT *load(XLFontName name)
{
    // Files are looked up by one-byte names only; a two-byte name yields an empty span and so no
    // font.
    byte_span file = name.twoByte ? byte_span{} : PDI1openFontFile(as_text(name.bytes)).contents();
    if (file.empty())
        return nullptr;
    // The bitmap header decides the kind of file: without one, the data goes to the scaler.
    std::optional<PDIbitmapHeader> header = PDIfmassHeader(file);
    if (!header)
        return add_scalable_file(name, file);
    XLFONT *font = XLfaddMassStorage(name, file, *header);
    if (!font)
        DBGwarn(DBGPDI1FONTS, "XLSearchMassFont: XLfaddMassStorage(%.*s) failed.\n",
                static_cast<int>(name.bytes.size()), as_text(name.bytes).data());
    return font;
}

struct choice {
    const XLFONT *font;
    XLfontResult result;
};

// The substitute is searched for like any other font, so it may itself come from mass storage. The
// warning is given only if it is found; otherwise the result is an error with a null font. The
// search never substitutes, so this can't recurse.
choice substitute_for(int symbolSet)
{
    auto take = [](std::string_view name, XLfontResult warning) {
        const XLFONT *font = XLfontPtr(XLSearchMassFont({as_byte_span(name)}));
        return choice{font, font ? warning : FontUndefinedNoSubstituteFound};
    };
    if (symbolSet == SYMSET_SYMBOL)
        return take("SymbolPS        ", SymbolSubstituted);
    if (symbolSet == SYMSET_WINGDINGS)
        return take("Wingdings       ", WingdingsSubstituted);
    return take("Courier         ", CourierSubstituted);
}

// No font when the result is an error.
choice choose(int symbolSet, XLFontName name)
{
    if (asks_for_line_printer(name)) {
        std::optional<int> named_set = XLsymbolSetFromFontName(name);
        if (!named_set && symbolSet == SYMSET_ROMAN_EXTENSION)
            return {nullptr, FontUndefinedNoSubstituteFound};
        // The name asks for the line printer font but ends in no listed set, so the requested set
        // is ignored. Roman-8 is neither of the special cases there, which leaves Courier.
        if (!named_set)
            return substitute_for(SYMSET_ROMAN8);
        // The set in the name has to agree with the requested one: "Line Printer  8U" with
        // PDIsymbolSet(10, 'U') is an error and not a substitution.
        if (named_set != symbolSet)
            return {nullptr, SymbolSetRemapUndefined};
    }
    // Refused sets are turned away before the search, so no file is loaded for them.
    if (is_among(symbolSet, refused_sets))
        return {nullptr, SymbolSetRemapUndefined};
    const XLFONT *font = XLfontPtr(XLSearchMassFont(name));
    return font ? choice{font, NoProblem} : substitute_for(symbolSet);
}

bool can_print(const XLFONT &font, int symbolSet)
{
    if (symbolSet == 0)
        return true;
    // A bound font prints its own set and no other. An unbound one prints whatever isn't a picture
    // set, so as a substitute it is still refused for SYMSET_DINGBATS.
    return font.symbolSet ? font.symbolSet == symbolSet : !is_among(symbolSet, picture_sets);
}

}  // namespace

int XLSearchMassFont(XLFontName name)
{
    XLFontName alias = alias_of(name);
    for (int id = 0; id < XLfontCount(); ++id) {
        const XLFONT *font = XLfontPtr(id);
        // Entries of PCL fonts are skipped, because their names are selection strings. If several
        // fonts share a name, the lowest ID wins.
        if (font && font->origin != XL_PCL_FONT && XLsameName(font->name(), alias))
            return id;
    }
    const XLFONT *font = load(name);
    return font ? font->ID : XL_NO_FONT;
}

XLfontResult XLresolvefont(int symbolSet, XLFontName name, XLFontRecord &record)
{
    auto [font, result] = choose(symbolSet, name);
    if (!font)
        return result;
    // Substitutes go through this test as well, so a warning from choose() can still turn into an
    // error.
    if (!can_print(*font, symbolSet))
        return SymbolSetRemapUndefined;

    // Only resident fonts need a charset here; for the others CSET_NONE is a normal value and no
    // failure.
    CHARSET charset = font->origin == XL_RESIDENT ? XLsymSetCharset(symbolSet) : CSET_NONE;
    if (font->origin == XL_RESIDENT && charset == CSET_NONE)
        return result == CourierSubstituted ? FontUndefinedNoSubstituteFound
                                            : SymbolSetRemapUndefined;
    // The record is written only now, so an error leaves the caller's font and charset as they
    // were.
    record.fontID = font->ID;
    record.charset = charset;
    return result;
}
