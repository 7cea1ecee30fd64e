// memory_commands.h: "memory", "peek" and "poke".
#pragma once

void mem_register_commands();
// What "memory test lim" runs: limiters under pressure. Stops with a failed assertion, or passes.
void mlimiter_test();
