// HP-GL/2's syntax and errors, and its life within a PCL 5 job.
#include "interpreter/languages/hpgl/plots_fixture.h"

using namespace hpgl_testing;

namespace {

const job box = "RR500,300;";

}  // namespace

TEST(HpglParser, reads_every_spelling_of_a_command)
{
    // plot() leaves the pen at 1016,1016, so this is a step of 500,300, which the row with PR
    // gives as a distance.
    const char *plain = "PD1516,1316;";
    expect_same_plots({
        {"pd1516 1316", plain},
        {"P\r\nD +1516.0 , 1316.00000000001;;;", plain},
        {"PRPD500+300PU", plain},
        {"QPD1516,1316;", plain},         // a letter too many
        {"XY12,3;*PD1516,1316;", plain},  // no command
        {"PD1516,1316,7;", plain},        // a number too many
        {"SP.5;PD1516,1316;", plain},     // rounded to pen 1
        {"^%0B^%-PD1516,1316;", plain},   // escape sequences that don't matter here
        {"CO \"PD0,0;^%0A\"PD1516,1316;", plain},
        {"BP2,1,1,\"SP0\",5,1;PD1516,1316;", plain},
        {"PM0;CO\"PD0,0\";LBPD0,0$SP0;PM2;PD1516,1316;", plain},  // skipped in polygon mode
    });
}

TEST(HpglParser, records_the_first_error_and_goes_on)
{
    const struct {
        const char *commands;
        GLresult error;
    } cases[] = {
        {"PA1073741823,-1073741824;", GL_OK},  // the largest numbers
        {"EC1;RP2;MC7;TR5;LM9;FT0;SV1,150;PM0;XY;PM2;", GL_OK},
        {"PA1073741824,0;", GL_OUT_OF_RANGE},
        {"PA1073741823.5,0;", GL_OUT_OF_RANGE},
        {"OE;CI0;", GL_UNRECOGNIZED},  // and then GL_OUT_OF_RANGE
        {"CI;", GL_WRONG_COUNT},
        {"SP1,2;", GL_WRONG_COUNT},
        {"RF1,2;", GL_WRONG_COUNT},
        {"PE?!;", GL_WRONG_COUNT},
    };
    // PA1016,1016 brings the pen back onto the page after the far moves, so the box shows that the
    // job went on. GLerror is global, so it is read after dots_of() has printed.
    for (auto [commands, error] : cases) {
        EXPECT_GT(dots_of(job(commands) + "PA1016,1016;" + box), 0) << commands;
        EXPECT_EQ(GLerror, error) << commands;
    }
}

TEST(HpglParser, refuses_values_out_of_range)
{
    // Each command is printed as a job of its own, because GLerror keeps the first error and would
    // hide a second one in the same run.
    for (const char *command :
         {"CI0",     "RO45",   "SC0,0,0,1", "SC0,1,0,1,3", "SC0,0,0,3,2", "LT9",   "LT2,0",
          "LT2,1,2", "UL9",    "UL1,0,0",   "UL1,-1",      "PW1,8",       "WU2",   "LA1,5",
          "FT5",     "FT3,-1", "FT11,17",   "FT21,7",      "SV5",         "RF17",  "RF1,0,1",
          "FP2",     "PM3",    "NP1",       "PC8",         "BP6,1",       "DI0,0", "DV4",
          "LO10",    "LO22",   "SI0,1",     "TD2",         "CF4",         "SB2",   "DT#,5"}) {
        print(plot(command));
        EXPECT_EQ(GLerror, GL_OUT_OF_RANGE) << command;
    }
}

TEST(HpglJob, keeps_its_state_from_entry_to_entry_until_a_reset)
{
    // With this scale of 0 to 100 still on, PA1016,1016 would lie far off the plot, so the rows
    // that print the box show that the reset took effect.
    const job stays = "PW2;SC0,100,0,100;IW0,0,30,100;PA10,10;PD;";
    expect_same_pages({
        {"entries", plot(stays) + "^%0BPR50,9;^%0A", plot(stays + "PR50,9;")},
        {"a polygon", plot("PM0;PD0,0,0,900") + "^%0BFP;^%0A", plot("PM0;PD0,0,0,900;PM2;FP;")},
        {"ESC E", plot(stays) + "^E^%0BPA1016,1016;" + box, plot(box)},
        {"ESC E inside", plot(stays + "PM0;^E^%0BPA1016,1016;" + box), plot(box)},
        {"DF", plot(stays + "LT2;FT3;PA1,1;PU;PW;SC;PA1016,1016;DF;" + box),
         plot(stays + "LT2;PA1,1;IN;PA1016,1016;" + box)},
        {"a new frame", plot(stays) + "^*c0X^%0BPU;SC;PR1016,1016;" + box, "^*c0X" + plot(box)},
    });
}

TEST(HpglJob, ends_at_the_universal_exit_language_wherever_it_stands)
{
    for (const char *open :
         {"PD0,0", "LBtext", "LM1;LBab", "LM1;LBabc", "CO\"text", "PE<=??", "PM0;"}) {
        // The job breaks off inside `open`, such as a label or comment without its end. LM1 reads
        // characters of two bytes, so "ab" stops after a whole one and "abc" in the middle of one.
        job first = framed("^%0BIN;" + box + open);
        interpreter_run run = interpreter_run_job((first + "@PJL ECHO next\n").bytes);
        EXPECT_EQ(run.pages.size(), 1u) << open;
        EXPECT_EQ(run.replies, "@PJL ECHO next\r\n\f") << open;
    }
}

TEST(HpglJob, trades_the_cursor_with_pcl_in_every_orientation)
{
    for (std::string orientation : {"^&l0O", "^&l1O", "^&l2O", "^&l3O"}) {
        const job start = orientation + "^*p600x900Y", rule = "^*c300a300b0P";
        SCOPED_TRACE(orientation);
        ink plain = ink_of(start + rule);
        EXPECT_EQ(ink_of(start + "^%1BPP1;RR1016,-1016;^%0A"), plain);
        // Here `%1B` puts the pen at PCL's cursor, and `%1A` the cursor at the pen. 2032 to the
        // right and 1016 down are 600 and 300 PCL units, so 0,600 becomes 600,900. The next case
        // uses 0 instead, and PA5,5 must not move the cursor.
        EXPECT_EQ(ink_of(orientation + "^*p0x600Y^%1BPR2032,-1016;^%1A" + rule), plain);
        EXPECT_EQ(ink_of(start + "^%0BPA5,5;^%0A" + rule), plain);
    }
}

TEST(HpglJob, fits_the_plot_into_the_picture_frame_and_clips_to_it)
{
    // A frame of 2 x 1 inches, into which a plot of 4 x 4 inches is fitted. Its lower left quarter
    // is filled.
    const job frame = "^*p300x300Y^*c0t1440x720Y";
    // 2032 units are half of 4 inches, so the area takes half of the frame's 1200 x 600 dots each
    // way. PP1 gives exact edges, which lets the dots be compared exactly.
    EXPECT_EQ(ink_of(frame + "^*c4k4L^%0BPP1;RA2032,2032;"), (ink{750, 1200, 600, 300, 600 * 300}));
    ink clipped = ink_of(frame + "^%0BPA-9000,-9000;RA9000,9000;");
    EXPECT_NEAR(clipped.width, 1200, 4);
    EXPECT_NEAR(clipped.height, 600, 4);

    // PCL 5 draws outside the window afterwards.
    expect_same_pages({{"clip", plot("IW0,0,1,1;") + "^*c90a90b0P", "^*c90a90b0P"}});
}

TEST(HpglJob, has_a_state_of_its_own_in_a_called_macro)
{
    // SP0, RO90 and SC would hide or move the caller's box if they outlived a call. After an
    // execute they do stay, so RA1,1 paints in white and adds no ink.
    const job macro = "^&f1y0X^%0BDT#;LB^%0A#SP0;RO90;SC0,1,0,1;^%0A^&f1X";
    const job unclosed = "^&f2y0X^%0BRR500,300;^&f1X";
    const job label = "DT#;LB^%0A#";  // in a label, ESC % 0 A is text
    expect_same_pages({
        {"call", macro + plot("") + "^&f3X^%0B" + box, plot(box + label)},
        {"execute", macro + plot(box) + "^&f2X^%0BRA1,1;", plot(box + label)},
        {"ends in HP-GL/2", unclosed + plot("") + "^&f2X^*c9a9b0P", plot(box) + "^*c9a9b0P"},
        {"overlay", unclosed + "^&f4X" + plot("SC0,1,0,1;RA0,0.5;"),
         plot("SC0,1,0,1;RA0,0.5;SC;PA0,0;" + box)},
    });
}

TEST(HpglJob, prints_the_whole_plot_or_reports_that_memory_is_lacking)
{
    // Two arcs of 3600 degrees in chords of 1 degree make some 7200 points, more than the 4096 at
    // which a path is painted to make room. The 100 circles, some 36000 points, are one polygon
    // and must fit into memory whole.
    const job work =
        framed(plot("PR;PW1;PD;" + repeated(2, "AR9,0,3600,1;PR9,9;") + "PU;PM0;" +
                    repeated(100, "CI90,1;") + "PM2;PW0;EP;FT4,90;RF1,1,1,1;RR-900,-900;"));
    interpreter_run whole = interpreter_run_job(work.bytes);
    ASSERT_EQ(whole.messages, "");
    int printed = 0, reported = 0;
    for (std::size_t kib : {1000, 1400, 6000}) {
        interpreter_run run = interpreter_run_job(work.bytes, {.pool_size = kib << 10});
        EXPECT_FALSE(run.has_leaked()) << kib;
        if (run.messages.empty()) {
            ++printed;
            EXPECT_NEAR(ink_of(run.pages.at(0)).dots, ink_of(whole.pages.at(0)).dots, 500) << kib;
        } else {
            ++reported;
        }
    }
    // The pool sizes have to lie on both sides of what the job needs, or one of the two outcomes
    // would go untested.
    EXPECT_GT(printed, 0);
    EXPECT_GT(reported, 0);
}

TEST(HpglJob, stops_when_it_is_cancelled)
{
    // XY is no command, so a run that reached the end would record GL_UNRECOGNIZED.
    interpreter_run run = interpreter_run_job(framed(plot(repeated(5000, "PA0,0;") + "XY;")).bytes,
                                              {.on_start = [] { interpreter_cancel_after(100); }});
    EXPECT_EQ(GLerror, GL_OK);  // it hasn't come to XY
    EXPECT_FALSE(run.has_leaked());
}
