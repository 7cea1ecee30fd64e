// menu_layout.h: draws one page of the menu structure report.
//
// An item stands in the column of its depth. Its first child shares its row; every other item
// begins a new one. The build's tool draws the prebuilt pages with this too.
#pragma once

#include "common/print/reports/menu/menu_tree.h"

struct ipage_writer;

// Appends a whole job of one page. Returns false when the logo is missing; the page then shows the
// series' name only.
bool menu_write_page(ipage_writer &writer, const menu_page &page, menu_model model,
                     std::string_view series_name);
