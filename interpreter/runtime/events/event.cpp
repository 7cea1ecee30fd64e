/*
 * Keeps two linked lists of event handlers and calls the handlers of both for each posted event.
 * Installing puts an entry at the head of its list, so a walk from the head meets the newest
 * first. Both posting functions end in the same dispatch, one with a null sender. The prologue has
 * to run before handlers are installed, since it resets both lists without freeing them.
 */
#include "interpreter/runtime/events/event.h"

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

constexpr std::uint32_t trace_lifecycle = 0x2;
constexpr std::uint32_t trace_install = 0x4;
constexpr std::uint32_t trace_post = 0x8;
constexpr std::uint32_t trace_handled = 0x10;

struct event_handler {
    event_handler *next;
    const char *name;
    eventFunction function;
};

int m_running;
event_handler *first_handlers;
event_handler *last_handlers;

// A failed allocation leaves the list as it was. The same function installed twice gets two
// entries and is called twice for an event.
int install(event_handler **list, eventFunction function, const char *name)
{
    DBGprint(DBGEVENTS, trace_install, "eventInstallHandler: %s\n", name);
    event_handler *handler = bitfieldNew<event_handler>();
    if (!handler)
        return -1;
    *handler = {*list, name, function};
    *list = handler;
    return 0;
}

void free_all(event_handler **list)
{
    // The head moves on before the entry is freed, because the link to the rest lies in that
    // entry.
    while (event_handler *handler = *list) {
        *list = handler->next;
        bitfieldFree(handler);
    }
}

void dispatch(const event_handler *list, STnode *sender, int event, void *detail)
{
    for (const event_handler *eventHandler = list; eventHandler;
         eventHandler = eventHandler->next) {
        DBGassert(eventHandler->function);
        // The answer goes only into the trace, where 1 alone counts as handled. The entry is read
        // again after the call, so a handler must not cause the lists to be freed.
        int handled = eventHandler->function(sender, event, detail);
        DBGprint(DBGEVENTS, trace_handled, "event: %d%shandled by %s\n", event,
                 handled == 1 ? " " : " not ", eventHandler->name);
    }
}

void dispatch_to_all(STnode *sender, int event, void *detail)
{
    dispatch(first_handlers, sender, event, detail);
    // This head is read after the first list is done, so a last handler installed by a first one
    // already gets this event.
    dispatch(last_handlers, sender, event, detail);
}

}  // namespace

int eventHandlerPrologue()
{
    DBGassert(m_running == (0));
    DBGprint(DBGEVENTS, trace_lifecycle, "eventHandlerPrologue\n");
    first_handlers = last_handlers = nullptr;
    m_running = 1;
    return 0;
}

int eventHandlerEpilogue()
{
    DBGassert(m_running == (1));
    DBGprint(DBGEVENTS, trace_lifecycle, "eventHandlerEpilogue\n");
    free_all(&first_handlers);
    free_all(&last_handlers);
    m_running = 0;
    return 0;
}

int eventInstallHandler(eventFunction function, const char *name)
{
    return install(&first_handlers, function, name);
}

int eventInstallLastHandler(eventFunction function, const char *name)
{
    return install(&last_handlers, function, name);
}

void eventPost(int event, void *detail, const char *source, int line)
{
    DBGprint(DBGEVENTS, trace_post, "eventPost: posting %d (%p), called from %s:%d\n", event,
             detail, source, line);
    dispatch_to_all(nullptr, event, detail);
}

void eventPostFrom(STnode *sender, int event, void *detail, const char *source, int line)
{
    DBGprint(DBGEVENTS, trace_post,
             "eventPostFrom: posting %d (%p) from sender %d (tag), called from %s:%d\n", event,
             detail, sender ? 1 : 0, source, line);
    dispatch_to_all(sender, event, detail);
}
