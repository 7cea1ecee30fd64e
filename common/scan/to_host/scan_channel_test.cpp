#include "common/scan/to_host/scan_channel.h"

#include "common/base/memory/memory.h"
#include "common/scan/manager/scan_messages.h"
#include "common/system/pipes/connect_mgr.h"
#include "testing/board_test.h"

namespace {

struct test_pipe : IOReg {
    test_pipe()
    {
        type = e_Scan;
        read = [](IOReg *pipe, void *buffer, std::uint32_t length, int) {
            auto &self = *static_cast<test_pipe *>(pipe);
            ++self.reads;
            if (self.is_endless)
                return static_cast<int>(
                    std::string(length, '#').copy(static_cast<char *>(buffer), length));
            std::size_t count = self.input.copy(static_cast<char *>(buffer), length);
            self.input.erase(0, count);
            return static_cast<int>(count);
        };
        write = [](IOReg *pipe, void *buffer, std::uint32_t length) {
            auto &self = *static_cast<test_pipe *>(pipe);
            if (!self.has_left)
                self.output.append(static_cast<char *>(buffer), length);
            mem_free(buffer);
            return self.has_left ? -1 : static_cast<int>(length);
        };
    }

    std::string input, output;
    int reads = 0;
    bool is_endless = false, has_left = false;
};

}  // namespace

class ScanChannel : public board_test {
protected:
    scan_pkt_header_t sent_header() const
    {
        byte_reader in{as_byte_span(pipe.output)};
        return scan_wire_read<scan_pkt_header_t>(in);
    }

    test_pipe pipe;
};

TEST_F(ScanChannel, sends_answers_and_settings)
{
    EXPECT_EQ(send_cmd(&pipe, 5, e_Unsupported), 0);
    EXPECT_EQ(pipe.output.size(), 32u);
    EXPECT_EQ(sent_header().message, 5u);
    EXPECT_EQ(sent_header().status, e_Unsupported);

    pipe.output.clear();
    EXPECT_EQ(scanapp_send_settings(&pipe, e_StartJob, {.resolution = 150}), 0);
    EXPECT_EQ(sent_header().datalength, 100u);
    EXPECT_EQ(pipe.output.size(), 132u);
}

TEST_F(ScanChannel, sends_strips_and_frees_them)
{
    const std::uint32_t free_before = mem_get_free_size();
    const scan_page_size size{.padded_pixels = 64, .pixels = 60, .rows = 10, .bits_per_pixel = 24};
    for (bool has_left : {false, true}) {
        pipe.has_left = has_left;
        scan_rows strip{.data = static_cast<std::uint8_t *>(mem_malloc(5 * 192)),
                        .rows = 5,
                        .max_rows = 5,
                        .type = SCAN_DATA_TYPE_RGB};
        EXPECT_EQ(scanapp_send_plane_data(&pipe, size, strip, 5), has_left ? -1 : 0);
    }
    EXPECT_EQ(sent_header().datalength, 24u + 5 * 192);
    EXPECT_EQ(pipe.output.size(), 32u + 24 + 5 * 192);
    EXPECT_EQ(mem_get_free_size(), free_before);
}

TEST_F(ScanChannel, reads_an_image_quality_file_up_to_its_end)
{
    const std::string file = "#!siq\r\n" + std::string(5000, '#') + "\r\n#END-OF-FILE-FOR-USB";
    pipe.input = file.substr(32) + "\r\n";
    parse_siq_file(&pipe, file.substr(0, 32));
    EXPECT_EQ(pipe.input, "");
    EXPECT_EQ(pipe.reads, 3);

    pipe.reads = 0;
    std::uint32_t start = tx_time_get();
    parse_siq_file(&pipe, "#!siq\n");
    EXPECT_EQ(pipe.reads, 10) << "the host has fallen silent";
    EXPECT_NEAR(tx_time_get() - start, 9 * TX_TICKS_PER_SECOND, 10);

    pipe.is_endless = true;
    EXPECT_EQ(parse_siq_file(&pipe, "#!siq\n"), -1);
}
