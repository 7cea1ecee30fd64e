// pcl5.h: PCL 5 as a language of the interpreter, and as a guest in a PCL XL job.
#pragma once

// Creates the pipeline "PCL5". Returns 0, or 1 without memory.
int PCL5InstallPipeline();

// Prints PCL 5's share of the usage text when the switches ask for help. Returns 0.
int PCL5Options(int argc, char *argv[]);

// Whether the first bytes of a job are PCL 5: an STnodeSniff (node.h).
int pcl5sniff(const char *data, int count, const char **end);

// The rest is for PCL XL, which sets PDI1global.passage and makes the state PDI_PCL around
// each of these calls.

// Starts fonts, colour and HP-GL/2, and resets PCL 5. False, with everything undone, without
// memory.
bool PCL5BeginGuest();
void PCL5EndGuest();  // frees all of that, with macros, patterns and downloaded fonts

// Interprets the diverted input (input.h) until it ends, and leaves the page open. A command can't
// go on in the next call, so the input's source joins the blocks that belong together. If there
// were commands for the primary or the secondary font, the one that the last of them meant is
// current afterwards. Returns the event that ended the input, NODE_EOJ_NORMAL after a universal
// exit language, or NODE_EOJ_ABORTED after a failure or when the job is cancelled; the cancel flag
// stays set.
int PCL5RunGuest(const char *caller);
