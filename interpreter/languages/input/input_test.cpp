/*
 * Sends a job to the interpreter and reads its data from within a node, so that the reader works
 * on real channel blocks. run() puts the test's callable in `reading` and installs a node type
 * READ, whose answer() to the job's start calls it between pclInitiateInput() and
 * pclTerminateInput(). Bytes that the callable leaves go back to the interpreter, and the echo
 * reply shows that the next job was found whole.
 */
#include "interpreter/languages/input/input.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <utility>

#include "interpreter/alone/fixture.h"
#include "interpreter/runtime/channels/host_buffers.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/pipeline.h"

namespace {

const std::string enter = "\x1b%-12345X@PJL ENTER LANGUAGE=READ\n";
const std::string next_job = "\x1b%-12345X@PJL ECHO next\n";
const std::string next_reply = "@PJL ECHO next\r\n\f";

std::function<void()> reading;

int answer(STnode *node, int event, void *)
{
    if (event != NODE_START_JOB)
        return nodeUsualAnswer(node, event);
    constexpr std::uint32_t timeout_ms = 1000;
    pclInitiateInput(node, timeout_ms);
    // Emptied before the call, so run() can tell afterwards whether the job reached the node.
    std::exchange(reading, nullptr)();
    pclTerminateInput();
    return NODE_EOJ_NORMAL;
}

// Returns what the interpreter answered to the data that `read` left.
std::string run(const std::string &data, std::function<void()> read)
{
    reading = read;
    auto install = [] {
        STnodeTask task = [](STnode *node) { return nodeServe(node, answer); };
        STnodeType *types[] = {nodeTypeCreate("READ", task), nullptr};
        pipelineTypeCreate("READ", types);
    };
    interpreter_run result = interpreter_run_job(enter + data, {.on_start = install});
    EXPECT_EQ(result.exit_code, 0) << result.console;
    EXPECT_FALSE(reading) << "the data never came";
    return result.replies;
}

TEST(Input, pushes_back_across_blocks_of_a_job_that_exceeds_the_channels_buffers)
{
    std::string data;
    // The letters repeat every 23 bytes, so a read that is off by fewer gives other letters.
    for (int i = 0; i < (USB_BUFFERS + 2) * USB_BUFFER_SIZE; ++i)
        data += char('a' + i % 23);
    auto read = [&] {
        constexpr int taken = 7, pushed_back = 5;
        std::string step(taken, 0);
        // Each step moves on by 7 - 5 = 2 bytes, so the position must go back with the pushed
        // bytes: 0, 7, then 2.
        for (std::size_t at = 0; at + taken <= data.size(); at += taken - pushed_back) {
            ASSERT_EQ(pclInputPosition(), int(at));
            for (char &c : step)
                c = pclInput();
            ASSERT_EQ(step, data.substr(at, taken));
            for (int i = 0; i < pushed_back; ++i)
                pclUngetChar();
        }
        EXPECT_EQ(pclSkipToUEL(), 'X');
    };
    EXPECT_EQ(run(data + next_job, read), next_reply);
}

TEST(Input, leaves_an_exit_language_that_straddles_two_blocks_to_the_next_job)
{
    for (int before = 0; before < 10; ++before) {  // bytes of the sequence in the first block
        // A wrong last byte, a sequence cut short and a lone escape: the search must start again
        // at the very escape that breaks a match.
        std::string decoys = "\x1b%-12345Y\x1b%-1\x1b";
        std::string filler(USB_BUFFER_SIZE - enter.size() - decoys.size() - before, '.');
        auto read = [] { EXPECT_EQ(pclFlushToUEL(), 'X'); };
        EXPECT_EQ(run(filler + decoys + next_job, read), next_reply) << before;
    }
}

TEST(Input, repeats_the_event_that_ended_it)
{
    run("ab", [] {
        EXPECT_EQ(pclInputTake(3).size(), 0u);
        EXPECT_EQ(pclInput(), 'a');
        EXPECT_EQ(pclInput(), 'b');
        EXPECT_EQ(pclInput(), NODE_INPUT_TIMEOUT);
        EXPECT_EQ(pclInput(), NODE_INPUT_TIMEOUT);
        // The time-outs took no byte, so this gives back 'b', which can be read although the input
        // has ended.
        pclUngetChar();
        EXPECT_EQ(pclInput(), 'b');
    });
}

TEST(Input, joins_the_blocks_of_a_source_and_then_returns_to_the_channel)
{
    // Each block is a digit that gives its length, and its bytes.
    auto counted_blocks = [](std::span<const std::uint8_t> &block) -> int {
        // pclInput() goes first because it brings a block in hand; pclInputTake() alone never
        // reads the channel.
        block = pclInputTake(pclInput() - '0');
        return block.empty() ? NODE_INPUT_EOJ : 0;
    };
    auto read = [&] {
        HPPushInputSource(counted_blocks);
        for (char expected : {'a', 'b', 'c', 'd'})
            EXPECT_EQ(pclInput(), expected);
        // Goes back over d, c and b, which came in three different blocks.
        for (int i = 0; i < 3; ++i)
            pclUngetChar();
        std::string text;
        for (int byte; (byte = pclInput()) >= 0;)
            text += char(byte);
        EXPECT_EQ(text, "bcde");
        HPPopInputBuffer();

        const std::uint8_t memory[] = {'m'};
        HPPushInputBuffer(memory);
        EXPECT_EQ(pclInput(), 'm');
        EXPECT_EQ(pclInput(), NODE_INPUT_EOJ);
        HPPopInputBuffer();
        // The source stopped at the digit 0, so the channel goes on right behind it.
        EXPECT_EQ(pclInput(), 'z');
    };
    EXPECT_EQ(run("2ab1c2de0z" + next_job, read), next_reply);
}

}  // namespace
