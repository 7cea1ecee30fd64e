/*
 * Checks the resident fonts from three sides: the traits that a lookup by ID reports, the
 * characters that the embedded faces can draw, and the links by which one font lends characters to
 * another. `faces_of` finds a font's faces in the built-in files and opens them with FreeType. Its
 * `missing` then counts the gaps in a symbol set, looking up each code as the catalogue remaps it.
 */
#include "interpreter/fonts/resident/resident_fonts.h"

#include <ft2build.h>
#include <gtest/gtest.h>
#include FT_FREETYPE_H

#include <algorithm>

#include "interpreter/fonts/resident/catalogue_fixture.h"
#include "interpreter/fonts/scaler/scaler.h"

namespace {

// The faces of one font, read from the built-in files.
class faces_of {
public:
    explicit faces_of(const FRSresidentFont &font) : font(font)
    {
        FT_Init_FreeType(&library);
        for (FRSfaceID id : font.faces) {
            // The name must be among the built-in files, because the result of the search is
            // dereferenced unchecked.
            const ROMfile &file = *std::ranges::find(
                PDIbuiltInFiles(), std::string_view(FRSfontFiles[id.file]), &ROMfile::name);
            byte_span data = FRSfaceData({file.data, file.length}, id.number);
            // FreeType doesn't copy a memory face, so the bytes must outlive it. They do, being
            // embedded in the program.
            EXPECT_EQ(
                FT_New_Memory_Face(library, data.data(), data.size(), 0, &faces.emplace_back()), 0);
        }
    }
    // Closing the library also closes the faces that were opened with it.
    ~faces_of() { FT_Done_FreeType(library); }

    // How many characters of the set none of the first faces has.
    int missing(std::string_view set, std::size_t face_count) const
    {
        const PDItranslation &characters =
            *SymSetTabs[PDI1symsetType(PDIparseSymbolSet(set))].translation;
        // A code counts as missing when FreeType gives glyph 0 in each of the first `face_count`
        // faces. Markers in the table are no characters and don't count.
        return std::ranges::count_if(characters, [&](std::int32_t unicode) {
            auto glyph = std::ranges::find(font.glyphs, unicode, &FRSresidentGlyph::unicode);
            int code = glyph != font.glyphs.end() ? glyph->faceCode : unicode;
            return !PDIisMarker(unicode) &&
                   std::none_of(faces.begin(), faces.begin() + face_count,
                                [&](FT_Face face) { return FT_Get_Char_Index(face, code); });
        });
    }

private:
    const FRSresidentFont &font;
    FT_Library library;
    std::vector<FT_Face> faces;
};

TEST(ResidentFonts, are_listed_with_their_traits)
{
    FRSfonthandle handle;
    FRSfontinfo info;
    ASSERT_EQ(FRSpclfindfont(courier, handle, info), FRS_OK);
    EXPECT_TRUE(info.name.starts_with("Courier") && info.monospaced && !info.points72);
    // 0.6 * 2048 = 1228.8, rounded up.
    EXPECT_EQ(info.pitch, 1229) << "0.6 em";
    ASSERT_EQ(FRSpclxlfindfont(times_new, handle, info), FRS_OK);
    EXPECT_EQ(info.name, "TimesNewRmn     ");
    ASSERT_EQ(FRSpclfindfont(wingdings, handle, info), FRS_OK);
    EXPECT_EQ(info.symbolSet, SYMSET_WINGDINGS);
    EXPECT_EQ(FRSpclfindfont(last_font, handle, info), FRS_OK);
    EXPECT_EQ(FRSpclfindfont(last_font + 1, handle, info), FRS_BADFONT);
}

TEST(ResidentFonts, have_glyphs_for_the_usual_symbol_sets)
{
    for (const FRSresidentFont &font : FRSresidentFonts) {
        if (font.symbolSet != 0)
            continue;
        faces_of faces(font);
        // The first face alone must cover this set, while the sets below may draw on all three.
        EXPECT_EQ(faces.missing("0U", 1), 0) << font.pclName;
        for (const char *set :
             {"8U", "0N", "2N", "9N", "10U", "12U", "19U", "7J", "9R", "9G", "8H"})
            EXPECT_EQ(faces.missing(set, 3), 0) << font.pclName << " " << set;
    }
}

// Symbol and Dingbats leave some of the 222 codes empty. Wingdings has only likenesses.
TEST(ResidentFonts, of_pictures_have_glyphs_for_their_codes)
{
    EXPECT_LE(faces_of(FRSresidentFonts[symbol]).missing("19M", 1), 35);
    EXPECT_LE(faces_of(FRSresidentFonts[dingbats]).missing("14L", 1), 35);
    EXPECT_LE(faces_of(FRSresidentFonts[wingdings]).missing("579L", 1), 85);
}

TEST(ResidentFonts, lend_characters_along_chains_that_end)
{
    constexpr int bold = 3;
    EXPECT_STREQ(FRSsubstituteFont(false, bold, false).faceName, "DejaVuSans-Bold");
    EXPECT_EQ(FFPCLnextSearchFont(FRSresidentFonts[david]), &FRSresidentFonts[cg_times]);
    for (const FRSresidentFont &first : FRSsearchFonts) {
        int steps = 0;
        // The bound of 9 lets a circular chain fail the check below instead of looping forever.
        for (const FRSresidentFont *font = &first; font && steps < 9;
             font = FFPCLnextSearchFont(*font))
            ++steps;
        EXPECT_LE(steps, 4);
    }
}

}  // namespace
