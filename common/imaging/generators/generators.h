// generators.h: the generators: threads between a job's source and the job manager that transform
// its bands. The job's class (system/jobs/job_classes.cpp) says which of them it passes.
#pragma once

// Starts them all. Needs the drivers of the JBIG blocks and of both print pipelines.
void generators_init();

// --- each of them alone. These return 0.

// Halftones grey and colour bands, and registers the command "image_pipe". Like the next one, it
// needs gen_mip_init(), since it waits for the MIP generator at each page.
int gen_pipp_pipr_init();
// The same for ID cards, which it finds on their pages and straightens.
int gen_pipp_pipr_id_deskew_init();
// Codes each band of dots as a JBIG image.
int gen_compress_init();
// Decodes JBIG bands into bands of 256 rows.
int gen_decompress_init();
// Passes bands of dots through the MIP, the last stage of the raster pipeline.
int gen_mip_init();
// Lays several images on one sheet.
int gen_nup_init();
// Both for ID cards that are halftoned already: the first finds them, the second lays their sides
// on one sheet.
int gen_id_correction_init();
int gen_id_up_init();
// Enlarges a page over several sheets.
int gen_poster_init();

// Returns when the MIP generator has no page open. The others that use the raster pipeline call it
// before they set its stages up for a page.
void gen_mip_wait_until_idle();
