#include "common/devices/jpeg/debug/jpeg_cmd.h"

#include "common/base/debug/outbuf.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/files/whole_files/files.h"
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "ports/filesystem/fs_init.h"
#include "testing/command.h"
#include "testing/printer_fixture.h"

using testing::HasSubstr;

class JpegCommand : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        register_jpeg_cmd_plugin();
        dbg_outbuf_bypass_off();
    }

    std::string console_of(const char *command)
    {
        board.take_console();
        run_command(command);
        board.run_for(10s);
        return board.take_console();
    }
};

TEST_F(JpegCommand, passes_the_self_test_and_leaves_the_codec_working)
{
    const std::string report = console_of("jpeg ut");
    EXPECT_THAT(report, HasSubstr("testDecodeJPEG() done (pass 0)"));
    EXPECT_THAT(report, HasSubstr("JPEGTest() after"));
    EXPECT_THAT(console_of("jpeg ut enc"),
                AllOf(HasSubstr("JPEGTest() after"), Not(HasSubstr("Decode"))));

    send(picture::waves(30, 40, 1).cjpeg());
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 1u);
}

TEST_F(JpegCommand, shows_the_codec_and_files)
{
    run_command("jpeg ut");
    logger_set_module_level(LOG_JPEG, LOG_ALL | LOG_NOTICE);
    EXPECT_THAT(console_of("jpeg ver"), HasSubstr("core 1.0 io 1.0 pogo 1.0 depogo 1.0"));
    EXPECT_THAT(console_of("jpeg dev"), HasSubstr("decoder(capability 0x2 lock 0x0) idle"));
    // The self-test's picture has 64 lines of 64 pixels.
    EXPECT_THAT(console_of("jpeg regs"), HasSubstr("DIM            (0xf9210018) = 0x400040"));
    run_command("jpeg mode hw off");
    EXPECT_THAT(console_of("jpeg dma"), AllOf(HasSubstr("using 'sw' jpeg"), Not(HasSubstr("UCR"))));

    file_system_wait_until_ready();
    constexpr std::string_view text = "0123456789abcdefgh\n!";
    file_write_all("/tmp/f", text.data(), text.size());
    constexpr int missing_bytes = 12;  // in the second line, with 3 columns each
    constexpr int gaps = 3;            // after the last byte, and after each half of the line
    EXPECT_THAT(console_of("jpeg fdump /tmp/f"),
                HasSubstr("65 66  01234567 89abcdef\r\n000010:  67 68 0a 21" +
                          std::string(3 * missing_bytes + gaps, ' ') + "gh.!"));
}
