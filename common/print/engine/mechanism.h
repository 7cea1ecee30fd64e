// mechanism.h: motor, fuser, laser unit and high voltage, which start and stop together.
#pragma once

#include <optional>

#include "common/pages/job/print_records.h"
#include "common/pages/status/status_words.h"

// Starts the engine timer too.
void mechanism_start();
void mechanism_stop();
bool mechanism_runs();

// Sets the fuser's temperature for that paper. It then holds for all sheets in the path.
void mechanism_prepare_for(media_type_t type);
// Once for each engine tick. Returns the status word of a part that has failed.
std::optional<print_status> mechanism_supervise();
// As of the last tick: whether a sheet that is picked now will be printed.
bool mechanism_is_ready();
// Switches the high voltages on for the page, and picks its sheet.
void mechanism_pick(const PAGE_DATA &page);
