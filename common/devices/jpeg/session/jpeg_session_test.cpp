#include "common/devices/jpeg/jpeg_dev.h"
#include "common/devices/jpeg/jpeg_regs.h"
#include "common/imaging/jpeg/jpeg_fixture.h"

class JpegSession : public jpeg_test {
protected:
    static jpeg_session_owner create(std::uint32_t mode)
    {
        return jpeg_session_owner{jpeg_create_session(nullptr, mode)};
    }
    static int get(const jpeg_session_owner &session, int id)
    {
        int value = -1;
        const int result = jpeg_get_session_int(session.get(), id, &value);
        return result != 0 ? result : value;
    }
};

TEST_F(JpegSession, keeps_settings_by_number)
{
    const auto session = create(JPEG_SESS_MODE_DECODE);
    EXPECT_EQ(get(session, JPEG_SESS_IMG_QUALITY), 98) << "the default";
    EXPECT_EQ(get(session, JPEG_SESS_MCU_WIDTH), 16) << "the default";
    jpeg_set_session_int(session.get(), JPEG_SESS_IMG_HEIGHT, 77);
    EXPECT_EQ(get(session, JPEG_SESS_IMG_LINES), 77);
    EXPECT_EQ(jpeg_set_session_int(session.get(), JPEG_SESS_IMG_ROTATION, 90), 0) << "isn't kept";

    const int callback = bus_address(jpeg_op_done_cb);
    for (int id : {JPEG_SESS_NOTIFY_DONE, JPEG_SESS_NOTIFY_ERROR})
        EXPECT_EQ(jpeg_set_session_int(session.get(), id, callback), 1);
    EXPECT_EQ(session->notify_error, jpeg_op_done_cb);
    EXPECT_EQ(get(session, JPEG_SESS_NOTIFY_DONE), callback);
    EXPECT_EQ(get(session, JPEG_SESS_NOTIFY_ERROR), jpeg_err_general) << "can't be read";
    EXPECT_EQ(get(session, JPEG_SESS_NOTIFY_READY), 0);

    const auto without_direction = create(0);
    EXPECT_EQ(jpeg_set_session_buf(without_direction.get(), JPEG_SESS_SRC_BUFFER, session.get()),
              0);
}

TEST_F(JpegSession, writes_errors_as_one_number_after_another)
{
    static_assert(jpeg_err_general == 0x100000 && jpeg_err_missing == 0x8);
    EXPECT_STREQ(jpeg_error_text(jpeg_err_general | jpeg_err_missing), "1000008");
    EXPECT_STREQ(jpeg_error_text(0), "");
}

TEST_F(JpegSession, only_narrows_buffer_lengths)
{
    constexpr int unknown_limit = JPEG_SESS_MAX_LINES_PER_STRIP + 1;
    // The value that is set, and what is kept: that or the default.
    const struct {
        int id, value, expected;
    } cases[] = {{JPEG_SESS_MAX_SRC_BUFFER_LEN, 1000, 1000},
                 {JPEG_SESS_MAX_SRC_BUFFER_LEN, 0x7FFFFFFF, 0x3FFFFFF},
                 {JPEG_SESS_MIN_SRC_BUFFER_LEN, 10, 64},
                 {JPEG_SESS_MAX_DMA_BYTES, 1000, 0x7FFFFF},
                 {JPEG_SESS_MIN_LINES_PER_STRIP, 1, 1},
                 {JPEG_SESS_MAX_LINES_PER_STRIP, 0, 13200},
                 {unknown_limit, 1, -1}};
    const auto session = create(JPEG_SESS_MODE_ENCODE);
    for (const auto &[id, value, expected] : cases) {
        jpeg_set_session_limit(session.get(), id, value);
        EXPECT_EQ(jpeg_get_session_limit(session.get(), id), expected) << id;
    }
}

TEST_F(JpegSession, closes_no_device_that_it_has_given_back)
{
    auto first = create(JPEG_SESS_MODE_DECODE);
    jpeg_attach_dev(first.get(), jpeg_open(JPEG_SESS_MODE_DECODE | jpeg_open_wait));
    EXPECT_EQ(jpeg_open(JPEG_SESS_MODE_ENCODE | jpeg_open_wait), nullptr);
    jpeg_detach_session(first.get());
    jpeg_dev_desc_t *dev = jpeg_open(JPEG_SESS_MODE_DECODE | jpeg_open_wait);
    first.reset();
    EXPECT_TRUE(dev->driver_open);
    jpeg_hw_close(dev);
}

// The model takes its codes from other windows, so no coded file would show a fault in this one.
TEST_F(JpegSession, loads_the_standard_codes)
{
    const auto session = create(JPEG_SESS_MODE_ENCODE);
    session->info.req = &session->setup;
    jpeg_setup_huffman_hw(session->info);
    // The lengths that have codes: a bit for each from 1 to 16, table 1 in the upper half.
    EXPECT_EQ(bus_read32(JPEG_HUFF_CODE_EN_DC), 0x07FE01FEu);
    EXPECT_EQ(bus_read32(JPEG_HUFF_CODE_EN_AC), 0xEFFECFFEu);
    jpeg_set_cr(jpeg_cr_tables, true);
    // Codes of ITU-T T.81, tables K.3 to K.6. A word has the code's length less one above its 16
    // bits. Entries 12 to 14 are the AC symbols 0x00, 0xF0 and 0x01; table 1 begins at 174.
    const std::pair<int, std::uint32_t> codes[] = {{11, 0x801FE}, {12, 0x3000A},  {13, 0xA07F9},
                                                   {14, 0x10000}, {173, 0xFFFFE}, {187, 0x903FA}};
    for (auto [entry, word] : codes)
        EXPECT_EQ(bus_read32(JPEG_LEN_CODE + 4 * entry), word) << entry;
}
