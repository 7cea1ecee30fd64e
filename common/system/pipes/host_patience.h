// host_patience.h: how long the printer waits for a host that holds a place which others may want:
// a connection, the way to the parsers, the scanner.
//
// Whoever gives such a place to a host keeps a host_wait for it, which counts for how long the
// printer has waited for the host. The count begins anew when a page, a document or a request is
// complete, and with whatever comes while nobody else wants the place. Otherwise the data that the
// host sends or takes lower it, by their size. So a host may pause, or be slow, but none keeps
// others out with a byte now and then. When a place is wanted, the host that loses least has to
// leave, and among equals the one that has been waited for longest.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

// What counts as a pause. A host that just answers or goes on is quicker.
constexpr std::uint32_t host_pause_ticks = 50;

enum class host_stage : std::uint8_t {
    // Stages of a web client:
    before_request,  // it has begun a connection, or a request's header
    in_request,      // it sends one, or takes the answer
    after_answer,    // it may ask again, and loses nothing otherwise
    before_job,      // the same, but CUPS would lose the job that it has just announced

    before_document,  // its job or its request is still without one
    in_document,      // more has to come
    may_go_on,        // what has come may be all
    until_closed,     // the same, but the connection's end would tell
    after_data,       // it was all, and the next may be another program's
    asks_scanner,     // it asks for the scanner's state now and then, and has no job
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
    // `has_waiting_hosts` is asked whenever a host pauses or sends data. It must not wait, and
    // needs no lock to look at memory, since nothing preempts it meanwhile.
    void watch(bool (*has_waiting_hosts)());
    // Somebody has asked for it in vain, and may come again.
    void want();
    // Whether somebody else wants it, or has wanted it in the last `ticks`. Somebody who has asked
    // in vain is taken to want it for the I/O time-out.
    bool is_wanted(std::uint32_t ticks = 0) const;

private:
    friend class host_wait;

    std::array<bool (*)(), 4> has_waiting_hosts_{};
    std::optional<std::uint32_t> last_wanted_;  // when want() was called
    std::uint32_t patience_factor_ = 1;  // multiplies `wanted` within documents: see send_away()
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
    // The host has sent so many bytes, or has taken so many.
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
    // Whether the printer has waited for so long that the host must leave if somebody else wants
    // the place. A wait that ended a moment ago counts too, since the next one may follow at once.
    bool is_in_the_way() const;
    // Whether the host must leave now: the printer has waited for too long.
    bool must_leave() const;
    // The host loses its place. Within a document, it will probably send that again, and pause at
    // the same point. So from now on hosts may pause within documents for twice as long, and after
    // the next such loss for four times as long. The one after that brings the usual time back.
    void send_away();

    host_stage stage() const { return stage_; }
    // The longest wait since enter(), in ticks, that ended with more data in a stage in which all
    // could have come already, such as may_go_on.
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
