// job_commands.h: the commands of two characters: ESC E, 9, =, Y and z.
#pragma once

// Executes the command that consists of ESC and this character. Unknown ones do nothing.
void HPDoTwoCharEscape(char letter);
