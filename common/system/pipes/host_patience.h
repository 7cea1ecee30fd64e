// host_patience.h: how long the printer waits for a host that holds a place which others may want:
// a connection, the way to the parsers, the scanner.
//
// Whoever gives such a place to a host keeps a host_wait for it. It counts only the time for which
// the printer has waited, not what it needed itself. Data that move make up for waiting, in either
// direction, with two seconds for each kilobyte; and the count begins anew when a page, a document
// or a request is complete, and with whatever comes while nobody else wants the place. So a host
// may pause, or be slow, but none keeps a place with a byte now and then. When a place is wanted,
// the host goes first that loses least, and among equals the one that has been waited for longest.
#pragma once

#include <cstddef>
#include <cstdint>

// What counts as a pause. A host that just answers or goes on is quicker.
constexpr std::uint32_t host_pause_ticks = 50;

enum class host_stage : std::uint8_t {
    // Of a web client:
    before_request,  // it has begun a connection, or a request's header
    in_request,      // it sends one, or takes the answer
    after_answer,    // it may ask again, and loses nothing otherwise
    before_job,      // the same, but CUPS would lose the job that it has just announced

    before_document,  // its job or its request is still without one
    in_document,      // more has to come
    may_go_on,        // what has come may be all
    after_data,       // it was all, and the next may be another program's
    asks_scanner,     // now and then, and has no job
    has_scanner,      // and its user may be looking at a preview
};

struct host_patience {
    std::uint32_t alone;   // ticks, while nobody else wants the place
    std::uint32_t wanted;  // when somebody does
};

// The I/O time-out, which is a setting: 15 s by default.
std::uint32_t host_io_timeout_ticks();
host_patience host_patience_in(host_stage stage);

// One thread at a time changes it; any may ask.
class host_wait {
public:
    host_wait() = default;
    explicit host_wait(host_stage first) : stage{first} {}

    // From now on the printer has nothing to do until the host sends, or takes, something.
    void begin() { count(true); }
    void end() { count(false); }
    void count_moved(std::size_t bytes);
    void begin_anew();
    // The same, with another stage.
    void enter(host_stage new_stage);

    std::uint32_t ticks() const;
    // For how long the printer may still wait while nobody else wants the place.
    std::uint32_t ticks_left() const;
    // Whether it has waited for too long if somebody does. A wait that ended a moment ago counts
    // too, since the next one may follow at once.
    bool is_in_the_way() const;

    host_stage stage = host_stage::may_go_on;

private:
    void count(bool goes_on_waiting);

    bool is_waiting_ = false;
    std::uint32_t waited_ = 0;   // until the last count
    std::uint32_t counted_ = 0;  // when that was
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
