// The blocks are compared with JBIG-KIT's pbmtojbg, which has a coder of its own beside the
// streaming one that the model uses.
#include "common/devices/jbig/jbig.h"

#include <cstdlib>
#include <random>
#include <sstream>

#include "common/base/memory/mlimiter.h"
#include "common/devices/jbig/picture_fixture.h"
#include "common/system/router/router.h"
#include "machine/core/bus.h"
#include "testing/board_fixture.h"
#include "testing/host_tool.h"
#include "testing/mutations.h"

namespace {

constexpr std::uint32_t both_options = JBIG_OPTION_LRLTWO | JBIG_OPTION_TPBON;

struct image_case {
    std::uint32_t width, height, stripe_rows, options;
    std::uint32_t input_buffer_size, output_buffer_size;

    // The size of the picture's rows without the "P4" header, each row filled up to whole bytes.
    std::uint32_t raw_size() const { return jbig_row_bytes(width) * height; }
};

// The template's adaptive pixel moves up to `most_template_offset` pixels.
std::string reference_code(const image_case &image, const std::string &rows,
                           int most_template_offset)
{
    std::ostringstream command, picture;
    command << "pbmtojbg -q -o 0 -m " << most_template_offset << " -s " << image.stripe_rows
            << " -p " << image.options;
    picture << "P4\n" << image.width << ' ' << image.height << '\n' << rows;
    // The header is cut off because the driver doesn't take it from the data: transact() passes
    // the same parameters through jbig_set_bih_params().
    return run_host_tool(command.str(), picture.str()).substr(jbig_header_size);
}

// An encoder may keep or drop the zero bytes at the end of a stripe.
std::string without_padding(std::string code)
{
    // The length is given because the pattern starts with a zero byte, which would otherwise end
    // it at once.
    constexpr std::string_view padded_end{"\0\xFF\x02", 3};
    // Each turn removes one zero and searches again, so 00 00 FF 02 becomes 00 FF 02 and then FF
    // 02.
    for (std::size_t at; (at = code.find(padded_end)) != code.npos;)
        code.erase(at, 1);
    return code;
}

// Written by note_progress() as the driver calls back, and read by the loop in transact(). There
// is one for all tests, so transactions can't overlap.
struct {
    tx_semaphore changed;
    std::uint32_t inputs_done, outputs_done, rows_remaining, core_status;
} progress;

void note_progress(void *, std::uint32_t status)
{
    if (status & JBIG_STATUS_INPUT_DONE)
        ++progress.inputs_done;
    if (status & JBIG_STATUS_OUTPUT_DONE) {
        ++progress.outputs_done;
        progress.rows_remaining = status & JBIG_STATUS_ROWS_MASK;
    }
    // The whole word is kept, flag included, so it is nonzero even when the core reports no other
    // bit. The loop in transact() ends on that.
    if (status & JBIG_STATUS_CORE)
        progress.core_status = status;
    // Comes last, so that the test sees the new counts when it wakes.
    tx_semaphore_put(progress.changed);
}

constexpr std::uint32_t room = 5'000'000;
char input_memory[room], output_memory[room];

// Hands a stretch of memory to the driver, in pieces. Each direction takes half of the driver's
// buffers but one, so that the end of the input always finds room.
struct feeder {
    char *next;
    std::size_t left;
    std::uint32_t buffer_size;
    std::uint32_t added = 0;

    // `added - done` is the number of buffers the driver still holds. `done` is the matching
    // counter in `progress`, so both must start from 0 with each transaction.
    void top_up(jbig_handle_t *handle, std::uint32_t done, auto add)
    {
        for (; left != 0 && added - done < JBIG_MAX_BUFFERS / 2 - 1; ++added) {
            // The last piece may be smaller than a buffer.
            auto size = static_cast<std::uint32_t>(std::min<std::size_t>(left, buffer_size));
            ASSERT_EQ(add(handle, next, size, nullptr), 0);
            next += size;
            left -= size;
        }
    }
};

}  // namespace

class Jbig : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        // The router comes before the driver, whose event queues are registered with it.
        router_init();
        jbig_init();
        tx_semaphore_create(progress.changed, "progress", 0);
        // Measured after the driver's start-up, so that what start-up itself allocates isn't taken
        // for a leak.
        descriptor_memory = mlimiter_by_name("uncached")->current;
    }

    void TearDown() override
    {
        // Holds for each test: all descriptors must be freed again, whether their transaction
        // ended well, failed or was never started.
        EXPECT_EQ(mlimiter_by_name("uncached")->current, descriptor_memory);
        EXPECT_EQ(machine::misuse_count(), 0u);
    }

    // Runs one transaction until the core stops, and returns its output. The codec block encodes,
    // and the other decodes.
    std::string transact(std::uint8_t block, const image_case &image, const std::string &data)
    {
        jbig_handle_t *handle;
        EXPECT_EQ(jbig_open(&handle, block), 0);
        jbig_set_bih_params(handle, jbig_no_ctrl8, image.width, image.height, image.stripe_rows,
                            image.options);
        if (block == JBIG_CODEC_BLOCK)
            jbig_select_encode(handle);
        // Reset before the start, since callbacks may come from then on. The semaphore may keep
        // counts from an earlier run; they only make the loop turn once more without waiting.
        progress.inputs_done = progress.outputs_done = progress.core_status = 0;
        data.copy(input_memory, room);
        feeder input{input_memory, data.size(), image.input_buffer_size};
        // Cut to a multiple of the buffer size, so that each output buffer is a full one, as the
        // sum at the end assumes. With buffers of 4099 bytes, 4,996,681 of the 5,000,000 bytes are
        // used.
        feeder output{output_memory, room - room % image.output_buffer_size,
                      image.output_buffer_size};

        jbig_start_transaction(handle, note_progress);
        bool input_ended = false;
        // Tops up both directions after each callback, until the core's status arrives.
        while (!progress.core_status) {
            input.top_up(handle, progress.inputs_done, jbig_add_input_buffer);
            output.top_up(handle, progress.outputs_done, jbig_add_output_buffer);
            // Tried again on each turn until the driver accepts it. Empty data gets here on the
            // first turn.
            if (input.left == 0 && !input_ended)
                input_ended = jbig_end_input(handle) == 0;
            // Each callback puts the semaphore, so a whole second without one means that nothing
            // moves any more.
            if (tx_semaphore_get(progress.changed, TX_TICKS_PER_SECOND) != TX_SUCCESS) {
                ADD_FAILURE() << "the block hangs";
                break;
            }
        }
        std::uint32_t unused;
        // Must come before the handle is closed, since it reads through the handle.
        jbig_finish_output(handle, &unused);
        jbig_close(handle);
        // Without a finished buffer there is nothing to subtract the unused bytes from.
        if (progress.outputs_done == 0)
            return {};
        // The engine may already stand on the next buffer, which is unused as a whole.
        std::uint32_t unused_in_last = unused % image.output_buffer_size;
        // Three buffers of 800 bytes with 300 unused give 2100 bytes. If the engine stands on an
        // untouched buffer, 800 % 800 is 0 and all 2400 count.
        return {output_memory, progress.outputs_done * image.output_buffer_size - unused_in_last};
    }

    // Cuts off what exceeds the image. A shorter output stays short, and so fails a comparison
    // with the full picture.
    std::string decode(const image_case &image, const std::string &data)
    {
        return transact(JBIG_DECODER_BLOCK, image, data).substr(0, image.raw_size());
    }

    std::string encode(const image_case &image, const std::string &rows)
    {
        return transact(JBIG_CODEC_BLOCK, image, rows);
    }

    static std::uint32_t errors() { return progress.core_status & JBIG_STATUS_ERROR_MASK; }

    std::uint32_t descriptor_memory = 0;
};

TEST_F(Jbig, codes_as_the_reference_does)
{
    // Width, height, rows in a stripe, options, and the sizes of input and output buffers.
    constexpr image_case cases[] = {
        {1, 1, 1, 0, 1, 1},
        {7, 60, 2, both_options, 1, 5},
        {9, 130, 128, JBIG_OPTION_TPBON, 3, 2},
        {640, 300, 128, JBIG_OPTION_LRLTWO, 1, 800},
        {1001, 700, 700, JBIG_OPTION_TPBON, 1000, 4099},
        {4864, 500, 128, both_options, 65536, 64 * jbig_row_bytes(4864)},
    };
    for (const image_case &image : cases) {
        SCOPED_TRACE(image.width);
        std::string rows = make_picture(image.width, image.height);
        // The driver isn't told of this offset, so the decoder must follow a moved pixel from the
        // data alone.
        for (int most_template_offset : {0, 16}) {
            // Comparing inside EXPECT_TRUE keeps a failure from printing both binary strings.
            EXPECT_TRUE(decode(image, reference_code(image, rows, most_template_offset)) == rows);
            EXPECT_EQ(progress.rows_remaining, 0u);
            EXPECT_EQ(errors(), 0u);
        }
        // The encoder's whole output goes into a single buffer, which therefore ends short, and
        // its length rests on the count of unused bytes.
        image_case one_buffer = image;
        one_buffer.output_buffer_size = room;
        EXPECT_TRUE(without_padding(encode(one_buffer, rows)) ==
                    without_padding(reference_code(image, rows, 0)));
    }
}

TEST_F(Jbig, finishes_a_long_blank_stripe_after_its_last_byte)
{
    // One stripe covers the whole image and the input comes byte by byte. Blank rows take very
    // little code, so much of the output is still to come when the input ends.
    image_case image{4864, 1000, 1000, JBIG_OPTION_TPBON, 1, 100 * jbig_row_bytes(4864)};
    std::string blank(image.raw_size(), 0);
    EXPECT_TRUE(decode(image, reference_code(image, blank, 0)) == blank);
    EXPECT_EQ(errors(), 0u);
}

TEST_F(Jbig, reports_bad_input_and_goes_on)
{
    const image_case image{640, 300, 128, both_options, 100, 800};
    std::string rows = make_picture(image.width, image.height);
    std::string good = reference_code(image, rows, 0);
    image_case no_stripes = image, too_wide = image;
    no_stripes.stripe_rows = 0;
    too_wide.width = 0xFFFFFFFF;
    // In order: data that stops halfway, an abort in the middle, no data, a stripe height of 0,
    // and a width beyond any real picture.
    const std::pair<image_case, std::string> cases[] = {
        {image, good.substr(0, good.size() / 2)},
        {image, good.substr(0, 50) + "\xFF\x04"},  // the abort marker
        {image, ""},
        {no_stripes, good},
        {too_wide, good},
    };
    for (const auto &[parameters, data] : cases) {
        // The output doesn't matter here, only that the core stops and reports an error.
        decode(parameters, data);
        EXPECT_NE(errors(), 0u);
    }
    // Surplus bytes behind a complete image must do no harm. This run also shows that the block
    // decodes properly after the failures above.
    std::string more_than_the_image(19, 0);
    EXPECT_TRUE(decode(image, good + more_than_the_image) == rows);
}

TEST_F(Jbig, refuses_too_many_buffers_and_frees_those_of_an_unstarted_handle)
{
    // The second round can fill the driver again only if the first close has given back all the
    // buffers.
    for (int round = 0; round < 2; ++round) {
        jbig_handle_t *handle;
        ASSERT_EQ(jbig_open(&handle, JBIG_CODEC_BLOCK), 0);
        for (std::uint32_t i = 0; i < JBIG_MAX_BUFFERS; ++i)
            ASSERT_EQ(jbig_add_input_buffer(handle, input_memory, 1, nullptr), 0);
        // The limit is shared by both directions: input buffers alone have used it up, so an
        // output buffer is refused.
        EXPECT_EQ(jbig_add_output_buffer(handle, output_memory, 1, nullptr), -1);
        EXPECT_EQ(jbig_close(handle), 0);
        EXPECT_EQ(jbig_close(handle), -1);
    }
}

TEST_F(Jbig, survives_damaged_data)
{
    const image_case seed{333, 200, 64, both_options, 1, 1};
    const std::string good = reference_code(seed, make_picture(seed.width, seed.height), 16);
    // The fixed seed makes each run try the same sequence of damage.
    std::minstd_rand random{1};
    // Gives 0 to limit - 1, so the limit must not be 0.
    auto below = [&](std::size_t limit) { return static_cast<std::uint32_t>(random() % limit); };
    // Stops at the first failure, so the last round run is the one that failed.
    for (unsigned round = mutation_rounds(100); round > 0 && !HasFailure(); --round) {
        std::string data = good;
        for (std::uint32_t edits = below(6); edits > 0; --edits) {
            // A marker, with small numbers behind it.
            std::string marker{'\xFF', static_cast<char>(below(9))};
            // Goes on with a chance of five in six, which adds five bytes on average; about half
            // of them are forced to zero.
            while (below(6) != 0)
                marker += static_cast<char>(below(2) ? 0 : below(130));
            // Replaces up to three bytes, so the data may shrink or grow and the markers behind
            // the edit shift.
            data.replace(below(data.size()), below(4), marker);
        }
        // Half the rounds keep the right parameters. The others may contradict the data, and can
        // include a width, height or stripe of 0.
        image_case image =
            below(2) ? seed : image_case{below(900), below(300), below(80), below(256)};
        // The added 1 and 100 keep the sizes above zero; transact() divides by the output size.
        image.input_buffer_size = 1 + below(2000);
        image.output_buffer_size = 100 + below(5000);
        // The result is ignored: a round fails if the block hangs, and TearDown() checks for leaks
        // and misuse.
        decode(image, data);
    }
}
