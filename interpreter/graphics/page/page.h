// page.h: jobs, paper, orientation and page ejects of PCL 5 and PCL XL.
//
// Everything here works on the current state, pPDIstate. While the page settings are locked
// (PDI1settingsLocked()), paper, bin, orientation, duplex and form feeds are ignored.
#pragma once

#include "interpreter/graphics/page/page_state.h"

// Once when a language node starts, and once when it ends. False, with everything undone, when
// memory is lacking.
bool PDI1init(int paperCode, PDIipoint resolution);
void PDI1quit();

// Before a further job, when its resolution or the duplex unit has changed. False when too little
// memory is left.
bool PDI1reinit(PDIipoint resolution);

// The PCL reset. PCL 5 first ejects a page that has marks; with `abort` the page is dropped
// instead. While the page settings are locked, page and orientation stay.
void PDI1reset(bool abort = false);

// Installs the paper, and derives the logical page from it and from the settings.
void PDI1setLogicalPage(const PDIpaperRecord &paper);

// Installs the paper of the state's paper code unless the page already has marks, then activates
// the font for the page's rotation.
void PDI1recalcFont();

// Does what PDI1recalcFont() does, and returns the size of the logical page as the user sees it, in
// piu.
PDIipoint PDI1getPageExtent();

void PDIsetpaper(int code);  // only notes it: PDI1recalcFont() or PDI1reset() installs the paper
void PDIsetbin(int bin);
void PDIorient(int orientation);  // as PDI1.orientation
// Move the logical page on the paper.
void PDIsetXoffset(int piu);
void PDIsetYoffset(int piu);

void PDIsetduplex(PDIduplex kind);  // PCL 5 completes a half-printed sheet first
PDIduplex PDI1getDuplexMode();
void PDIcopycount(int copies);  // 0 drops the pages
int PDI1getCopyCount();

// The job's output driver, which gets the pages (runtime/nodes/job.h).
void PDI1setdriver(int driver);
int PDI1getdriver();

// Ejects the page, also a blank one. False when it was lost for lack of memory.
bool PDIformfeed(bool tracedAsJobEnd = false);
void PDIcondff();  // ejects it only when it has marks

// PCL 5: ejects a page that has marks. In duplex it adds a blank one when the next page would not
// be on `side`.
enum PDI1side { PDI1_FRONT = 1, PDI1_BACK };
void PDI1flushPage(PDI1side side);

// Ejects the blank page that was held back, if there is one.
void PDI1ejectDeferredPage();

// Makes the corner of the logical page the origin of device space. HP-GL/2 keeps that origin: its
// picture frame is part of its matrix.
void PDI1resetCursorOrigin();
