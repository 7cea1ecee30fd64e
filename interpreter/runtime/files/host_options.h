// host_options.h: the options that the host decides, such as the number of copies.
#pragma once

// Tells the host that the interpreter starts, or that a job of it ended, and makes the host's
// values the defaults and the current values.
void BIOSstartHostOptions();
void BIOSjobBoundary();

void BIOSloadHostOptions();
