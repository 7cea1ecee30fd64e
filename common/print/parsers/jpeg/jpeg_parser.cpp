#include "common/print/parsers/jpeg/jpeg_parser.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "common/imaging/jpeg/jpeg_decompress.h"
#include "common/imaging/jpeg/jpeg_header.h"
#include "common/print/parsers/jpeg/jpeg_file.h"
#include "common/print/parsers/raster/page_feeder.h"

namespace {

using namespace std::string_view_literals;

constexpr int mcu_rows_per_strip = 4;

// --- where the picture goes

// In pixels for each 100 inches, which are 254 cm.
struct pixel_density {
    std::int64_t across;
    std::int64_t down;
};
constexpr std::int64_t density_of_dots = 100 * print_dots_per_inch;

page_turn turn_of(const jpeg_info_t &info, pixel_density density, const print_ticket &ticket)
{
    switch (ticket.orientation) {
    case print_orientation::landscape:
        return page_turn::counterclockwise;
    case print_orientation::reverse_landscape:
        return page_turn::clockwise;
    case print_orientation::reverse_portrait:
        return page_turn::half;
    default:  // every IPP ticket says portrait unless the user has chosen
        return info.image_width * density.down > info.image_height * density.across
                   ? page_turn::clockwise
                   : page_turn::none;
    }
}

// Where the file doesn't say, a pixel is a dot.
pixel_density density_of(byte_span file)
{
    constexpr std::int64_t unit_factors[] = {0, 100, 254};  // none, inch, centimetre
    constexpr std::size_t name_and_version = 7;
    byte_reader jfif{jpeg_find_segment(file, jpeg_app0, "JFIF\0"sv)};
    jfif.skip(name_and_version);
    const std::size_t unit = jfif.u8();
    const std::int64_t factor = unit < std::size(unit_factors) ? unit_factors[unit] : 0;
    const pixel_density density{jfif.be16() * factor, jfif.be16() * factor};
    return density.across > 0 && density.down > 0 ? density
                                                  : pixel_density{density_of_dots, density_of_dots};
}

page_layout layout_of(const jpeg_info_t &info, pixel_density density, page_turn turn,
                      const print_ticket &ticket)
{
    auto dots = [](std::int64_t pixels, std::int64_t density) {
        return std::max<std::int64_t>(pixels * density_of_dots / density, 1);
    };
    dot_size size{dots(info.image_width, density.across), dots(info.image_height, density.down)};
    if (swaps_sides(turn))
        std::swap(size.width, size.height);
    const paper_choice paper = layout_ticket_paper(ticket);
    const bool is_automatic = ticket.scaling == print_scaling::automatic;
    return {paper, turn,
            layout_place(paper.dims, size, is_automatic ? print_scaling::fit : ticket.scaling)};
}

// An upright picture goes to the generator strip by strip, and needs no memory for a whole page.
// Returns false where the feeder has to do the turn: a partial MCU row would be lost here.
bool turn_file_clockwise(jpeg_session_t &session, jpeg_file &file)
{
    const jpeg_info_t &info = session.info;
    if (session.use_software || info.image_height % info.mcu_height != 0)
        return false;
    std::uint8_t *turned = nullptr;
    int size = 0;
    if (jpeg_sw_rotate(file.data.get(), &turned, static_cast<int>(file.size), &size) != 0)
        return false;
    file = {mem_owner<std::uint8_t>{turned}, static_cast<std::size_t>(size)};
    return true;
}

// --- decoding

struct decoding {
    parser_job &job;
    page_feeder &feeder;
    jpeg_area_t strip;
    int rows_left;
};

jpeg_area_t *feed_rows(jpeg_session_t *session, jpeg_area_t *ready)
{
    auto &self = *static_cast<decoding *>(session->client);
    const int row_bytes = ready->row_pixels * session->info.planes;
    for (int y = 0; y < ready->lines && self.rows_left > 0; ++y, --self.rows_left) {
        if (!self.feeder.add_row(ready->buffer + y * row_bytes))
            return nullptr;
    }
    *ready = self.strip;
    return self.job.is_cancelled() ? nullptr : ready;
}

bool print_page(parser_job &job, jpeg_session_t &session, const jpeg_file &file,
                const page_layout &layout)
{
    const jpeg_info_t &info = session.info;
    const int lines = mcu_rows_per_strip * info.mcu_height;
    const buffer_owner rows = print_buffer(std::size_t(info.line_width) * info.planes * lines);
    if (!jpeg_set_session_strip(
            &session, jpeg_create_strip(info.line_width, info.planes, lines, file.data.get(),
                                        static_cast<int>(file.size), rows->data, rows->datalen)))
        return job.fail(print_end_unsupported, "memory is short");

    page_feeder feeder{job,
                       job.new_page(),
                       info.planes == 1 ? pixel_format::grey : pixel_format::rgb,
                       {info.image_width, info.image_height},
                       layout};
    decoding state{.job = job,
                   .feeder = feeder,
                   .strip = {.buffer = bytes_of(rows).data(),
                             .row_pixels = info.line_width,
                             .lines = lines,
                             .bytes = rows->datalen},
                   .rows_left = info.image_height};
    session.client = &state;
    session.notify_ready = feed_rows;
    session.is_cancelled = [](jpeg_session_t *session) -> int {
        return static_cast<decoding *>(session->client)->job.is_cancelled();
    };
    if (jpeg_decompress(&session) < 0 || state.rows_left > 0)
        return job.fail(print_end_format_error, "the picture's data is damaged");
    feeder.finish();
    return true;
}

bool read_header(parser_job &job, jpeg_session_t &session, const jpeg_file &file)
{
    const jpeg_info_t &info = session.info;
    if (jpeg_read_header(&session, file.bytes()) != 0 || (info.planes != 1 && info.planes != 3))
        return job.fail(print_end_format_error, "the picture's header can't be used");
    if (std::int64_t{info.image_width} * info.image_height > jpeg_most_pixels)
        return job.fail(print_end_unsupported, "the picture has too many pixels");
    return true;
}

bool print_file(parser_job &job, jpeg_file file)
{
    jpeg_session_owner session{jpeg_create_session(nullptr, JPEG_SESS_MODE_DECODE)};
    if (!session)
        return job.fail(print_end_unsupported, "memory is short");
    if (!read_header(job, *session, file))
        return false;
    pixel_density density = density_of(file.bytes());
    page_turn turn = turn_of(session->info, density, job.ticket());
    if (turn == page_turn::clockwise && turn_file_clockwise(*session, file)) {
        if (!read_header(job, *session, file))
            return false;
        turn = page_turn::none;
        std::swap(density.across, density.down);
    }
    const page_layout layout = layout_of(session->info, density, turn, job.ticket());
    if (layout.visible().is_empty())
        return job.fail(print_end_unsupported, "the picture lies outside the printable area");
    return print_page(job, *session, file, layout);
}

// Telephones append depth maps, which the photo's XMP data list behind the photo itself.
std::string find_appendix_list(byte_span photo)
{
    constexpr std::string_view item = "<Container:Item";
    const std::string_view xmp =
        as_text(jpeg_find_segment(photo, jpeg_app1, "http://ns.adobe.com/xap/1.0/\0"sv));
    const std::size_t second = xmp.find(item, xmp.find(item) + 1);
    return std::string{xmp.substr(std::min(second, xmp.size()))};
}

// Returns the next photo if its first bytes were taken for a listed file. Programs that edit photos
// keep the list and drop the files, so only the length tells.
std::optional<jpeg_file> skip_listed_files(parser_job &job, std::string list)
{
    parser_input &input = job.input();
    while (!list.empty() && input.comes_soon() && input.starts_with(jpeg_signature)) {
        jpeg_file file = jpeg_receive_file(job);
        const std::size_t place = list.find("Item:Length=\"" + std::to_string(file.size) + '"');
        if (place == list.npos)
            return file;
        list.erase(0, place + 1);
    }
    return std::nullopt;
}

}  // namespace

bool jpeg_print_picture(parser_job &job)
{
    std::optional<jpeg_file> file = jpeg_receive_file(job);
    while (file) {
        if (!file->data)
            return false;
        // Cameras append previews and gain maps as further files, and announce them in this
        // segment.
        const bool has_appendix = !jpeg_find_segment(file->bytes(), jpeg_app2, "MPF\0"sv).empty();
        std::string list = find_appendix_list(file->bytes());
        if (!print_file(job, *std::move(file)))
            return false;
        if (has_appendix) {
            jpeg_skip_appendix(job);
            break;
        }
        file = skip_listed_files(job, std::move(list));
    }
    return true;
}
