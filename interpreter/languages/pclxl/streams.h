// streams.h: the operators for streams: pieces of PCL XL that a job stores under a name and runs
// later.
//
// A name that the job hasn't defined is looked for in "/pclxl/macros/". Streams outlast sessions.
#pragma once

void doBeginStream();
void doReadStream();
void doExecStream();
void doRemoveStream();

// Call this at the end of the job, when no stream runs any more.
void XLStreamFreeAll();
