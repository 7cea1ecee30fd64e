// Which language a job's data reaches, and that no data stops the ones behind it.

#include "interpreter/languages/sniffer/sniffer.h"

#include "interpreter/languages/input/exit_language.h"
#include "interpreter/languages/sniffer/flusher.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/runtime_fixture.h"

namespace {

const std::string uel{UEL};

std::string taken;  // what the languages read, each behind its name

// Reads up to and with the first '.'.
int take_sentence(STnode *node, STjob *job)
{
    taken += std::string{node->name} + ":";
    for (;;) {
        const std::uint8_t *data;
        int available = inputBlocking(node, &data, jobGetInputTimeout(job));
        if (available < 0)
            return nodeEndOfJob(available);
        const auto *end = std::find(data, data + available, '.');
        taken.append(data, end);
        if (end != data + available) {
            inputConsume(node, end + 1 - data);
            inputConsume(node, NODE_CONSUME_RESET);
            return NODE_EOJ_NORMAL;
        }
        inputConsume(node, available);
    }
}

int take_nothing(STnode *node, STjob *)
{
    taken += std::string{node->name} + ";";
    return NODE_EOJ_NORMAL;
}

// Claims data that has the letter among its first ten bytes; needs ten to decline.
template <char letter>
int sniff_letter(const char *data, int count, const char **end)
{
    constexpr int sniffed = 10;
    const char *limit = data + std::min(count, sniffed);
    *end = std::find(data, limit, letter);
    if (*end != limit)
        return SNIFF_SUCCESS;
    return count < sniffed ? SNIFF_UNKNOWN : SNIFF_FAILURE;
}

class Sniffer : public runtime_test {
protected:
    Sniffer()
    {
        taken.clear();
        install("A", test_language<take_sentence>, sniff_letter<'A'>);
        install("B", test_language<take_sentence>, sniff_letter<'B'>);
        install("STUCK", test_language<take_nothing>, sniff_letter<'S'>);
    }

    static void install(const char *name, STnodeTask task, STnodeSniff sniff)
    {
        EXPECT_EQ(pipelineInstall(nodeTypeCreate(name, task, nullptr, sniff)), 0);
    }
};

struct sniff_case {
    const char *name;
    std::string data;
    std::string expected;

    friend void PrintTo(const sniff_case &self, std::ostream *out) { *out << self.name; }
};

class SnifferCases : public Sniffer, public testing::WithParamInterface<sniff_case> {};

TEST_P(SnifferCases, hand_the_data_to_a_language)
{
    run(GetParam().data);
    EXPECT_EQ(taken, GetParam().expected);
    EXPECT_EQ(jobFirstRequested(), nullptr);
    EXPECT_EQ(jobFirstRunning(), nullptr);
}

INSTANTIATE_TEST_SUITE_P(
    , SnifferCases,
    testing::Values(sniff_case{"one_language_after_another", "A one.B two.A three.",
                               "A:A oneB:B twoA:A three"},
                    sniff_case{"earliest_claim_wins", "__B__A.", "B:__B__A"},
                    sniff_case{"unclaimed_data_is_dropped_to_its_end",
                               "0123456789 nobody reads this" + uel + "A next.", "A:A next"},
                    sniff_case{"a_language_that_takes_nothing_is_passed_by", "S A.", "STUCK;A: A"}),
    [](const auto &info) { return info.param.name; });

TEST_F(Sniffer, waits_for_the_bytes_that_a_language_needs)
{
    piece_size = 1;
    run("123456A.");
    EXPECT_EQ(taken, "A:123456A");
}

TEST_F(Sniffer, drops_jobs_for_a_personality_that_is_not_installed)
{
    OMSetDefaultEnum(OMPERSONALITY, OMSYSTEM, OMpersonality::POSTSCRIPT);
    run("%! 0 0 moveto showpage\x04"
        "A next job.");
    EXPECT_EQ(taken, "A:A next job");
}

TEST_F(Sniffer, leaves_no_memory_behind)
{
    run("A first.");
    std::size_t used = bitfieldBytesInUse();
    for (int i = 0; i < 10000; ++i)
        run("A job.");
    EXPECT_EQ(bitfieldBytesInUse(), used);
}

struct flush_case {
    const char *name;
    flushMode mode;
    std::string data;
    std::string left;

    friend void PrintTo(const flush_case &self, std::ostream *out) { *out << self.name; }
};

class Flusher : public Sniffer, public testing::WithParamInterface<flush_case> {};

flushMode tested_mode;
std::string left;  // what the flusher didn't drop

int flush_then_read(STnode *node, STjob *job)
{
    int result = flusherOnline(node, jobGetInputTimeout(job), tested_mode);
    if (result != NODE_EOJ_NORMAL)
        return result;
    const std::uint8_t *data;
    for (;;) {
        int count = inputNonBlocking(node, &data);
        if (count <= 0)
            return NODE_EOJ_NORMAL;
        left.append(data, data + count);
        inputConsume(node, count);
    }
}

TEST_P(Flusher, ends_behind_the_mark)
{
    tested_mode = GetParam().mode;
    install("F", test_language<flush_then_read>, sniff_letter<'F'>);
    for (int size : {1, 3, 4096}) {
        left.clear();
        piece_size = size;
        run("F" + GetParam().data);
        EXPECT_EQ(left, GetParam().left) << "in pieces of " << size;
    }
}

const std::string tail = "0123456789";

INSTANTIATE_TEST_SUITE_P(
    , Flusher,
    testing::Values(flush_case{"universal_exit", FLUSH_EOJ, "abc" + uel + tail, tail},
                    flush_case{"reset_of_pcl", FLUSH_PCL,
                               "ab\x1b"
                               "E" +
                                   tail,
                               tail},
                    flush_case{"reset_means_nothing_elsewhere", FLUSH_EOJ,
                               "ab\x1b"
                               "E" +
                                   tail + uel + tail,
                               tail},
                    flush_case{"end_of_postscript", FLUSH_PS, "ab\x04" + tail, tail},
                    flush_case{"almost_a_universal_exit", FLUSH_EOJ,
                               "\x1b%-123\x1b%-12345\x1b%-12345X" + tail, tail},
                    flush_case{"exit_right_after_an_escape", FLUSH_EOJ, "\x1b" + uel + tail, tail},
                    flush_case{"no_mark_at_all", FLUSH_PCL, std::string(9000, 'x'), ""}),
    [](const auto &info) { return info.param.name; });

}  // namespace
