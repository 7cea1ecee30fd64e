#include "common/scan/to_host/scan_channel.h"

#include "common/base/memory/memory.h"
#include "common/scan/manager/scan_messages.h"
#include "common/system/pipes/connect_mgr.h"
#include "testing/board_fixture.h"

namespace {

struct test_pipe : IOReg {
    test_pipe()
    {
        type = e_Scan;
        read = [](IOReg *pipe, void *buffer, std::uint32_t length, int) {
            auto &self = *static_cast<test_pipe *>(pipe);
            length = std::min(length, self.at_a_time);
            std::size_t count = self.input.copy(static_cast<char *>(buffer), length);
            self.input.erase(0, count);
            return static_cast<int>(count);
        };
        write = [](IOReg *pipe, void *buffer, std::uint32_t length) {
            auto &self = *static_cast<test_pipe *>(pipe);
            if (!self.host_is_gone)
                self.output.append(static_cast<char *>(buffer), length);
            mem_free(buffer);
            return self.host_is_gone ? -1 : static_cast<int>(length);
        };
    }

    std::string input, output;
    std::uint32_t at_a_time = 10'000;
    bool host_is_gone = false;  // writes fail
};

}  // namespace

class ScanChannel : public board_test {
protected:
    static constexpr std::size_t header_size = sizeof(scan_pkt_header_t),
                                 settings_size = sizeof(scan_job_settings_t);

    scan_pkt_header_t sent_header() const
    {
        byte_reader in{as_byte_span(pipe.output)};
        return scan_wire_read<scan_pkt_header_t>(in);
    }

    test_pipe pipe;
    std::uint32_t seconds = 0;  // that the last request or file took
};

TEST_F(ScanChannel, sends_answers_and_settings)
{
    constexpr std::uint32_t unknown_request = 5;
    EXPECT_EQ(send_cmd(&pipe, unknown_request, e_Unsupported), 0);
    EXPECT_EQ(pipe.output.size(), header_size);
    EXPECT_EQ(sent_header().message, unknown_request);
    EXPECT_EQ(sent_header().status, e_Unsupported);

    pipe.output.clear();
    EXPECT_EQ(scanapp_send_settings(&pipe, e_StartJob, {.resolution = 150}), 0);
    EXPECT_EQ(sent_header().datalength, settings_size);
    EXPECT_EQ(pipe.output.size(), header_size + settings_size);
}

TEST_F(ScanChannel, sends_strips_and_frees_them)
{
    const std::uint32_t free_before = mem_get_free_size();
    const scan_page_size size{.padded_pixels = 64, .pixels = 60, .rows = 10, .bits_per_pixel = 24};
    constexpr std::uint32_t rows = 5, image_size = rows * 64 * 3;
    for (bool host_is_gone : {false, true}) {
        pipe.host_is_gone = host_is_gone;
        scan_rows strip{.data = static_cast<std::uint8_t *>(mem_malloc(image_size)),
                        .rows = rows,
                        .max_rows = rows,
                        .type = SCAN_DATA_TYPE_RGB};
        EXPECT_EQ(scanapp_send_plane_data(&pipe, size, strip, rows), host_is_gone ? -1 : 0);
    }
    EXPECT_EQ(sent_header().datalength, sizeof(scan_data_info_t) + image_size);
    EXPECT_EQ(pipe.output.size(), header_size + sizeof(scan_data_info_t) + image_size);
    EXPECT_EQ(mem_get_free_size(), free_before);
}

TEST_F(ScanChannel, gathers_what_a_slow_host_sends)
{
    const std::string file = "#!siq\r\n" + std::string(5000, '#') + "\r\n#END-OF-FILE-FOR-USB";
    std::uint8_t request[header_size + settings_size] = {};
    byte_writer out{request};
    scan_wire_write(out, scan_pkt_header_t{.message = SetScanJobSettings});
    const std::string settings(std::begin(request), std::end(request));
    scan_input input;
    const auto read = [&] {
        scan_input::result result;
        const std::uint32_t start = tx_time_get();
        while ((result = input.read(&pipe)) == scan_input::incomplete)
            tx_thread_sleep(1);
        seconds = (tx_time_get() - start) / TX_TICKS_PER_SECOND;
        return result;
    };
    for (std::uint32_t at_a_time : {1, 10'000}) {
        pipe.at_a_time = at_a_time;
        pipe.input += settings + file + "\r\n";
        EXPECT_EQ(read(), scan_input::request);
        EXPECT_EQ(input.text(), settings);
        EXPECT_EQ(read(), scan_input::siq_file);
        EXPECT_THAT(input.text(), testing::StartsWith(file));
    }

    pipe.input = "#!siq\n";
    EXPECT_EQ(read(), scan_input::siq_file) << "the host has fallen silent";
    EXPECT_EQ(seconds, 10);
    pipe.input = settings.substr(0, settings.size() - 1);
    EXPECT_EQ(read(), scan_input::broken);
    pipe.input = "#!siq\n" + std::string(2'000'000, '#');
    EXPECT_EQ(read(), scan_input::broken);
}
