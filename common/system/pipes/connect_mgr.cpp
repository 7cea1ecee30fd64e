#include "common/system/pipes/connect_mgr.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/debug/logger.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/posix_ostools.h"
#include "common/system/pipes/language_search.h"
#include "common/system/pipes/printer_turns.h"
#include "kits/kernel/guards.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_SYSTEM, 14);
constexpr std::uint32_t mailbox_size = 100;

// Pipes are looked at in turns, so that a slow or endless one doesn't block the others.
constexpr unsigned looks_in_a_turn = 64;
constexpr std::int32_t longest_pause_usec = 10'000;  // between two turns

enum pipe_stage : std::uint8_t {
    idle,
    looking,  // for the language of what comes
    waiting,  // for the printer, if its parser needs that
    parsing,
    closing,  // the port is being told
};

struct connection : connmgr_pipe {
    using connmgr_pipe::connmgr_pipe;

    connection *next = nullptr;
    std::uint32_t calls = 0;  // messages on their way that say there is data

    // Only the connection manager's thread changes what follows, but for connmgr_end_job().
    pipe_stage stage = idle;
    std::uint32_t order = 0;  // who called first, or whose document came first
    printer_turn turn;
    bool called_again = false;
    bool is_given_up = false;  // the host was silent for too long, so the pipe finishes
    port_id port_number = port_none;
    language_search search;
};

struct {
    tx_mutex lock{.name = "connect_mgr", .inherit = true};  // of the list and the calls
    connection *connections = nullptr;
    px_queue *mailbox = nullptr;
    px_thread *thread = nullptr;
    std::uint32_t last_order = 0;
} cm;

template <typename Condition>
connection *first_to_call(Condition condition)
{
    mutex_guard guard{cm.lock};
    connection *first = nullptr;
    for (connection *c = cm.connections; c; c = c->next) {
        if (condition(*c) && (!first || c->order < first->order))
            first = c;
    }
    return first;
}

// The pointer may refer to a pipe that has been freed.
connection *find_connection(const void *pipe)
{
    return first_to_call([=](const IOReg &known) { return &known == pipe; });
}

// --- the life of a connection

void forget_job(connection &c)
{
    c.pjl = {};
    c.turn.forget_job();
}

void begin(connection &c)
{
    c.stage = looking;
    c.order = ++cm.last_order;
    c.host.begin_anew();
    c.called_again = false;
    c.search.begin(c);
    forget_job(c);
    c.is_given_up = false;
    c.may_be_content = false;
}

void close(connection &c)
{
    pipe_recover(c);
    c.host.end();
    c.held.reset();
    c.early.reset();
    c.turn.leave();
    if (c.called_again) {
        begin(c);
        return;
    }
    c.stage = closing;
    c.control(&c, pipe_finished, nullptr);
    // The port may have ended the pipe.
    if (find_connection(static_cast<IOReg *>(&c)))
        c.stage = idle;
}

host_stage stage_of_host(connection &c)
{
    const bool has_connection = connmgr_is_on_network(&c);
    const sought_data sought = c.search.sought();
    // The rest of a cancelled job is waited for like a document: a host that can't send it would
    // send the job again.
    if (sought == sought_data::given_language ||
        (has_connection && (c.pjl.document_is_due || sought == sought_data::end_of_rest)))
        return host_stage::in_document;
    // Without a connection, only a pause tells that the data has ended, and the next may be another
    // program's. PJL settings wait longer for their document.
    if (!c.pjl.document_is_due && c.held.view().empty() && !has_connection)
        return host_stage::after_data;
    return c.type == e_Scan ? host_stage::asks_scanner : connmgr_stage_at_end(&c);
}

void wait_for_host(connection &c)
{
    c.host.begin();
    if (c.host.ticks() < host_pause_ticks)
        return;
    // After a pause another job comes, unless more of this one is due.
    const sought_data sought = c.search.sought();
    if (!c.pjl.document_is_due && sought != sought_data::given_language &&
        sought != sought_data::next_page)
        forget_job(c);
    if (c.host.ticks() >= host_io_timeout_ticks())
        c.search.end_long_pause();
}

bool needs_printer(const connection &c)
{
    return c.type == e_Print && !c.search.parser().takes_commands();
}

bool may_be_served(const connection &c)
{
    return c.stage == waiting && (!needs_printer(c) || c.turn.is_next());
}

// What the host sends next can't be printed.
void lose_document(connection &c)
{
    c.turn.give_up();
    c.pjl.document_is_due = false;
}

void look(connection &c)
{
    c.turn.check_pause();
    for (unsigned i = 0; i < looks_in_a_turn; ++i) {
        int got = pipe_look(c);
        c.search.drop_padding(c);
        // Between its documents a host has nothing but its connection, unless others need its pipe.
        c.host.hold(c.type == e_Scan    ? host_places::scan_connection
                    : c.holds_up_others ? host_places::printer
                                        : host_places::print_connection);
        c.host.set_stage(stage_of_host(c));
        // When others want just the connection, the port itself ends it.
        bool is_silent = c.holds_up_others ? c.host.must_leave() : c.host.ticks_left() == 0;
        bool is_all = got < 0 || c.is_given_up || is_silent;
        switch (c.search.look(c, is_all)) {
        case search_result::found:
            c.host.end();
            c.stage = waiting;
            if (needs_printer(c)) {
                c.order = ++cm.last_order;
                c.turn.wait();
            } else {
                c.turn.take_commands();
            }
            return;
        case search_result::needs_more:
            if (is_all)
                return close(c);
            if (got == 0)
                return wait_for_host(c);
            break;
        case search_result::unknown:
            lose_document(c);
            break;
        case search_result::look_again:
            break;
        }
    }
}

void hand_over(connection &c)
{
    if (needs_printer(c)) {
        c.turn.begin();
        c.host.hold(host_places::printer);
        c.host.set_stage(host_stage::in_document);
    }
    c.stage = parsing;
    c.position = 0;
    c.report = {};
    c.port_number = static_cast<port_id>(c.control(&c, pipe_port_id, nullptr));
    MESSAGE message{.msgType = MSG_START_PARSE, .param3 = static_cast<IOReg *>(&c)};
    if (router_try_send_msg(c.search.parser().ParserModuleID, &message) == 0)
        return;
    // Try again in the next turn: a parser that is busy with a slow host must hold up nobody else.
    c.stage = looking;
    c.search.keep_parser();
    c.turn.give_up();
}

// The parser has finished.
void take_back(connection &c)
{
    const parse_report &report = c.report;
    const bool has_lost_turn = !report.start_of_next.empty();
    c.stage = looking;
    if (report.host_was_silent)
        c.is_given_up = !has_lost_turn;
    if (report.had_document) {
        c.pjl.document_is_due = false;
        if (has_lost_turn) {
            c.turn.end_document_in_silence();
        } else {
            c.turn.end_document(c.host.pause_at_end());
            c.host.begin_anew();
        }
    }
    if (!c.search.go_on(c))
        lose_document(c);
}

// --- the thread

void handle(const MESSAGE &message)
{
    connection *c = find_connection(message.param3);
    if (!c)
        return;
    if (message.msgType == MSG_START_PARSE) {
        mutex_guard guard{cm.lock};
        --c->calls;
        c->called_again = c->stage != idle;
        if (c->stage == idle) {
            c->finds_gzip = message.param1 != 0;
            begin(*c);
        }
    } else if (message.msgType == MSG_END_PARSE && c->stage == parsing) {
        LOG_LINE(log_id, LOG_INFO, "[CMGR]Parse End 0x%x %d\n", message.param3, message.param1);
        take_back(*c);
    }
}

void *connect_mgr_thread(void *)
{
    SysWaitForInit();
    for (;;) {
        // Closing a pipe may free it, so each step searches for the next one from the start.
        std::uint32_t done = 0;
        auto is_next = [&](const connection &c) { return c.stage == looking && c.order > done; };
        while (connection *c = first_to_call(is_next)) {
            done = c->order;
            look(*c);
        }
        while (connection *c = first_to_call(may_be_served))
            hand_over(*c);

        auto is_looking = [](const connection &c) { return c.stage == looking; };
        MESSAGE message;
        if (posix_wait_for_message(cm.mailbox, &message, sizeof message,
                                   first_to_call(is_looking) ? longest_pause_usec
                                                             : posix_wait_forever) == 0)
            handle(message);
    }
}

}  // namespace

void connmgr_end_parse(IOReg *pipe, int result)
{
    MESSAGE message{
        .msgType = MSG_END_PARSE, .param1 = static_cast<std::uint32_t>(result), .param3 = pipe};
    router_send_msg(CMGRID, &message);
}

int connmgr_select_language(IOReg *pipe, const char *name)
{
    const registered_parser *parser = find_parser_by_name(pipe->type, name);
    if (!parser)
        return -1;
    pipe->report.next_parser = parser;
    return 0;
}

void connmgr_end_job(IOReg *pipe)
{
    auto &c = *static_cast<connection *>(pipe);
    c.pjl = {};
    // Over USB all jobs of a computer come through one connection.
    c.turn.end_job(c.port_number == port_usb);
}

void connmgr_pass_over(IOReg *pipe)
{
    pipe->report.passes_over = true;
}

bool connmgr_is_on_network(IOReg *pipe)
{
    const int port = pipe->control(pipe, pipe_port_id, nullptr);
    return port == port_network || port == port_wifi;
}

host_stage connmgr_stage_at_end(IOReg *pipe)
{
    return connmgr_is_on_network(pipe) && !pipe->holds_up_others ? host_stage::until_closed
                                                                 : host_stage::may_go_on;
}

port_id connmgr_get_current_port()
{
    const connection *current = nullptr;
    auto rank = [](const connection &c) { return std::pair{c.turn.has_printer(), c.order}; };
    mutex_guard guard{cm.lock};
    for (const connection *c = cm.connections; c; c = c->next) {
        if (c->stage == parsing && (!current || rank(*c) > rank(*current)))
            current = c;
    }
    return current ? current->port_number : port_none;
}

IOReg *connmgr_create_pipe(const connmgr_port_t *port)
{
    auto *c = new (mem_system) connection{*port};
    DBG_ASSERT_TEXT("Pipe", c && c->held.make_room(0, pipe_look_ahead));
    mutex_guard guard{cm.lock};
    c->next = cm.connections;
    cm.connections = c;
    return c;
}

int connmgr_unregister_pipe(IOReg *pipe)
{
    mutex_guard guard{cm.lock};
    connection **place = &cm.connections;
    while (*place && *place != pipe)
        place = &(*place)->next;
    connection *c = *place;
    bool is_told = c && c->stage == closing && px_thread_self() == cm.thread;
    if (!c || c->calls > 0 || (c->stage != idle && !is_told))
        return 0;
    *place = c->next;
    mem_delete(c);
    return 1;
}

int PipeConnect(IOReg *handle, bool detect_gzip)
{
    DBG_ASSERT_TEXT("((IOReg*)handle)->idCookie == PIPE_ID_COOKIE",
                    handle->idCookie == PIPE_ID_COOKIE);
    LOG_LINE(log_id, LOG_INFO, "[CMGR]Pipe Connect 0x%x \n", handle);
    {
        mutex_guard guard{cm.lock};
        ++static_cast<connection *>(handle)->calls;
    }
    MESSAGE message{.msgType = MSG_START_PARSE, .param1 = detect_gzip, .param3 = handle};
    int result = router_send_msg(CMGRID, &message);
    if (result != 0) {
        mutex_guard guard{cm.lock};
        --static_cast<connection *>(handle)->calls;
    }
    return result;
}

void connect_mgr_init()
{
    posix_create_message_queue(&cm.mailbox, "/connect_mgr", mailbox_size, sizeof(MESSAGE));
    router_register_mailbox(CMGRID, cm.mailbox);
    host_places::printer.watch(printer_turn::is_wanted);
    posix_create_thread(&cm.thread, connect_mgr_thread, nullptr, "connect_mgr");
}
