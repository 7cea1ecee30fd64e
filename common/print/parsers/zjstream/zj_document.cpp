/*
 * Walks through the chunks of one document and passes its pages on as JBIG images, still
 * compressed. parse() pulls one chunk at a time, and handle() checks the chunks that depend on
 * order against place_, which moves from between pages into a page, into an image and back. The
 * document's items are defaults that a page's own items override. Image data gathers in a growing
 * work buffer and moves to a page buffer when the image ends. Two counters, of rows and of coded
 * bytes, limit what a page may bring.
 */
#include "common/print/parsers/zjstream/zj_document.h"

#include <algorithm>

#include "common/base/memory/mlimiter.h"
#include "common/devices/jbig/jbig.h"
#include "common/print/parsers/support/parser_job.h"
#include "common/print/parsers/zjstream/zj_chunks.h"

namespace {

// Well above the largest paper, with room for the padding of JBIG rows.
constexpr std::uint32_t most_bits_per_row = 16384;
constexpr std::uint32_t most_rows = 16384;
// Noise on the largest paper takes half of this.
constexpr std::uint32_t most_coded_bytes = 24 * MiB;
// The least that add_data() asks for, so an image of up to 128 KiB needs no second work buffer.
constexpr std::uint32_t first_buffer_size = 128 * KiB;

constexpr std::uint32_t black_plane = 4;
constexpr std::uint32_t one_sided = 1;

// --- what the items say about a page

// In the engine's dots, but for the bits.
struct page_geometry {
    std::uint32_t bits_per_dot;
    std::uint32_t raster_bits;
    std::uint32_t raster_rows;
    std::uint32_t dots;
    std::uint32_t rows;
    std::uint32_t left;
    std::uint32_t top;
};

// Two 1-bit pixels at 1200 dpi are one 2-bit dot. Nothing for what the engine can't print.
std::optional<page_geometry> geometry_of(const zj_items &items)
{
    std::uint32_t bits = items.get(zj_item::bits_per_dot, 1);
    std::uint32_t dpi_x = items.get(zj_item::resolution_x, print_dots_per_inch);
    // Only 1-bit pixels at twice the engine's resolution are paired. At that resolution with 2
    // bits the factor stays 1, and the check below refuses the page.
    std::uint32_t pixels_per_dot = dpi_x == 2 * print_dots_per_inch && bits == 1 ? 2 : 1;
    // Also rules out a depth of 0, by which the raster's bits are divided further down.
    if ((bits != 1 && bits != 2) || dpi_x != pixels_per_dot * print_dots_per_inch ||
        items.get(zj_item::resolution_y, print_dots_per_inch) != print_dots_per_inch)
        return std::nullopt;

    std::uint32_t raster_bits = items.get(zj_item::raster_bits);
    std::uint32_t raster_rows = items.get(zj_item::raster_rows);
    // Horizontal values arrive in pixels and are divided into dots; vertical ones already are
    // dots. With 9600 raster bits of paired pixels and no video_dots, the page has 9600 / 1 / 2 =
    // 4800 dots of 2 bits. The default margin is multiplied first, so that the division restores
    // it.
    return page_geometry{
        .bits_per_dot = bits * pixels_per_dot,
        .raster_bits = raster_bits,
        .raster_rows = raster_rows,
        .dots = items.get(zj_item::video_dots, raster_bits / bits) / pixels_per_dot,
        .rows = items.get(zj_item::video_rows, raster_rows),
        .left = items.get(zj_item::offset_x, print_margin_dots * pixels_per_dot) / pixels_per_dot,
        .top = items.get(zj_item::offset_y, print_margin_dots),
    };
}

// The limits keep later sums and products small enough for 32 bits. As the rows must be above 0
// and within the raster's, a page without raster rows is refused too, and rows_left_ starts above
// 0.
bool is_consistent(const page_geometry &page)
{
    return page.raster_bits <= most_bits_per_row && page.raster_rows <= most_rows &&
           page.dots > 0 && page.dots <= page.raster_bits / page.bits_per_dot && page.rows > 0 &&
           page.rows <= page.raster_rows && page.left <= most_bits_per_row && page.top <= most_rows;
}

// A quantity above 1 wins: 3 gives three collated copies, whatever the copies and collate items
// say. With 0 or 1 those two items decide.
document_copies copies_of(const zj_items &items)
{
    if (std::uint32_t quantity = items.get(zj_item::quantity); quantity > 1)
        return {quantity, true};
    return {items.get(zj_item::copies, 1), items.get(zj_item::collate) != 0};
}

// Drivers know more paper codes than the printer. The size of the image tells what they mean.
void choose_paper(PAGE_DATA &page, std::uint32_t code)
{
    page.media_size = media_size_t{code};
    if (code == media_size_default || code == media_folio_alias || media_size_is_known(code))
        return;
    // The image is taken to be centred, with its offset repeated on the far side: 3300 dots with
    // an offset of 100 make 3500 dots of paper.
    page.paper = {media_from_dots(page.VIDEO_X + 2 * page.left),
                  media_from_dots(page.VIDEO_Y + 2 * page.top)};
    page.media_size = media_size_match(page.paper);
}

void describe(PAGE_DATA &page, const page_geometry &geometry, const zj_items &items)
{
    page.VIDEO_BPP = static_cast<std::uint16_t>(geometry.bits_per_dot);
    page.RASTER_X = geometry.raster_bits;
    page.RASTER_Y = geometry.raster_rows;
    page.VIDEO_X = geometry.dots;
    page.VIDEO_Y = geometry.rows;
    page.left = geometry.left;
    page.top = geometry.top;
    // Needs the image's size and offsets, so it comes after they are set.
    choose_paper(page, items.get(zj_item::paper));
    // A type that the page already has prevails over the driver's, and an unknown one is ignored.
    if (std::uint32_t type = items.get(zj_item::media_type);
        page.media_type == media_type_default && media_type_is_known(type))
        page.media_type = static_cast<media_type_t>(type);
    page.duplex = items.get(zj_item::duplex, one_sided) > one_sided;
    page.smoothing = items.get(zj_item::smoothing) != 0;
    // The item can switch toner saving on but not off, unlike duplex and smoothing, which it
    // overwrites.
    page.toner_save = page.toner_save || items.get(zj_item::toner_save) != 0;
}

// The header of ITU-T T.82. Nothing unless the image has one layer and one plane.
std::optional<compression_info_t> read_jbig_header(byte_reader in)
{
    // The fields add up to 4 single bytes, 3 numbers of 4 bytes and 4 more bytes, 20 in all. The
    // caller passes a full header, so a short read isn't checked for here.
    std::uint8_t first_layer = in.u8();
    std::uint8_t last_layer = in.u8();
    std::uint8_t planes = in.u8();
    in.skip(1);
    compression_info_t info{.comp_type = COMPTYPE_JBIG};
    auto &jbig = info.comp_details.jbig;
    jbig.XD = in.be32();
    jbig.Yd = in.be32();
    jbig.L0 = in.be32();
    jbig.MX = in.u8();
    in.skip(2);  // the vertical template offset, and the order of stripes
    jbig.options = in.u8();
    if (first_layer != 0 || last_layer != 0 || planes != 1 || jbig.L0 == 0)
        return std::nullopt;
    return info;
}

// --- the document

class zj_document {
public:
    explicit zj_document(parser_job &job) : job_{job} {}

    bool parse()
    {
        if (!job_.input().accept(zj_signature))
            return damaged("the signature is missing");
        // Ends without a chunk both when the data runs out and when a chunk is damaged; either way
        // the document is incomplete.
        while (std::optional<zj_chunk> chunk = zj_read_chunk(job_)) {
            // Skips only what the handler left of the data. A handler that reads some must lower
            // data_size, or the next chunk would be looked for too far on.
            if (!handle(*chunk) || !job_.input().skip(chunk->data_size))
                return false;
            if (chunk->type == zj_chunk_type::end_document)
                return true;
        }
        return false;
    }

private:
    enum class place { between_pages, in_page, in_image };

    bool damaged(const char *text) { return job_.fail(print_end_format_error, text); }
    // Reports the failure itself, so callers just return false.
    bool is_at(place expected) { return place_ == expected || damaged("a chunk is out of place"); }

    // Takes what it reads of the data off the chunk's size.
    bool handle(zj_chunk &chunk)
    {
        switch (chunk.type) {
        case zj_chunk_type::start_document:
            // A further start_document between pages is accepted, and its items replace the
            // earlier ones as a whole.
            document_items_ = chunk.items;
            return is_at(place::between_pages);
        case zj_chunk_type::end_document:
            return is_at(place::between_pages);
        case zj_chunk_type::start_page:
            return is_at(place::between_pages) && start_page(chunk.items);
        case zj_chunk_type::end_page:
            return is_at(place::in_page) && end_page();
        case zj_chunk_type::start_plane:
            // A chunk that names no plane counts as black.
            return chunk.items.get(zj_item::plane, black_plane) == black_plane ||
                   job_.fail(print_end_unsupported, "a colour plane");
        case zj_chunk_type::jbig_header:
            return is_at(place::in_page) && start_image(chunk);
        case zj_chunk_type::jbig_data:
            return is_at(place::in_image) && add_data(chunk);
        case zj_chunk_type::jbig_end:
            return is_at(place::in_image) && end_image();
        case zj_chunk_type::pause:
            if (!is_at(place::between_pages))
                return false;
            job_.pause_for_backs();
            return true;
        // Unknown chunks and end_plane have no effect; parse() skips their data.
        default:
            return true;
        }
    }

    bool start_page(const zj_items &page_items)
    {
        // Works on a copy, so that what one page sets doesn't carry over to the next.
        zj_items items = document_items_;
        items.update(page_items);
        if (items.get(zj_item::planes, 1) != 1)
            return job_.fail(print_end_unsupported, "a colour page");
        std::optional<page_geometry> geometry = geometry_of(items);
        if (!geometry)
            return job_.fail(print_end_unsupported, "a resolution or depth that the engine lacks");
        if (!is_consistent(*geometry))
            return damaged("a page's sizes don't agree");

        geometry_ = *geometry;
        rows_left_ = geometry_.raster_rows;
        bytes_left_ = most_coded_bytes;
        // Made only after all checks, so a refused page never starts. describe() relies on the
        // media type and toner saving that the new page brings along.
        page_ = job_.new_page(copies_of(items));
        describe(print_page_data(page_.get()), geometry_, items);
        print_page_start(page_.get());
        print_plane_start(page_.get(), COLOR_BLACK);
        place_ = place::in_page;
        return true;
    }

    bool end_page()
    {
        // Since end_image() marks the band that uses up the rows as the last, a page that gets
        // past this check has had its last band.
        if (rows_left_ > 0)
            return damaged("a page lacks rows");
        print_plane_end(page_.get(), COLOR_BLACK);
        print_page_end(page_.get());
        page_.reset();
        place_ = place::between_pages;
        job_.input().enter(host_stage::in_document);
        return true;
    }

    // A page is one image, or several below each other.
    bool start_image(zj_chunk &chunk)
    {
        if (chunk.data_size < jbig_header_size)
            return damaged("a JBIG header is too short");
        chunk.data_size -= jbig_header_size;
        byte_span bytes = job_.input().take(jbig_header_size);
        if (bytes.empty())
            return false;
        std::optional<compression_info_t> header = read_jbig_header(byte_reader{bytes});
        if (!header)
            return damaged("a JBIG header is damaged");
        const auto &jbig = header->comp_details.jbig;
        // The image must cover the visible dots: 4800 dots of 2 bits need at least 9600 bits a
        // row. The limit on Yd keeps rows_left_ from wrapping in end_image(), and refuses any
        // further image once the page is full.
        if (jbig.XD < geometry_.dots * geometry_.bits_per_dot || jbig.XD > most_bits_per_row ||
            jbig.Yd == 0 || jbig.Yd > rows_left_)
            return damaged("a JBIG image doesn't fit its page");
        image_ = *header;
        coded_size_ = 0;
        place_ = place::in_image;
        return true;
    }

    // Copies the data so far into the buffer, which is null after a cancel.
    buffer_owner with_data(buffer_owner buffer) const
    {
        if (buffer && coded_size_ > 0)
            std::ranges::copy(bytes_of(coded_).first(coded_size_), bytes_of(buffer).begin());
        return buffer;
    }

    bool add_data(zj_chunk &chunk)
    {
        const std::uint32_t size = chunk.data_size;
        chunk.data_size = 0;
        // The images of a page share one allowance of 24 MiB. It also ensures that the needed size
        // fits the largest buffer, and that doubling it stays within 32 bits.
        if (size > bytes_left_)
            return damaged("a page has too much data");
        bytes_left_ -= size;
        std::uint32_t needed = coded_size_ + size;
        if (!coded_ || needed > bytes_of(coded_).size()) {
            // Doubling keeps the copying rare. With chunks of 100 KiB, the first asks for 200 KiB,
            // the second fits, and the third needs 300 and asks for 600. The old buffer must last
            // until its bytes are copied, so both exist for a moment.
            coded_ = with_data(
                job_.work_buffer(std::clamp(2 * needed, first_buffer_size, most_coded_bytes)));
            if (!coded_)
                return false;
        }
        // If the read fails, the size already counts bytes that never came; parse() then gives up,
        // so they aren't used.
        const std::span<std::uint8_t> target = bytes_of(coded_).subspan(coded_size_, size);
        coded_size_ = needed;
        return job_.input().read(target);
    }

    bool end_image()
    {
        if (coded_size_ == 0)
            return damaged("a JBIG image has no data");
        // The data is copied once more, into a buffer of the size that the image really has, and
        // the larger work buffer is let go.
        buffer_owner band = with_data(job_.page_buffer(coded_size_));
        if (!band)
            return false;
        coded_.reset();
        const auto &jbig = image_.comp_details.jbig;
        // Must precede the sending, which derives is_last from it. For 1000 rows in images of 600
        // and 400, it goes to 400 and then to 0.
        rows_left_ -= jbig.Yd;
        // The row is rounded down to whole dots: 9601 bits at 2 bits a dot become 9600. release()
        // gives up the ownership of the band, so it isn't freed here.
        print_plane_send_data(
            page_.get(), COLOR_BLACK,
            {.bits_per_row = jbig.XD / geometry_.bits_per_dot * geometry_.bits_per_dot,
             .rows = jbig.Yd,
             .bits_per_pixel = geometry_.bits_per_dot},
            {.buffer = band.release(),
             .bytes = coded_size_,
             .type = PLANAR_K,
             .is_last = rows_left_ == 0,
             .compression = image_});
        place_ = place::in_page;
        return true;
    }

    parser_job &job_;
    place place_ = place::between_pages;
    zj_items document_items_;

    page_owner page_;
    page_geometry geometry_{};
    std::uint32_t rows_left_ = 0;
    std::uint32_t bytes_left_ = 0;  // that the page may still take

    compression_info_t image_;
    // Empty between images, as end_image() resets it; start_image() only has to clear the size.
    buffer_owner coded_;  // grows while the image's data comes
    std::uint32_t coded_size_ = 0;
};

}  // namespace

bool zj_parse_document(parser_job &job)
{
    // Each document gets a fresh object, so no items or place carry over. If parsing stops within
    // a page, page_ and coded_ are cleaned up by their owners' destructors.
    return zj_document{job}.parse();
}
