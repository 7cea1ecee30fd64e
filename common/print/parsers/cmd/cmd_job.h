// cmd_job.h: one job of shell commands.
#pragma once

struct IOReg;

constexpr char cmd_job_signature[] = "@CMD";
constexpr int cmd_job_nothing_read = -2;

// Runs the commands that come through the pipe, until the universal exit language or half a second
// without data. Returns 0, or cmd_job_nothing_read when the data doesn't begin with the signature,
// and is in the pipe as before.
//
// Nothing prints meanwhile, so a job has 60 seconds in all. After that, or once `is_cancelled` says
// so, the script is stopped and the rest of the job is passed over.
int cmd_parser_parse(IOReg &pipe, bool (*is_cancelled)() = nullptr);
