// utils.h: what the start-up does for small modules that need no service of their own.
#pragma once

// Seeds the pseudo-random numbers, prepares the maps (map_init()), and registers debug commands.
void utils_init();
