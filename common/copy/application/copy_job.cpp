/*
 * Prints a scan while it is still coming in. The grant yields a plan and starts the scanner; the
 * first page size opens the print job, and the rows of a page pass through the band cutter into
 * the page's black plane. After each pass the copy goes on, waits for the user or ends. Memory is
 * shared with the pages being printed, so a shortage is reported and waited out before the copy
 * gives up. ended() releases whatever an unfinished copy still holds.
 */
#include "common/copy/application/copy_job.h"

#include <utility>

#include "common/base/memory/mlimiter.h"
#include "common/copy/application/copy_log.h"
#include "common/copy/settings/copy_conf.h"
#include "common/pages/job/print_job_info.h"
#include "common/print/engine/engine.h"
#include "common/print/manager/job_mgr.h"
#include "common/print/manager/print_memory.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/mechanism/smech.h"

namespace {

// Below this much memory for pages, the copier says that it has to wait.
constexpr std::uint32_t enough_print_memory = 3 * MiB;

// An ID card decides first; the 2in1 layout counts only for other kinds of copy.
smech_copy_layout layout_on_glass(const copied_page &copied)
{
    if (copied.kind == copy_kind_id_card)
        return smech_id_half_page;
    return copied.layout == copy_layout_2in1 ? smech_two_in_one : smech_plain;
}

// When the engine may begin to warm up: so that it is ready when the page is.
enum class warm_up { at_once, halfway, never };

void tell_engine(std::uint32_t type, PAGE_DATA *request)
{
    MESSAGE message{.msgType = type, .param2 = resource_copy, .param3 = request};
    router_send_msg(ENGINEID, &message);
}

// A sheet with several images, or a poster, gets no early warm-up. Otherwise the quality decides:
// draft warms up at once, a bill never, and a quality not listed halfway down the page.
warm_up warm_up_for(const copy_plan &plan)
{
    if (plan.has_several_images() || plan.copied.poster != copy_poster_none)
        return warm_up::never;
    switch (plan.copied.quality) {
    case copy_quality_draft:
    case copy_quality_fax_text:
    case copy_quality_fax_mixed:
    case copy_quality_auto:
        return warm_up::at_once;
    case copy_quality_id_card:
    case copy_quality_bill:
        return warm_up::never;
    default:
        return warm_up::halfway;
    }
}

}  // namespace

copy_job::copy_job(void (*tell)(copyapp_event event, std::uint32_t value),
                   copy_choice (*on_begin)(bool to_host), void (*on_end)())
    : scan_client{COPYAPPID, resource_copy}, tell_{tell}, on_begin_{on_begin}, on_end_{on_end}
{
    print_job_info_create(&pipe_);
}

// --- the scan begins

void copy_job::granted(const job_resources &grant)
{
    destination_ = grant.destination;
    to_host_ = grant.JobResources->job_type == ejob_CopyToHost;
    // The plan comes before the steps below, which read it.
    plan_ = copy_make_plan(on_begin_(to_host_));
    waits_for_user_ = memory_is_low_ = engine_is_told_ = scans_backs_ = is_interrupted_ = false;
    images_done_ = sheet_ = originals_ = 0;
    smech_set_copy_layout(layout_on_glass(plan_.copied));
    tell_(copyapp_copying, sheet_);
    if (plan_.copied.from_feeder)
        tell_(copyapp_from_feeder, sheet_);
    else if (warm_up_for(plan_) == warm_up::at_once)
        warm_engine_up();
    // A copy from the glass may have warned the engine by now. One from the feeder does so in
    // page_size() at the earliest.
    wait_for_self_test();
    scanvar *settings = copy_make_scanvar(plan_);
    if (!settings)
        report_low_memory();
    start(settings);  // without any, the job ends
}

void copy_job::page_size(const scan_page_size &size)
{
    // 2200 rows become 2176, which is 34 bands; 2210 become 2240, which is 35.
    size_ = size;
    // The length of these pages is rounded to whole bands.
    if (plan_.copied.from_feeder || plan_.copied.poster != copy_poster_none)
        size_.rows = copy_round_to_bands(size.rows);
    if (warm_up_for(plan_) == warm_up::at_once)
        warm_engine_up();
    // A later page or pass finds the job open and adds to it.
    if (!print_job_)
        start_printing();
}

void copy_job::start_printing()
{
    // Stopped again in end_copy() or ended(), whichever lets go of the print job.
    mlimiter_start(print_mlimiter());
    print_job_ = print_job_create(print_mlimiter(), &pipe_);
    print_job_set_doc_type(print_job_, e_COPYPAGE);
    print_job_set_collate(print_job_, plan_.collate);
    print_job_set_copies(print_job_, plan_.copies);
    print_job_start(print_job_, destination_);
}

// --- a page

void copy_job::page_begins()
{
    // With two images on a sheet, originals 1 and 2 count as sheet 1, and original 3 opens sheet
    // 2. A clone fills its sheet from one original, so each page counts.
    if (!plan_.has_several_images() || plan_.copied.is_clone() || images_done_ == 0)
        ++sheet_;
    tell_(copyapp_page, sheet_);
    print_page_ = print_page_create(print_job_);
    fill_page(print_page_data(print_page_));
    print_page_start(print_page_);
    print_plane_start(print_page_, COLOR_BLACK);
    bands_.emplace(
        size_.bytes_per_row(), size_.rows,
        [this](std::uint8_t *band, std::uint32_t rows, bool is_last) {
            send_band(band, rows, is_last);
        },
        [this] { return wait_for_memory(); });
    // Only a warning: the page goes on, and wait_for_memory() deals with a real shortage.
    if (!print_memory_has_left(enough_print_memory)) {
        COPY_LOG(1, "printmem low:%d\n", print_mlimiter_get_available());
        report_low_memory();
    }
}

void copy_job::fill_page(PAGE_DATA &page) const
{
    page.VIDEO_BPP = static_cast<std::uint16_t>(size_.bits_per_pixel);
    page.RESOLUTION_X = page.RESOLUTION_Y = static_cast<std::uint16_t>(plan_.print_dpi);
    // In bits, padding included: 2560 padded pixels of 8 bits give 20480. VIDEO_X holds the width
    // without padding.
    page.RASTER_X = size_.padded_pixels * size_.bits_per_pixel;
    page.RASTER_Y = page.VIDEO_Y = size_.rows;
    page.VIDEO_X = page.image_width = size_.pixels;
    page.media_size = plan_.paper;
    page.media_type = plan_.paper_type;
    page.density = plan_.density;
    page.copies = plan_.copies;
    page.copied = plan_.copied;
    media_dims sheet = plan_.sheet_dots();
    page.nup = {.down_first = plan_.down_first,
                .images = static_cast<std::uint16_t>(plan_.images),
                .id_card_layout =
                    plan_.copied.kind == copy_kind_id_card ? id_card_side : id_card_none,
                .sheet_width = sheet.width,
                .sheet_height = sheet.height};
}

void copy_job::rows(scan_rows rows)
{
    // Rows have arrived, so the time waited in vain starts from zero.
    vain_wait_ticks_ = 0;
    if (!bands_->take(rows.data, rows.rows, rows.last)) {
        COPY_LOG(1, "\n$$$$$$$joint no memory\n");
        return give_up();
    }
    // Of 3300 rows, more than 1650 must have come.
    bool is_halfway = bands_->rows_taken() > size_.rows / 2;
    if (is_halfway && warm_up_for(plan_) == warm_up::halfway)
        warm_engine_up();
}

void copy_job::send_band(std::uint8_t *band, std::uint32_t rows, bool is_last)
{
    const std::uint32_t bytes = rows * size_.bytes_per_row();
    BigBuffer *buffer = big_buffer_create(band, static_cast<std::int32_t>(bytes));
    // Without a buffer the band still belongs to this method, which has to free it.
    if (!buffer) {
        mem_free(band);
        return give_up();
    }
    print_plane_send_data(print_page_, COLOR_BLACK,
                          {.bits_per_row = size_.padded_pixels * size_.bits_per_pixel,
                           .rows = rows,
                           .bits_per_pixel = size_.bits_per_pixel},
                          {.buffer = buffer,
                           .bytes = bytes,
                           .type = plan_.is_color ? PACKED_RGB : GREY_LUMINANCE,
                           .is_last = is_last,
                           .dpi = plan_.print_dpi});
}

void copy_job::page_ends()
{
    ++originals_;
    ++images_done_;
    // A full sheet sets the count to 0, which wants_more() reads as no sheet open.
    if (images_done_ == plan_.images || plan_.copied.is_clone())
        images_done_ = 0;
    // The band cutter sends into print_page_, so it goes before the page is freed.
    bands_.reset();
    print_plane_end(print_page_, COLOR_BLACK);
    print_page_end(print_page_);
    print_page_free(std::exchange(print_page_, nullptr));
}

// --- between two scans, and the end

bool copy_job::wants_more() const
{
    // The feeder never waits for a missing image: three originals at two to a sheet leave the last
    // sheet half filled. On the glass the user is asked for the next one.
    bool sheet_is_open = images_done_ != 0 && !plan_.copied.from_feeder;
    return sheet_is_open || (plan_.turns_documents && !scans_backs_);
}

void copy_job::pass_ended()
{
    count_scans();
    if (!wants_more()) {
        end_copy();
    } else if (to_host_ && images_done_ != 0) {
        start_again();  // the host's program says what lies on the glass
    } else {
        waits_for_user_ = true;
        tell_(copyapp_needs_user, sheet_);
    }
}

void copy_job::user_has_answered(copy_answer answer)
{
    if (!waits_for_user_) {
        COPY_LOG(2, "not wating for input, leaving...\n");
        return;
    }
    // Next with an empty feeder asks again and keeps waiting.
    if (answer == copy_answer_next && plan_.copied.from_feeder && !adf_get_paper_present()) {
        tell_(copyapp_needs_user, sheet_);
        return;
    }
    waits_for_user_ = false;
    tell_(copyapp_copying, sheet_);
    if (answer == copy_answer_next) {
        // When documents are turned, this answer means that the backs lie ready. Noting it keeps
        // wants_more() from asking for them twice.
        if (plan_.turns_documents) {
            scans_backs_ = true;
            print_job_pause_for_backs(print_job_);
        }
        start_again();
    } else {
        end_copy();
    }
}

void copy_job::count_scans()
{
    if (originals_ != 0) {
        if (plan_.copied.from_feeder)
            copyapp_count_copy_scans(0, originals_);
        else
            copyapp_count_copy_scans(originals_, 0);
    }
    // Cleared so that ended() doesn't count the same originals again.
    originals_ = 0;
}

// The modules after this one end with the print job. Without one, only a cancel reaches them.
void copy_job::end_copy()
{
    if (!print_job_)
        return cancel();
    // The pointer is emptied as the job is handed over, so ended() won't free it.
    print_job_end(std::exchange(print_job_, nullptr));
    mlimiter_stop(print_mlimiter());
    finish();
}

void copy_job::ended(scan_end how)
{
    COPY_LOG(2, "copy job ended: %d\n", static_cast<int>(how));
    count_scans();
    bands_.reset();
    if (print_page_)
        print_page_free(std::exchange(print_page_, nullptr));
    // The generators have got the cancel themselves.
    if (print_job_) {
        print_job_free(std::exchange(print_job_, nullptr));
        mlimiter_stop(print_mlimiter());
    }
    // Takes back the early warning, if one was noted, as no sheet may follow.
    if (how != scan_end::completed && engine_is_told_)
        tell_engine(MSG_PREPRINT_CANCEL, nullptr);
    waits_for_user_ = memory_is_low_ = false;
    smech_set_copy_layout(smech_plain);
    on_end_();
    tell_(copyapp_ended, sheet_);
}

// --- memory, and the engine

void copy_job::report_low_memory()
{
    memory_is_low_ = true;
    tell_(copyapp_memory_low, sheet_);
}

// Ends the copy for want of memory, unless it is being cancelled anyway.
void copy_job::give_up()
{
    // A cancel under way also makes the wait for memory fail; that is no shortage to report.
    if (is_interrupted_)
        return;
    report_low_memory();
    fail(SCANERR_OUT_OF_MEMORY);
}

// Sheets give memory back when they are printed, however long it takes until somebody brings paper
// or clears a jam. While the job manager holds none, only a short wait is worth it: the last one
// may be on its way there, and the pages of another scan on theirs to a client.
bool copy_job::wait_for_memory()
{
    constexpr std::uint32_t ticks_between_tries = 10, longest_vain_wait = 20 * TX_TICKS_PER_SECOND;
    // Only tries made while no pages are held add up. At 100 ticks a second the limit is 2000, and
    // the 201st such try in a row gives up.
    vain_wait_ticks_ = job_mgr_holds_pages() ? 0 : vain_wait_ticks_ + ticks_between_tries;
    if (is_interrupted_ || vain_wait_ticks_ > longest_vain_wait)
        return false;
    // Reported once for each shortage, not at every try.
    if (!memory_is_low_)
        report_low_memory();
    tx_thread_sleep(ticks_between_tries);
    return true;
}

void copy_job::check_memory()
{
    // Takes the warning back only when the full 3 MiB are free again, the same mark that raises it
    // in page_begins().
    if (!memory_is_low_ || !print_memory_has_left(enough_print_memory))
        return;
    memory_is_low_ = false;
    tell_(copyapp_copying, sheet_);
}

// Asks the engine to be ready for the first sheet, once for each copy.
void copy_job::warm_engine_up()
{
    if (to_host_ || engine_is_told_)
        return;
    // Set before the request is made, so a failure isn't tried again during this copy.
    engine_is_told_ = true;
    mlimiter_start(print_mlimiter());
    PAGE_DATA *request = page_data_create(print_mlimiter());
    mlimiter_stop(print_mlimiter());
    if (!request) {
        COPY_LOG(1, "[test]  e_AUTO note to engine to prprinting failure!!!\n");
        return;
    }
    request->density = plan_.density;
    request->media_size = plan_.paper;
    request->preprint_media_type = plan_.paper_type;
    request->preprint_tray = copy_usual_tray;
    tell_engine(MSG_PREPRINT, request);
}
