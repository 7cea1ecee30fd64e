// environment.h: what the page writer needs of the program that it runs in. The firmware defines
// these, and so does the build's tool that makes the prebuilt pages.
#pragma once

struct ipage_writer;

// A trace line. The firmware prints it at the notice level of the print module.
void ipage_log(const char *format, ...);

// Appends a whole file of "/data/intpage". Returns its size, or -1 when it doesn't open. A file
// that doesn't fit, or can't be read to its end, marks the writer as failed.
int ipage_append_file(ipage_writer &writer, const char *path);
