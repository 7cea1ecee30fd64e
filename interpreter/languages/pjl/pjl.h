// pjl.h: the interpreter's printer job language: a node that reads "@PJL" lines, answers them on
// the job's back channel and hands the input to the next language.
//
// pjl_parser.h splits a line, pjl_commands.h carries commands out, pjl_variables.h reads and writes
// the settings they name, pjl_status.h answers, pjl_files.h serves the file commands.
#pragma once

struct STnode;
struct STjob;

// Installs the node type, the pipeline and the event handler "PJL", and makes it the default
// pipeline. Returns 0, or non-zero when one of them can't be installed.
int PJLInstall();

// Whether the first bytes of a job are PJL: SNIFF_SUCCESS, with `next` set to the first byte that
// PJL should read; SNIFF_FAILURE when they aren't; SNIFF_UNKNOWN when there are too few to say. In
// the last two cases `next` is the end of the data.
int PJLSniff(const char *data, int length, const char **next);

// Call this before each job's data is read. Ends a PJL JOB whose host has been silent for the whole
// time-out of such a job, so that the next host doesn't inherit its page range and its password.
void PJLendAbandonedJob(STnode *node);

// Give names to the volumes for the PJL file commands, and take them back. Return 0, or 1 when
// there is no table of volumes. The mode isn't used.
int PJLFSProlog();
int PJLFSEpilog(int mode);
