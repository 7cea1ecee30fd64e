// cmd_parser.h: runs print jobs of shell commands. Such a job begins with "@CMD", and its answers
// go back the way it came.
#pragma once

void cmd_parser_init();
