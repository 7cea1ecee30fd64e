// hips_pll.h: the clock of the laser's high-speed serial outputs, and the switch of each output.
#pragma once

struct hips_pll_handle_t;

// Starts the clock, and registers the command "hips". Returns when the clock is stable.
void hips_pll_init();

// Switches a channel's output on. Returns 0, or -1 when memory is short. Halts for a channel that
// isn't below hips_pll_num_chans() (config/pll_config.h).
int hips_pll_open(hips_pll_handle_t **handle, unsigned channel);
// Switches it off again. Null is fine. Returns 0.
int hips_pll_close(hips_pll_handle_t *handle);
