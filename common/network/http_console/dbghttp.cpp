#include "common/network/http_console/dbghttp.h"

#include <algorithm>
#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/debug/outbuf.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/context.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/network/http_console/capture.h"
#include "common/network/http_console/log.h"

namespace {

constexpr unsigned queue_length = 10;
constexpr std::uint32_t longest_command = 126;
// For the next part of a command, which somebody may type.
constexpr std::uint32_t longest_pause_ticks = 30 * TX_TICKS_PER_SECOND;

struct dbghttp_msg_t {
    http_request_t request;
    http_data_event_t event;
    std::uint32_t size;
    void *buffer;
};

struct posted_command {
    std::uint32_t length;
    char text[longest_command];
};

enum request_method : unsigned { NONE, GET, POST };

struct {
    tx_thread task;
    tx_thread command_thread;
    tx_queue events;
    tx_queue commands;  // of posted_command *
    dbghttp_msg_t event_storage[queue_length];
    posted_command *command_storage[queue_length];

    // The request that is being served, for the task alone. Others are refused meanwhile.
    http_request_t request;
    request_method method;
    mem_owner<posted_command> posted;
} console;

// --- the thread that runs the commands

void dbghttp_cmd_output(void *, const char *text, std::uint32_t length)
{
    dbg_outbuf_put({text, length});
}

// A semicolon or a NUL ends a command. In quotes or braces only the NUL does: see
// dbghttp_cmd_thread().
void dbghttp_run(const posted_command &command)
{
    static std::uint32_t started;
    static cmd_context_t *context = cmd_context_create(
        "HTTP", cmd_remote_user, [] { return tx_time_get() - started >= cmd_remote_limit_ticks; });
    if (!context)
        return;
    started = tx_time_get();
    cmd_context_feed(context, command.text, command.length, dbghttp_cmd_output, nullptr);
    cmd_context_feed(context, ";", 1, dbghttp_cmd_output, nullptr);
    if (cmd_context_is_in_quotes(context))
        cmd_context_feed(context, "", 1, dbghttp_cmd_output, nullptr);  // the NUL
}

// A command in braces may come in several requests. What isn't whole would swallow all later ones,
// so a NUL ends it: at once in quotes, where nobody wants the semicolon, or else after a pause.
void dbghttp_cmd_thread(std::uintptr_t)
{
    DBGHTTP_LOG(LOG_INFO, "Command thread is now running!\n");
    for (std::uint32_t patience = TX_WAIT_FOREVER;;) {
        posted_command *command;
        if (tx_queue_receive(console.commands, &command, patience) == TX_SUCCESS) {
            dbghttp_run(*mem_owner<posted_command>{command});
            patience = longest_pause_ticks;
        } else {
            dbghttp_run({.length = 1, .text = {'\0'}});
            patience = TX_WAIT_FOREVER;
        }
    }
}

// --- the thread that answers requests

request_method method_of(std::string_view header)
{
    if (header.starts_with("GET "))
        return GET;
    return header.starts_with("POST ") ? POST : NONE;
}

std::string_view text_of(const dbghttp_msg_t &message)
{
    return {static_cast<const char *>(message.buffer), message.buffer ? message.size : 0};
}

void end_request()
{
    console.request = 0;
    console.method = NONE;
    console.posted.reset();
}

void begin_request(const dbghttp_msg_t &message)
{
    std::string_view header = text_of(message);
    console.request = message.request;
    console.method = method_of(header);
    if (console.method == POST)
        console.posted.reset(new (mem_system) posted_command{});
    DBGHTTP_LOG(LOG_DEBUG,
                "Task received HEADER_DATA:"
                "\nCONSOLE:     state: %u"
                "\nCONSOLE:   request: %u"
                "\nCONSOLE:     event: %u"
                "\nCONSOLE:   bfrSize: %u"
                "\nCONSOLE:    buffer: %.*s\n",
                console.method, message.request, message.event, message.size,
                static_cast<int>(header.size()), header.data());
}

void dbghttp_post_append(std::string_view data)
{
    if (!console.posted)
        return;
    posted_command &command = *console.posted;
    std::size_t fits = std::min<std::size_t>(data.size(), longest_command - command.length);
    command.length += static_cast<std::uint32_t>(data.copy(command.text + command.length, fits));
    if (fits < data.size())
        DBGHTTP_LOG(LOG_INFO, "POST buffer has been truncated at %u bytes\n", longest_command);
}

void hand_over_command()
{
    if (!console.posted)
        return;
    posted_command *command = console.posted.release();
    tx_queue_send(console.commands, &command, TX_WAIT_FOREVER);
}

void answer_request(const dbghttp_msg_t &message)
{
    bool heard = http_resource_set_status(message.request, http_ok) == 0 &&
                 http_resource_set_content_type(message.request, http_plain_text) == 0 &&
                 http_resource_send_header(message.request) == 0;
    if (console.method == GET && heard) {
        std::uint32_t sent = dbghttp_send_capture(message.request);
        DBGHTTP_LOG(LOG_DEBUG, "Task sent %u GET_BODY_DATA_END bytes\n", sent);
    }
    if (console.method == POST) {
        dbghttp_post_append(text_of(message));
        DBGHTTP_LOG(LOG_DEBUG, "Task received %u POST_BODY_DATA_END bytes\n", message.size);
        hand_over_command();
    }
    end_request();
}

void refuse_request(http_request_t request)
{
    http_resource_set_status(request, http_conflict);
    http_resource_send_header(request);
}

void dbghttp_release_buffer(const dbghttp_msg_t &message)
{
    if (message.buffer)
        http_resource_buffer_free(message.request, message.buffer);
}

void serve_event(const dbghttp_msg_t &message)
{
    bool is_served = message.request == console.request;
    switch (message.event) {
    case http_event_header:
        if (console.request == 0)
            begin_request(message);
        dbghttp_release_buffer(message);
        break;
    case http_event_body:
        if (is_served && console.method == POST) {
            dbghttp_post_append(text_of(message));
            DBGHTTP_LOG(LOG_DEBUG, "Task received %u POST_BODY_DATA bytes\n", message.size);
        }
        dbghttp_release_buffer(message);
        break;
    case http_event_body_end:
        if (is_served)
            answer_request(message);
        else
            refuse_request(message.request);
        dbghttp_release_buffer(message);
        if (http_resource_send_done(message.request) != 0)
            DBGHTTP_LOG(LOG_ERR, "Task faled to send complete, possible network disconnect\n");
        break;
    case http_event_reset:
        if (is_served)
            end_request();
        dbghttp_release_buffer(message);
        break;
    }
}

int dbghttp_event(http_request_t request, http_data_event_t event, void *buffer, std::uint32_t size)
{
    dbghttp_msg_t message = {request, event, size, buffer};
    tx_queue_send(console.events, &message, TX_WAIT_FOREVER);
    return 0;
}

template <typename Message>
void create_queue(tx_queue &queue, const char *name, Message (&storage)[queue_length])
{
    tx_status status = tx_queue_create(queue, name, sizeof(Message) / sizeof(std::uint32_t),
                                       storage, sizeof storage);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
}

void create_thread(tx_thread &thread, const char *name, tx_entry entry, std::uint32_t stack_size)
{
    tx_status status = threads_start(thread, name, entry, {.stack_size = stack_size});
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
}

void dbghttp_task(std::uintptr_t)
{
    SysWaitForInit();
    create_queue(console.events, "Dbg HTTP Msg", console.event_storage);
    create_queue(console.commands, "Dbg HTTP Cmd Msg", console.command_storage);
    dbghttp_capture_start();
    create_thread(console.command_thread, "Dbg HTTP Command", dbghttp_cmd_thread, 8192);
    int status = http_register_resource("/console", http_all_ports, dbghttp_event,
                                        http_access::administrator);
    DBG_ASSERT_TEXT_VALUE("status == OK", status == 0, status);
    DBGHTTP_LOG(LOG_INFO, "Task thread is now running!\n");
    for (;;) {
        dbghttp_msg_t message;
        tx_queue_receive(console.events, &message, TX_WAIT_FOREVER);
        serve_event(message);
    }
}

}  // namespace

void dbghttp_init()
{
    create_thread(console.task, "Dbg HTTP Task", dbghttp_task, 4096);
}
