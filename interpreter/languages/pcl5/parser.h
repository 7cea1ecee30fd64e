// parser.h: splits PCL 5 into text and commands, and has them executed.
#pragma once

// Interprets the source (source.h), with the HP-GL/2 in it, until something ends that. Returns
//
//     a negative result of the source     when that has ended
//     NODE_EOJ_NORMAL                     at a universal exit language, which stays in the input
//     NODE_EOJ_ABORTED                    when the job is cancelled, or after HPFailJob()
//
// Each macro that plays has a call of its own.
int PCL();

// Whether HPFailJob() (commands.h) was called since HPClearFailure().
bool HPJobHasFailed();
void HPClearFailure();

char HPTakeFontOpening();  // '(' or ')' of the latest font command since the last call, or 0
