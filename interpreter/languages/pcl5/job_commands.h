// job_commands.h: commands that concern the job as a whole.
#pragma once

// Executes the command that consists of ESC and this character. Unknown ones do nothing.
void HPDoTwoCharEscape(char letter);
