// statistics.h: how long the machine has worked.
#pragma once

// From here on every hour that the machine is on counts.
void statistics_config_init();
