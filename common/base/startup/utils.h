// utils.h: starts the utilities.
#pragma once

// Registers the commands of the utilities.
void utils_init();
