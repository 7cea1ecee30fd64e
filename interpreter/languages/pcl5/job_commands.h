// job_commands.h: commands that concern the job as a whole.
#pragma once

// The command that consists of ESC and this character.
void HPDoTwoCharEscape(char letter);
