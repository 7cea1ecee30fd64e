#include "common/system/pipes/printer_turns.h"

#include <algorithm>
#include <vector>

#include "common/system/pipes/host_patience.h"
#include "kits/kernel/kernel.h"

namespace {

// A computer may need so long to render the next file of its job.
constexpr std::uint32_t rendering_ticks = 300;

// CUPS sends a job's cover sheet, files and copies as PJL jobs of their own. If more than this
// follow each other at once, they are taken for separate jobs of a print server.
constexpr unsigned most_parts = 10;

struct {
    const printer_turn *current = nullptr;      // who has the printer
    std::vector<const printer_turn *> waiting;  // in the order of their documents
    // Of the last connection that had the printer: when it ended, and its `waits_since_`.
    std::uint32_t last_end = 0;
    std::uint32_t last_waits_since = 0;
} turns;

}  // namespace

void printer_turn::wait()
{
    waits_since_ = tx_time_get();
    // IPP's next job, and LPD's next file, have waited for as long as the one before.
    if (turns.current && !has_printer() && waits_since_ - turns.last_end < host_pause_ticks)
        waits_since_ = turns.last_waits_since;
    turns.waiting.push_back(this);
}

bool printer_turn::is_next() const
{
    return turns.current ? has_printer() : turns.waiting.front() == this;
}

void printer_turn::begin()
{
    std::erase(turns.waiting, this);
    turns.current = this;
}

bool printer_turn::has_printer() const
{
    return turns.current == this;
}

void printer_turn::end_document(std::uint32_t pause)
{
    const std::uint32_t now = tx_time_get(), io_timeout = host_io_timeout_ticks();
    auto has_waited = [=](const printer_turn *turn) {
        return now - turn->waits_since_ >= io_timeout;
    };
    job_.paused += pause;
    if (pause >= rendering_ticks &&
        (job_.paused >= io_timeout || std::ranges::any_of(turns.waiting, has_waited)))
        give_up();
    job_.last_document = now;
}

// It has paused for long enough, however short the time-out.
void printer_turn::end_document_in_silence()
{
    end_document(std::max(host_io_timeout_ticks(), rendering_ticks));
}

void printer_turn::take_commands()
{
    waits_since_ = tx_time_get();
}

void printer_turn::check_pause()
{
    if (tx_time_get() - job_.last_document >= host_pause_ticks)
        give_up();
}

void printer_turn::give_up()
{
    if (has_printer())
        turns.current = nullptr;
}

void printer_turn::leave()
{
    if (!has_printer())
        return;
    turns.current = nullptr;
    turns.last_end = tx_time_get();
    turns.last_waits_since = waits_since_;
}

void printer_turn::forget_job()
{
    job_ = {};
}

void printer_turn::end_job(bool all_come_from_one_host)
{
    const unsigned parts = job_.parts_before + 1;
    const bool may_go_on = parts < most_parts || all_come_from_one_host;
    const bool goes_on = may_go_on && job_.paused < rendering_ticks;
    job_ = {.last_document = goes_on ? job_.last_document : 0, .parts_before = parts};
}

bool printer_turn::is_wanted()
{
    return !turns.waiting.empty();
}
