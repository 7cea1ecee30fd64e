#include "common/system/pipes/connect_mgr.h"

#include <cstring>
#include <random>
#include <string>

#include "common/base/memory/memory.h"
#include "common/base/startup/stages.h"
#include "common/system/pipes/host_fixture.h"
#include "testing/board_fixture.h"
#include "testing/gzip.h"

using testing::ElementsAre;
using testing::Pair;

// A parser that reads up to the exit language, or to the end, and notes what it read.
class Pipes : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        sys_init_create_flags();
        router_init();
        connect_mgr_init();
        tx_queue_create(queue, "parser", message_words, storage, sizeof storage);
        router_register_queue(PNMPARSERID, &queue);
        for (const char *signature : {"ZJZJ", "@PJL", "RaS2", "RaS3"})
            add_parser(signature, signature, e_Print);
        add_parser(nullptr, "PNM", e_Print);
        add_parser("ASP", "scan", e_Scan);
        SysInitDone(0);
    }

    static void add_parser(const char *signature, const char *name, pipe_type type)
    {
        // Without a signature its size doesn't matter.
        std::uint32_t size = signature ? static_cast<std::uint32_t>(std::strlen(signature)) : 1;
        connmgr_parser_reg_t parser{.ParserModuleID = PNMPARSERID,
                                    .CompareString = signature,
                                    .CmpStringSize = size,
                                    .ParseString = name,
                                    .PipeType = type};
        EXPECT_EQ(connmgr_register_parser(&parser), 0);
    }

    // The pipe that the connection manager gives to a parser next, or null.
    IOReg *next_pipe(std::uint32_t ticks = 100)
    {
        MESSAGE message{};
        tx_queue_receive(queue, &message, ticks);
        return static_cast<IOReg *>(message.param3);
    }

    static std::string read_job(IOReg *pipe)
    {
        std::string job;
        char ch;
        while (!job.ends_with(exit_language) &&
               pipe->read(pipe, &ch, 1, pipe_read_within_timeout) == 1)
            job += ch;
        if (job.ends_with(exit_language))
            job.resize(job.size() - exit_language.size());
        return job;
    }

    static void end(IOReg *pipe) { connmgr_end_parse(pipe, 0); }

    // What the parsers read until the port is told that all is done.
    std::vector<std::string> parse_all(host &host)
    {
        std::vector<std::string> jobs;
        int closed = host.closed;
        PipeConnect(host.pipe, true);
        while (host.closed == closed) {
            if (IOReg *pipe = next_pipe(1)) {
                jobs.push_back(read_job(pipe));
                end(pipe);
            }
        }
        return jobs;
    }

    tx_queue queue;
    std::uint32_t storage[10 * message_words];
};

struct data_case {
    const char *name;
    std::string data;
    std::vector<std::string> jobs;

    friend void PrintTo(const data_case &c, std::ostream *out) { *out << c.name; }
};

class PrintData : public Pipes, public testing::WithParamInterface<data_case> {
protected:
    static inline const std::string one = "ZJZJ one" + exit_language;
    static inline const std::string two = "@PJL two" + exit_language;
    static inline const std::string long_data = "ZJZJ" + std::string(10'000, 'x');
    static inline const std::string long_job = long_data + exit_language;

public:
    static std::vector<data_case> cases()
    {
        std::string lying = gzip(long_job);
        lying.back() ^= 1;  // the length is at the end
        std::string cut = gzip(one);
        cut.resize(cut.size() - 8);  // without checksum and length
        return {
            {"nothing", "", {}},
            {"one_job", one, {"ZJZJ one"}},
            {"jobs_in_a_row", one + two + one, {"ZJZJ one", "@PJL two", "ZJZJ one"}},
            {"exit_languages_around",
             exit_language + exit_language + one + exit_language,
             {"ZJZJ one"}},
            {"no_end", "ZJZJ one", {"ZJZJ one"}},
            {"cut_signature", "ZJZ", {}},
            {"foreign_data",
             "%!PS @PJL " + std::string(5000, '\033') + exit_language + one,
             {"ZJZJ one"}},
            {"foreign_type", "ASP" + exit_language + one, {"ZJZJ one"}},
            {"compressed", gzip(long_job + two), {long_data, "@PJL two"}},
            {"two_compressed_members", gzip("ZJZJ o") + gzip("ne"), {"ZJZJ one"}},
            {"compressed_and_then_plain", gzip(one) + two, {"ZJZJ one", "@PJL two"}},
            {"plain_and_then_compressed",
             one + gzip(two) + one,
             {"ZJZJ one", "@PJL two", "ZJZJ one"}},
            {"compressed_foreign_data", gzip("%!PS" + exit_language) + one, {"ZJZJ one"}},
            {"wrong_length_after_compressed", lying + exit_language + two, {long_data, "@PJL two"}},
            {"not_compressed_after_all", "\x1F\x8B\x08 no" + exit_language + two, {"@PJL two"}},
            {"compressed_cut_off", cut, {"ZJZJ one"}},
        };
    }
};

INSTANTIATE_TEST_SUITE_P(, PrintData, testing::ValuesIn(PrintData::cases()),
                         [](const auto &info) { return info.param.name; });

TEST_P(PrintData, reaches_its_parsers_in_whatever_pieces)
{
    for (std::uint32_t piece : {4096, 1, 2, 3, 7}) {
        host host{GetParam().data};
        host.piece = piece;
        EXPECT_EQ(parse_all(host), GetParam().jobs) << "in pieces of " << piece;
        EXPECT_EQ(connmgr_unregister_pipe(host.pipe), 1);
    }
}

TEST_F(Pipes, recover_from_any_damage_to_compressed_data)
{
    std::mt19937 random{1};
    std::string packed =
        gzip("ZJZJ" + std::string(3000, 'x') + exit_language + "@PJL, pages and pages");
    for (int i = 0; i < 300; ++i) {
        std::string damaged = packed;
        // The first three bytes stay: without them it isn't gzip data.
        for (unsigned faults = 1 + random() % 3; faults > 0; --faults)
            damaged[3 + random() % (damaged.size() - 3)] = static_cast<char>(random());
        damaged.resize(damaged.size() - random() % 10);
        host host{damaged};
        host.piece = 1 + random() % 3000;
        parse_all(host);
        host.data = "ZJZJ next";
        ASSERT_THAT(parse_all(host), ElementsAre("ZJZJ next")) << i;
        ASSERT_EQ(connmgr_unregister_pipe(host.pipe), 1) << i;
    }
}

// --- several pipes

TEST_F(Pipes, that_are_printed_wait_for_each_other)
{
    host usb{"@PJL a" + exit_language + "ZJZJ b" + exit_language};
    host network{"ZJZJ c" + exit_language, port_network};
    host wifi{"ZJZJ d" + exit_language, port_wifi};
    EXPECT_EQ(connmgr_get_current_port(), port_none);
    for (host *host : {&usb, &network, &wifi})
        PipeConnect(host->pipe, false);

    std::vector<std::pair<port_id, std::string>> jobs;
    while (IOReg *pipe = next_pipe()) {
        EXPECT_EQ(next_pipe(10), nullptr);
        jobs.emplace_back(connmgr_get_current_port(), read_job(pipe));
        end(pipe);
    }
    EXPECT_THAT(jobs, ElementsAre(Pair(port_usb, "@PJL a"), Pair(port_usb, "ZJZJ b"),
                                  Pair(port_network, "ZJZJ c"), Pair(port_wifi, "ZJZJ d")));
    EXPECT_EQ(connmgr_get_current_port(), port_none);
}

TEST_F(Pipes, that_scan_are_answered_at_once)
{
    host usb{"ASP a", port_usb, e_Scan};
    host network{"ASP b", port_network, e_Scan};
    PipeConnect(usb.pipe, false);
    PipeConnect(network.pipe, false);
    EXPECT_EQ(next_pipe(), usb.pipe);
    EXPECT_EQ(next_pipe(), network.pipe);
    EXPECT_EQ(connmgr_get_current_port(), port_network);
    read_job(network.pipe);
    end(network.pipe);
    board.run_for(10ms);
    EXPECT_EQ(connmgr_get_current_port(), port_usb);
}

TEST_F(Pipes, with_endless_or_slow_data_hold_up_no_other)
{
    host endless{""};
    endless.is_endless = true;
    host slow{"ZJZJ slow" + exit_language};
    slow.piece = 1;
    slow.pause_ticks = 20;
    host good{"ZJZJ good" + exit_language};
    for (host *host : {&endless, &slow, &good})
        PipeConnect(host->pipe, true);
    for (host *host : {&good, &slow}) {
        EXPECT_EQ(next_pipe(1000), host->pipe);
        read_job(host->pipe);
        end(host->pipe);
    }
    endless.is_endless = false;
    endless.data = exit_language + "ZJZJ after all";
    EXPECT_EQ(read_job(next_pipe()), "ZJZJ after all");
}

TEST_F(Pipes, end_when_their_host_falls_silent)
{
    for (const char *begin : {"", "ZJ", "%!PS"}) {
        host host{begin, port_network};
        host.has_left = false;
        PipeConnect(host.pipe, true);
        board.run_for(10s);
        EXPECT_EQ(host.closed, 0) << begin;
        board.run_for(50s);
        EXPECT_EQ(host.closed, 1) << begin;
    }
}

// --- a port's side

TEST_F(Pipes, can_be_connected_again_at_any_moment)
{
    host host{"ZJZJ one"};
    host.when_closed = [&] {
        if (host.closed == 1) {
            host.data = "ZJZJ two";
            PipeConnect(host.pipe, false);
        }
    };
    PipeConnect(host.pipe, false);
    IOReg *pipe = next_pipe();
    PipeConnect(host.pipe, false);
    EXPECT_EQ(connmgr_unregister_pipe(pipe), 0) << "it is in use";
    EXPECT_EQ(read_job(pipe), "ZJZJ one");
    end(pipe);
    EXPECT_EQ(read_job(next_pipe()), "ZJZJ two");
    end(pipe);
    board.run_for(1s);
    EXPECT_EQ(host.closed, 2);
    EXPECT_EQ(connmgr_unregister_pipe(pipe), 1);
    EXPECT_EQ(connmgr_unregister_pipe(pipe), 0);
}

TEST_F(Pipes, can_end_when_they_are_closed)
{
    std::uint32_t free_memory = mem_get_free_size();
    host host{"ZJZJ one"};
    host.when_closed = [&] { EXPECT_EQ(connmgr_unregister_pipe(host.pipe), 1); };
    EXPECT_THAT(parse_all(host), ElementsAre("ZJZJ one"));
    EXPECT_EQ(mem_get_free_size(), free_memory);
}

// --- a parser's side

TEST_F(Pipes, go_to_the_language_that_a_parser_selects)
{
    host host{"@PJL enter language=pnm\nP5 @PJL" + exit_language};
    PipeConnect(host.pipe, false);
    IOReg *pipe = next_pipe();
    char line[24];
    EXPECT_EQ(pipe->read(pipe, line, sizeof line, pipe_read_all), 24);
    EXPECT_EQ(connmgr_select_language(pipe, "none"), -1);
    EXPECT_EQ(connmgr_select_language(pipe, "PNM"), 0);
    end(pipe);
    EXPECT_EQ(read_job(next_pipe()), "P5 @PJL");
}

TEST_F(Pipes, pass_over_what_their_parser_gives_back_whole)
{
    host host{"ZJZJ one" + exit_language + "ZJZJ two"};
    PipeConnect(host.pipe, false);
    IOReg *pipe = next_pipe();
    char signature[4];
    pipe->read(pipe, signature, sizeof signature, pipe_read_all);
    agPipeRewind(pipe, signature, sizeof signature);
    end(pipe);
    EXPECT_EQ(read_job(next_pipe()), "ZJZJ two");
}

// As over USB when a program was stopped, and another one prints.
TEST_F(Pipes, find_a_job_behind_unknown_data_where_it_begins_with_a_packet)
{
    add_parser("UNIRAST", "URF", e_Print);
    const std::string job = "UNIRAST" + std::string(200, 'x');
    host host{std::string(64, '?') + job};
    host.piece = 128;
    PipeConnect(host.pipe, false);
    EXPECT_EQ(read_job(next_pipe()), job);
}

TEST_F(Pipes, yield_again_what_was_put_back)
{
    host host{"789"};
    std::string much(3000, '3');
    agPipeRewind(host.pipe, "456", 3);
    agPipeRewind(host.pipe, much.data(), 3000);
    agPipeRewind(host.pipe, nullptr, 3);
    agPipeRewind(host.pipe, "12", 2);
    std::string data(4000, '\0');
    EXPECT_EQ(host.pipe->read(host.pipe, data.data(), 4000, pipe_read_all), 3008);
    data.resize(3008);
    EXPECT_EQ(data, "12" + much + "456789");
}

TEST_F(Pipes, free_the_room_for_what_was_put_back_when_they_close)
{
    host host{""};
    std::uint32_t free_memory = mem_get_free_size();
    std::string job = "ZJZJ" + std::string(10'000, '3');
    agPipeRewind(host.pipe, job.data(), static_cast<std::uint32_t>(job.size()));
    EXPECT_THAT(parse_all(host), ElementsAre(job));
    constexpr int smallest_chunk = 32;  // a block keeps what is too small for a chunk of its own
    EXPECT_NEAR(mem_get_free_size(), free_memory, smallest_chunk);
}

struct read_case {
    const char *name;
    pipe_read_mode mode;
    int count;
    std::uint32_t seconds;  // rounded

    friend void PrintTo(const read_case &c, std::ostream *out) { *out << c.name; }
};

// Four bytes come, one each 1.5 s. The time-out is 15 s, a brief wait 0.5 s.
class Reads : public Pipes, public testing::WithParamInterface<read_case> {};
INSTANTIATE_TEST_SUITE_P(, Reads,
                         testing::Values(read_case{"all", pipe_read_all, 4, 6 + 15},
                                         read_case{"within_timeout", pipe_read_within_timeout, 1,
                                                   2},
                                         read_case{"at_once", pipe_read_at_once, 0, 0},
                                         read_case{"briefly", pipe_read_briefly, 0, 1}),
                         [](const auto &info) { return info.param.name; });

TEST_P(Reads, wait_as_long_as_they_say)
{
    host host{"1234"};
    host.has_left = false;
    host.piece = 1;
    host.pause_ticks = 150;
    host.silent_until = tx_time_get() + 150;
    std::uint32_t start = tx_time_get();
    char buffer[10];
    EXPECT_EQ(host.pipe->read(host.pipe, buffer, sizeof buffer, GetParam().mode), GetParam().count);
    std::uint32_t ticks = tx_time_get() - start;
    EXPECT_EQ((ticks + TX_TICKS_PER_SECOND / 2) / TX_TICKS_PER_SECOND, GetParam().seconds);
}
