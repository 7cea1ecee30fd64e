// Lines of PJL with their answers, what lasts from one line or job to the next, and stored files.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "interpreter/alone/fixture.h"
#include "interpreter/languages/pjl/pjl.h"
#include "interpreter/languages/pjl/pjl_codes.h"
#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/files/fsi.h"
#include "interpreter/runtime/files/volume_fixture.h"
#include "interpreter/runtime/nodes/events.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"

namespace {

using testing::HasSubstr;
using testing::Not;

#define VERBOSE "@PJL USTATUS DEVICE=VERBOSE\r\n"

// An error, as the host is told of it.
std::string code(int number)
{
    return "@PJL USTATUS DEVICE\r\nCODE=" + std::to_string(number) + "\r\n\f";
}

std::string codes(std::initializer_list<int> numbers)
{
    std::string all;
    for (int number : numbers)
        all += code(number);
    return all;
}

// The device status, as the host is told of a new one. An error with files is one, too.
std::string status(int code)
{
    const char *online = code == PJL_READY ? "TRUE" : "FALSE";
    std::string number = std::to_string(code);
    return "@PJL USTATUS DEVICE\r\nCODE=" + std::string(5 - number.size(), ' ') + number +
           "\r\nDISPLAY=\"PROCESSING JOB\"\r\nONLINE=" + online + "\r\n\f";
}

// The answer to INQUIRE.
std::string value(const std::string &variable, const std::string &text)
{
    return "@PJL INQUIRE " + variable + "\r\n" + text + "\r\n\f";
}

// What the host gets for some lines, the interpreter having ended in order.
std::string replies(const std::string &lines, const interpreter_settings &settings = {})
{
    std::string job = EXIT_LANGUAGE + lines + EXIT_LANGUAGE;
    interpreter_run run = interpreter_run_job(job, settings);
    EXPECT_EQ(run.exit_code, 0) << lines << run.console;
    return run.replies;
}

// Lines with what they answer. The host asked for every error.
struct line_case {
    std::string lines, expected;
};

void PrintTo(const line_case &test, std::ostream *out)
{
    *out << testing::PrintToString(test.lines);
}

class PjlLines : public testing::TestWithParam<line_case> {};

TEST_P(PjlLines, are_answered)
{
    EXPECT_EQ(replies(VERBOSE + GetParam().lines), GetParam().expected);
}

const line_case commands[] = {
    {"@PJL\r\n", ""},
    {"@PJL ECHO\r\n", "@PJL ECHO\r\n\f"},
    {"@PJL ECHO Hello, you\r\n", "@PJL ECHO Hello, you\r\r\n\f"},  // the CR belongs to the text
    {"@PJL ECHO " + std::string(100, 'x') + "\r\n", "@PJL ECHO " + std::string(80, 'x') + "\r\n\f"},
    {"@PJL INFO ID\r\n", "@PJL INFO ID\r\n\"Jux 2014-02-21\"\r\n\f"},
    {"@PJL INFO PAGECOUNT\n", "@PJL INFO PAGECOUNT\r\n0\r\n\f"},
    {"@PJL info  Status\r\n",
     "@PJL INFO STATUS\r\n\r\nCODE=10999\r\nDISPLAY=\"PROCESSING JOB\"\r\nONLINE=TRUE\r\n\f"},
    {"@PJL INFO FOO\r\n", "@PJL INFO FOO\r\n\r\n\"?\"\r\n\f"},
    {"@PJL INQUIRE FOO\r\n", "@PJL INQUIRE FOO\r\n\r\n\"?\"\r\n\f"},
    {"@PJL USTATUS TIMED=30\r\n@PJL USTATUS TIMED=3\r\n@PJL USTATUS JOB=ON\r\n"
     "@PJL INFO USTATUS\r\n",
     codes({PJL_BAD_PERIOD, PJL_OPTION_MISSING}) +
         "@PJL INFO USTATUS\r\nDEVICE=VERBOSE [3 ENUMERATED]\r\n\tOFF\r\n\tON\r\n\tVERBOSE\r\n"
         "JOB=ON [2 ENUMERATED]\r\n\tOFF\r\n\tON\r\nPAGE=OFF [2 ENUMERATED]\r\n\tOFF\r\n\tON\r\n"
         "TIMED=30 [2 RANGE]\r\n\t5\r\n\t300\r\n\f"},
    {"@PJL USTATUSOFF\r\n@PJL FOO\r\n", ""},
};
INSTANTIATE_TEST_SUITE_P(Commands, PjlLines, testing::ValuesIn(commands));

const line_case variables[] = {
    {"@PJL SET COPIES = 2\r\n@PJL INQUIRE COPIES\r\n", value("COPIES", "2")},
    {"@PJL SET COPIES=1000\r\n@PJL INQUIRE COPIES\r\n", code(PJL_LIMITED) + value("COPIES", "999")},
    {"@PJL SET COPIES=0\r\n@PJL INQUIRE COPIES\r\n", code(PJL_LIMITED) + value("COPIES", "1")},
    {"@PJL SET COPIES=2.5\r\n@PJL INQUIRE COPIES\r\n", code(PJL_ROUNDED) + value("COPIES", "2")},
    {"@PJL SET COPIES=\"2\"\r\n@PJL DEFAULT COPIES=\"2\"\r\n",
     codes({PJL_WRONG_TYPE, PJL_WRONG_TYPE, PJL_OPTION_MISSING})},
    {"@PJL SET LPARM : PCL PITCH=12.5\r\n@PJL INQUIRE LPARM:P PITCH\r\n",
     value("LPARM:PCL PITCH", "12.50")},
    {"@PJL SET PITCH=12\r\n", code(PJL_UNKNOWN_OPTION)},
    {"@PJL SET LPARM:PCL PTSIZE=10.1\r\n@PJL INQUIRE LPARM:PCL PTSIZE\r\n",
     code(PJL_ROUNDED) + value("LPARM:PCL PTSIZE", "10.00")},
    {"@PJL SET LPARM:PCL PTSIZE=1000\r\n@PJL INQUIRE LPARM:PCL PTSIZE\r\n",
     code(PJL_LIMITED) + value("LPARM:PCL PTSIZE", "999.75")},
    {"@PJL SET LPARM:PCL SYMSET=ISOL1\r\n@PJL INQUIRE LPARM:PCL SYMSET\r\n"
     "@PJL SET LPARM:PCL SYMSET=ISO-L2\r\n@PJL INQUIRE LPARM:PCL SYMSET\r\n",
     value("LPARM:PCL SYMSET", "ISO-L1") + value("LPARM:PCL SYMSET", "ISO-L2")},
    {"@PJL SET LPARM:PCL FONTNUMBER=7\r\n@PJL INQUIRE LPARM:PCL FONTNUMBER\r\n"
     "@PJL SET LPARM:PCL FONTNUMBER=200\r\n@PJL SET LPARM:PCL FONTSOURCE=M\r\n"
     "@PJL SET LPARM:PCL FONTSOURCE=X\r\n",
     value("LPARM:PCL FONTNUMBER", "7") +
         codes({PJL_LIMITED, PJL_NO_FONTS_THERE, PJL_NOT_ALLOWED})},
    {"@PJL SET MANUALFEED=YES\r\n@PJL INQUIRE MANUALFEED\r\n@PJL SET MANUALFEED=TRUE\r\n",
     value("MANUALFEED", "ON") + code(PJL_NOT_ALLOWED)},
    {"@PJL SET INTRAY1SIZE=A4\r\n@PJL SET PASSWORD=5\r\n@PJL SET CPLOCK=ON\r\n",
     codes({PJL_READONLY, PJL_DEFAULT_ONLY, PJL_DEFAULT_ONLY})},
    {"@PJL DEFAULT CPLOCK=ON\r\n@PJL DINQUIRE CPLOCK\r\n", "@PJL DINQUIRE CPLOCK\r\nON\r\n\f"},
    {"@PJL SET JOBOWNER=\"Ann Example\"\r\n@PJL INQUIRE JOBOWNER\r\n",
     value("JOBOWNER", "\"Ann Example\"")},
    // A page has one inch less than its paper, and six lines in an inch unless FORMLINES is set.
    {"@PJL SET ORIENTATION=landscape\r\n@PJL INQUIRE FORMLINES\r\n", value("FORMLINES", "45")},
    {"@PJL SET FORMLINES=30\r\n@PJL SET PAPER=LEGAL\r\n@PJL INQUIRE FORMLINES\r\n",
     value("FORMLINES", "39")},
    // Papers without a fixed size, which count as Letter without a usable one (5080 is 2 inches, in
    // 1/100 mm); and a paper that this printer doesn't have.
    {"@PJL SET PAPER=CUSTOM\r\n@PJL SET CUSTOMHEIGHT=5080\r\n@PJL INQUIRE FORMLINES\r\n"
     "@PJL SET CUSTOMHEIGHT=1\r\n@PJL INQUIRE FORMLINES\r\n",
     value("FORMLINES", "6") + value("FORMLINES", "60")},
    {"@PJL SET PAPER=UNKNOWN\r\n@PJL INQUIRE FORMLINES\r\n", value("FORMLINES", "60")},
    {"@PJL SET PAPER=LEDGER\r\n@PJL INQUIRE PAPER\r\n",
     code(PJL_NOT_ALLOWED) + value("PAPER", "LETTER")},
    {"@PJL SET COPIES=3\r\n@PJL RESET\r\n@PJL INQUIRE COPIES\r\n", value("COPIES", "1")},
    {"@PJL DEFAULT COPIES=3\r\n@PJL INQUIRE COPIES\r\n@PJL RESET\r\n@PJL INQUIRE COPIES\r\n"
     "@PJL INITIALIZE\r\n@PJL INQUIRE COPIES\r\n",
     value("COPIES", "1") + value("COPIES", "3") + value("COPIES", "1")},
};
INSTANTIATE_TEST_SUITE_P(Variables, PjlLines, testing::ValuesIn(variables));

const line_case mistakes[] = {
    {"@PJL FOO\r\n", code(PJL_UNKNOWN_COMMAND)},
    {"@PJL 5\r\n", code(PJL_COMMAND_IS_NO_WORD)},
    {"@PJL COMMENT\r\n", code(PJL_SYNTAX)},
    {"@PJL SET COPIES=1 QTY=1 DUPLEX=ON\r\n", code(PJL_SYNTAX)},
    {"@PJL SET COPIES=1 QTY=1\r\n", code(PJL_TOO_MANY_OPTIONS)},
    {"@PJL SET COPIES\r\n", code(PJL_OPTION_MISSING)},
    {"@PJL SET COPIES=\r\n", code(PJL_OPTION_WITHOUT_VALUE)},
    {"@PJL INQUIRE LPARM:PCL\r\n", code(PJL_OPTION_MISSING)},
    {"@PJL INQUIRE LPARM:PS PITCH\r\n", code(PJL_UNSUPPORTED_LANGUAGE)},
    {"@PJL INQUIRE LPARM:\r\n", code(PJL_MODIFIER_WITHOUT_VALUE)},
    {"@PJL INQUIRE LPARM:BRIVAN PITCH\r\n", "@PJL INQUIRE LPARM:BRIVAN PITCH\r\n\r\n\"?\"\r\n\f"},
    {"@PJL INQUIRE FOO:PCL PITCH\r\n", code(PJL_UNSUPPORTED_MODIFIER)},
    {"@PJL ENTER LPARM:PCL\r\n", code(PJL_SYNTAX)},
    {"@PJL SET COPIES=1.5.2\r\n", code(PJL_TWO_POINTS)},
    {"@PJL SET COPIES=.5\r\n", code(PJL_NUMBER_STARTS_WITH_POINT)},
    {"@PJL SET COPIES=-\r\n", code(PJL_NUMBER_WITHOUT_DIGIT)},
    {"@PJL SET COPIES=5x\r\n", code(PJL_BAD_NUMBER)},
    {"@PJL SET COP.IES=5\r\n", code(PJL_BAD_WORD)},
    {"@PJL SET JOBOWNER=\"Ann\r\n", code(PJL_OPEN_STRING)},
    {"@PJL INFO\x01 ID\r\n", code(PJL_ILLEGAL_CHARACTER)},
    {"@PJL INFO\rID\r\n", code(PJL_BAD_WORD)},
    {"@PJL RDYMSG TEXT=\"x\"\r\n", codes({PJL_UNKNOWN_OPTION, PJL_OPTION_MISSING})},
};
INSTANTIATE_TEST_SUITE_P(Mistakes, PjlLines, testing::ValuesIn(mistakes));

// The longest strings must still fit into the one reply that lists everything.
TEST(Pjl, lists_all_variables)
{
    std::string all =
        replies("@PJL SET JOBOWNER=\"" + std::string(100, 'o') + "\"\r\n@PJL SET TONERMODULUS=\"" +
                std::string(100, 't') + "\"\r\n@PJL INFO VARIABLES\r\n");
    EXPECT_THAT(all, testing::StartsWith(
                         "@PJL INFO VARIABLES\r\nCOPIES=1 [2 RANGE]\r\n     1\r\n     999\r\n"
                         "PAPER=LETTER [28 ENUMERATED]\r\n     MONSTER\r\n     A5\r\n"));
    EXPECT_THAT(all, HasSubstr("PASSWORD=DISABLED [2 RANGE]\r\n     0\r\n     65535\r\n"
                               "CPLOCK=OFF [2 ENUMERATED]\r\n     ON\r\n     OFF\r\n"));
    EXPECT_THAT(all, HasSubstr("TRAY1PAPER=IN [4 ENUMERATED READONLY]\r\n     IN\r\n"));
    EXPECT_THAT(all, HasSubstr("LPARM:PCL PITCH=10.00 [2 RANGE]\r\n     0.44\r\n     99.99\r\n"));
    EXPECT_THAT(all,
                testing::EndsWith(
                    "BINDING=LONGEDGE [2 ENUMERATED]\r\n     LONGEDGE\r\n     SHORTEDGE\r\n\f"));
}

TEST(Pjl, tells_what_the_printer_has)
{
    std::string config = replies("@PJL INFO CONFIG\r\n");
    EXPECT_THAT(config, testing::StartsWith("@PJL INFO CONFIG\r\nIN TRAYS [2 ENUMERATED]\r\n"
                                            "\tINTRAY1 MP\r\n\tINTRAY2 PC\r\n"));
    EXPECT_THAT(config, HasSubstr("\tUNKNOWN\r\nLANGUAGES [3 ENUMERATED]\r\n\tPCLXL\r\n"));
    EXPECT_THAT(config, testing::EndsWith("DISPLAY LINES=1\r\nDISPLAY CHARACTER SIZE=16\r\n\f"));
    EXPECT_THAT(config, Not(HasSubstr("FONT CARTRIDGE")));
}

TEST(Pjl, protects_the_defaults_with_a_password)
{
    std::string copies = "@PJL DINQUIRE COPIES\r\n", five = copies + "5\r\n\f";
    EXPECT_EQ(replies(VERBOSE "@PJL DEFAULT PASSWORD=4711\r\n"
                              "@PJL DEFAULT COPIES=5\r\n@PJL INITIALIZE\r\n"
                              "@PJL JOB PASSWORD=1\r\n@PJL DEFAULT COPIES=5\r\n"
                              "@PJL JOB PASSWORD=4711\r\n@PJL DEFAULT COPIES=5\r\n@PJL EOJ\r\n"
                              "@PJL DEFAULT COPIES=6\r\n" +
                      copies),
              codes({PJL_LOCKED, PJL_LOCKED, PJL_WRONG_PASSWORD, PJL_LOCKED, PJL_LOCKED}) + five);
    // A JOB that never ended leaves nothing open to the next.
    EXPECT_EQ(replies(VERBOSE "@PJL DEFAULT COPIES=5\r\n@PJL DEFAULT PASSWORD=4711\r\n"
                              "@PJL JOB PASSWORD=4711\r\n" EXIT_LANGUAGE
                              "@PJL JOB\r\n@PJL DEFAULT COPIES=6\r\n" +
                      copies),
              code(PJL_LOCKED) + five);
}

TEST(Pjl, keeps_the_environment_within_a_job)
{
    EXPECT_EQ(replies("@PJL JOB NAME=\"one\"\r\n@PJL SET COPIES=4\r\n" EXIT_LANGUAGE EXIT_LANGUAGE
                      "@PJL INQUIRE COPIES\r\n@PJL EOJ\r\n@PJL INQUIRE COPIES\r\n"
                      "@PJL SET COPIES=4\r\n" EXIT_LANGUAGE "@PJL INQUIRE COPIES\r\n"),
              value("COPIES", "4") + value("COPIES", "1") + value("COPIES", "1"));
}

TEST(Pjl, ends_a_job_whose_host_has_timed_out)
{
    const char *abandoned = EXIT_LANGUAGE VERBOSE "@PJL DEFAULT PASSWORD=4711\r\n"
                                                  "@PJL JOB PASSWORD=4711 START=2\r\n"
                                                  "@PJL ENTER LANGUAGE=PCL\r\nskipped\f";
    interpreter_run run =
        interpreter_run_jobs({abandoned, EXIT_LANGUAGE "@PJL DEFAULT COPIES=6\r\n" EXIT_LANGUAGE});
    EXPECT_EQ(run.replies, code(PJL_LOCKED));
    // END=1 doesn't hold for the second job, which has two pages.
    EXPECT_EQ(
        interpreter_run_jobs({EXIT_LANGUAGE "@PJL JOB END=1\r\n@PJL ENTER LANGUAGE=PCL\r\none\f",
                              "\033Etwo\fthree\f"})
            .pages.size(),
        3u);
}

TEST(Pjl, keeps_a_job_open_during_a_pause)
{
    // PJL's own wait for a line times out long before the job does.
    EXPECT_EQ(interpreter_run_jobs({EXIT_LANGUAGE "@PJL JOB\r\n@PJL SET COPIES=4\r\n",
                                    EXIT_LANGUAGE "@PJL INQUIRE COPIES\r\n" EXIT_LANGUAGE})
                  .replies,
              value("COPIES", "4"));
}

// The next event comes whenever a line shows a message. A cover that closes while paper is missing
// changes nothing, nor does a tray that was out already.
TEST(Pjl, reports_jobs_and_pages_and_the_state_of_the_printer)
{
    static constexpr int events[] = {COVEROPEN, PAPEROUT,    COVERCLOSED,  PAPERIN,     TRAY1REMOVE,
                                     PAPERJAM,  TRAY1REMOVE, SIDECOMPLETE, SIDECOMPLETE};
    static std::size_t next;
    next = 0;
    interpreter_settings settings;
    settings.on_start = [] {
        eventInstallHandler(
            [](STnode *, int event, void *) {
                if (event != RDYMSG)
                    return 0;
                eventPost(events[next++], jobFirstRunning(), __FILE__, __LINE__);
                return 1;
            },
            "test");
    };
    std::string step = "@PJL RDYMSG DISPLAY=\"next\"\r\n";
    EXPECT_EQ(replies("@PJL USTATUS DEVICE=ON\r\n" + step + step + step + step + step + step +
                          step + "@PJL USTATUS DEVICE=OFF\r\n" +
                          "@PJL USTATUS JOB=ON\r\n@PJL USTATUS PAGE=ON\r\n"
                          "@PJL JOB NAME=\"two\"\r\n" +
                          step + step + "@PJL EOJ\r\n",
                      settings),
              status(PJL_COVER_OPEN) + status(PJL_PAPER_OUT) + status(PJL_READY) +
                  status(PJL_TRAY1_REMOVED) + status(PJL_PAPER_JAM) +
                  "@PJL USTATUS JOB\r\nSTART\r\nNAME=\"two\"\r\n\f"
                  "@PJL USTATUS PAGE\r\n1\r\n\f@PJL USTATUS PAGE\r\n2\r\n\f"
                  "@PJL USTATUS JOB\r\nEND\r\nNAME=\"two\"\r\nPAGES=2\r\n\f");
}

TEST(Pjl, shows_messages_and_goes_on)
{
    static std::string shown;
    shown.clear();
    interpreter_settings settings;
    settings.on_start = [] {
        eventInstallHandler(
            [](STnode *, int event, void *text) {
                if (event >= RDYMSG && event <= STMSG)
                    shown += static_cast<const char *>(text);
                return 0;
            },
            "test");
    };
    EXPECT_EQ(replies("@PJL OPMSG DISPLAY=\"load paper\"\r\n@PJL ECHO\r\n"
                      "@PJL STMSG DISPLAY=\"done\"\r\n",
                      settings),
              "@PJL ECHO\r\n\f");
    EXPECT_EQ(shown, "\"load paper\"\r\n\"done\"\r\n");
}

// However the data is cut into jobs and blocks, each line is answered once.
TEST(Pjl, reads_any_amount_of_lines)
{
    std::string lines, expected;
    for (int i = 0; i < 2000; ++i) {
        lines += "@PJL ECHO " + std::to_string(i) + "\n";
        expected += "@PJL ECHO " + std::to_string(i) + "\r\n\f";
    }
    EXPECT_EQ(replies(std::string(5000, ' ') + lines), expected);
}

TEST(Pjl, reads_long_lines_to_their_end)
{
    std::string long_line = "@PJL COMMENT " + std::string(20000, 'x') + "\r\n";
    EXPECT_EQ(replies(long_line + "@PJL ECHO\r\n"), "@PJL ECHO\r\n\f");
    // One that never ends doesn't come back in the next job.
    interpreter_run run =
        interpreter_run_jobs({"@PJL COMMENT and so on", EXIT_LANGUAGE "@PJL ECHO\r\n" EXIT_LANGUAGE,
                              long_line.substr(0, 15000)});
    EXPECT_EQ(run.exit_code, 0);
    EXPECT_EQ(run.replies, "@PJL ECHO\r\n\f");
}

TEST(Pjl, leaves_other_languages_alone)
{
    EXPECT_EQ(replies("@PJL ECHO\r\n\x1b&l0O@PJL INFO ID\r\n" EXIT_LANGUAGE
                      "\r\n\r\n@PJL ECHO\r\n\r\n"
                      "@PJL ECHO\r\n"),
              "@PJL ECHO\r\n\f@PJL ECHO\r\n\f@PJL ECHO\r\n\f");
}

struct enter_case {
    const char *language;
    int code;  // 0 when it exists
};

TEST(Pjl, enters_only_languages_that_exist)
{
    const enter_case cases[] = {{"POSTSCRIPT", PJL_UNSUPPORTED_LANGUAGE},
                                {"QASOCKET", PJL_UNSUPPORTED_LANGUAGE},
                                {"KLINGON", PJL_UNSUPPORTED_LANGUAGE},
                                {"FLUSHER", 0}};
    for (const enter_case &test : cases)
        EXPECT_EQ(replies(std::string(VERBOSE "@PJL ENTER LANGUAGE=") + test.language +
                          "\r\ndata @PJL INFO ID\r\n" EXIT_LANGUAGE "@PJL ECHO\r\n"),
                  (test.code ? code(test.code) : "") + "@PJL ECHO\r\n\f")
            << test.language;
}

TEST(PjlSniff, recognises_its_data)
{
    struct {
        std::string data;
        int result;
        int next;  // the index of the first byte for PJL, or of the end
    } const cases[] = {
        {"\r\n " EXIT_LANGUAGE "rest", SNIFF_SUCCESS, 12},
        {"\r\n@PJL INFO ID", SNIFF_SUCCESS, 0},
        {"\x1b"
         "E12345678",
         SNIFF_FAILURE, 10},
        {"        \x1b%", SNIFF_UNKNOWN, 10},
        {"@PJ", SNIFF_UNKNOWN, 3},
    };
    for (const auto &test : cases) {
        const char *next = nullptr;
        EXPECT_EQ(PJLSniff(test.data.data(), static_cast<int>(test.data.size()), &next),
                  test.result);
        EXPECT_EQ(next - test.data.data(), test.next) << test.data;
    }
}

// Files. The printer has no volume; a host may give it one.

const std::string store = "@PJL FSDOWNLOAD FORMAT:BINARY SIZE=6000 NAME=\"0:\\fonts\\a.bin\"\r\n";
const std::string data = std::string(5990, 'd') + "@PJL ECHO ";  // no line, but the end of the file

interpreter_settings with_volume()
{
    volume = {};
    interpreter_settings settings;
    settings.on_start = [] {
        FSIinstallPartition(testing_partition, testing_volume_ops);
        PJLFSProlog();
    };
    return settings;
}

TEST(PjlFiles, have_no_volume)
{
    EXPECT_EQ(replies("@PJL USTATUS DEVICE=ON\r\n" + store + data +
                      "@PJL FSDELETE NAME=\"0:\\x\"\r\n@PJL ECHO\r\n"),
              status(PJLFS_UNKNOWN_VOLUME) + status(PJL_OPTION_MISSING) +
                  status(PJLFS_UNKNOWN_VOLUME) + "@PJL ECHO\r\n\f");
}

TEST(PjlFiles, are_stored_and_deleted)
{
    EXPECT_EQ(replies("@PJL FSMKDIR NAME=\"0:\\fonts\"\r\n" + store + data + "@PJL ECHO\r\n",
                      with_volume()),
              "@PJL ECHO\r\n\f");
    EXPECT_THAT(volume.directories, testing::ElementsAre("fonts"));
    EXPECT_THAT(volume.files, testing::ElementsAre(testing::Pair("fonts/a.bin", data)));

    replies(store + data + "@PJL FSDELETE NAME=\"0:\\fonts\\a.bin\"\r\n", with_volume());
    EXPECT_THAT(volume.files, testing::IsEmpty());
}

TEST(PjlFiles, are_stored_whole_or_not_at_all)
{
    interpreter_settings settings = with_volume();
    EXPECT_EQ(interpreter_run_job(EXIT_LANGUAGE + store + data.substr(0, 100), settings).exit_code,
              0);
    EXPECT_THAT(volume.files, testing::IsEmpty());

    settings = with_volume();
    volume.capacity = 5000;
    EXPECT_EQ(replies(store + data + "@PJL ECHO\r\n", settings), "@PJL ECHO\r\n\f");
    EXPECT_THAT(volume.files, testing::IsEmpty());

    EXPECT_EQ(
        replies("@PJL DEFAULT DISKLOCK=ON\r\n" + store + data + "@PJL ECHO\r\n", with_volume()),
        "@PJL ECHO\r\n\f");
    EXPECT_THAT(volume.files, testing::IsEmpty());
}

}  // namespace
