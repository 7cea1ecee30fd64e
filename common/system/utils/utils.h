// utils.h: starts the utilities.
#pragma once

// Registers the commands of the utilities, and seeds the pseudo-random numbers.
void utils_init();
