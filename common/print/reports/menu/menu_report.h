// menu_report.h: the menu structure report, a chart of the control panel's menus.
//
// A model with a scanner gets six pages, or five without a network. Page 2 is prebuilt. Any other
// model gets one prebuilt page.
#pragma once

#include <cstdint>

#include "common/print/reports/writer/text.h"

struct ipage_writer;

// Returns ipage_built, or ipage_no_file when the only page is missing.
int content_menu_struct_page(ipage_writer &writer, std::uint16_t product_id,
                             ipage_language language);
