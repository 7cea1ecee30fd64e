// print_events.h: what the engine's and the pages' events change: tray options, page grants and the
// count of pages.
#pragma once

struct STnode;

// Event handlers: 1 when they handled the event. The second one runs after all others.
int STPrintHandleEvent(STnode *sender, int event, void *detail);
int stPrintDeleteHandler(STnode *sender, int event, void *detail);
