// engine.h: the engine controller, which turns pages into sheets. Its mailbox is ENGINEID;
// common/print/manager/engine_messages.h says what the print manager sends there.
//
//     engine.cpp          the threads, the messages and the power driver
//     engine_control.cpp  when to run, when to pick, and which status to report
//     engine_pages.cpp    the pages that it holds, and its answers to the print manager
//     mechanism.cpp       motor, fuser, laser and high voltage together
//     paper_tracker.cpp   where the sheets are, and the jam checks
#pragma once

#include <cstdint>

// From the copier, while it scans: warm up now, since a page will follow. param3 is a PAGE_DATA,
// which the engine frees. Heeded for plain A4 and Letter only.
constexpr std::uint32_t MSG_PREPRINT = 213;
constexpr std::uint32_t MSG_PREPRINT_CANCEL = 214;

// Needs the engine's drivers, the toner interface and the router.
void engine_init();
// Empties the lists of the engine's pages.
void engine_lists_init();

// Switches motor, heater, laser and high voltage off for good. Does nothing before engine_init().
void engine_shutdown();
