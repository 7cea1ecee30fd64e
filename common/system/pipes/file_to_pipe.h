// file_to_pipe.h: a file as a port, from which the connection manager reads.
#pragma once

// Feeds a file to the connection manager as if it came from a port. `done_callback` is called in
// the connection manager's thread when it has been parsed. Returns 0, or -1 when the file can't be
// read; then the callback isn't called.
using file_done_callback = void (*)(const char *path, void *user_data);
int file_to_pipe(const char *path, file_done_callback done_callback, void *user_data);

// Registers the command "file_to_pipe".
void file_to_pipe_cmd_register();
