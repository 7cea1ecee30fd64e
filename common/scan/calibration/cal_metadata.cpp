#include "common/scan/calibration/cal_metadata.h"

#include "common/base/bytes/byte_writer.h"
#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr std::uint32_t record_version = 2;
constexpr std::uint32_t head_size = 8;  // a record's tag and length

bool is_capturing()
{
    const scanvar &sv = scanvar_current();
    return sv.scan_callback_fn && sv.capture_cal;
}

// Sends what `write` writes. Returns false when memory is short.
template <class Write>
bool send_blob(const char *who, std::size_t size, Write write)
{
    auto length = static_cast<std::uint32_t>(size);
    auto blob = static_cast<std::uint8_t *>(mem_malloc_for_dma(mem_system, length));
    if (!blob) {
        scanlog_print1("%s unable to allocate blob for metadata\n", who);
        return false;
    }
    byte_writer out{{blob, size}};
    write(out);
    DBG_ASSERT_TEXT("ptr<endptr", !out.failed() && out.left() == 0);
    // The blob is the client's now.
    SCANERR scerr = scanvar_current().scan_callback_fn(
        {.msgType = SMSG_DATA_BLOB, .param1 = length, .param3 = blob});
    DBG_ASSERT_TEXT_VALUE("scerr==0", scerr == SCANERR_NONE, scerr);
    return true;
}

void cal_send_uint32_array(std::uint32_t tag, std::span<const std::uint32_t> values)
{
    send_blob(__func__, head_size + values.size_bytes(), [&](byte_writer &out) {
        out.be32(tag);
        out.be32(static_cast<std::uint32_t>(values.size_bytes()));
        for (std::uint32_t value : values)
            out.be32(value);
    });
}

}  // namespace

void cal_send_values(std::initializer_list<cal_value> values)
{
    if (!is_capturing())
        return;
    constexpr std::size_t record_size = head_size + sizeof(cal_value::value);
    send_blob("cal_send_uint32_metadata", record_size * values.size(), [&](byte_writer &out) {
        for (const auto &[tag, value] : values) {
            out.be32(tag);
            out.be32(sizeof value);
            out.be32(value);
        }
    });
}

void cal_send_scan_id(cal_scan_id id)
{
    cal_send_values({{cal_tag_scan_id, id}});
}

void cal_send_all_calcase_metadata(const calibration_case &cal)
{
    auto offset = [&](unsigned i) { return static_cast<std::uint32_t>(cal.offset[i]); };
    const scanimg_percents gain = cal_gain_percents(cal.gain);
    cal_send_values({{cal_tag_hres, cal.hres},
                     {cal_tag_vres, cal.vres},
                     {cal_tag_cmode, cal.cmode},
                     {cal_tag_pixels, cal.pixels_to_scan},
                     {cal_tag_pwm, cal.pwm[0]},
                     {cal_tag_pwm + 1, cal.pwm[1]},
                     {cal_tag_pwm + 2, cal.pwm[2]},
                     {cal_tag_exposure, cal.exp[0]},
                     {cal_tag_exposure + 1, cal.exp[1]},
                     {cal_tag_exposure + 2, cal.exp[2]},
                     {cal_tag_gain, gain[0]},
                     {cal_tag_gain + 1, gain[1]},
                     {cal_tag_gain + 2, gain[2]},
                     {cal_tag_offset, offset(0)},
                     {cal_tag_offset + 1, offset(1)},
                     {cal_tag_offset + 2, offset(2)},
                     {cal_tag_version, record_version}});
}

void cal_send_band_counts(const calibration_case &cal)
{
    if (!is_capturing())
        return;
    const std::uint32_t first =
        cal.cmode == SCAN_CMODE_COLOR ? cal_tag_color_bands : cal_tag_mono_bands;
    for (unsigned color = 0; color < cal.colors(); ++color)
        cal_send_uint32_array(first + color, cal.pixelsInBand[color]);
}

cal_error cal_send_pixel_array(cal_tag tag, const calibration_case &cal, unsigned color,
                               std::span<const std::uint16_t> samples)
{
    if (!is_capturing())
        return CALERR_NONE;
    constexpr std::uint32_t format_id = 0xBE85ECEF;
    std::uint32_t color_type = SCAN_DATA_TYPE_MONO;
    if (cal.cmode == SCAN_CMODE_COLOR)
        color_type = SCAN_DATA_TYPE_RED + color;
    constexpr std::uint32_t prefix_size = 12;  // format, colour and number of samples
    const auto payload = static_cast<std::uint32_t>(prefix_size + samples.size_bytes());
    const bool sent = send_blob(__func__, head_size + payload, [&](byte_writer &out) {
        out.be32(tag);
        out.be32(payload);
        out.be32(format_id);
        out.be32(color_type);
        out.be32(static_cast<std::uint32_t>(samples.size()));
        for (std::uint16_t sample : samples)
            out.le16(sample);
    });
    return sent ? CALERR_NONE : CALERR_NO_MEMORY;
}
