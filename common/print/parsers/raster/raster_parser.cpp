#include "common/print/parsers/raster/raster_parser.h"

#include <algorithm>

#include "common/base/debug/dbg.h"
#include "common/base/debug/memlog.h"
#include "common/print/parsers/jpeg/jpeg_parser.h"
#include "common/print/parsers/raster/raster_headers.h"
#include "common/print/parsers/raster/raster_rows.h"
#include "common/print/parsers/support/print_parser.h"

int unirast_last_job_aborted = 0;

namespace {

struct raster_kind {
    std::string_view signature;
    std::string_view start;  // of a document that doesn't say how many pages it has
    bool is_urf;
    bool is_big_endian;
    bool is_compressed;
};

constexpr raster_kind kinds[] = {
    {.signature = "UNIRAST",
     .start = {"UNIRAST\0\0\0\0\0", 12},
     .is_urf = true,
     .is_big_endian = true,
     .is_compressed = true},
    {.signature = "RaS2", .start = "RaS2", .is_big_endian = true, .is_compressed = true},
    {.signature = "2SaR", .start = "2SaR", .is_compressed = true},
    {.signature = "RaS3", .start = "RaS3", .is_big_endian = true},
    {.signature = "3SaR", .start = "3SaR"},
};

// Whatever name PJL has entered, the signature decides.
constexpr parser_language languages[] = {
    {"URF", kinds[0].signature},
    {"PWG", kinds[1].signature, cups_begins_document},
    {"PWG", kinds[2].signature, cups_begins_document},
    {"PWG", kinds[3].signature, cups_begins_document},
    {"PWG", kinds[4].signature, cups_begins_document},
    // Its signature is short, so it begins no document within other data, which may hold previews.
    {"JPG", jpeg_signature},
};

constexpr std::size_t urf_preamble_size = 5;  // after the signature
constexpr std::string_view pwg_name = "PwgRaster";
constexpr std::uint32_t pages_unknown = 0;
constexpr std::uint32_t pages_unknown_too = 0xFFFFFFFF;

bool print_page(parser_job &job, const raster_kind &kind)
{
    byte_span header = job.input().take(kind.is_urf ? urf_header_size : cups_header_size);
    if (header.empty())
        return false;
    std::optional<raster_page> page = kind.is_urf
                                          ? urf_read_header(job, header)
                                          : cups_read_header(job, header, kind.is_big_endian);
    if (!page)
        return false;
    page_layout layout = layout_host_page(page->size, page->image, job.ticket());
    if (layout.visible().is_empty())
        return job.fail(print_end_unsupported, "a page lies outside the printable area");

    page_feeder feeder{job, job.new_page(page->copies), page->format, page->pixels, layout};
    if (!raster_read_rows(job, *page, kind.is_compressed, feeder))
        return false;
    feeder.finish();
    return true;
}

// What may stand behind a document, such as a newline, and begins no page. URF pages begin with
// their depth, in whole bytes (a space would be that of CMYK, which can't be printed), and those of
// CUPS raster with a name, which may be empty. In PWG raster it is always the same.
bool is_padding(const raster_kind &kind, bool is_pwg, std::uint8_t byte)
{
    if (byte > ' ' || byte == universal_exit_language[0])
        return false;
    if (kind.is_urf) {
        const bool is_depth = byte == 8 || byte == 16 || byte == 24;
        return !is_depth;
    }
    return is_pwg || byte != 0;
}

// Returns whether something else has come: another page or job, or damaged data. However much
// padding there is, no more is skipped than the buffer holds.
bool skip_padding(parser_input &input, const raster_kind &kind, bool is_pwg)
{
    auto is_skipped = [&](std::uint8_t byte) { return is_padding(kind, is_pwg, byte); };
    const byte_span arrived = input.peek_arrived();
    const auto count = std::ranges::find_if_not(arrived, is_skipped) - arrived.begin();
    input.skip(static_cast<std::uint32_t>(count));
    return input.has_more() && !is_skipped(input.peek(1)[0]);
}

// Whether a page follows, and not text, such as a banner. The second byte of a URF page is a small
// number.
bool may_be_page(parser_input &input, const raster_kind &kind, bool is_pwg)
{
    if (kind.is_urf)
        return input.peek(2).back() < ' ';
    return !is_pwg || input.starts_with(pwg_name);
}

// Nothing marks the last page: the document ends where the data does, or another job begins. A
// count of pages is only used to tell a document that was cut short, and to spare a host that keeps
// its connection the wait for the I/O time-out.
bool print_pages(parser_job &job, const raster_kind &kind, std::uint32_t announced)
{
    parser_input &input = job.input();
    const bool is_pwg = input.starts_with(pwg_name);
    bool may_be_over = false;
    bool must_go_on = true;
    for (std::uint32_t pages = 0;; ++pages) {
        may_be_over = pages > 0 && pages >= announced;
        must_go_on = !may_be_over || job.ticket().end_is_marked;
        if (must_go_on)
            input.enter(host_stage::in_document);
        else
            input.enter_end(kind.start);

        const bool has_all = may_be_over && announced != pages_unknown;
        if (has_all && !input.comes_soon())
            break;
        const bool data_has_ended = input.peek(1).empty();
        if (data_has_ended)
            break;
        if (may_be_over && !skip_padding(input, kind, is_pwg))
            break;
        if (!must_go_on && !may_be_page(input, kind, is_pwg))
            break;
        if (job.next_job_follows())
            break;

        input.enter(host_stage::in_document);
        if (!print_page(job, kind))
            return false;
    }
    const bool was_cut_short = must_go_on && input.end() == input_end::timed_out;
    return may_be_over && !was_cut_short && input.end() != input_end::stopped;
}

bool print_raster(parser_job &job)
{
    auto kind = std::ranges::find_if(
        kinds, [&](const raster_kind &kind) { return job.input().accept(kind.signature); });
    if (kind == std::end(kinds))
        return job.fail(print_end_unsupported, "the signature is missing");
    if (!kind->is_urf)
        return print_pages(job, *kind, pages_unknown);

    byte_reader preamble{job.input().take(urf_preamble_size)};
    preamble.skip(1);
    std::uint32_t pages = preamble.be32();
    return !preamble.failed() &&
           print_pages(job, *kind, pages == pages_unknown_too ? pages_unknown : pages);
}

bool parse_document(parser_job &job)
{
    unirast_last_job_aborted = 0;
    bool is_complete =
        job.input().starts_with(jpeg_signature) ? jpeg_print_picture(job) : print_raster(job);
    unirast_last_job_aborted = !is_complete;
    return is_complete;
}

constexpr print_parser_definition definition{
    .identity = {.thread_name = "unirast_parser",
                 .queue_name = "unirast_queue",
                 .module = URFPARSERID,
                 .languages = languages},
    .log_prefix = "Raster or JPEG",
    .resource = resource_urf_parser,
    .job_type = ejob_PrintIO,
    .doc_type = e_DOCUMENT,
    .parse = parse_document,
};

print_parser parser;

}  // namespace

void urf_parser_init()
{
    logger_memlog_printf("URF: Init\n");
    parser.start(definition);
}
