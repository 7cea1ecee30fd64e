// host_options.h: the options that the host decides, such as the number of copies.
#pragma once

// Tells the host that the interpreter starts, and makes the host's values the defaults and the
// current values. Defaults that were set by a switch stay. An option that the host doesn't know is
// fatal, here and below.
void BIOSstartHostOptions();

// Tells the host that a page language has ended its job, and takes over the values that the host
// has changed since it was asked last.
void BIOSjobBoundary();
