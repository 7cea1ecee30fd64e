// Macros, and status readback, which lists what a job has stored.
#include "common/base/bytes/byte_reader.h"
#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/languages/pcl5/jobs_fixture.h"

namespace {

using namespace pcl5_testing;

// Prints jobs that store, play, name and delete macros, and compares their pages with those of a
// second job that spells out the expected effect without macros. The overlay and mass storage
// tests work the same way, the latter with files installed when the run starts. The readback test
// compares reply text instead, after a preamble that stores two macros and a pattern.
TEST(Pcl5Macros, play_what_was_recorded)
{
    // A macro that plays itself stops at the third level, hence "AAA". In "deleted", 8x removes
    // macro 6, 5y2x prints A, 10x lets macro 5 outlast 7x, the next 2x prints A again, and after
    // 6x nothing is left to play.
    expect_same_pages({
        {"execute", macro(5, "^(s3BA") + "x^&f2XB", "x^(s3BAB"},
        {"call", macro(5, "^(s3B^&a9L^&k20H^&dD^*c30G^*v2TA") + "^&f3XB\r\nC",
         "^(s3B^&a9L^&k20H^&dD^*c30G^*v2TA^*v0T^&d@^(s0B^9B\r\nC"},
        {"call keeps the HMI", macro(5, "^(s3B ") + "^&k20H^&f3XAB", " ^&k20HAB"},
        {"call turns back", macro(5, "^&a90PA") + "^*p300x300Y^&f3XB\nC",
         "^*p300x300Y^&a90PA^&a0PB\nC"},
        {"call on another page", macro(5, "^&l1OA") + "^&f3XB", "^&l1OA^&l0OB"},
        {"the sequence goes on", macro(5, "^&a+1CA") + "^&f2x2x5y2XB", " A A AB"},
        {"defined within a sequence", "^&f5y0x0SA^&f1s1x2X^&f2XB", "A\rA\rB"},
        {"data that looks like the end", macro(5, "^&b5W^&f1XA") + "^&f2X", "A"},
        {"three levels", macro(5, "A^&f2X") + "^&f2X", "AAA"},
        // A macro contains the command that ends it. Here its ESC completes a two-byte character.
        {"a character that takes a byte of the end", macro(5, "^&t38PA\x90") + "^&f2XB", "A &f1XB"},
        // The configuration page (^z) and the test pages begin with a reset.
        {"no reset within", macro(5, "A^zB^|p1T") + "^&f2X", "AB"},
        {"a reset ends the definition", "^&f0XA^E^&f2XB", "B"},
        {"temporary", macro(5, "A") + macro(6, "B") + "^&f10X^E^&f5y2x6y2X", "B"},
        {"deleted", macro(5, "A") + macro(6, "B") + "^&f8x2x5y2x10x7x2x6x2X", "AA"},
        {"by name",
         named(HP_SET_MACRO_ID, "logo") + "^&f0XA^&f1X^&f2X^&f7Y" +
             named(HP_ASSOCIATE_MACRO, "logo") + "^&f2X" + named(HP_DISSOCIATE_MACRO, " ") +
             "^&f2X",
         "AA"},
    });
}

TEST(Pcl5Macros, an_overlay_prints_on_each_page_in_the_default_environment)
{
    // `drawn` is the overlay by hand: F has the default pitch of 10 instead of the page's 12, and
    // the cursor is saved around it. The bold that ends the macro must not reach the page or the
    // next overlay.
    const job form = macro(1, "^*p900x900YF^(s3B"), drawn = "^&f0S^(s10H^*p900x900YF^(s12H^&f1S";
    expect_same_pages({
        {"each page", form + "^&f4X^(s12HA\fB", job("^(s12HA") + drawn + "\fB" + drawn},
        {"disabled", form + "^&f4X^(s12HA\f^&f5XB", job("^(s12HA") + drawn + "\fB"},
        {"by the orientation", form + "^&f4X^&l1OA", "^&l1OA"},
        {"within three calls", form + "^&f4X" + macro(2, "^&f3X\f") + "^(s12H^&f3X",
         repeated(3, drawn + "\f")},
        {"a form feed in it", macro(1, "F\fG") + "^&f4X^*p900XA", "^*p900XA\rF\fG"},
    });
}

TEST(Pcl5Macros, are_loaded_from_mass_storage)
{
    // The first one ends within a sequence, and neither has a command that ends it.
    const std::string form = job("A^&a+1CB^&a9").bytes, secret = "S";
    std::vector<ROMfile> volume(PDIbuiltInFiles().begin(), PDIbuiltInFiles().end());
    volume.push_back({"/pcl/macros/form", as_byte_span(form).data(), std::uint32_t(form.size())});
    // A lookup that merely joined directory and name would find this entry, so a missing S shows
    // that the name is refused.
    volume.push_back({"/pcl/macros/../secret", as_byte_span(secret).data(), 1});
    // The lambda refers to `volume`, which therefore has to live until the run is over.
    interpreter_settings settings{.on_start = [&] { ROMsetFiles(volume); }};

    // The C must be printed after the call. If the unfinished ^&a9 of the macro survived, C would
    // complete it as a move to column 9.
    job body = job("^&f1Y") + named(HP_ASSOCIATE_MACRO, "form") + "^&f3XC^&f2Y" +
               named(HP_ASSOCIATE_MACRO, "../secret") + "^&f3X";
    interpreter_run run = print(body, "", settings);
    expect_same_pages(run, print("A BC"));
}

TEST(Pcl5Readback, answers_inquiries)
{
    // Only macro 1 is made permanent. So an inquiry with 4t2u lists "1" and no pattern, while 2t1I
    // lists both macros.
    const job stored = macro(1, "") + "^&f10X" + macro(2, "") + "^*c7G" +
                       with_data("^*c", {0, 0, 1, 0, 0, 1, 0, 8, 1});
    const struct {
        job inquiry;
        std::string answer;
    } cases[] = {
        {"^*s-5X", "ECHO -5"},
        {"^*s2M", "INFO MEMORY\r\nERROR=INVALID UNIT"},
        {"^*s0I", "INFO FONTS\r\nERROR=INVALID LOCATION"},
        {"^*s2t9I", "INFO ENTITY\r\nERROR=INVALID ENTITY"},
        {"^*s4t0I", "INFO FONTS\r\nERROR=NONE"},
        {"^*s2t1I", "INFO MACROS\r\nIDLIST=\"2,1\""},
        {"^*s4t2u1I", "INFO MACROS\r\nIDLIST=\"1\""},
        {"^*s4t2u2I", "INFO PATTERNS\r\nERROR=NONE"},
        {"^*s1t2I", "INFO PATTERNS\r\nIDLIST=\"7\"\r\nLOCTYPE=4\r\nLOCUNIT=1"},
        {"^)0N^)s1p14v1s3b4101T\016^*s1t0I",
         "INFO FONTS\r\nSELECT=\"<Esc>)0N<Esc>)s1p14.0v1s3b4101T\"\r\nLOCTYPE=3\r\nLOCUNIT=1"},
    };
    for (const auto &[inquiry, answer] : cases)
        EXPECT_EQ(print(stored + inquiry).replies, "PCL\r\n" + answer + "\r\n\f");

    std::string fonts = print("^*s3t4I").replies;
    EXPECT_NE(fonts.find("SELECT=\"<Esc>(s0p__h0s0b4099T\"\r\nSYMBOLSETS=\""), fonts.npos) << fonts;
    EXPECT_NE(fonts.find("DEFID=\"I 94\""), fonts.npos);  // the bitmap font with 8U
    // The commas on both sides make this match a whole entry, not the end of a longer one.
    EXPECT_NE(print("^*s3t3I").replies.find(",8U,"), fonts.npos);
}

}  // namespace
