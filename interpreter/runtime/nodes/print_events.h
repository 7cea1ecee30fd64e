// print_events.h: what the engine's and the pages' events change: tray options, page grants and the
// count of pages.
#pragma once

struct STnode;

// Event handlers: 1 when they handled the event.
int STPrintHandleEvent(STnode *sender, int event, void *detail);
// Deletes nothing: counts the finished sides of a job (SIDECOMPLETE). Runs after all others.
int stPrintDeleteHandler(STnode *sender, int event, void *detail);
