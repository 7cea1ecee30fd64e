#include "common/imaging/generators/band_coder.h"

#include <cstring>

#include "common/devices/cpu/cpu_support.h"
#include "common/imaging/generators/generator.h"

namespace {

// Noise grows by a few percent. A tiny band grows by more, until the coder has adapted.
constexpr std::uint32_t room_for_code(std::uint32_t raw_bytes)
{
    constexpr std::uint32_t for_tiny_bands = 256;
    return raw_bytes + raw_bytes / 4 + for_tiny_bands;
}

}  // namespace

bool band_coder::code(PLANED &plane)
{
    strip rows = strip_of(plane);
    buffer_owner code = encode(rows);
    if (!code)
        return false;
    plane.sysPlaneColor = color_of(plane.BlockDataType);
    plane.DataLength = static_cast<std::uint32_t>(code->datalen);
    plane.compression_info = {.comp_type = COMPTYPE_JBIG};
    plane.compression_info.comp_details.jbig = {
        .XD = rows.row_bytes * 8, .Yd = rows.rows, .L0 = rows.rows, .options = JBIG_OPTION_TPBON};
    big_buffer_free(plane.big_buffer);
    plane.big_buffer = code.release();
    return true;
}

// Pages may wait long for the engine, so the code gets a buffer of its own size. To cut the large
// one down would leave a hole behind each band, too small for the next. Null after a failure.
buffer_owner band_coder::encode(strip rows)
{
    std::uint32_t room = room_for_code(rows.size());
    buffer_owner large = make_dma_buffer(room);
    std::uint32_t length = large ? encode_into(large->data, room, rows) : 0;
    buffer_owner code = length != 0 ? make_page_buffer(length) : nullptr;
    if (code) {
        std::memcpy(code->data, large->data, length);
        cpu_dcache_clean_range(code->data, length);
        code->datalen = static_cast<std::int32_t>(length);
    }
    return code;
}

// Returns the code's length in bytes, or 0 when it doesn't fit or the block refuses the image.
std::uint32_t band_coder::encode_into(void *code, std::uint32_t room, strip rows)
{
    if (!jbig_.open(JBIG_CODEC_BLOCK)) {
        GEN_ERROR("JBIG: COMPRESSION FAILED TO GET HANDLE\n");
        return 0;
    }
    jbig_handle_t *handle = jbig_.handle();
    jbig_set_bih_params(handle, jbig_no_ctrl8, rows.row_bytes * 8, rows.rows, rows.rows,
                        JBIG_OPTION_TPBON);
    jbig_select_encode(handle);

    std::uint32_t remaining = room;
    if (jbig_add_input_buffer(handle, rows.data, rows.size(), nullptr) == 0 &&
        jbig_add_output_buffer(handle, code, room, code) == 0) {
        jbig_.start();
        // The output is done before the core only when it is full.
        if (jbig_.wait_for(jbig_core_done | jbig_core_failed | jbig_output_done) & jbig_core_done)
            jbig_finish_output(handle, &remaining);
    }
    jbig_.close();
    return room - remaining;
}
