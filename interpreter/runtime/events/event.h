// event.h: events of the interpreter, told to every handler at once.
//
// Posting calls the handlers before it returns: first those of the first list, then those of the
// last, each list with the newest handler first. Each sees every event, whatever the others answer.
#pragma once

struct STnode;

// Answers 1 when it handled the event. `sender` may be null. Which events there are, and what the
// detail of each is, stands in interpreter/runtime/nodes/events.h.
using eventFunction = int (*)(STnode *sender, int event, void *detail);

// Start without handlers, and free them all at the end. Both return 0.
int eventHandlerPrologue();
int eventHandlerEpilogue();

// Install into the first list or the last: 0, or -1 when memory is lacking. The name is kept, not
// copied.
int eventInstallHandler(eventFunction function, const char *name);
int eventInstallLastHandler(eventFunction function, const char *name);

// `source` and `line` are the caller's, for the trace. The first has no sender.
void eventPost(int event, void *detail, const char *source, int line);
void eventPostFrom(STnode *sender, int event, void *detail, const char *source, int line);
