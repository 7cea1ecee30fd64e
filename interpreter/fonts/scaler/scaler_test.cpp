/*
 * Checks the scaler by turning characters into pictures, values that hold the result code, box,
 * advance and bitmap, and comparing them. The usual reference is a whole DejaVu font, and soft
 * fonts are built from its glyphs as segments and characters, so both must give equal pictures.
 * Most bodies run inside a page between acquiring and releasing the font resources, and soft fonts
 * are local to the body, so they are gone before the release. Further tests feed in damaged data
 * and refused allocations, where the result code is what counts.
 */
#include "interpreter/fonts/scaler/scaler.h"

#include <random>

#include "interpreter/fonts/resident/catalogue_fixture.h"
#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/fonts/scaler/dejavu_fixture.h"
#include "interpreter/fonts/scaler/soft_font.h"
#include "interpreter/graphics/device/device_fixture.h"
#include "interpreter/graphics/fill/fill.h"

namespace {

using namespace dejavu;

// The memory must be back when the body has ended.
void with_scaler(const std::function<void()> &body)
{
    draw_pages(PDI_PCLXL, [&] {
        // A failed ASSERT leaves just the function it stands in. Here that skips the body, while
        // one inside the body still lets the release run.
        ASSERT_TRUE(PDI1fontResourcesAcquire());
        body();
        PDI1fontResourcesRelease();
    });
}

FRSfonthandle resident(int position)
{
    return {.resident = &FRSresidentFonts[position]};
}

const FRSfonthandle whole_dejavu{.resident = &FRSsearchFonts[0]};

FRSsetting at(FRSfonthandle font, float pixels = 100)
{
    // The size is in pixels per em, so one font unit becomes pixels / FRS_EM. The vertical scale
    // is negative because outlines count y upward and bitmaps downward.
    return {font, matrixScale(pixels / FRS_EM, -pixels / FRS_EM)};
}

// The defaulted comparison covers all five fields, so two failures with the same code also compare
// equal. A test that needs a real drawing must check the result as well.
struct picture {
    FRSresult result;
    PDIibox box{};  // y grows downward
    float advance = 0;
    std::vector<std::uint32_t> words;
    bool is_outline = false;

    bool operator==(const picture &) const = default;

    // Counts the set bits, which allows a comparison of how much is black where the positions may
    // differ.
    int ink() const
    {
        int dots = 0;
        for (std::uint32_t word : words)
            dots += std::popcount(word);
        return dots;
    }
};

picture rip(const FRSsetting &setting, int code)
{
    FRSchar character{};
    picture made{FRSripchar(setting, code, character)};
    made.advance = character.advance.x;
    // Without an image the box stays empty and there are no words, and the result tells why.
    if (const DLCharacter *c = character.image.get()) {
        // yOffset is the height of the top edge above the baseline. With a yOffset of 75 and a
        // height of 90 the box runs from -75 to 15.
        made.box = {c->xOffset, -c->yOffset, c->xOffset + c->width, c->height - c->yOffset};
        // The words are copied, because the picture outlives the character that holds the image.
        made.words.assign(c->words().begin(), c->words().end());
        made.is_outline = c->FRSdata;
    }
    return made;
}

const std::string end_of_pairs = be16(0xffff) + be16(0);  // of a "VT" segment

// Owns its font and gives it back when destroyed, so it must not be copied. Passing it to at()
// copies only the handle, which carries no ownership.
struct soft_font : FRSfonthandle {
    soft_font() : FRSfonthandle{} {}  // no font yet
    explicit soft_font(const std::string &more_segments, int characters = 1000) : soft_font{}
    {
        // "GT" comes first and the null segment last, as the data must end with one. The string
        // may go afterwards, since downloaded data is copied. The check is an EXPECT because a
        // constructor can't hold an ASSERT.
        std::string segments = segment("GT", global_data()) + more_segments + null_segment;
        EXPECT_EQ(FRSsetdlxlfont(as_byte_span(segments), characters, *this), FRSsegmentResult::ok);
    }
    ~soft_font() { FRSdeldlfont(*this); }

    FRSresult add(int code, const std::string &data)
    {
        return PDIsclinsert(*this, code, as_byte_span(data)).result;
    }
    FRSresult add(int code) { return add(code, xl_character(glyph_of(code))); }
};

// The accents of Latin-1's composite glyphs have no code of their own. They lie near both ends of
// the font.
void add_latin_1(soft_font &font, auto character)
{
    // Adds glyphs 0 to 699 and 5901 to 5999 without a code, so that composites find their parts by
    // glyph number. These 799 don't count toward the font's limit; the 224 codes added below do,
    // and they fit even in a font of 256.
    for (int glyph = 0; glyph < 6000; ++glyph)
        if (glyph < 700 || glyph > 5900)
            font.add(FRS_UNENCODED, character(glyph));
    // The codes arrive in falling order, so the font can't count on getting them sorted.
    for (int code = 255; code >= ' '; --code)
        font.add(code, character(glyph_of(code)));
}

void expect_latin_1(FRSfonthandle font)
{
    for (int code = ' '; code < 256; ++code) {
        bool is_control = code > '~' && code < 0xa0;
        bool is_fraction = code >= u'¼' && code <= u'¾';  // made of further glyphs
        if (is_control || is_fraction)
            continue;
        picture wanted = rip(at(whole_dejavu), code);
        // The wanted picture must have succeeded too, or a character that both fonts lack would
        // pass as equal.
        EXPECT_TRUE(wanted.result == FRS_OK && rip(at(font), code) == wanted) << code;
    }
}

TEST(Scaler, draws_a_downloaded_font_as_it_draws_the_whole_one)
{
    with_scaler([] {
        // The last three are empty handles that are filled below.
        soft_font class_0{""}, class_1, pcl, copy;
        add_latin_1(class_0, [](int glyph) { return xl_character(glyph); });
        expect_latin_1(class_0);

        // The global data has only "head" here, so the characters are of class 1, which bring
        // their own bearing and advance. The pictures must still match, advances included.
        std::string no_metrics = segment("GT", global_data({"head"})) + null_segment;
        ASSERT_EQ(FRSsetdlxlfont(as_byte_span(no_metrics), 256, class_1), FRSsegmentResult::ok);
        add_latin_1(class_1, [](int glyph) { return xl_character(glyph, 1); });
        expect_latin_1(class_1);

        FRSfontinfo info;
        std::string segments = segment("GT", global_data()) + null_segment;
        ASSERT_EQ(FRSsetdlfont(as_byte_span(pcl_descriptor()), as_byte_span(segments), pcl, info),
                  FRS_OK);
        EXPECT_EQ(info.name, "Downloaded      ");
        add_latin_1(pcl, pcl_character);
        // The copy is made before the original loses its A and is examined after that. It passes
        // only if deleting from one font leaves the other alone.
        ASSERT_EQ(FRScopydlfont(pcl, copy), FRS_OK);
        EXPECT_TRUE(PDIscldelete(pcl, 'A'));
        EXPECT_EQ(rip(at(pcl), 'A').result, FRS_NOCHAR);
        // A negative code asks for a resident font's character in place of the font's own.
        constexpr int resident_a = -'A';
        EXPECT_EQ(rip(at(pcl), resident_a), rip(at(whole_dejavu), 'A'));
        expect_latin_1(copy);
    });
}

TEST(Scaler, draws_a_font_file)
{
    // The format is in font_headers.cpp: the type and an empty block, a descriptor, and the
    // directory. Codes are stored less 1.
    constexpr int start_size = 10, descriptor_size = 44, directory_size = 14;
    // This is 10 + 44 + 14 = 68, where the code map begins. The directory's 14 bytes are two
    // entries of a 2-byte tag and a 4-byte offset, and the 2 bytes that end it.
    constexpr int map_offset = start_size + descriptor_size + directory_size;
    std::string map;
    for (int code = ' '; code < 256; ++code)
        map += be16(code - 1) + be32(glyph_of(code));
    // The end mark is code 0xffff, which is also stored less 1. The map thus has 225 entries of 6
    // bytes, and "TT" begins at 68 + 1350 = 1418.
    map += be16(0xfffe) + be32(0);
    std::string stored = be32(0x012c);
    // The new bytes are zero, so the descriptor names symbol set 0 and the codes are taken as
    // Unicode.
    stored.resize(start_size + descriptor_size);
    stored += "CH" + be32(map_offset) + "TT" + be32(map_offset + map.size()) + "\xff\xff";
    // The font file follows its length. It is read in place, so this string is declared outside of
    // the body and outlives the font.
    stored += map + be32(file().size()) + file();
    with_scaler([&] {
        soft_font font;
        FRSfontinfo info;
        ASSERT_EQ(FRSaddMassStorageFont("stored", as_byte_span(stored), font, info), FRS_OK);
        expect_latin_1(font);
        EXPECT_FALSE(PDIsclhas(font, 300));
        // The cuts leave nothing, part of the descriptor, part of the directory, no code map, and
        // part of the font file.
        for (std::size_t size : {0, 20, 60, 68, 2000})
            EXPECT_EQ(FRSaddMassStorageFont("cut", as_byte_span(stored).first(size), font, info),
                      FRS_BADFONT);
        // Clears the low byte of the type, which turns 0x012c into 0x0100.
        stored[3] = 0;  // another type
        EXPECT_EQ(FRSaddMassStorageFont("foreign", as_byte_span(stored), font, info), FRS_BADFONT);
    });
}

TEST(Scaler, refuses_bad_segments)
{
    // It has no null segment, so each row can put its own fault behind sound global data.
    const std::string global = segment("GT", global_data({"head"}));
    // The first row lacks "GT" and the second the null segment. The third claims far more bytes
    // than the five that follow, and the last one has a null segment that isn't empty.
    const std::pair<std::string, FRSsegmentResult> cases[] = {
        {null_segment, FRSsegmentResult::missingSegment},
        {global, FRSsegmentResult::missingSegment},
        {"GT" + be32(0x7fffffff) + "short", FRSsegmentResult::missingSegment},
        {segment("GT", "") + null_segment, FRSsegmentResult::badGlobalData},
        {global + segment("GC", "") + null_segment, FRSsegmentResult::badGalley},
        {global + segment("VT", "") + null_segment, FRSsegmentResult::badVerticalTx},
        {global + segment("VE", "") + null_segment, FRSsegmentResult::badVerticalExclude},
        {global + segment("ZZ", "z") + null_segment, FRSsegmentResult::unknownSegment},
        {global + segment("\xff\xff", "four"), FRSsegmentResult::badNullSegment},
    };
    with_scaler([&] {
        soft_font font;
        for (const auto &[segments, result] : cases)
            EXPECT_EQ(FRSsetdlxlfont(as_byte_span(segments), 10, font), result);
    });
}

TEST(Scaler, holds_a_font_to_its_number_of_characters)
{
    with_scaler([] {
        soft_font font{"", 2};
        EXPECT_EQ(font.add('A'), FRS_OK);
        EXPECT_EQ(font.add('B'), FRS_OK);
        EXPECT_EQ(font.add('C'), FRS_ILLEGALCODE);
        // The font is full with A and B, yet a glyph without a code still fits, as only codes are
        // counted.
        EXPECT_EQ(font.add(FRS_UNENCODED, xl_character(glyph_of('D'))), FRS_OK);
        EXPECT_EQ(font.add('A', "\1"), FRS_NOCHAR);
        // Replacing a character doesn't raise the count, so it works in a full font.
        EXPECT_EQ(font.add('A', xl_character(glyph_of('Z'))), FRS_OK);
        EXPECT_EQ(rip(at(font), 'A'), rip(at(whole_dejavu), 'Z'));
        EXPECT_EQ(PDIsclcount(font), 2);
    });
}

TEST(Scaler, says_when_a_download_can_change_other_characters)
{
    with_scaler([] {
        soft_font font{segment("VT", be16(glyph_of('-')) + be16(glyph_of('|')) + end_of_pairs)};
        auto affects_others = [&](int code, char glyph) {
            std::string data = xl_character(glyph_of(glyph));
            return PDIsclinsert(font, code, as_byte_span(data)).affectsOthers;
        };
        // The order matters. These three glyphs are new to the font, and nothing in it refers to
        // them yet.
        EXPECT_FALSE(affects_others('A', 'A'));
        EXPECT_FALSE(affects_others('-', '-'));
        EXPECT_FALSE(affects_others(FRS_UNENCODED, 'B'));
        // A already has a glyph, and gets a different one here.
        EXPECT_TRUE(affects_others('A', 'C')) << "it may be a galley character";
        // The glyph of B came in without a code above, so composites may already use the data that
        // this replaces.
        EXPECT_TRUE(affects_others('B', 'B')) << "it may be a part";
        // The "VT" pair makes this the vertical form of the hyphen, which the font already has.
        EXPECT_TRUE(affects_others(FRS_UNENCODED, '|')) << "it is a vertical form";
    });
}

TEST(Scaler, takes_galley_characters_and_vertical_glyphs)
{
    with_scaler([] {
        // '#' stands for the digits, and '?' for everything else.
        std::string galley = be16(0) + be16('?') + be16(1) + be16('0') + be16('9') + be16('#');
        std::string twins = be16(glyph_of('-')) + be16(glyph_of('|')) + end_of_pairs;
        // The galley data gives '?' as the default and then one region, from '0' to '9', with '#'.
        // So '5' falls into the region and 'x' gets the default, though neither was downloaded.
        soft_font font{segment("GC", galley) + segment("VT", twins)};
        for (char code : {'?', '#', '-', '|'})
            font.add(code);
        EXPECT_EQ(rip(at(font), '5'), rip(at(font), '#'));
        EXPECT_EQ(rip(at(font), 'x'), rip(at(font), '?'));
        FRSsetting substituting = at(font);
        // With this set, the hyphen must come out as the second glyph of its pair.
        substituting.substitute = true;
        EXPECT_EQ(rip(substituting, '-'), rip(at(font), '|'));
    });
}

TEST(Scaler, turns_only_full_width_glyphs_for_vertical_text)
{
    with_scaler([] {
        constexpr int em_dash = 0x2014;
        FRSsetting vertical = at(whole_dejavu);
        vertical.vertical = true;
        EXPECT_EQ(rip(vertical, 'l'), rip(at(whole_dejavu), 'l'));
        picture dash = rip(vertical, em_dash);
        // An em is 100 pixels here, so the dash is as wide as the em and is turned. The l above is
        // narrower and stays as it is.
        EXPECT_EQ(dash.advance, 100);
        // It stands upright in the middle of the em, from top to bottom.
        EXPECT_LT(dash.box.x1 - dash.box.x0, 12);
        EXPECT_TRUE(dash.box.x0 > 40 && dash.box.y0 < -75 && dash.box.y1 > 10);
    });
}

TEST(Scaler, slants_and_emboldens)
{
    with_scaler([] {
        // Both start as the plain setting; the copy is made before the first one becomes bold.
        FRSsetting bold = at(whole_dejavu), oblique = bold;
        bold.bold = 0.1f;  // 10 pixels, half of them at each side
        oblique.oblique = true;
        PDIibox plain = rip(at(whole_dejavu), 'I').box;
        EXPECT_EQ(rip(bold, 'I').box,
                  (PDIibox{plain.x0 - 5, plain.y0 - 5, plain.x1 + 5, plain.y1 + 5}));
        constexpr double slant = 0.34;  // of an oblique font, to the right for each pixel upward
        EXPECT_NEAR(rip(oblique, 'I').box.x1, plain.x1 - slant * plain.y0, 1);
    });
}

TEST(Scaler, gives_resident_fonts_their_true_advances)
{
    with_scaler([] {
        // groff's advance of the M, in the em of a font whose point is 1/72.307 inch.
        constexpr double wide_m = 23907.0 / FRS_ADVANCE_EM * 72.307 / 72;
        FRSextent extent;
        ASSERT_EQ(FRSmetrics(resident(cg_times), 'M', extent), FRS_OK);
        // The factor for the point adds about 0.43 %, at least 7 units on an advance above 1700.
        // The tolerance of half a unit would catch its absence.
        EXPECT_NEAR(extent.advance, wide_m * FRS_EM, 0.5);
        EXPECT_TRUE(extent.left > 0 && extent.right < extent.advance && extent.right > 1700);
        // A narrow letter, a wide one and a block character must share the one advance of a
        // fixed-pitch font.
        for (int code : {u'i', u'W', u'░'}) {
            ASSERT_EQ(FRSmetrics(resident(courier), code, extent), FRS_OK);
            EXPECT_EQ(extent.advance, 1229) << "0.6 em";
        }
    });
}

TEST(Scaler, searches_the_fonts_behind_a_resident_one)
{
    with_scaler([] {
        // Guards the position in the table, on which the rest of this test relies.
        ASSERT_EQ(FRSresidentFonts[naskh].typeface, FRS_NASKH);
        // Naskh takes its Latin letters from Courier, at its own pitch.
        EXPECT_NEAR(rip(at(resident(naskh)), 'g').ink(), rip(at(resident(courier)), 'g').ink(), 40);
        constexpr int private_trademark = 0xf169, chinese_one = 0x4e00;
        EXPECT_EQ(rip(at(resident(naskh)), u'Å').result, FRS_NOCHAR) << "it isn't lent";
        // A code from the private use area must lead to the same glyph as the sign's Unicode
        // value.
        EXPECT_EQ(rip(at(resident(courier)), private_trademark), rip(at(resident(courier)), u'™'));
        EXPECT_EQ(rip(at(resident(courier)), chinese_one).result, FRS_NOCHAR);
    });
}

TEST(Scaler, gives_large_glyphs_as_outlines_of_the_same_shape)
{
    // Declared outside of the page, because it is compared with the finished page below.
    picture small;
    drawn_page page = draw_page(PDI_PCLXL, [&] {
        ASSERT_TRUE(PDI1fontResourcesAcquire());
        small = rip(at(whole_dejavu, 500), 'g');
        EXPECT_TRUE(rip(at(whole_dejavu, 2000), 'g').is_outline);
        EXPECT_EQ(rip(at(whole_dejavu, 1e6), 'g').result, FRS_NOCHAR);
        FRSchar character;
        // At 500 pixels rip() gives a bitmap, so the outline is asked for explicitly and filled
        // with its origin at (1000, 1000). Its marks should then be the bitmap's box moved by
        // 1000.
        ASSERT_EQ(FRSoutline(at(whole_dejavu, 500), 'g', character), FRS_OK);
        ASSERT_EQ(fntOutlineToPath(pPDIstate, character.glyph(), {1000, 1000}), PDI_OK);
        ASSERT_EQ(PDIfillNonZero(pPDIstate), PDI_OK);
        PDI1fontResourcesRelease();
    });
    ASSERT_FALSE(small.is_outline);
    PDIibox marks = page.marks().value();
    EXPECT_NEAR(marks.x0, 1000 + small.box.x0, 1);
    EXPECT_NEAR(marks.y0, 1000 + small.box.y0, 1);
    // The tone is the black share of a box of 1000 by 1000 dots, so a million times that is the
    // number of black dots.
    EXPECT_NEAR(page.tone({500, 500, 1500, 1500}) * 1e6, small.ink(), small.ink() / 20);
}

TEST(Scaler, draws_right_or_says_that_memory_is_short)
{
    with_scaler([] {
        for (FRSfonthandle font : {resident(courier), whole_dejavu}) {
            const picture right = rip(at(font), '@');
            for (int failures : {1, 8, 1000}) {
                bool has_failed = true;
                // Lets `served` requests through and then refuses the next ones. If a drawing
                // makes 12 requests, rounds 0 to 11 meet a refusal, and round 12 meets none and
                // ends the loop.
                for (int served = 0; has_failed; ++served) {
                    // Each round must start without open faces or cached memory. Otherwise a
                    // drawing could need fewer requests than the one before, and the loop would
                    // end early.
                    FRSreleasefont();
                    PDIMemCacheFlush();
                    bitfieldFailRequests(served, failures);
                    picture made = rip(at(font), '@');
                    has_failed = bitfieldStopFailing();
                    // A refusal may lead to an outline in place of the bitmap, or to FRS_LIMCHEK,
                    // but not to a wrong bitmap or FRS_NOCHAR.
                    EXPECT_TRUE(made == right || made.is_outline || made.result == FRS_LIMCHEK)
                        << served << " served, " << failures << " refused";
                }
            }
        }
    });
}

TEST(Scaler, gives_up_its_faces_when_the_pool_runs_short)
{
    for (PDIinterpreter language : {PDI_PCL, PDI_PCLXL})
        draw_pages(language, [] {
            EXPECT_EQ(rip(at(resident(courier)), 'A').result, FRS_OK);
            // Asks for nearly the whole pool, which runs the reclaimers. The request itself is
            // expected to fail; what matters is that the faces were closed on the way.
            EXPECT_EQ(PDInewArray<char>(bitfieldPoolSize() - 1024), nullptr);
            EXPECT_FALSE(FRSreleasefont()) << "the reclaimer has left them open";
        });
}

TEST(Scaler, survives_damaged_glyphs)
{
    with_scaler([] {
        // Each of these is made of the next one twice, and the last of the first.
        constexpr int format_1 = 0x100, composite = -1, xy_offsets = 0x2, more_parts = 0x20;
        soft_font font{""};
        for (int glyph = 0; glyph < 40; ++glyph) {
            std::string part = be16((glyph + 1) % 40) + be16(0);
            // The glyphs form a ring of 40. Following it would double the parts at each level and
            // never end, so loading has to give up with FRS_NOCHAR.
            font.add(glyph, be16(format_1) + be16(0) + be16(glyph) + be16(composite) +
                                std::string(8, 0) + be16(xy_offsets | more_parts) + part +
                                be16(xy_offsets) + part);
        }
        EXPECT_EQ(rip(at(font), 0).result, FRS_NOCHAR);

        // It has the default seed, so the damage is the same in each run and a failure can be
        // repeated.
        std::mt19937 dice;
        for (int round = 0; round < 3000; ++round) {
            std::string data = xl_character(glyph_of('!' + dice() % 90), 1);
            // Changes up to three bytes but spares the first 4, the format, class and size, so
            // that the damage gets as far as the metrics and the glyph.
            for (int changes = 0; changes < 3; ++changes)
                data[4 + dice() % (data.size() - 4)] = dice();
            // The result is ignored, since a damaged character may be taken or refused.
            font.add('x', data);
            FRSsetting setting = at(font, 40);
            setting.bold = round % 2 == 0 ? 0 : 0.05f;
            // A picture or FRS_NOCHAR will do. Running short of memory would mean that damaged
            // numbers had led to huge requests.
            EXPECT_NE(rip(setting, 'x').result, FRS_LIMCHEK);
        }
    });
}

}  // namespace
