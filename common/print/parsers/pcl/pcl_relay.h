// pcl_relay.h: the thread "PCLPar", which makes print jobs of the interpreter's pages. It is the
// receiver of page_output_queue.h.
#pragma once

void pcl_relay_init();
