/*
 * Follows image-quality files from their text to the finished page: what parses, what is stored or
 * refused, what reaches a new scanvar, and what is printed. One fixture looks at settings only;
 * the other also runs a small picture through the enhancement and measures its contrast. An
 * accepted file stays stored for its class until another is accepted, so the order of calls within
 * a test matters. The last test sends damaged files and checks that scans still give a picture and
 * that no memory is lost.
 */
#include "common/base/debug/dbg.h"
#include "common/scan/enhancement/pie_fixture.h"
#include "common/scan/quality/scan_quality.h"
#include "common/scan/quality/siq.h"
#include "common/scan/quality/siq_file.h"
#include "common/scan/quality/siq_keywords.h"
#include "testing/mutations.h"

namespace {

class QualityFile : public scan_test {
protected:
    // Stores a file with these settings for a class, and makes a scanvar of it.
    scanvar *with(std::string settings)
    {
        // The first line is a comment, which ends at the line break; without the break it would
        // swallow the name. The caller deletes the scanvar.
        EXPECT_EQ(siqdata_add_siqfile("#!siq\nname = \"Mono Copy Text\"\n" + settings), 0);
        return scanplat_new_mono_copy_text_scanvar();
    }
};

class ScanAfterQualityFile : public pie_test {
protected:
    // Scans ink beside paper, and returns by how much the paper is lighter, in the worst colour.
    int find_contrast(scanvar *sv)
    {
        // The width of each half in pixels: ink fills columns 0 to 15, paper 16 to 31.
        constexpr std::uint32_t size = 16;
        constexpr int ink = 25, paper = 243;
        const bool is_color = sv->cmode == SCAN_CMODE_COLOR;
        sensor_picture from{2 * size, 60, is_color ? 3u : 1u};
        for (std::uint32_t y = 0; y < from.height; ++y) {
            for (std::uint32_t plane = 0; plane < from.planes; ++plane) {
                std::fill_n(from.row(plane, y), size, sensed(*sv, ink));
                std::fill_n(from.row(plane, y) + size, size, sensed(*sv, paper));
            }
        }
        const finished_picture page = enhance(sv, from);
        // Both halves are read at their middle, columns 8 and 24 of row 20, away from the edge
        // between them, where a filter would mix the two. The result is negative when ink comes
        // out lighter than paper.
        int least = 255;
        for (std::uint32_t color = 0; color < from.planes; ++color)
            least =
                std::min(least, page.at(size + size / 2, 20, color) - page.at(size / 2, 20, color));
        return least;
    }
};

// A table or a matrix whose entries go from one value to another.
std::string list(const char *name, int size, int first, int last)
{
    // `size` must be at least 2, as the steps are divided by size - 1. Division drops the
    // fraction: from 255 to 0 in 1024 entries, entries 0 to 4 are 255 and entry 5 is 254. The
    // space at the end lets another setting follow directly.
    std::string text = std::string{name} + " = {";
    for (int i = 0; i < size; ++i)
        text += std::to_string(first + (last - first) * i / (size - 1)) + ",";
    return text + "} ";
}

// The sink is a plain function without a place for data of its own, so it collects the text here.
std::string printed;

void keep(const char *format, std::va_list arguments)
{
    // Holds one piece, not the whole print: the kinds of settings print a list value by value.
    char text[256];
    dbg_vsnprintf(text, sizeof text, format, arguments);
    printed += text;
}

std::string print(const scanvar &sv)
{
    printed.clear();
    scanvar_siq_set_print_sink(keep);
    scanvar_siq_print(sv);
    // Other printing in the program uses the same sink, so it is put back to the debug output at
    // once.
    scanvar_siq_set_print_sink(nullptr);
    return printed;
}

}  // namespace

TEST_F(QualityFile, has_a_grammar)
{
    // A file needs at least one known setting, but may have unknown ones beside it. Numbers may be
    // negative or hexadecimal with a small x, but have no plus sign and must fit in 32 bits. A
    // list may be empty or end with a comma, though not begin with one. A carriage return ends a
    // comment as well, and a # inside quotes doesn't start one.
    constexpr struct {
        const char *text;
        bool fits;
    } cases[] = {
        {"gamma=18", true},
        {"gamma = 18 contrast = 0x10\r\nbrightness=-5 # to the end\r white_clip={1,2,3,}", true},
        {"unknown = { 1, 2 } gamma = 1", true},
        {"white_clip = {}", true},
        {"name = \"two\nlines # and this\"", true},
        {"", false},
        {"# only\n#comments", false},
        {"unknown = 1", false},
        {"gamma", false},
        {"gamma =", false},
        {"gamma = }", false},
        {"gamma = +1", false},
        {"gamma = 12345678901", false},
        {"gamma = 0X10", false},
        {"white_clip = { , 1 }", false},
        {"white_clip = { 1 2 }", false},
        {"white_clip = { 1, 2", false},
        {"name = \"open", false},
    };
    for (const auto &[text, fits] : cases) {
        // A new one for each case, so that no entries are left from the case before.
        siqdata set;
        EXPECT_EQ(siqparse_parse_file(text, set) == SCANERR_NONE, fits) << text;
    }
    siqdata set;
    // A repeated setting keeps its first place and takes the last value, so there are two entries
    // and gamma is 20. All 32 bits set are read as -1.
    ASSERT_EQ(siqparse_parse_file("gamma=18 contrast=0xFFFFFFFF gamma=20", set), SCANERR_NONE);
    ASSERT_EQ(set.entries.size(), 2u);
    EXPECT_EQ(*set.entries[0].number(), 20);
    EXPECT_EQ(*set.entries[1].number(), -1);
}

TEST_F(QualityFile, needs_the_name_of_a_class)
{
    // No name, a name that is a number, and one with the wrong capitals all give the same error.
    // The last text has a valid name, but its stray equals sign already fails in the parser, hence
    // the other error.
    EXPECT_EQ(siqdata_add_siqfile("gamma = 18"), SCANERR_NO_ENTRY);
    EXPECT_EQ(siqdata_add_siqfile("name = 202"), SCANERR_NO_ENTRY);
    EXPECT_EQ(siqdata_add_siqfile("name = \"mono copy text\""), SCANERR_NO_ENTRY);
    EXPECT_EQ(siqdata_add_siqfile("name = \"Mono Copy Text\" ="), SCANERR_INVALID_PARAM);
}

TEST_F(QualityFile, is_refused_when_no_scan_could_run_with_it)
{
    // Stores a good file first, so that there is something to fall back on when the next two are
    // refused.
    scanvar *sv = with("gamma = 15");
    scanvar_delete(sv);
    // The second text sets the white level below the black one.
    for (const char *senseless : {"cal_led_pwm = 101", "white_clip = 20 black_clip = 30"})
        EXPECT_EQ(siqdata_add_siqfile(std::string{"name = \"Mono Copy Text\" "} + senseless),
                  SCANERR_INVALID_PARAM);
    sv = scanplat_new_mono_copy_text_scanvar();
    EXPECT_EQ(sv->gamma, 15) << "the last good one";
    scanvar_delete(sv);
}

TEST_F(QualityFile, is_refused_when_it_cannot_be_checked)
{
    // Uses up all scanvars, so that the store can't make the one on which it tries out a file.
    scanvar *others[SCANVAR_STACK_MAX];
    for (scanvar *&other : others)
        ASSERT_TRUE(other = scanvar_new());
    // The setting is one that the check would refuse, so if the file stayed stored unchecked, the
    // scanvar made below would be unfit.
    EXPECT_NE(siqdata_add_siqfile("name = \"Mono Copy Text\" cal_led_pwm = 101"), SCANERR_NONE);
    // They must go first, or there would be none left for the scan below.
    for (scanvar *other : others)
        scanvar_delete(other);
    scanvar *sv = scanplat_new_mono_copy_text_scanvar();
    EXPECT_TRUE(scanvar_is_fit(sv));
    scanvar_delete(sv);
}

TEST_F(QualityFile, is_refused_when_its_pages_would_have_no_tones)
{
    // Refused are settings that give the same tone whatever the page holds, such as a table with
    // 255 in all its entries, and ones that turn the tones round in a class that may not. Strong
    // but usable settings must pass, so that the check isn't too strict. Each file is tried on its
    // own, since it takes the place of the last one before the check.
    const struct {
        const char *name;
        std::string settings;
        bool fits;
    } cases[] = {
        {"Mono Fax Text", "hp_alg_invert_data = 1", true},
        {"Mono Scan Host", "gamma = 100", true},
        {"Mono Scan Host", "black_clip = 0 brightness = 150", true},
        // A negative, which only scans for hosts may be.
        {"Mono Scan Host", list("tcns_lut_y", 1024, 255, 0) + "tcns_enable = 1", true},
        {"Mono Scan Host", "cal_led_pwm = 80 cal_led_exp = 50", true},
        {"Color Scan Host", "cal_led_pwm = 15", false},
        {"Color Scan Host", list("csc_b_lut", 257, 1023, 1023), false},
        {"Color Scan Host", list("csc_rgb_matrix", 9, 0, 0), false},
        {"Mono Copy Picture", "contrast = 200 brightness = 130 sharpness = 255", true},
        {"Mono Copy Text", "black_clip = 199 white_clip = 200", true},
        {"Mono Copy Text", "black_clip = 20 white_clip = 120", true},
        {"Mono Copy Text", "black_clip = 254 white_clip = 255", false},
        {"Mono Copy Text", list("mf_var_coeff_y", 9, 0, 0) + "mf_enable_var_coeff = 1", false},
        {"Mono Copy Draft", list("pic_bdr_lut", 1025, 255, 255), false},
        {"Mono Copy Mixed", list("tcns_lut_y", 1024, 0, 255) + "tcns_enable = 1", true},
        {"Mono Copy Mixed", list("tcns_lut_y", 1024, 255, 0) + "tcns_enable = 1", false},
    };
    // Only the start of the settings is shown on failure, as the tables have up to 1025 entries.
    for (const auto &[name, settings, fits] : cases)
        EXPECT_EQ(siqdata_add_siqfile("name = \"" + std::string{name} + "\" " + settings),
                  fits ? SCANERR_NONE : SCANERR_INVALID_PARAM)
            << name << " " << settings.substr(0, 60);
}

TEST_F(QualityFile, spares_black_and_white_scans_that_it_would_leave_blank)
{
    constexpr int own_gamma = 14;  // of the class mono_threshold
    // Both files are good for the grey scans of the class and so are accepted. At gamma 100 the
    // black-and-white scans would be blank, so they are left out and keep their own value.
    for (const auto &[settings, gamma] :
         {std::pair{"gamma = 20", 20}, {"gamma = 100", own_gamma}}) {
        ASSERT_EQ(siqdata_add_siqfile(std::string{"name = \"Mono Scan Host\" "} + settings), 0);
        scanvar *sv = scanplat_new_smjob_mono0_scan_scanvar();
        EXPECT_EQ(sv->gamma, gamma);
        scanvar_delete(sv);
    }
}

TEST_F(QualityFile, wins_over_the_class_and_the_user)
{
    // Made before the file is stored, to have the tables of the class for comparison.
    scanvar *before = scanplat_new_mono_copy_text_scanvar();
    scanvar *sv = with("gamma = 15");
    EXPECT_EQ(sv->gamma, 15);
    // The setter reports success but changes nothing, because the file has locked the setting.
    EXPECT_EQ(scanvar_set_gamma(*sv, 22), SCANERR_NONE);
    EXPECT_EQ(sv->gamma, 15);
    // The tables follow from it.
    EXPECT_FALSE(std::ranges::equal(sv->pic_bdr_lut.entries(), before->pic_bdr_lut.entries()));
    scanvar *other = scanplat_new_mono_copy_mixed_scanvar();
    EXPECT_EQ(other->gamma, 22) << "its own class has this gamma, too";
    for (scanvar *each : {before, sv, other})
        scanvar_delete(each);
}

// What doesn't fit stays as the class has it (class_table.cpp).
TEST_F(QualityFile, changes_only_what_fits)
{
    // The file as a whole is accepted, as with() expects, though most of its values don't fit: a
    // list of the wrong length, a number out of range, a text where a number belongs. Each is
    // refused alone.
    scanvar *sv =
        with("white_clip = { 1, 2 } copy_brightness = 12 mf_scale_15 = 750 mf_y_radius = 20 "
             "hp_alg_errweight1 = 16 hp_alg_errweight2 = 15 csc_rgb_matrix = { 1, 2 } "
             "black_clip = 7 sharpness = { 1 } gamma = \"x\" mf_ai_lut_y = 5 "
             "csc_rgb_lut = \"" +
             std::string(257, 'x') + "\"");
    EXPECT_EQ(sv->white_clip[0], 225);
    EXPECT_EQ(sv->copy_brightness, 0);
    EXPECT_EQ(sv->mf_scale_15, 0);
    EXPECT_EQ(sv->mf_y_radius, 2);  // the code of 20
    // The two weights lie on either side of the limit: 16 is refused and 15 is taken.
    EXPECT_EQ(sv->hp_alg_errweight1, 0);
    EXPECT_EQ(sv->hp_alg_errweight2, 15);
    EXPECT_EQ(sv->csc_rgb_matrix[0], 16384);
    // This is a mono scan, so one value sets the first colour and the others become 0.
    EXPECT_EQ(sv->black_clip, (scan_triple<std::uint16_t>{7, 0, 0}));
    EXPECT_EQ(sv->gamma, 20);
    scanvar_delete(sv);
}

// What is printed for one scanvar gives the same settings to another.
TEST_F(QualityFile, can_be_printed_and_read_again)
{
    ASSERT_EQ(
        siqdata_add_siqfile("name = \"Mono Copy Picture\" mf_scale_15 = 250 rgb_tint = {1, -2, 3}"),
        SCANERR_NONE);
    scanvar *sv = scanplat_new_mono_copy_picture_scanvar();
    std::string text = print(*sv);
    // The name has to be in the printed text, or scanvar_from_siqfile() would refuse it.
    EXPECT_THAT(text, testing::StartsWith("name = \"Mono Copy Picture\"\ndpi = 300\n"));
    EXPECT_THAT(text, testing::HasSubstr("mf_scale_15 = 250\n"));
    scanvar *copy = nullptr;
    ASSERT_EQ(scanvar_from_siqfile(copy, text), SCANERR_NONE);
    // Comparing the printed texts covers all settings that are printed, including ones added to
    // the table later.
    EXPECT_EQ(print(*copy), text);
    scanvar_delete(sv);
    scanvar_delete(copy);
}

TEST_F(QualityFile, may_describe_a_scan)
{
    scanvar *sv = nullptr;
    constexpr std::string_view name = "name = \"Color Scan Host\" ";
    ASSERT_EQ(
        scanvar_from_siqfile(sv, std::string{name} +
                                     "dpi = 600 scale = {1, 2, 1, 2} area = {10, 20, 300, 400}"),
        SCANERR_NONE);
    // The scale, the resolution and the area are requests for one scan, which are carried out
    // after the ordinary settings.
    EXPECT_EQ(sv->hw_dpi_horiz, 600u);
    EXPECT_EQ(sv->user_area_hinch, (scan_rectangle{10, 20, 300, 400}));
    scanvar_delete(sv);
    // Each text has the right name and one bad request, so a scanvar is made and then has to be
    // deleted again. The pointer must be null afterwards, which the next call also relies on.
    for (const char *wrong : {"scale = {1, 2}", "scale = {0, 1, 1, 1}", "area = 5", "dpi = 1"}) {
        EXPECT_EQ(scanvar_from_siqfile(sv, std::string{name} + wrong), SCANERR_INVALID_PARAM);
        EXPECT_EQ(sv, nullptr);
    }
}

// Anybody may send such a file. Whatever it holds, the next scan gives a picture, or is refused.
TEST_F(ScanAfterQualityFile, never_halts)
{
    constexpr struct {
        const char *name;
        scanvar *(*make)();
    } scans[] = {{"Color Scan Host", scanplat_new_smjob_color_scan_scanvar},
                 {"Mono Scan Host", scanplat_new_smjob_mono_scan_scanvar},
                 {"Mono Copy Text", scanplat_new_mono_copy_text_scanvar}};
    // Ink and paper are 218 levels apart before the scan. Files may flatten that a good deal, but
    // the page has to stay readable.
    constexpr int least_contrast = 60;
    // Puts the same small files in the store each time, so that two readings of the free memory
    // can be compared. The sizes of the damaged files would otherwise show up in them.
    const auto free_after_small_files = [&] {
        for (const auto &scan : scans) {
            siqdata_add_siqfile(std::string{"name = \""} + scan.name + "\" gamma = 18");
            scanvar *sv = scan.make();
            find_contrast(sv);
            scanvar_delete(sv);
        }
        return mem_get_free_size();
    };
    // The first call isn't measured: memory that is taken once, at first use, is then already gone
    // before the reading below.
    free_after_small_files();
    const std::uint32_t free_before = free_after_small_files();
    mutator mutate;
    unsigned pictures = 0;
    for (const auto &scan : scans) {
        scanvar *sv = scan.make();
        // The printed settings are the material for the damaged files, so these start from values
        // that make sense.
        const std::string whole = print(*sv);
        scanvar_delete(sv);
        for (unsigned round = mutation_rounds(100); round > 0; --round) {
            // The name is left undamaged here, so that most files get as far as their settings.
            std::string text = std::string{"name = \""} + scan.name + "\" ";
            for (int i = 0; i < 6; ++i) {
                const siq_keyword &keyword = siq_keywords()[mutate.below(siq_keywords().size())];
                // The line break before the name keeps it from being found at the end of a longer
                // one. Settings that aren't in the print are given a damaged " = 1" instead.
                std::size_t at = whole.find(std::string{"\n"} + keyword.name + " =");
                if (at == whole.npos)
                    text.append("\n").append(keyword.name).append(mutate(" = 1"));
                else
                    text += mutate(whole.substr(at, whole.find("\n", at + 1) - at));
            }
            // The result doesn't matter: if the file is refused, the one stored before it applies,
            // and the scan must work either way.
            siqdata_add_siqfile(text);
            sv = scan.make();
            EXPECT_GE(find_contrast(sv), least_contrast) << text;
            // The user's settings come on top of the file's. Together they may leave the scanvar
            // unfit, which is allowed; if it is fit, the scan has to run through, but no contrast
            // is asked of it.
            scanvar_set_contrast(*sv, 120);
            scanvar_set_gamma(*sv, 20);
            if (scanvar_is_fit(sv)) {
                find_contrast(sv);
                ++pictures;
            }
            scanvar_delete(sv);
            board.take_console();  // a long run would fill the computer's memory with it
        }
    }
    // Guards against a run in which no scanvar was fit and the second scan never took place.
    EXPECT_GT(pictures, 0u);
    // Any difference is memory that the scans or the refused files didn't give back.
    EXPECT_EQ(free_after_small_files(), free_before);
}
