/*
 * Runs the PJL parser against simulated hosts and compares what they are answered and what gets
 * printed. Most tests put PJL lines around one small document, feed them through serve() or
 * send(), and then look at the summary of the jobs or the settings in a page's data. Line
 * splitting, pauses, lost connections and hosts that don't read are covered by varying how the
 * bytes arrive rather than what they say.
 */
#include "common/print/parsers/pjl/pjl_parser.h"

#include "common/pages/status/print_status.h"
#include "common/print/parsers/support/parser_fixture.h"

using testing::MatchesRegex;

namespace {

const std::string document = zj_document_bytes(zj_page());

}  // namespace

class Pjl : public parser_test {};

TEST_F(Pjl, answers_what_it_knows_and_ignores_the_rest)
{
    // Makes the INFO STATUS case below predictable: paper out has the code 41200 and stops the
    // printer, hence ONLINE=FALSE.
    pec_set_printstatus(status_paper_out);
    // An empty answer, or one for the last line only, shows that the other lines were passed over
    // in silence. The line of 5000 characters is longer than the parser's buffer, and the last
    // case has no line end, so neither is carried out.
    const std::pair<std::string, std::string> cases[] = {
        {"@PJL ECHO  Hello, there \r\n", "@PJL ECHO Hello, there\r\n\f"},
        {"@PJL echo\n", "@PJL ECHO\r\n\f"},
        {"@PJL INFO PAGECOUNT\r\n", "@PJL INFO PAGECOUNT\r\nPAGECOUNT=0\r\n\f"},
        {"@PJL\tinfo  status\r\n",
         "@PJL INFO STATUS\r\nCODE=41200\r\nDISPLAY=\"Paper out\"\r\nONLINE=FALSE\r\n\f"},
        {"@PJL\r\n\r\n@PJL INFO FILESYS\n@PJL USTATUS JOB=ON\n@PJL ECHO a\n", "@PJL ECHO a\r\n\f"},
        {"@PJL ECHO " + std::string(5000, 'x') + "\n@PJL ECHO b\n", "@PJL ECHO b\r\n\f"},
        {"@PJL ECHO cut sho", ""},
    };
    for (const auto &[lines, answer] : cases)
        EXPECT_EQ(send(exit_language + lines), answer) << lines;
    // The model's name depends on the platform, so only the form of this answer is checked.
    EXPECT_THAT(send("@PJL INFO ID\n"), MatchesRegex("@PJL INFO ID\r\n\"[^\"]+\"\r\n\f"));
}

TEST_F(Pjl, finds_the_document_however_it_is_entered)
{
    // Each job comes with its expected summary. In the buffer case the comment takes 13 + 1005 =
    // 1018 bytes, so only six of the exit language's nine bytes still fit into 1024.
    const std::pair<std::string, const char *> cases[] = {
        {"@PJL ENTER LANGUAGE=ZJS\r\n" + document, "1"},
        {"@PJL enter language = urf\n" + urf_start() + urf_small_page(), "1"},
        {"@PJL JOB\n" + document, "1"},
        // Debian's ZjStream driver ends its last line with a NUL.
        {"@PJL SET JOBATTR=\"x\"" + std::string(1, '\0') + exit_language + document, "1"},
        {"@PJL ENTER LANGUAGE=PCL\n" + document + exit_language + document, "1"},
        {"@PJL ENTER LANGUAGE=ZJS\n" + exit_language + document, "1"},
        // The parser's buffer of 1024 bytes ends within the exit language.
        {"@PJL COMMENT " + std::string(1005, 'x') + exit_language + document, "1"},
        {"@PJL ENTER LANGUAGE=ZJS\nsomething else" + exit_language + document, "0! 1"},
    };
    for (const auto &[job, printed] : cases) {
        // Single bytes split every line and exit language at each possible place; 4096 lets the
        // parser see many lines at once.
        for (std::uint32_t piece : {1, 4096}) {
            // The ECHO at the end shows that the parser is back at work behind the document, and
            // that nothing else was answered.
            host sender{exit_language + job + exit_language + "@PJL ECHO end\n"};
            sender.piece = piece;
            serve(sender);
            EXPECT_EQ(summary(), printed) << job;
            EXPECT_EQ(sender.answer, "@PJL ECHO end\r\n\f") << job;
        }
    }
}

TEST_F(Pjl, keeps_settings_until_the_end_of_the_job_or_the_connection)
{
    // The last two lines are out of range or not a number, so 3 copies and density 5 must survive
    // them.
    const std::string settings = "@PJL SET COPIES=3\n@PJL SET DENSITY = 5\n@PJL SET ECONOMODE=ON\n"
                                 "@PJL SET COPIES=1000\n@PJL SET DENSITY=2x\n";
    auto settings_of = [&](std::size_t job) {
        const PAGE_DATA &data = page(0, job).data;
        return std::tuple{data.copies, int{data.density}, data.toner_save};
    };
    // An exit language between documents keeps the settings, while EOJ drops them for the third.
    // The settings at the very end have no document, and must not reach the one that is served
    // next.
    host sender{settings + document + exit_language + document + exit_language + "@PJL EOJ\n" +
                document + settings};
    serve(sender);
    ASSERT_EQ(summary(), "1 1 1");
    EXPECT_EQ(settings_of(0), std::tuple(3u, 5, true));
    EXPECT_EQ(settings_of(1), std::tuple(3u, 5, true));
    EXPECT_EQ(settings_of(2), std::tuple(1u, 0, false));

    sender.data = document;
    sender.closed = 0;
    serve(sender);
    EXPECT_EQ(settings_of(0), std::tuple(1u, 0, false));
}

TEST_F(Pjl, waits_for_the_document_of_a_slow_host)
{
    const std::string settings = "@PJL SET COPIES=2\n";
    const std::pair<std::string, std::uint32_t> cases[] = {
        {settings, 300},
        {settings + "@PJL ENTER LANGUAGE=ZJS\n", 2000},  // more than the I/O time-out
    };
    for (const auto &[header, pause_ticks] : cases) {
        host slow{header + document};
        // The first piece is exactly the header, so the pause falls between the settings and their
        // document.
        slow.piece = static_cast<std::uint32_t>(header.size());
        slow.pause_ticks = pause_ticks;
        serve(slow);
        EXPECT_EQ(page().data.copies, 2u);
    }
}

TEST_F(Pjl, keeps_no_settings_for_the_job_of_another_program)
{
    const struct {
        port_id port;
        std::string first;
        std::chrono::seconds pause;
    } cases[] = {
        {port_network, "@PJL SET COPIES=2\n" + document + exit_language, 3s},
        {port_usb, "@PJL SET COPIES=2\n", 20s},  // stopped before its document
        {port_usb, "@PJL SET COPIES=2\n@PJL ENTER LANGUAGE=POSTSCRIPT\n%!PS", 3s},
    };
    for (const auto &[port, first, pause] : cases) {
        SCOPED_TRACE(first);
        host sender{first, port};
        // The host stays connected but silent for the pause, so the document added afterwards
        // stands for another program's job on the same connection.
        sender.has_left = false;
        PipeConnect(sender.pipe, true);
        board.run_for(pause);
        sender.data = document;
        sender.has_left = true;
        sender.closed = 0;
        serve(sender);
        ASSERT_EQ(summary(), "1");
        EXPECT_EQ(page().data.copies, 1u);
    }
}

TEST_F(Pjl, is_not_held_up_by_a_host_that_reads_no_answers)
{
    // Static because the callbacks below are plain function pointers, and their lambdas can't
    // capture a local.
    static std::string data;
    // At 17 bytes each, the questions make 1700 bytes, more than one buffer of the parser. It
    // stops answering after the first failed write of a buffer, so the waits don't add up to a
    // hundred.
    for (int i = 0; i < 100; ++i)
        data += "@PJL INFO STATUS\n";
    data += document;
    connmgr_port_t port{
        .read =
            [](void *, void *buffer, std::uint32_t length, std::uint32_t) {
                std::size_t count = data.copy(static_cast<char *>(buffer), length);
                data.erase(0, count);
                return count > 0 ? static_cast<int>(count) : -1;
            },
        .write =
            [](void *, void *buffer, std::uint32_t, std::uint32_t timeout) {
                tx_thread_sleep(timeout);
                // The parser hands over a copy made with mem_malloc(), which is the port's to free
                // even when the write fails.
                mem_free(buffer);
                return -1;
            },
    };
    PipeConnect(connmgr_create_pipe(&port), true);
    board.run_for(1s);
    EXPECT_EQ(summary(), "1");
}
