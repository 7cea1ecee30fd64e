// event.h: events of the interpreter, told to every handler at once.
//
// Posting calls the handlers before it returns: first those of the first list, then those of the
// last, each list with the newest handler first. Each sees every event, whatever the others answer.
#pragma once

struct STnode;

// Answers 1 when it handled the event. `sender` may be null.
using eventFunction = int (*)(STnode *sender, int event, void *detail);

int eventHandlerPrologue();
int eventHandlerEpilogue();

// 0, or -1 when memory is lacking. The name is kept, not copied.
int eventInstallHandler(eventFunction function, const char *name);
int eventInstallLastHandler(eventFunction function, const char *name);

void eventPost(int event, void *detail, const char *source, int line);
void eventPostFrom(STnode *sender, int event, void *detail, const char *source, int line);
