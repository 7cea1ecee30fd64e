/*
 * Walks the marker segments of a JPEG file up to its first scan and fills a jpeg_info_t with size,
 * MCU geometry, tables and the offset of the coded data. next_segment cuts the file into segments,
 * parse_segment hands them to the parser for their marker, and the result says whether the file
 * suits the codec, needs the software library or is refused. The frame header must come before the
 * scan, whose planes are looked up by the names it gave. The last two functions write instead: a
 * JFIF header, and a new height into an existing file.
 */
#include "common/imaging/jpeg/jpeg_header.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "common/base/bytes/byte_writer.h"
#include "common/devices/jpeg/session/jpeg_log.h"

namespace {

using namespace std::string_view_literals;

constexpr int sample_bits = 8;
constexpr std::uint32_t largest_sampling = 4;
constexpr std::size_t adobe_transform_offset = 11;

struct segment {
    std::uint8_t marker;
    int offset;
    byte_reader data;  // has failed when the file ends within it
};

// Passes over what is no marker.
std::optional<segment> next_segment(byte_reader &file)
{
    while (file.left() >= 2) {
        // Of several 0xFF in a row only the last counts as a marker's prefix, so FF FF D8 holds
        // the marker D8. Two bytes must be left at the top, since one is read and the next is
        // looked at here.
        if (file.u8() != jpeg_marker_prefix || file.rest()[0] == jpeg_marker_prefix)
            continue;
        const int offset = static_cast<int>(file.position()) - 1;
        const std::uint8_t marker = file.u8();
        // A length below 2 wraps around, and then the file is too short for it.
        return segment{marker, offset,
                       file.nested(jpeg_has_length(marker) ? std::size_t{file.be16()} - 2 : 0)};
    }
    return std::nullopt;
}

// Serves for one file: the frame's plane names and Adobe's hint are kept here until parse_sos
// needs them, while results go straight into the caller's info, even when the file is refused
// later.
class header_parser {
public:
    explicit header_parser(jpeg_info_t &info) : info_{info} {}
    jpeg_header_result jpeg_parse_marker_segments(byte_span file);

private:
    jpeg_header_result parse_segment(segment &next);
    bool parse_sof(byte_reader &in);
    bool read_components(byte_reader &in);
    bool set_geometry();
    jpeg_header_result parse_sos(byte_reader &in);
    bool parse_dqt(byte_reader &in);
    bool parse_dht(byte_reader &in);
    bool parse_dri(byte_reader &in);

    jpeg_info_t &info_;
    std::array<std::uint8_t, jpeg_most_planes> component_ids_{};
    bool adobe_says_rgb_ = false;
};

bool has_few_planes(const char *parser, int count)
{
    if (count < 1 || count > jpeg_most_planes)
        JPEG_ERROR(
            "jpeg.hdr: ERROR in %s : Support 4 color max (Nf <= 4) (not supported Nf = %d).\n",
            parser, count);
    return count >= 1 && count <= jpeg_most_planes;
}

bool header_parser::parse_sof(byte_reader &in)
{
    JPEG_NOTE("jpeg.hdr: *** SOF parsing ***\n");
    // The declarators are evaluated from left to right, so the fields are read in the file's
    // order. Running past the end isn't checked here: jpeg_parse_marker_segments asks the reader
    // afterwards whether it failed.
    const int precision = in.u8(), height = in.be16(), width = in.be16(), planes = in.u8();
    JPEG_NOTE("jpeg.hdr: SOF precision = %d\n", precision);
    if (precision != sample_bits) {
        JPEG_ERROR("jpeg.hdr: ERROR in %s : Precision of %d not supported (only 8 supported).\n",
                   __func__, precision);
        return false;
    }
    if (!has_few_planes(__func__, planes))
        return false;
    info_.image_height = height;
    info_.image_width = width;
    info_.planes = planes;
    JPEG_NOTE("jpeg.hdr: %s(%#x) (%d x %d x %d)\n", __func__, &info_, planes, width, height);
    JPEG_NOTE("jpeg.hdr: SOF image width = %d\n", width);
    JPEG_NOTE("jpeg.hdr: SOF image height = %d\n", height);
    JPEG_NOTE("jpeg.hdr: SOF num_planes_m1 = %d\n", info_.num_planes_m1());
    return read_components(in) && set_geometry();
}

bool header_parser::read_components(byte_reader &in)
{
    // Planes that the file lacks keep factors of 1, stored as 0, which mcu_side counts on when it
    // goes through all of them.
    info_.components = {};
    for (int i = 0; i < info_.planes; ++i) {
        component_ids_[i] = in.u8();
        const std::uint32_t sampling = in.u8(), table = in.u8();
        // The upper four bits are the horizontal factor and the lower the vertical one: 0x21 gives
        // h_m1 = 1 and v_m1 = 0. A factor of 0 wraps around to the largest unsigned value and
        // fails the range check below.
        const jpeg_component_t component{sampling / 16 - 1, sampling % 16 - 1, table};
        JPEG_NOTE("jpeg.hdr: SOF component ID = %d\n", component_ids_[i]);
        JPEG_NOTE("jpeg.hdr: SOF H = %d\n", component.h_m1 + 1);
        JPEG_NOTE("jpeg.hdr: SOF V = %d\n", component.v_m1 + 1);
        JPEG_NOTE("jpeg.hdr: SOF T = %d\n", table);
        if (component.h_m1 >= largest_sampling || component.v_m1 >= largest_sampling ||
            table >= info_.quantisation.size() / jpeg_block_size) {
            JPEG_ERROR("jpeg.hdr: ERROR in %s : Bad sampling or table for component %d.\n",
                       __func__, i);
            return false;
        }
        info_.components[i] = component;
    }
    // With a single plane an MCU is one block whatever its factors say. Left at 2x2, they would
    // give MCUs of 16 by 16 and a wrong count.
    if (jpeg_component_t &only = info_.components[0];
        info_.planes == 1 && only.h_m1 + only.v_m1 > 0) {
        JPEG_NOTE("jpeg.hdr: Warning in %s:  Input image set subsampling for monochrome image.  "
                  "Reverting to no sub-sampling!\n",
                  __func__);
        only.h_m1 = only.v_m1 = 0;
    }
    return true;
}

// The MCU's side in one direction, or 0 when a component's sampling doesn't divide the largest.
int mcu_side(const jpeg_info_t &info, std::uint32_t jpeg_component_t::*factor_m1, char direction)
{
    // Factors of 2, 1 and 1 give 2 * 8 = 16 pixels. With 3 and 2 the remainder is 1, and the
    // result 0 makes set_geometry refuse the file.
    const std::uint32_t largest = std::ranges::max(info.components, {}, factor_m1).*factor_m1 + 1;
    for (int i = 0; i < jpeg_most_planes; ++i) {
        if (largest % (info.components[i].*factor_m1 + 1) != 0) {
            JPEG_ERROR("jpeg.hdr: ERROR in %s : Non integer scale for %c%d.\n", "parse_sof",
                       direction, i);
            return 0;
        }
    }
    return static_cast<int>(largest) * jpeg_block_side;
}

bool header_parser::set_geometry()
{
    info_.mcu_width = mcu_side(info_, &jpeg_component_t::h_m1, 'h');
    if (info_.mcu_width == 0)
        return false;
    info_.mcu_height = mcu_side(info_, &jpeg_component_t::v_m1, 'v');
    if (info_.mcu_height == 0)
        return false;
    if (info_.image_width == 0 || info_.image_height == 0) {
        JPEG_ERROR("jpeg.hdr: ERROR in %s : Can't calculate num_mcu_m1 since image height or "
                   "image_width is 0.\n",
                   __func__);
        JPEG_ERROR("jpeg.hdr: image_height = %d, image_width = %d.\n", info_.image_height,
                   info_.image_width);
        return false;
    }
    // A 333 by 217 image in 16 by 16 MCUs is rounded up to 336 by 224, which is 21 * 14 MCUs, so
    // num_mcu_m1 is 293.
    info_.mcu_aligned_image_width = jpeg_round_up(info_.image_width, info_.mcu_width);
    info_.mcu_aligned_image_height = jpeg_round_up(info_.image_height, info_.mcu_height);
    info_.num_mcu_m1 = info_.mcu_aligned_image_width / info_.mcu_width *
                           (info_.mcu_aligned_image_height / info_.mcu_height) -
                       1;
    // Set after the checks of sampling and size. Callers look at it because a file without a frame
    // header can still come out as parsed.
    info_.valid = true;
    return true;
}

jpeg_header_result header_parser::parse_sos(byte_reader &in)
{
    const int planes = in.u8();
    if (!has_few_planes(__func__, planes))
        return jpeg_header_refused;
    const std::span ids = std::span{component_ids_}.first(info_.planes);
    for (int i = 0; i < planes; ++i) {
        const std::uint8_t id = in.u8(), tables = in.u8();
        const std::size_t place = std::ranges::find(ids, id) - ids.begin();
        if (place == ids.size()) {
            JPEG_ERROR("jpeg.hdr: ERROR in %s : in SOS, could not match color ID 0x%02x.\n",
                       __func__, id);
            return jpeg_header_refused;
        }
        // The upper four bits choose the DC table and the lower the AC table; one bit each will
        // do, as parse_dht takes just tables 0 and 1. The plane in place 1 with tables 0x11 sets
        // bit 1 in both masks.
        info_.huff_dc_table_sel |= (tables >> 4 & 1) << place;
        info_.huff_ac_table_sel |= (tables & 1) << place;
    }
    // The codec takes one scan, and its colour converter takes three planes for YCbCr. Where they
    // may be RGB, the software library knows which hint counts.
    const bool may_be_rgb = adobe_says_rgb_ || as_text(component_ids_).starts_with("RGB");
    // A scan with fewer planes than the frame means that more scans follow. Four planes are left
    // to the software, which delivers them as RGB, and a grey file passes whatever its hints say.
    const bool suits_codec = planes == info_.planes && planes != jpeg_most_planes &&
                             !(planes == jpeg_color_planes && may_be_rgb);
    return suits_codec ? jpeg_header_parsed : jpeg_header_needs_software;
}

bool header_parser::parse_dqt(byte_reader &in)
{
    // A table takes 1 + 64 = 65 bytes, so 130 bytes of data hold two.
    const int tables = static_cast<int>(in.left()) / (1 + jpeg_block_size);
    JPEG_NOTE("jpeg.hdr: *** DQT parsing ***\n");
    JPEG_NOTE("jpeg.hdr: DQT Length = %d\n", in.left() + 2);
    JPEG_NOTE("jpeg.hdr: DQT Num Tables = %d\n", tables);
    for (int i = 0; i < tables; ++i) {
        const int kind = in.u8(), number = kind & 3;
        if (kind >> 4 != 0) {
            JPEG_ERROR("jpeg.hdr: ERROR in %s : Only Pq == 0 (8 bit precision) supported.\n",
                       __func__);
            return false;
        }
        JPEG_NOTE("jpeg.hdr: DQT Table Num= %d\n", number);
        // The file lists the entries in zigzag order, and calc_zz(n) gives the place of the n-th
        // within its block. Table 1 fills entries 64 to 127.
        for (int n = 0; n < jpeg_block_size; ++n)
            info_.quantisation[number * jpeg_block_size + calc_zz(n)] = in.u8();
    }
    return true;
}

bool header_parser::parse_dht(byte_reader &in)
{
    JPEG_NOTE("jpeg.hdr: *** DHT parsing ***\n");
    JPEG_NOTE("jpeg.hdr: DHT Marker Len = %d\n", in.left() + 2);
    while (in.left() > 0) {
        const int kind = in.u8(), number = kind & 0xF;
        const bool is_ac = kind & 0x10;
        JPEG_NOTE("jpeg.hdr: DHT Table Num = %d\n", number);
        JPEG_NOTE("jpeg.hdr: DHT ac_n_dc = %d\n", is_ac);
        if (number > 1) {
            JPEG_ERROR("jpeg.hdr: ERROR in %s : Only two AC/DC tables supported (not %d).\n",
                       __func__, number);
            return false;
        }
        // One count for each code length comes first, and their sum is the number of symbols that
        // follow. Should either run past the segment, the reader has failed, and that is tested
        // before the table is built.
        const byte_span counts = in.bytes(jpeg_code_lengths);
        const byte_span symbols = in.bytes(std::accumulate(counts.begin(), counts.end(), 0u));
        if (in.failed() || !jpeg_set_huffman_table(info_.huffman, is_ac, number, counts, symbols)) {
            JPEG_ERROR("jpeg.hdr: ERROR in %s : Impossible Huffman table.\n", __func__);
            return false;
        }
    }
    return true;
}

bool header_parser::parse_dri(byte_reader &in)
{
    JPEG_NOTE("jpeg.hdr: *** DRI parsing ***\n");
    const std::uint32_t interval = in.be16();
    info_.restart_enable = interval > 0;
    info_.restart_interval_m1 = interval > 0 ? interval - 1 : 0;
    return true;
}

jpeg_header_result header_parser::parse_segment(segment &next)
{
    auto result = [](bool is_parsed) {
        return is_parsed ? jpeg_header_parsed : jpeg_header_refused;
    };
    auto &[marker, offset, in] = next;
    if (in.failed())
        return jpeg_header_refused;
    switch (marker) {
    case jpeg_sof0:
        return result(parse_sof(in));
    case jpeg_sos:
        return parse_sos(in);
    case jpeg_dqt:
        return result(parse_dqt(in));
    case jpeg_dht:
        return result(parse_dht(in));
    case jpeg_dri:
        return result(parse_dri(in));
    }
    // DHT's marker lies within this range too, so the switch above has to deal with it first.
    if (marker >= jpeg_sof0 && marker <= jpeg_sof15) {
        JPEG_ERROR("jpeg.hdr: Illegal SOF of 0xFF%02x at offset %#x\n", marker, offset);
        return jpeg_header_refused;
    }
    if (marker == jpeg_app0 || marker == jpeg_app1)
        JPEG_NOTE("jpeg.hdr: APP%d at offset 0x%x jump offset:0x%x\n", marker - jpeg_app0, offset,
                  in.left() + 2);
    else if (jpeg_has_length(marker))
        JPEG_NOTE("jpeg.hdr: Skipping 0xFF%02x header of %d bytes at offset %d.\n", marker,
                  in.left() + 4, offset);
    else
        JPEG_NOTE("jpeg.hdr: SOI or RST at offset 0x%x\n", offset);
    return jpeg_header_parsed;
}

jpeg_header_result header_parser::jpeg_parse_marker_segments(byte_span bytes)
{
    // Clears what an earlier file left: parse_sos adds to the table masks with |=, and it refuses
    // a scan without a frame header because planes is still 0.
    info_ = {};
    JPEG_NOTE("jpeg.hdr: comp_buffer_len = %d.\n", bytes.size());
    // Such a file may have tables before its frame header that only the software library takes.
    if (!jpeg_find_segment(bytes, jpeg_sof2).empty()) {
        JPEG_NOTE("jpeg.hdr: This image is a progressive JPEG\n");
        return jpeg_header_needs_software;
    }
    // Looked up in advance, so the hint is known by the time parse_sos asks. A transform of 0 says
    // that the planes were not converted to YCbCr.
    const byte_span adobe = jpeg_find_segment(bytes, jpeg_app14, "Adobe");
    adobe_says_rgb_ = adobe.size() > adobe_transform_offset && adobe[adobe_transform_offset] == 0;

    byte_reader file{bytes};
    while (std::optional<segment> next = next_segment(file)) {
        if (next->marker == jpeg_eoi) {
            JPEG_NOTE("jpeg.hdr: EOI at offset 0x%x\n", next->offset);
            break;
        }
        const jpeg_header_result result = parse_segment(*next);
        if (next->data.failed()) {
            JPEG_ERROR("jpeg.hdr: ERROR in %s : Segment at offset %#x is cut short.\n", __func__,
                       next->offset);
            return jpeg_header_refused;
        }
        if (result != jpeg_header_parsed)
            return result;
        if (next->marker == jpeg_sos) {
            // The reader has passed the scan header, so the coded data begin here. A file that
            // ends or reaches EOI before a scan keeps offset 0, though the result is still
            // jpeg_header_parsed.
            info_.ecs_offset = static_cast<int>(file.position());
            JPEG_NOTE("jpeg.hdr: ecs_offset 0x%x (%d)\n", info_.ecs_offset, info_.ecs_offset);
            break;
        }
    }
    return jpeg_header_parsed;
}

}  // namespace

jpeg_header_result jpeg_determine_img_dim(const void *buffer, int length, jpeg_info_t *info)
{
    JPEG_NOTE("jpeg.hdr: %s() info %#x buf %#x ..\n", __func__, info, buffer);
    if (!buffer || !info || length < 0)
        return jpeg_header_refused;
    const jpeg_header_result result = header_parser{*info}.jpeg_parse_marker_segments(
        {static_cast<const std::uint8_t *>(buffer), static_cast<std::size_t>(length)});
    if (result == jpeg_header_parsed && info->valid) {
        info->line_width = info->mcu_aligned_image_width;
        JPEG_NOTE("jpeg.hdr: %s(%#x) jpg img(%d x %d x %d) mcu(%d x %d) good\n", __func__, info,
                  info->planes, info->image_width, info->image_height, info->mcu_width,
                  info->mcu_height);
    }
    return result;
}

jpeg_header_result jpeg_parse_header(jpeg_session_t *session, const void *buffer, int length)
{
    if (!session)
        return jpeg_header_refused;
    jpeg_info_t &info = session->info;
    const jpeg_header_result result = jpeg_determine_img_dim(buffer, length, &info);
    // Set after parsing, which clears the whole info.
    info.req = &session->setup;
    if (result != jpeg_header_refused)
        jpeg_set_image_format(session, info.image_width, info.image_height, info.mcu_width,
                              info.mcu_height, info.planes, info.planes != 1,
                              session->setup.quality);
    return result;
}

byte_span jpeg_find_segment(byte_span bytes, std::uint8_t marker, std::string_view name)
{
    byte_reader file{bytes};
    while (std::optional<segment> next = next_segment(file)) {
        // Coded data could look like markers, so the search ends at the scan.
        if (next->marker == jpeg_sos)
            break;
        if (next->marker == marker && as_text(next->data.rest()).starts_with(name))
            return next->data.rest();
    }
    return {};
}

std::array<std::uint8_t, jpeg_jfif_header_size> jpeg_jfif_header(int dpi)
{
    constexpr std::uint8_t dots_per_inch = 1;
    std::array<std::uint8_t, jpeg_jfif_header_size> header;
    byte_writer out{header};
    out.u8(jpeg_marker_prefix);
    out.u8(jpeg_soi);
    out.u8(jpeg_marker_prefix);
    out.u8(jpeg_app0);
    // The length counts itself but not the marker before it: 20 - 4 = 16.
    out.be16(header.size() - 2 * jpeg_marker_size);
    // The sv literal keeps the zero that ends the name; a plain C string would lose it.
    out.text("JFIF\0"sv);
    out.be16(0x0101);  // version
    out.u8(dots_per_inch);
    out.be16(static_cast<std::uint16_t>(dpi));
    out.be16(static_cast<std::uint16_t>(dpi));
    out.be16(0);  // no thumbnail
    return header;
}

bool jpeg_patch_height(std::span<std::uint8_t> file, int height)
{
    const byte_span frame = jpeg_find_segment(file, jpeg_sof0);
    if (frame.empty())
        return false;
    // The view found is read-only; its distance from the start of the file gives the same place in
    // the writable span.
    byte_writer out{file.subspan(frame.data() - file.data(), frame.size())};
    // Rewrites the precision, for which parse_sof takes no other value, to get to the height
    // behind it.
    out.u8(sample_bits);
    out.be16(static_cast<std::uint16_t>(height));
    return !out.failed();
}
