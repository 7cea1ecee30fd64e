// The blocks are compared with JBIG-KIT's pbmtojbg, which has a coder of its own beside the
// streaming one that the model uses.
#include "common/devices/jbig/jbig.h"

#include <cstdlib>
#include <random>
#include <sstream>

#include "common/base/memory/mlimiter.h"
#include "common/system/router/router.h"
#include "machine/core/bus.h"
#include "testing/board_fixture.h"
#include "testing/host_tool.h"
#include "testing/mutations.h"

namespace {

constexpr std::size_t header_size = 20;
constexpr std::uint32_t both_options = JBIG_OPTION_LRLTWO | JBIG_OPTION_TPBON;

struct image_case {
    std::uint32_t width, height, stripe_rows, options;
    std::uint32_t input_cut, output_cut;  // the sizes of the buffers

    std::uint32_t raw_size() const { return jbig_row_bytes(width) * height; }
};

// Blank rows, rows of noise, and a screen with a period that invites template moves.
std::string make_rows(const image_case &image)
{
    std::minstd_rand random{image.width};
    std::uint32_t row_bytes = jbig_row_bytes(image.width);
    std::string rows(image.raw_size(), 0);
    for (std::uint32_t y = 0; y < image.height; ++y) {
        for (std::uint32_t x = 0; x < image.width && y % 50 < 40; ++x) {
            if (y % 50 < 3 ? random() % 3 == 0 : (x + y * y) % 7 < 2)
                rows[y * row_bytes + x / 8] |= static_cast<char>(0x80 >> x % 8);
        }
    }
    return rows;
}

std::string reference_code(const image_case &image, const std::string &rows, int template_moves)
{
    std::ostringstream command, picture;
    command << "pbmtojbg -q -o 0 -m " << template_moves << " -s " << image.stripe_rows << " -p "
            << image.options;
    picture << "P4\n" << image.width << ' ' << image.height << '\n' << rows;
    return run_host_tool(command.str(), picture.str()).substr(header_size);
}

// An encoder may keep or drop the zero bytes at the end of a stripe.
std::string without_padding(std::string code)
{
    constexpr std::string_view padded_end{"\0\xFF\x02", 3};
    for (std::size_t at; (at = code.find(padded_end)) != code.npos;)
        code.erase(at, 1);
    return code;
}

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
    if (status & JBIG_STATUS_CORE)
        progress.core_status = status;
    tx_semaphore_put(progress.changed);
}

constexpr std::uint32_t room = 5'000'000;
char input_memory[room], output_memory[room];

// Hands a stretch of memory to the driver, in pieces. Each direction takes half of the driver's
// buffers but one, so that the end of the input always finds room.
struct feeder {
    char *next;
    std::size_t left;
    std::uint32_t cut;
    std::uint32_t added = 0;

    void top_up(jbig_handle_t *handle, std::uint32_t done, auto add)
    {
        for (; left != 0 && added - done < JBIG_MAX_BUFFERS / 2 - 1; ++added) {
            auto size = static_cast<std::uint32_t>(std::min<std::size_t>(left, cut));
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
        router_init();
        jbig_init();
        tx_semaphore_create(progress.changed, "progress", 0);
        descriptor_memory = mlimiter_by_name("uncached")->current;
    }

    void TearDown() override
    {
        EXPECT_EQ(mlimiter_by_name("uncached")->current, descriptor_memory);
        EXPECT_EQ(machine::misuse_count(), 0u);
    }

    // Runs one transaction until the core stops, and returns its output.
    std::string code(std::uint8_t block, bool decode, const image_case &image,
                     const std::string &data)
    {
        jbig_handle_t *handle;
        EXPECT_EQ(jbig_open(&handle, block), 0);
        jbig_set_bih_params(handle, 0, image.width, image.height, image.stripe_rows, image.options);
        if (!decode)
            jbig_select_encode(handle);
        progress.inputs_done = progress.outputs_done = progress.core_status = 0;
        data.copy(input_memory, room);
        feeder input{input_memory, data.size(), image.input_cut};
        feeder output{output_memory, room - room % image.output_cut, image.output_cut};

        jbig_start_transaction(handle, note_progress);
        for (bool ended = false; !progress.core_status;) {
            input.top_up(handle, progress.inputs_done, jbig_add_input_buffer);
            output.top_up(handle, progress.outputs_done, jbig_add_output_buffer);
            if (input.left == 0 && !ended)
                ended = jbig_end_input(handle) == 0;
            if (tx_semaphore_get(progress.changed, TX_TICKS_PER_SECOND) != TX_SUCCESS) {
                ADD_FAILURE() << "the block hangs";
                break;
            }
        }
        std::uint32_t unused;
        jbig_finish_output(handle, &unused);
        jbig_close(handle);
        // The engine may already stand on a buffer that it hasn't touched.
        return {output_memory, progress.outputs_done * image.output_cut -
                                   (progress.outputs_done != 0 ? unused % image.output_cut : 0)};
    }

    std::string decode(const image_case &image, const std::string &data)
    {
        return code(JBIG_DECODER_BLOCK, true, image, data).substr(0, image.raw_size());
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
        {4864, 500, 128, both_options, 65536, 608 * 64},
    };
    for (const image_case &image : cases) {
        SCOPED_TRACE(image.width);
        std::string rows = make_rows(image);
        for (int template_moves : {0, 16}) {
            EXPECT_TRUE(decode(image, reference_code(image, rows, template_moves)) == rows);
            EXPECT_EQ(progress.rows_remaining, 0u);
            EXPECT_EQ(errors(), 0u);
        }
        image_case one_buffer = image;
        one_buffer.output_cut = room;
        EXPECT_TRUE(without_padding(code(JBIG_CODEC_BLOCK, false, one_buffer, rows)) ==
                    without_padding(reference_code(image, rows, 0)));
    }
}

TEST_F(Jbig, finishes_a_long_blank_stripe_after_its_last_byte)
{
    image_case image{4864, 1000, 1000, JBIG_OPTION_TPBON, 1, 608 * 100};
    std::string blank(image.raw_size(), 0);
    EXPECT_TRUE(decode(image, reference_code(image, blank, 0)) == blank);
    EXPECT_EQ(errors(), 0u);
}

TEST_F(Jbig, reports_bad_input_and_goes_on)
{
    const image_case image{640, 300, 128, both_options, 100, 800};
    std::string rows = make_rows(image);
    std::string good = reference_code(image, rows, 0);
    image_case no_stripes = image, too_wide = image;
    no_stripes.stripe_rows = 0;
    too_wide.width = 0xFFFFFFFF;
    const std::pair<image_case, std::string> cases[] = {
        {image, good.substr(0, good.size() / 2)},
        {image, good.substr(0, 50) + "\xFF\x04"},  // the abort marker
        {image, ""},
        {no_stripes, good},
        {too_wide, good},
    };
    for (const auto &[parameters, data] : cases) {
        decode(parameters, data);
        EXPECT_NE(errors(), 0u);
    }
    std::string more_than_the_image(19, 0);
    EXPECT_TRUE(decode(image, good + more_than_the_image) == rows);
}

TEST_F(Jbig, refuses_too_many_buffers_and_frees_those_of_an_unstarted_handle)
{
    for (int round = 0; round < 2; ++round) {
        jbig_handle_t *handle;
        ASSERT_EQ(jbig_open(&handle, JBIG_CODEC_BLOCK), 0);
        for (std::uint32_t i = 0; i < JBIG_MAX_BUFFERS; ++i)
            ASSERT_EQ(jbig_add_input_buffer(handle, input_memory, 1, nullptr), 0);
        EXPECT_EQ(jbig_add_output_buffer(handle, output_memory, 1, nullptr), -1);
        EXPECT_EQ(jbig_close(handle), 0);
        EXPECT_EQ(jbig_close(handle), -1);
    }
}

TEST_F(Jbig, survives_damaged_data)
{
    const image_case seed{333, 200, 64, both_options, 1, 1};
    const std::string good = reference_code(seed, make_rows(seed), 16);
    std::minstd_rand random{1};
    auto below = [&](std::size_t limit) { return static_cast<std::uint32_t>(random() % limit); };
    for (unsigned round = mutation_rounds(100); round > 0 && !HasFailure(); --round) {
        std::string data = good;
        for (std::uint32_t edits = below(6); edits > 0; --edits) {
            // A marker, with small numbers behind it.
            std::string marker{'\xFF', static_cast<char>(below(9))};
            while (below(6) != 0)
                marker += static_cast<char>(below(2) ? 0 : below(130));
            data.replace(below(data.size()), below(4), marker);
        }
        image_case image =
            below(2) ? seed : image_case{below(900), below(300), below(80), below(256)};
        image.input_cut = 1 + below(2000);
        image.output_cut = 100 + below(5000);
        decode(image, data);
    }
}
