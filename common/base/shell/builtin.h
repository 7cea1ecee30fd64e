// builtin.h: the handlers of the shell's own commands, and word wrapping.
#pragma once

int cmd_list(int argc, char **argv);
int cmd_search(int argc, char **argv);
int cmd_help(int argc, char **argv);
// Writes a file, so it stands in common/files/syscalls.
int cmd_store(int argc, char **argv);

constexpr int cmd_default_columns = 80;

// Prints a text in lines that begin with the prefix and have at most `columns` characters (0:
// cmd_default_columns). Only a word that is longer goes beyond.
void cmd_flow_text(int columns, const char *prefix, const char *text);
