// host_patience.h: how long the printer waits for a host that holds a place which others may want:
// a connection, the way to the parsers, the scanner.
//
// Whoever gives such a place to a host keeps a host_wait for it. It counts only the time for which
// the printer has waited, not what it needed itself. Data that move make up for waiting, in either
// direction, with two seconds for each kilobyte; and the count begins anew when something is
// complete: a question with its answer, a page, a document. So a host may pause, or be slow, but
// none keeps a place with a byte now and then. When a place is wanted, the host that has been
// waited for longest goes first.
#pragma once

#include <cstddef>
#include <cstdint>

// What counts as a pause. A host that just answers or goes on is quicker.
constexpr std::uint32_t host_pause_ticks = 50;
// Stand for the I/O time-out, which is a setting: 15 s by default.
constexpr std::uint32_t host_io_timeout = 0xFFFFFFFF;
constexpr std::uint32_t host_io_timeout_twice = 0xFFFFFFFE;

enum class host_stage : std::uint8_t {
    // Of a web client:
    before_request,  // its connection has just begun
    in_request,      // it sends one, or takes the answer
    after_answer,    // it may ask again, and loses nothing otherwise
    before_job,      // the same, but CUPS would lose the job that it has just announced

    before_document,   // its job or its request is still without one
    unknown_language,  // too few bytes have come to tell
    in_document,       // more has to come
    may_go_on,         // what has come may be all
    between_jobs,      // on a connection of its own
    after_data,        // the same where all programs of the host share one
    sending_nonsense,  // which no parser knows
    asks_scanner,      // now and then, and has no job
    has_scanner,       // and its user may be looking at a preview
};

struct host_patience {
    std::uint32_t alone;   // ticks, while nobody else wants the place
    std::uint32_t wanted;  // when somebody does
};

constexpr host_patience host_patience_table[] = {
    /* before_request   */ {1000, 0},
    /* in_request       */ {host_io_timeout_twice, 1000},
    /* after_answer     */ {3000, 0},
    /* before_job       */ {3000, 300},
    /* before_document  */ {30'000, 1000},
    /* unknown_language */ {host_io_timeout, 200},
    /* in_document      */ {30'000, host_io_timeout},
    /* may_go_on        */ {host_io_timeout, host_io_timeout},
    /* between_jobs     */ {host_io_timeout, host_pause_ticks},
    /* after_data       */ {host_pause_ticks, host_pause_ticks},
    /* sending_nonsense */ {host_io_timeout, 0},
    /* asks_scanner     */ {12'000, host_pause_ticks},
    /* has_scanner      */ {12'000, 12'000},
};

std::uint32_t host_io_timeout_ticks();
// The table's line, with the I/O time-out as it is set.
host_patience host_patience_in(host_stage stage);

// One thread at a time changes it; any may ask.
class host_wait {
public:
    host_wait() = default;
    explicit host_wait(host_stage first) : stage{first} {}

    // From now on the printer has nothing to do until the host sends, or takes, something. Returns
    // false when it has been waiting already.
    bool begin();
    void end();
    void count_moved(std::size_t bytes);
    void begin_anew();
    // The same, with another stage.
    void enter(host_stage new_stage);

    std::uint32_t ticks() const;
    bool is_too_long(bool is_wanted) const;
    // For how long the printer may still wait while nobody else wants the place.
    std::uint32_t ticks_left() const;
    // Whether the printer waits, or did a moment ago.
    bool is_awaited() const;

    host_stage stage = host_stage::unknown_language;

private:
    bool is_waiting_ = false;
    // While it waits: when it would have begun without a break. Otherwise when it ended.
    std::uint32_t since_ = 0;
    std::uint32_t waited_ = 0;  // in the waits that have ended
    std::size_t spare_bytes_ = 0;
};

// --- the way to the parsers, which all print jobs share

// `has_waiting_jobs` is asked while a host pauses. It must not wait, and needs no lock to look at
// memory, since nothing preempts it meanwhile.
void printer_register_queue(bool (*has_waiting_jobs)());
// Somebody has asked for the printer in vain, and may come again.
void printer_want();

// Whether somebody else wants the printer, or has wanted it in the last `ticks`.
bool printer_is_wanted(std::uint32_t ticks = 0);
// Whether the host that has the printer must leave it, since it has been silent for too long.
bool printer_gives_up(const host_wait &host);
