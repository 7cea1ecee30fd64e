// printer_turns.h: whose document prints next.
//
// Documents print in the order in which they come, but a host keeps the printer while the next
// document of its job comes at once. In a pause that is longer than rendering takes, it loses the
// printer if somebody else has waited for the I/O time-out, or if the pauses of its job add up to
// that: so a cash register lets others print, too.
#pragma once

#include <cstdint>

// Each connection has one. All but has_printer(), end_job() and is_wanted() are for the connection
// manager's thread.
class printer_turn {
public:
    // The host's next document has come, and waits for the printer.
    void wait();
    // Whether that may print now.
    bool is_next() const;
    void begin();
    // From its first document on, also between two.
    bool has_printer() const;

    // The document was read. `pause`: see host_wait::pause_at_end().
    void end_document(std::uint32_t pause);
    // The same, but the host was silent for so long that others print now.
    void end_document_in_silence();
    // Commands come, such as the end of a PJL job. What follows on another connection is another
    // job then, which hasn't waited yet.
    void take_commands();
    // To be called while no parser has the host's data. Half a second without a document is too
    // long, whatever else comes.
    void check_pause();
    // What the host sends next can't be printed, or not yet.
    void give_up();
    // The connection has ended. If another follows at once, that has waited for as long.
    void leave();

    // The next document belongs to another job.
    void forget_job();
    // The host says that its job has ended, but the next one may belong to it: see most_parts.
    void end_job(bool all_come_from_one_host);

    // Whether a document waits.
    static bool is_wanted();

private:
    std::uint32_t waits_since_ = 0;

    struct {                              // the host's job
        std::uint32_t last_document = 0;  // when it ended; 0 is long ago
        std::uint32_t paused = 0;         // ticks, between the documents
        unsigned parts_before = 0;        // earlier jobs of this host, without a pause between them
    } job_;
};
