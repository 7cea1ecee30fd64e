// statistics.h: how long the machine has worked.
#pragma once

// Starts counting the hours that the machine is on.
void statistics_config_init();
