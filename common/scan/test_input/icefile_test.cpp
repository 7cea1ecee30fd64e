// icefile_test.cpp: pictures that take the sensor's place, from a host and from the console.
#include "common/scan/test_input/icefile_app.h"

#include "common/base/bytes/byte_writer.h"
#include "common/scan/debug/icetest/icetest.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/test_input/icefile_input.h"
#include "common/scan/test_input/icefile_stream.h"
#include "common/system/pipes/host_fixture.h"

namespace {

std::string words(std::initializer_list<std::uint32_t> values)
{
    std::string bytes(values.size() * 4, '\0');
    byte_writer out{{reinterpret_cast<std::uint8_t *>(bytes.data()), bytes.size()}};
    for (std::uint32_t value : values)
        out.be32(value);
    return bytes;
}

std::string packet(std::uint32_t opcode, const std::string &payload = {})
{
    constexpr std::size_t header_size = 20;
    return words({icefile_magic_number, opcode, 0, 0,
                  static_cast<std::uint32_t>(header_size + payload.size())}) +
           payload;
}

std::string open_packet_for(std::uint32_t channels)
{
    return packet(icefile_open, words({channels, 0, 0, 0, 0, 0, 0}));
}

const std::string open_packet = open_packet_for(1);

std::string data_packet(std::uint32_t bytes_per_line, const std::string &bytes)
{
    return packet(icefile_data,
                  words({0, 0, bytes_per_line, static_cast<std::uint32_t>(bytes.size())}) + bytes);
}

std::string error_packet(const std::string &text)
{
    return packet(icefile_error, text + '\0');
}

// `what` is "open" or "close".
std::string failure_packet(const std::string &what, SCANERR why)
{
    return error_packet(what + " failed! scerr=" + std::to_string(why));
}

// Its rows get darker from top to bottom.
std::string picture_for(const icefile_image_info &image)
{
    std::string pixels;
    for (std::uint32_t y = 0; y < image.total_rows; ++y) {
        for (std::uint32_t x = 0; x < image.pixels_per_row; ++x) {
            const std::uint32_t pixel =
                icetest_pixel(ICETEST_MONO, x, image.pixels_per_row - 1, 60000 - 90 * y);
            pixels.append(reinterpret_cast<const char *>(&pixel), sizeof pixel);
        }
    }
    return pixels;
}

}  // namespace

class Icefile : public scan_test {
protected:
    void SetUp() override
    {
        scan_test::SetUp();
        connect_mgr_init();
        icefileapp_onetime_init();
        wait_for_scanner();
        scan_set_debug_flags(SCAN_CONFIG_ICEFILE);
    }

    // `height` is in hundredths of an inch.
    void start_scan(scanvar *settings, int height = 100)
    {
        scanvar_set_area(*settings, {.x = 0, .y = 0, .width = 424, .height = height});
        client->ask_for_scanner();
        ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
        client->start(settings);
        ASSERT_TRUE(client->wait_for(MSG_SCAN_PAGESTART));
    }

    void end_scan()
    {
        ASSERT_TRUE(client->wait_for(MSG_SCAN_JOBEND));
        client->finish();
        client->return_grant();
        wait_for_scanner();
    }

    // Sends the bytes as a whole stream, and returns the answer.
    std::string answer_to(std::string bytes)
    {
        host computer{std::move(bytes)};
        computer.has_left = false;
        PipeConnect(computer.pipe, false);
        EXPECT_TRUE(board.wait_until([&] { return computer.closed > 0; }, 300s));
        return computer.answer;
    }
};

TEST_F(Icefile, scans_a_test_pattern)
{
    for (auto make :
         {scanplat_new_smjob_mono_scan_scanvar, scanplat_new_smjob_color_scan_scanvar}) {
        client->pages.clear();
        start_scan(make());
        icefile_run_internal_page_request();
        end_scan();
        ASSERT_EQ(client->pages.size(), 1u);
        EXPECT_EQ(client->pages[0].pixels.size(),
                  client->pages[0].size.rows * client->pages[0].size.bytes_per_row());
    }
}

TEST_F(Icefile, scans_the_rows_that_a_host_sends)
{
    scan_set_debug_flags(SCAN_CONFIG_ICEFILE | SCAN_CONFIG_NOPIE);
    start_scan(scanplat_new_smjob_mono_scan_scanvar());
    const icefile_image_info image = icefile_get_image_info();
    const std::string pixels = picture_for(image);
    // Pieces may end anywhere.
    const std::uint32_t bytes_per_line = 4 * image.pixels_per_row;
    const std::string answer =
        answer_to(open_packet + data_packet(bytes_per_line, pixels.substr(0, 100'001)) +
                  data_packet(bytes_per_line, pixels.substr(100'001)) + packet(icefile_close));
    EXPECT_EQ(answer, packet(icefile_ack, words({image.total_rows, image.pixels_per_row,
                                                 icefile_input::lines_per_buffer})) +
                          packet(icefile_ack));
    end_scan();
    const scanned_page &page = client->pages.at(0);
    ASSERT_GE(page.size.rows, 290u);
    for (std::uint32_t y = 10; y < 290; y += 40) {
        const auto here = static_cast<std::uint8_t>(page.row(y)[500]);
        const auto below = static_cast<std::uint8_t>(page.row(y + 40 - 1)[500]);
        EXPECT_GT(here, below) << y;
    }
}

TEST_F(Icefile, acknowledges_a_picture_that_is_closed_after_its_scan)
{
    start_scan(scanplat_new_smjob_mono_scan_scanvar(), 204);
    const icefile_image_info image = icefile_get_image_info();
    ASSERT_EQ(image.total_rows % icefile_input::lines_per_buffer, 0u)
        << "the scan has all lines before the close";
    host computer{open_packet + data_packet(4 * image.pixels_per_row, picture_for(image))};
    computer.has_left = false;
    PipeConnect(computer.pipe, false);
    end_scan();
    board.run_for(3s);
    computer.data = packet(icefile_close);
    board.run_for(3s);
    EXPECT_TRUE(computer.answer.ends_with(packet(icefile_ack)));
}

TEST_F(Icefile, answers_what_it_cannot_do)
{
    constexpr std::uint32_t unknown_opcode = 7;
    EXPECT_EQ(answer_to(packet(unknown_opcode) + open_packet + packet(icefile_close)),
              error_packet("unknown icefile opcode") +
                  failure_packet("open", SCANERR_NOT_PERMITTED) +
                  failure_packet("close", SCANERR_NOT_PERMITTED));
    start_scan(scanplat_new_smjob_mono_scan_scanvar());
    EXPECT_EQ(answer_to(open_packet_for(2) + packet(icefile_close)),
              failure_packet("open", SCANERR_INVALID_PARAM) +
                  failure_packet("close", SCANERR_NOT_PERMITTED));
    icefile_run_internal_page_request();  // the scan still waits for its picture
    end_scan();
}

TEST_F(Icefile, leaves_other_scans_alone)
{
    start_scan(scanplat_new_smjob_mono_scan_scanvar());
    // This escape sequence is the magic number, but no opcode follows.
    EXPECT_EQ(answer_to("\033[5mblinking text, which is longer than a header\n"), "");
    icefile_run_internal_page_request();  // the scan still waits for its picture
    end_scan();

    scan_set_debug_flags(0);
    start_scan(scanplat_new_smjob_mono_scan_scanvar());
    EXPECT_EQ(answer_to(open_packet + data_packet(4, "blue")),
              failure_packet("open", SCANERR_INVALID_PARAM));
    end_scan();
}

struct broken_case {
    const char *name;
    std::string (*stream)(std::uint32_t bytes_per_line);
};

class IcefileBroken : public Icefile, public testing::WithParamInterface<broken_case> {};

INSTANTIATE_TEST_SUITE_P(
    Streams, IcefileBroken,
    testing::Values(
        broken_case{"data_before_the_start",
                    [](std::uint32_t line) { return data_packet(line, std::string(line, 1)); }},
        broken_case{"lines_of_another_length",
                    [](std::uint32_t line) {
                        return open_packet + data_packet(line + 4, std::string(line + 4, 1));
                    }},
        broken_case{"end_in_a_line",
                    [](std::uint32_t line) {
                        return open_packet + data_packet(line, std::string(line + 2, 1)) +
                               packet(icefile_close);
                    }},
        broken_case{"missing_data",
                    [](std::uint32_t line) {
                        return open_packet +
                               data_packet(line, std::string(10 * line, 1)).substr(0, 5 * line);
                    }},
        broken_case{"more_rows_than_the_scan_takes",
                    [](std::uint32_t line) {
                        return open_packet + data_packet(line, std::string(500 * line, 1)) +
                               packet(icefile_close);
                    }}),
    [](const auto &info) { return info.param.name; });

TEST_P(IcefileBroken, end_the_scan_and_leave_the_next_one_alone)
{
    start_scan(scanplat_new_smjob_mono_scan_scanvar());
    answer_to(GetParam().stream(4 * icefile_get_image_info().pixels_per_row));
    std::uint32_t last;
    do {
        last = client->step(60 * TX_TICKS_PER_SECOND);
        ASSERT_NE(last, 0u) << "the scan goes on";
    } while (last != MSG_CANCELJOB && last != MSG_SCAN_JOBEND);
    if (last == MSG_SCAN_JOBEND) {
        client->finish();
        client->return_grant();
    }
    wait_for_scanner();

    start_scan(scanplat_new_smjob_mono_scan_scanvar());
    icefile_run_internal_page_request();
    end_scan();
}
