// image_pipe_cmd.h: the debug command "image_pipe" of the PIPP/PIPR generator.
#pragma once

struct print_mode_t;

// Whether "image_pipe ued_print 1" was given: hosts' pages are then printed as copies are, by error
// diffusion, and compressed.
bool image_pipe_ued_print();
// Remembers the colour space of a page, which "image_pipe color_space" prints.
void image_pipe_note_color_space(const print_mode_t &mode);

void image_pipe_cmd_init();
