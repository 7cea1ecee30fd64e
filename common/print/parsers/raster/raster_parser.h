// raster_parser.h: prints URF, PWG raster and CUPS raster, and JPEG (see ../jpeg).
#pragma once

// 0 at the start of each parse; 1 when the parse stopped on an error or a cancel. It outlives its
// job, so the end reason in the pipe's PrintJobInfo_t is the better source.
extern int unirast_last_job_aborted;

void urf_parser_init();
