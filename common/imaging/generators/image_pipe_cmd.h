// image_pipe_cmd.h: the debug command "image_pipe" of the PIPP/PIPR generator.
#pragma once

struct print_mode_t;

// Whether hosts' pages are printed as copies are: by error diffusion, and compressed.
bool image_pipe_ued_print();
// Remembers the colour space of a page.
void image_pipe_note_mode(const print_mode_t &mode);

void image_pipe_cmd_init();
