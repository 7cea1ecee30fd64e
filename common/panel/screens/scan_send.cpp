// scan_send.cpp: scans to the mailbox or server that was chosen at the panel.
#include "common/panel/screens/scan_choices.h"
#include "common/panel/screens/scan_start.h"
#include "common/system/jobs/sys_job_mgr.h"

namespace {

// By the panel's choices.
constexpr std::uint32_t resolutions[] = {75, 150, 300, 600};
constexpr scan_file_type file_types[] = {scan_file_type::jpeg, scan_file_type::tiff,
                                         scan_file_type::pdf};
constexpr scan_file_color colors[] = {scan_file_color::black_and_white, scan_file_color::grey,
                                      scan_file_color::color};
constexpr scan_file_size sizes[] = {
    scan_file_size::full_platen,  scan_file_size::a4,    scan_file_size::a5,
    scan_file_size::a5_landscape, scan_file_size::b5,    scan_file_size::letter,
    scan_file_size::card,         scan_file_size::legal, scan_file_size::folio,
};

}  // namespace

bool panel_scan_send()
{
    const ui_scan_config_t &chosen = ui_scan_config();
    const scan_to_file_request request{.colorMode = colors[chosen.colorMode],
                                       .docsize = sizes[chosen.docsize],
                                       .dpi = resolutions[chosen.dpi],
                                       .FileFormat = file_types[scan_format_of_next()],
                                       .MaxMailSize = chosen.MaxMailSize,
                                       .mergescan = scan_choices.merges};
    return scan_to_file_email_or_ftp(request, scan_choices.address) == 0;
}

void panel_scan_cancel()
{
    sjm_cancel_current_job();
}
