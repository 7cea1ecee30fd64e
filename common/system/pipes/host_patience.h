// host_patience.h: how long the printer waits for a host that holds a place which others may want:
// a connection, the way to the parsers, the scanner.
//
// Whoever gives such a place to a host keeps a host_wait for it. It counts only the time for which
// the printer has waited, not what it needed itself. The count begins anew when a page, a document
// or a request is complete, and with whatever comes while nobody else wants the place; otherwise
// data make up for waiting, in either direction. So a host may pause, or be slow, but none keeps
// others out with a byte now and then. When a place is wanted, the host goes first that loses
// least, and among equals the one that has been waited for longest.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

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
    until_closed,     // the same, but the connection's end would tell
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

// What hosts can have, and who else wants it.
class host_place {
public:
    // `has_waiting_hosts` is asked while a host pauses. It must not wait, and needs no lock to look
    // at memory, since nothing preempts it meanwhile.
    void watch(bool (*has_waiting_hosts)());
    // Somebody has asked for it in vain, and may come again.
    void want();
    // Whether somebody else wants it, or has wanted it in the last `ticks`. Somebody who has asked
    // in vain is taken to want it for the I/O time-out.
    bool is_wanted(std::uint32_t ticks = 0) const;

private:
    friend class host_wait;

    std::array<bool (*)(), 4> queues_{};
    std::optional<std::uint32_t> last_wanted_;  // in vain
    std::uint32_t patience_ = 1;                // in documents, times the usual
};

namespace host_places {
inline host_place web_connection, print_connection, scan_connection, printer, scanner;
inline host_place its_own;  // what nobody else can want
}  // namespace host_places

// One thread at a time changes it; any may ask.
class host_wait {
public:
    host_wait() = default;
    explicit host_wait(host_stage first) : stage_{first} {}

    // From now on the printer has nothing to do until the host sends, or takes, something.
    void begin() { count(true); }
    void end() { count(false); }
    // It has sent so many, or taken so many.
    void count_came(std::size_t bytes);
    void count_taken(std::size_t bytes);
    void begin_anew();
    // The same, with another stage.
    void enter(host_stage stage);
    // The count goes on.
    void set_stage(host_stage stage) { stage_ = stage; }
    void hold(host_place &place) { place_ = &place; }
    bool holds(const host_place &place) const { return place_ == &place; }

    // For how long the printer has waited, less what data have made up for.
    std::uint32_t ticks() const;
    // For how long the printer may still wait while nobody else wants the place.
    std::uint32_t ticks_left() const;
    // Whether it has waited for too long if somebody does. A wait that ended a moment ago counts
    // too, since the next one may follow at once.
    bool is_in_the_way() const;
    // Whether it loses its place now, since it has been silent for too long.
    bool must_leave() const;
    // It will send its document again, and pause in the same place. So the next host may pause for
    // twice as long in its document, and so on, until a minute was in vain, too.
    void send_away();

    host_stage stage() const { return stage_; }
    // How long it was silent before more came, when all could have come before that.
    std::uint32_t pause_at_end() const { return pause_at_end_; }

private:
    void count(bool goes_on_waiting);
    host_patience patience() const;

    host_place *place_ = &host_places::its_own;
    host_stage stage_ = host_stage::may_go_on;
    bool is_waiting_ = false;
    std::uint32_t pause_at_end_ = 0;
    std::uint32_t waited_ = 0;   // until the last count
    std::uint32_t counted_ = 0;  // when that was
};
