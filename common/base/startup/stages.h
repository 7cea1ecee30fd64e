// stages.h: lets services wait until the others have started. Start-up passes four stages, and
// never goes back. The product's start-up defines these functions.
#pragma once

// Nearly every service thread calls this before its main loop: returns when all services have
// started.
void SysWaitForInit();
// Returns when the panel has come up too.
void SysWaitForStage4();

// For a service that has work to do between the start of all services and their main loops. Its
// start function calls SysInitRegister(1); its thread waits for stage 1, does the work, and calls
// SysInitDone(1).
void SysInitRegister(int level);
void sys_init_wait_stage(int stage);
// Start-up itself reports level 0 when all start functions have run.
void SysInitDone(unsigned level);

// The panel has finished its first pass.
void SysInitSetStage4();

// Before any other of these.
void sys_init_create_flags();
