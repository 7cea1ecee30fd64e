#include "common/system/pipes/language_search.h"

#include <algorithm>
#include <utility>

#include "common/base/debug/dbg.h"
#include "common/files/archives/z_memory.h"

namespace {

// A page's header has a zero among its first bytes, before any line end. Text has no zeros.
constexpr std::size_t page_start_size = 64;

// The host gets no answer, so only the console can say why nothing prints. Padding between jobs
// isn't worth a line.
void report_unknown(std::string_view data)
{
    data = data.substr(0, data.find(universal_exit_language));
    if (std::ranges::any_of(data, [](unsigned char byte) { return byte > ' '; }))
        dbg_printf("[CMGR]data in an unknown format, flushing\n");
}

// Looks for the next job behind data that makes no sense, perhaps of a program that was stopped.
// Packets are counted from the beginning of the data that came last.
std::size_t find_new_job(connmgr_pipe &pipe)
{
    const std::string_view data = pipe.held.view();
    const std::size_t older = data.size() - std::min(data.size(), pipe.newest_size);
    const std::size_t at = connmgr_find_new_job(&pipe, data.substr(older), 0);
    return at == data.npos ? at : older + at;
}

}  // namespace

void language_search::begin(const connmgr_pipe &pipe)
{
    *this = {};
    may_be_gzip_ = pipe.finds_gzip;
}

void language_search::drop_padding(connmgr_pipe &pipe) const
{
    const std::string_view data = pipe.held.view();
    if (sought_ == sought_data::any_language || sought_ == sought_data::next_page)
        pipe.held.drop(std::min(data.find_first_not_of(" \t\r\n\f"), data.size()));
}

search_result language_search::look(connmgr_pipe &pipe, bool is_all)
{
    if (pipe.damaged) {
        pipe_recover(pipe);
        pass_over();
        return search_result::unknown;
    }
    const std::string_view data = pipe.held.view();
    if (data.empty())
        return search_result::needs_more;
    if (sought_ == sought_data::end_of_unknown || sought_ == sought_data::end_of_rest)
        return find_end(pipe);
    if (may_be_gzip_)
        return find_gzip(pipe, is_all);
    // The exit language may come instead of the document.
    if (sought_ == sought_data::given_language &&
        !universal_exit_language.starts_with(data.substr(0, universal_exit_language.size())))
        return is_all || parser_->can_begin(data) ? search_result::found
                                                  : search_result::needs_more;
    const auto parser = find_parser(pipe.type, data, is_all);
    if (!parser)
        return search_result::needs_more;
    if (*parser) {
        parser_ = *parser;
        return search_result::found;
    }
    if (data.starts_with(universal_exit_language)) {
        pipe.held.drop(universal_exit_language.size());
        sought_ = sought_data::any_language;
        return search_result::look_again;
    }
    if (universal_exit_language.starts_with(data) && !is_all)
        return search_result::needs_more;
    if (sought_ == sought_data::next_page)
        return find_next_page(pipe, is_all);
    report_unknown(data);
    sought_ = sought_data::end_of_unknown;
    find_end(pipe);  // before more is read: see newest_size
    return search_result::unknown;
}

search_result language_search::find_end(connmgr_pipe &pipe)
{
    const std::string_view data = pipe.held.view();
    std::size_t at = data.find(universal_exit_language);
    if (sought_ == sought_data::end_of_unknown)
        at = std::min(at, find_new_job(pipe));
    if (at != data.npos) {
        pipe.held.drop(at);
        sought_ = sought_data::any_language;
        return search_result::look_again;
    }
    // The last bytes may be the start of the exit language.
    std::size_t kept = std::min(data.size(), universal_exit_language.size() - 1);
    while (!universal_exit_language.starts_with(data.substr(data.size() - kept)))
        --kept;
    pipe.held.drop(data.size() - kept);
    return search_result::needs_more;
}

search_result language_search::find_gzip(connmgr_pipe &pipe, bool is_all)
{
    const std::string_view data = pipe.held.view();
    if (data.size() < gzip_start.size() && gzip_start.starts_with(data) && !is_all)
        return search_result::needs_more;
    may_be_gzip_ = false;
    if (!data.starts_with(gzip_start) || pipe_inflate(pipe))
        return search_result::look_again;
    pass_over();
    return search_result::unknown;
}

// If the next page comes, the start of a document is put before it.
search_result language_search::find_next_page(connmgr_pipe &pipe, bool is_all)
{
    const std::string_view data = pipe.held.view(), start = pipe.report.start_of_next;
    const std::size_t end = std::min(data.find_first_of("\r\n\033"), page_start_size);
    is_page_guessed_ = data.substr(0, end).find('\0') != data.npos;
    if (!is_page_guessed_ && data.size() < end && !is_all)
        return search_result::needs_more;
    sought_ = sought_data::any_language;
    if (is_page_guessed_)
        agPipeRewind(&pipe, start.data(), static_cast<std::uint32_t>(start.size()));
    return search_result::look_again;
}

void language_search::pass_over()
{
    sought_ = follows_job_ ? sought_data::end_of_rest : sought_data::end_of_unknown;
}

void language_search::end_long_pause()
{
    if (sought_ == sought_data::end_of_unknown)
        sought_ = sought_data::any_language;
}

bool language_search::go_on(connmgr_pipe &pipe)
{
    const parse_report &report = pipe.report;
    // If the guess was wrong and no page began, what follows is no rest of a job either.
    follows_job_ = !std::exchange(is_page_guessed_, false) || report.had_page;
    may_be_gzip_ = pipe.finds_gzip && !pipe.gzip;
    const bool was_refused =
        pipe.position == 0 && !report.next_parser && !parser_->signature().empty();
    if (was_refused)  // the parser would be given the same again
        pipe.held.drop(std::min<std::size_t>(pipe.held.view().size(), 1));
    if (was_refused || report.passes_over) {
        pass_over();
        return false;
    }
    sought_ = report.start_of_next.empty() ? sought_data::any_language : sought_data::next_page;
    if (report.next_parser) {
        sought_ = sought_data::given_language;
        parser_ = report.next_parser;
    }
    return true;
}
