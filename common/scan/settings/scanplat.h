// scanplat.h: what the product decides about its scanner: its abilities, and the settings that each
// kind of scan begins with. oem/brivan/mfp_tesmar/scanner defines it.
#pragma once

#include <cstdint>

#include "common/scan/settings/scancap.h"

struct scanvar;

scancap scanplat_get_scancap();
// For the start-up: whether the model has a feeder.
void scanplat_set_has_adf(bool fitted);
bool scanplat_has_adf();
// In hundredths of an inch, from the flatbed (SCAN_DOC_FLATBED) or the feeder (SCAN_DOC_ADF).
std::int32_t scanplat_get_max_scan_length(scan_doc_src source);

// --- new scanvars, with the stored image-quality data applied. Null: none can be made.

scanvar *scanplat_new_mono_copy_draft_scanvar();
scanvar *scanplat_new_mono_copy_text_scanvar();
scanvar *scanplat_new_mono_copy_mixed_scanvar();
scanvar *scanplat_new_mono_copy_film_scanvar();
scanvar *scanplat_new_mono_copy_picture_scanvar();
scanvar *scanplat_new_color_copy_draft_scanvar();
scanvar *scanplat_new_color_copy_text_scanvar();
scanvar *scanplat_new_color_copy_mixed_scanvar();
scanvar *scanplat_new_color_copy_film_scanvar();
scanvar *scanplat_new_color_copy_picture_scanvar();
scanvar *scanplat_new_fax_mixed_scanvar();
scanvar *scanplat_new_fax_text_scanvar();

// Scan to a USB host. Its colour rows have blue first, as WSD's have. All others have red first.
scanvar *scanplat_new_mono_scan_scanvar();  // also from a PC over the network
scanvar *scanplat_new_color_scan_scanvar();
// From a PC or a phone over the network.
scanvar *scanplat_new_pc_color_scan_scanvar();
scanvar *scanplat_new_phone_mono_scan_scanvar();
scanvar *scanplat_new_phone_color_scan_scanvar();
// To e-mail, FTP and the web page; mono0 is for black and white.
scanvar *scanplat_new_file_mono0_scan_scanvar();
scanvar *scanplat_new_file_mono_scan_scanvar();
scanvar *scanplat_new_file_color_scan_scanvar();
// WSD.
scanvar *scanplat_new_wsd_bw_scan_scanvar();
scanvar *scanplat_new_wsd_gray_scan_scanvar();
scanvar *scanplat_new_wsd_color_scan_scanvar();
// Network jobs, such as eSCL.
scanvar *scanplat_new_smjob_mono0_scan_scanvar();
scanvar *scanplat_new_smjob_mono_scan_scanvar();
scanvar *scanplat_new_smjob_color_scan_scanvar();

// For calibration.
scanvar *scanplat_new_cal_mono_scanvar();
scanvar *scanplat_new_cal_color_scanvar();
