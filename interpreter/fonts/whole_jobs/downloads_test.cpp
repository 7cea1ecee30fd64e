// Downloaded fonts, from the job to the page, in both languages.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "interpreter/alone/lacking_memory.h"
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/store.h"
#include "interpreter/fonts/whole_jobs/pages_fixture.h"

namespace {

using namespace font_jobs;
using testing::HasSubstr;

// In PCL 5: copies the current font under the number 2, deletes font 1, and selects font 2.
const string copy_to_2 = "\033*c2d6F", delete_1 = "\033*c1d2F", select_2 = "\033(2X";

// One of the ways in which a TrueType font can arrive.
struct road {
    const char *name;
    truetype_font font;
    int pcl_format;                  // of the header; 0 for PCL XL
    int xl_class;                    // of the characters
    std::uint32_t first_served = 0;  // requests for memory before the first that fails

    // The header must come before its characters, since those join the font it defines; job()
    // keeps that order.
    string header() const
    {
        return pcl_format ? pcl::send_header(pcl::truetype_header(font, pcl_format))
                          : pxl::send_header(pxl::truetype_header(font));
    }

    // `code` may be `unencoded`: no text can then print the glyph directly, but a composite glyph
    // or a vertical substitute can still use it. `xl_class` matters in PCL XL alone.
    string character(int code, glyph_id id) const
    {
        return pcl_format ? pcl::send_character(code, pcl::truetype_character(font, id))
                          : pxl::send_character(code, pxl::truetype_character(font, id, xl_class));
    }

    // The cursor stays where it is.
    string print(const string &text) const
    {
        // PCL 5 pushes the cursor and pops it again, and PCL XL prints with an advance of 0. So
        // two prints in one job fall on the same spot, and a test sees the union of their ink.
        return pcl_format ? "\033&f0S" + text + "\033&f1S" : xl::print(text, 0);
    }

    // PCL 5 takes the height in points, of which there are 72 to 600 dots: 1400 dots give 1400 *
    // 72 / 600 = 168. The division drops fractions, so the two languages agree exactly only for
    // multiples of 25 dots. The last sequence selects font 1 again at the new height.
    string resize(int dots) const
    {
        return pcl_format ? "\033(s" + std::to_string(dots * 72 / 600) + "V\033(1X"
                          : xl::font(pxl::name, dots);
    }

    // `characters` go out with the font before the page's own contents. Downloads that must come
    // between two prints belong in `contents`.
    string job(const string &characters, const string &contents) const
    {
        return (pcl_format ? pcl_job : xl_job)(header() + characters, contents);
    }

    // GoogleTest finds this by argument-dependent lookup, and shows the name of the road instead
    // of its raw bytes when a test fails.
    friend void PrintTo(const road &each, std::ostream *out) { *out << each.name; }
};

class TrueTypeDownload : public testing::TestWithParam<road> {
protected:
    // GoogleTest keeps the parameter alive for longer than the fixture, so a reference is enough.
    const road &way = GetParam();
};

// The roads differ in header format, character class, units per em and metrics, yet the tests
// expect the same ink from each of them. The values of first_served cover 0, 1 and 2, so with a
// step of 3 the roads between them start at each possible remainder. Designated initialisers must
// follow the order of the fields in `road`.
INSTANTIATE_TEST_SUITE_P(, TrueTypeDownload,
                         testing::Values(road{.name = "pcl_15", .pcl_format = pcl::truetype},
                                         road{.name = "pcl_16",
                                              .font = {.em = 1000},
                                              .pcl_format = pcl::universal,
                                              .first_served = 1},
                                         road{.name = "xl_class_0"},
                                         road{.name = "xl_class_1",
                                              .font = {.em = 1000, .has_metrics = false},
                                              .xl_class = 1,
                                              .first_served = 1},
                                         road{.name = "xl_class_2",
                                              .font = {.has_metrics = false},
                                              .xl_class = 2,
                                              .first_served = 2}));

TEST_P(TrueTypeDownload, glyphs_have_their_shape_and_place)
{
    // ACCENTED is built from these two glyphs. They arrive after the character that needs them, so
    // a composite has to look for its parts when it is printed, not when it is downloaded.
    const string parts = way.character(unencoded, ACCENT) + way.character(unencoded, BLOCK);
    for (glyph_id id : {BLOCK, ROUND, ACCENTED}) {
        SCOPED_TRACE(id);
        expect_glyph(only_page(way.job(way.character('A', id) + parts, way.print("A"))), id);
    }
}

TEST_P(TrueTypeDownload, a_glyph_too_large_for_the_cache_keeps_its_curves)
{
    // This is a whole 168 points in PCL 5, so resize() loses nothing and both languages can be
    // held to the same size.
    constexpr int dots = 1400;
    expect_glyph(only_page(way.job(way.character('A', ROUND), way.resize(dots) + way.print("A"))),
                 ROUND, dots);
}

TEST_P(TrueTypeDownload, a_replaced_character_is_rendered_anew)
{
    // The first print leaves BLOCK on the page. The same code then becomes ACCENT and is printed
    // over it, and the two together look like ACCENTED. If the second print reused the rendering
    // of the first, the accent would be absent.
    string contents = way.print("A") + way.character('A', ACCENT) + way.print("A");
    expect_glyph(only_page(way.job(way.character('A', BLOCK), contents)), ACCENTED);
}

TEST_P(TrueTypeDownload, a_composite_character_prints_once_its_last_part_has_come)
{
    // One part has a code of its own and the other has none; a composite must find both sorts.
    const string composite = way.character('A', ACCENTED) + way.character('B', BLOCK);
    const string accent = way.character(unencoded, ACCENT);
    // The first print happens while the accent is still lacking. What it leaves must not be kept
    // as the finished glyph, or the second print would lack the accent too.
    expect_glyph(only_page(way.job(composite, way.print("A") + accent + way.print("A"))), ACCENTED);
}

TEST_P(TrueTypeDownload, a_composite_character_keeps_a_part_that_another_code_has_too)
{
    // The braces around 'A' make it an int, because a braced list in a range-for needs elements of
    // one type.
    for (int code : {int{'A'}, unencoded}) {
        SCOPED_TRACE(code);
        // BLOCK is downloaded twice, under `code` and under "B". Giving "B" to EMPTY on the page
        // takes away one of the two, and "C" must still find the other as its part.
        const string font = way.character(code, BLOCK) + way.character('B', BLOCK) +
                            way.character(unencoded, ACCENT) + way.character('C', ACCENTED);
        expect_glyph(only_page(way.job(font, way.character('B', EMPTY) + way.print("C"))),
                     ACCENTED);
    }
}

TEST_P(TrueTypeDownload, a_glyph_that_contains_itself_ends)
{
    // What such a glyph looks like is left open: the run just has to end normally and give back
    // its memory.
    interpreter_run run = interpreter_run_job(way.job(way.character('A', ENDLESS), way.print("A")));
    EXPECT_EQ(run.exit_code, 0);
    EXPECT_FALSE(run.has_leaked()) << run.console;
}

// FreeType asks for memory hundreds of times, so each road tries only every third request.
TEST_P(TrueTypeDownload, lack_of_memory_gives_the_same_page_or_a_report)
{
    // The same character is printed at its first size and at 1400 dots, so that requests for
    // memory fail on the way to both renderings.
    const string job =
        way.job(way.character('A', ROUND), way.print("A") + way.resize(1400) + way.print("A"));
    const interpreter_page expected = only_page(job);
    // Pixels count only when the run reported nothing, neither in its replies nor in its messages.
    // A run that did report may print any page or none. The number of pages is compared first, so
    // that pages[0] is not read from an empty list.
    auto check = [&](const interpreter_run &run) {
        if (run.replies + run.messages == "") {
            EXPECT_TRUE(run.pages.size() == 1 && run.pages[0].pixels == expected.pixels)
                << run.console;
        }
    };
    constexpr std::uint32_t step = 3;
    // With first_served = 1, for example, the runs let 1, 4, 7 and so on requests succeed before
    // one fails.
    interpreter_run_short_of_memory(job, check, way.first_served, step);
}

TEST(Pcl5TrueType, characters_advance_by_the_metrics_of_the_font)
{
    const road way{.pcl_format = pcl::truetype};
    PDIibox expected = box_of(BLOCK);
    // Advances are in tenths of an em. The second "A" begins after the advances of one BLOCK and
    // one EMPTY, and EMPTY leaves no ink of its own. BLOCK is 4 tenths wide and the two advances
    // add up to 11, which makes the ink 15 tenths wide.
    expected.x1 += em_dots * (shapes[BLOCK].advance + shapes[EMPTY].advance) / 10;
    constexpr double two_blocks = 2 * 4. / 15;  // each is 4 of the 15 tenths wide
    expect_ink(only_page(way.job(way.character('A', BLOCK) + way.character('B', EMPTY), "ABA")),
               expected, two_blocks);
}

TEST(Pcl5TrueType, an_unbound_font_has_its_characters_by_msl_number_or_by_unicode)
{
    const road way{.pcl_format = pcl::universal};
    constexpr int font_type_offset = 3, msl_number_of_a = 34;
    // The page prints "A" both times. What changes is the number under which the font holds the
    // character: 34 in the MSL case, 65 in the Unicode case. The interpreter has to translate the
    // text accordingly.
    for (auto [font_type, code_of_a] :
         {std::pair{FONT_UNBOUND_MSL, msl_number_of_a}, {FONT_UNBOUND_UNICODE, 'A'}}) {
        SCOPED_TRACE(int{font_type});
        const string lacks_nothing = segment("CC", string(8, 0));
        // The header is altered before it is wrapped for sending, so way.header() can't be used
        // here.
        string header = pcl::truetype_header(way.font, pcl::universal, lacks_nothing);
        header[font_type_offset] = font_type;
        const string font = pcl::send_header(header) + way.character(code_of_a, BLOCK);
        expect_glyph(only_page(pcl_job(font, "A")), BLOCK);
    }
}

TEST(Pcl5TrueType, a_copy_outlives_its_original)
{
    const road way{.pcl_format = pcl::truetype};
    // The order matters: font 1 must be gone before the print, so that the "A" can come only from
    // what the copy holds.
    const string contents = copy_to_2 + delete_1 + select_2 + "A";
    expect_glyph(only_page(way.job(way.character('A', BLOCK), contents)), BLOCK);
}

TEST(Pcl5TrueType, the_floating_underline_lies_where_the_header_says)
{
    const road way{.pcl_format = pcl::truetype};
    PDIibox box = xl::ink_box(only_page(way.job(way.character('A', BLOCK), "\033&d3DA\033&d@")));
    constexpr int thickness = 6;  // of every underline
    // The underline starts a tenth of an em below the baseline, and y1 is the row just after its
    // last one, hence the added thickness.
    EXPECT_NEAR(box.y1, origin.y + em_dots / 10 + thickness, 1);
}

TEST(Pcl5TrueType, labels_of_hpgl_select_it_by_its_id)
{
    const road way{.pcl_format = pcl::truetype};
    PDIibox expected = box_of(BLOCK);  // but a label begins with its first ink
    // Moves the box left by the blank space before the ink. x1 has to be changed first, because
    // the shift is computed from the old x0.
    expected.x1 -= expected.x0 - origin.x;
    expected.x0 = origin.x;
    for (string id : {"1", "2"}) {
        SCOPED_TRACE(id);
        // Going back to the default font first means that FI must really select the download, by
        // its own ID or that of its copy. A pen is selected since HP-GL/2 draws nothing without
        // one, and \3 ends the label.
        const string label = copy_to_2 + "\033(3@\033%1BSP1;SD4,36;FI" + id + ";LBA\3\033%0A";
        expect_ink(only_page(way.job(way.character('A', BLOCK), label)), expected);
    }
}

TEST(GalleyCharacters, stand_in_for_missing_ones)
{
    const truetype_font font;
    // "B" stands in for the codes from 0x3000 to 0x30ff, and "A" for all others.
    const string galley = segment("GC", be16({0, 'A', 1, 0x3000, 0x30ff, 'B'}));
    // The galley segment goes into the headers below, so these two serve only to make characters
    // in the right format.
    const road xl_way{}, pcl_way{.pcl_format = pcl::universal};
    auto characters = [](const road &way) {
        return way.character('A', BLOCK) + way.character('B', DASH);
    };
    const string xl_font =
        pxl::send_header(pxl::truetype_header(font, galley)) + characters(xl_way);
    const string pcl_font =
        pcl::send_header(pcl::truetype_header(font, pcl::universal, galley)) + characters(pcl_way);
    // Without this, PCL 5 would take each code below as two separate one-byte characters.
    const string two_byte_codes = "\033&t21P";
    // Neither code is downloaded. 0x3042 lies in the range, so "B" with its DASH replaces it;
    // 0x4e21 lies outside, so "A" with its BLOCK does.
    for (auto [code, id] : {std::pair{0x3042, DASH}, {0x4e21, BLOCK}}) {
        SCOPED_TRACE(code);
        expect_glyph(only_page(xl_job(xl_font, xl::op(xl::Text, pxl::codes({code})))), id);
        expect_glyph(only_page(pcl_job(pcl_font, two_byte_codes + be16({code}))), id);
    }
}

TEST(GalleyCharacters, give_way_to_later_downloads)
{
    const road way{};
    // With no ranges listed, "A" stands in for each code that the font lacks.
    const string header =
        pxl::send_header(pxl::truetype_header(way.font, segment("GC", be16({0, 'A', 0}))));
    for (char code : {'A', 'x'}) {  // the galley character is replaced, or no longer needed
        SCOPED_TRACE(code);
        const string contents = way.print("x") + way.character(code, ACCENT) + way.print("x");
        expect_glyph(only_page(xl_job(header + way.character('A', BLOCK), contents)), ACCENTED);
    }
}

TEST(XLtrueType, vertical_text_turns_or_replaces_full_width_glyphs)
{
    using namespace xl;
    const road way{};
    const string pairs = segment("VT", be16({DASH, ROUND, 0xffff, 0xffff}));  // ROUND for DASH
    // ROUND has no code, so it can reach the page only as the substitute for DASH.
    const string downloads = pxl::send_header(pxl::truetype_header(way.font, pairs)) +
                             way.character(0x3042, DASH) + way.character(unencoded, ROUND);
    const string letter = op(Text, pxl::codes({0x3042}));

    PDIibox turned =
        ink_box(only_page(xl_job(downloads, op(SetCharAttributes, u8(WritingMode, 1)) + letter)));
    // DASH is an em long and two tenths thick. Turned, its length becomes the height.
    EXPECT_NEAR(turned.x1 - turned.x0, em_dots * 2 / 10, 1);
    EXPECT_NEAR(turned.y1 - turned.y0, em_dots, 1);

    // This second job starts afresh, so the writing mode set above no longer applies: the
    // substitute is printed upright.
    const string substitute = op(SetCharSubMode, text(CharSubModeArray, "\1"));
    expect_glyph(only_page(xl_job(downloads, substitute + letter)), ROUND);
}

TEST(XLdownloads, damaged_data_is_named_in_the_report)
{
    const truetype_font font;
    const string whole = pxl::truetype_header(font);
    const string start = pxl::header_start(pxl::truetype_technology);
    const string glyph = pxl::truetype_character(font, BLOCK);
    // Where `character` is empty the fault lies in the header, whose error must be the one
    // reported. The last three rows send an intact header, then a character with a byte too many,
    // one cut short, and one of the wrong technology.
    const struct {
        string header, character, error;
    } cases[] = {
        {start + null_segment, "", "MissingRequiredSegment"},
        {whole.substr(0, whole.size() - 6), "", "MissingRequiredSegment"},
        {start + segment("GT", "") + null_segment, "", "IllegalGlobalTrueTypeSegment"},
        {pxl::truetype_header(font, segment("??", "x")), "", "IllegalFontSegment"},
        {pxl::truetype_header(font, segment("GC", "")), "", "IllegalGalley"},
        {pxl::truetype_header(font, segment("VT", "")), "", "IllegalVerticalTxSegment"},
        {pxl::bitmap_header(0), "", "IllegalBitmapResolutionSegment"},
        {whole, glyph + "x", "ExtraData"},
        {whole, glyph.substr(0, 12), "MissingData"},
        {whole, pxl::bitmap_character(), "FSTMismatch"},
    };
    for (const auto &[header, character, error] : cases) {
        // No page is opened, as the errors arise from the downloads themselves.
        interpreter_run run = interpreter_run_job(
            xl::job(pxl::send_header(header) + pxl::send_character('A', character)));
        EXPECT_THAT(run.replies, HasSubstr(error));
        EXPECT_FALSE(run.has_leaked()) << error;
    }
}

TEST(BitmapDownload, characters_are_scaled_to_the_device)
{
    for (int resolution : {600, 300}) {
        SCOPED_TRACE(resolution);
        // At 300 dots per inch each dot of the bitmap becomes 2 x 2 on the page, so the 10 x 4
        // bitmap covers 20 x 8.
        int scale = 600 / resolution;
        const PDIibox expected{origin.x, origin.y - 4 * scale, origin.x + 10 * scale, origin.y};
        const interpreter_page pages[] = {
            only_page(pcl_job(pcl::send_header(pcl::bitmap_header(resolution)) +
                                  pcl::send_character('A', pcl::bitmap_character()),
                              "A")),
            only_page(xl_job(pxl::send_header(pxl::bitmap_header(resolution)) +
                                 pxl::send_character('A', pxl::bitmap_character()),
                             xl::print("A", 0))),
        };
        for (const interpreter_page &page : pages) {
            EXPECT_EQ(xl::ink_box(page), expected);
            EXPECT_NEAR(xl::coverage(page, expected), bitmap_coverage, 0.03);
            // The L is open at its top right, so ink there would mean a mirrored or inverted
            // bitmap.
            EXPECT_FALSE(xl::has_ink(page, expected.x1 - 1, expected.y0));
        }
    }
}

TEST(BitmapDownload, turned_characters_follow_their_original)
{
    const string font = pcl::send_header(pcl::bitmap_header(600)) +
                        pcl::send_character('A', pcl::bitmap_character());
    // The L twice, one above the other.
    constexpr std::size_t height_offset = 12;
    // Doubling the rows goes with changing the height field from 4 to 8. The coverage stays the
    // same, as both halves are the same L.
    string taller = pcl::bitmap_character() + bitmap_rows;
    taller.replace(height_offset, 2, be16({8}));
    for (int degrees : {90, 180, 270}) {
        SCOPED_TRACE(degrees);
        const string turn = "\033&a" + std::to_string(degrees) + "P";
        const string print = "\033&f0SA\033&f1S";
        // The first print makes the interpreter turn the original. Replacing the character must
        // discard that turned copy, or the second print would be 4 dots high instead of 8.
        const interpreter_page page =
            only_page(pcl_job(font, turn + print + pcl::send_character('A', taller) + print));
        // Upright, the character is 10 wide and 8 high; a quarter turn swaps the two. The open
        // corner moves from top right to top left at 90 degrees, bottom left at 180 and bottom
        // right at 270.
        const PDIibox box = xl::ink_box(page);
        EXPECT_EQ(box.x1 - box.x0, degrees == 180 ? 10 : 8);
        EXPECT_EQ(box.y1 - box.y0, degrees == 180 ? 8 : 10);

        // The open corner of the L goes round with the text.
        EXPECT_FALSE(xl::has_ink(page, degrees == 270 ? box.x1 - 1 : box.x0,
                                 degrees == 90 ? box.y0 : box.y1 - 1));
        EXPECT_DOUBLE_EQ(xl::coverage(page, box), bitmap_coverage);
    }
}

TEST(FontStore, traces_and_dumps_every_kind_of_font)
{
    const road way{.pcl_format = pcl::truetype};
    const string bitmap_font = pcl::send_header(pcl::bitmap_header(300), 2) +
                               pcl::send_character('B', pcl::bitmap_character());
    // Deletes character 66, "B", from font 2. It follows the form feed, so that the dump made for
    // the page still finds the character.
    const string delete_b = "\033*c2d66e3F", all_font_traces = "-DF0:31";
    const auto dump = [](const interpreter_page &) {
        PDIfdumpAll();
        PDIfdump(PDIf);
    };
    interpreter_run run = interpreter_run_job(
        way.job(way.character('A', BLOCK), "A" + bitmap_font + select_2 + "B\f" + delete_b),
        {.switches = {all_font_traces}, .on_page = dump});
    // The 20x8 is the 10 x 4 bitmap of "B", scaled from 300 to 600 dots per inch.
    for (const char *line :
         {"font \"Tiny            \" gets char. 65", "   0)  #65, ", "Scaled font \"T 36 ",
          "  66)  20x8 at ", "Status   = Derived", "PDIcdelete removes char. 66 from bitmap font"})
        EXPECT_THAT(run.console, HasSubstr(line));
}

// What was printed, from the trace of each character.
string text_of(const interpreter_run &run)
{
    constexpr std::string_view call = "PDIprintchar(";
    string text;
    // Each call in the trace is followed by the character code in decimal. std::stoi stops at the
    // first character that is no digit, so taking 8 characters is enough, and it throws if no
    // number follows. The cast keeps one byte of the code.
    for (std::size_t at = run.console.find(call); at != string::npos;
         at = run.console.find(call, at + 1))
        text += static_cast<char>(std::stoi(run.console.substr(at + call.size(), 8)));
    return text;
}

TEST(FontList, gives_a_copy_and_a_numbered_font_numbers_of_their_own)
{
    const road way{.pcl_format = pcl::truetype};
    const string print_font_list = "\033|p4T", trace_moves = "-DP8:8";
    const string job = pcl::job(way.header() + copy_to_2 + print_font_list);
    const string text = text_of(interpreter_run_job(job, {.switches = {trace_moves}}));
    // Three consecutive numbers must appear in the list. The byte after each number is part of the
    // search, or "#1" would also be found in "#10".
    constexpr int resident = FALLBACK_FONT + 1;
    // What follows the number is "«Esc»(...", in PC-8.
    for (int number : {FALLBACK_FONT, resident, resident + 1})
        EXPECT_THAT(text, HasSubstr("#" + std::to_string(number) + "\xae")) << number;
}

}  // namespace
