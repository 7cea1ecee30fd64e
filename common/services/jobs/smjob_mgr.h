// smjob_mgr.h: the thread that hands queued print jobs to the print interface, one at a time, in
// the order in which their last documents came.
#pragma once

// `name` is the thread's.
void smjob_mgr_init(const char *name);

// A job has joined the print queue.
void smjob_mgr_notify_new_job();

// While printing is disabled, no further job starts.
void smjob_mgr_disable_print();
void smjob_mgr_enable_print();
bool smjob_mgr_is_print_disabled();
