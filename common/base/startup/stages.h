// stages.h: lets services wait until the others have started. Start-up passes four stages, and
// never goes back:
//
//     1  all start functions have run, and work of level 1 begins
//     2  that is over, and work of level 2 begins; no service has any
//     3  all services have started
//     4  the panel has come up, too
//
// Stages 1 and 2 are left out when no service has registered work for them, so only those that have
// may wait for them. The product's start-up defines these functions.
#pragma once

// Nearly every service thread calls this before its main loop: returns when all services have
// started.
void SysWaitForInit();
// Returns when the panel has come up too.
void SysWaitForStage4();

// For a service that has work to do between the start of all services and their main loops, which
// is work of level 1. Its start function calls SysInitRegister(1); its thread waits for stage 1,
// does the work, and calls SysInitDone(1).
void SysInitRegister(int level);
void sys_init_wait_stage(int stage);
// Start-up itself reports level 0 when all start functions have run.
void SysInitDone(unsigned level);

// The panel calls this when its first screen is over: stage 4.
void SysInitSetStage4();

// Start-up calls this before any other function of this header.
void sys_init_create_flags();
