/*
 * Takes a small grey square through the encoder and then the decoder, and checks the result
 * against the source. The buffer that the encoder fills is the decoder's source, so the two halves
 * depend on each other and on their order. The decoder's session is a clone of one that carries
 * decoder_done_cb, and the picture which that callback saves is read back at the end.
 */
#include "common/devices/jpeg/debug/jpeg_trials.h"

#include "common/base/debug/logger.h"
#include "common/devices/jpeg/jpeg_dumps.h"
#include "common/files/whole_files/files.h"
#include "common/imaging/jpeg/jpeg_compress.h"
#include "common/imaging/jpeg/jpeg_decompress.h"
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "ports/filesystem/fs_init.h"
#include "testing/printer_fixture.h"

class JpegTrials : public printer_test {
protected:
    // The callback saves into Region1, so the region has to exist before a test body runs.
    void SetUp() override
    {
        printer_test::SetUp();
        file_system_wait_until_ready();
        ASSERT_EQ(file_system_init_ram_storage("Region1"), 0);
    }
};

// With every log line on, since nothing else runs their formats.
TEST_F(JpegTrials, take_a_square_through_encoder_and_decoder)
{
    logger_set_module_level(LOG_JPEG, LOG_ALL | LOG_DEBUG);
    constexpr int side = 32, mcu = 8, grey = 1, packing = 0, quality = 99;
    int size = 0;
    const mem_owner<std::uint8_t> square{generate_square_img(side, &size)};
    ASSERT_EQ(size, side * side);
    const dma_buffer file{4096}, rows{size};
    jpeg_session_owner encoder{jpeg_create_session(nullptr, JPEG_SESS_MODE_ENCODE)};
    jpeg_set_image_format(encoder.get(), side, side, mcu, mcu, grey, packing, quality);
    jpeg_set_src_buffer(encoder.get(), square.get(), size);
    jpeg_set_dst_buffer(encoder.get(), file.get(), file.size);
    ASSERT_EQ(jpeg_compress(encoder.get()), 0);
    EXPECT_EQ(jpeg_get_session_status(encoder.get(), nullptr), 0);
    // Only one device can be open at a time, so the encoder's session has to let go before the
    // decoder's begins.
    jpeg_detach_session(encoder.get());

    jpeg_session_owner model{jpeg_create_session(nullptr, JPEG_SESS_MODE_DECODE)};
    model->notify_done = decoder_done_cb;
    jpeg_session_owner decoder{jpeg_clone_session(model.get())};
    ASSERT_EQ(jpeg_read_header(decoder.get(), {file.get(), std::size_t(file.size)}), 0);
    jpeg_show_info(&decoder->info);
    // The strip takes all 32 rows, since the callback saves nothing for a part of an image.
    jpeg_set_session_strip(decoder.get(), jpeg_create_strip(side, grey, side, file.get(), file.size,
                                                            rows.get(), size));
    ASSERT_EQ(jpeg_decompress(decoder.get()), size);

    char *bytes = nullptr;
    std::uint64_t length = 0;
    ASSERT_EQ(readfile_into_ram("/Region1/dec.2nd.pnm", &bytes, &length), 0);
    const mem_owner<char> saved{bytes};
    // Keeping the last 1024 bytes drops the PNM header, whatever its length.
    const std::string pixels =
        run_host_tool("pamtopnm | tail -c " + std::to_string(size), {bytes, length});
    const picture decoded{side, side, grey, pixels};
    const picture source{side, side, grey, std::string{as_text({square.get(), std::size_t(size)})}};
    // JPEG is lossy, so even at quality 99 exact equality can't be asked for.
    EXPECT_LE(decoded.distance_to(source).largest, 2);
}
