// copy_counters.h: loads the copier's page counters, which no reset of the settings clears.
#pragma once

void copy_counters_init();
