// reports.h: tells the user of an error or of warnings, on the back channel and on a page.
#pragma once

#include <string_view>

#include "interpreter/languages/pclxl/attribute_ids.h"
#include "interpreter/languages/pclxl/errors.h"

struct STnode;

constexpr int XL_HIGHEST_REPORT_MODE = eBackChannelAndPageForErrors;

// At the start of a job, whose replies go to the node's channel. Nothing is reported until a mode
// is set, but for errors outside a session.
void XLresetReports(STnode *node);
void XLsetReportMode(int errorReport);  // an XLerrorReport

// Keeps a warning for PrintWarningPage(), unless the mode reports none or there are too many.
void XLcollectWarning(XLerror code, std::string_view detail);
void PrintWarningPage();  // does nothing without warnings
void XLdropWarnings();

// Reports the error in XLend, and clears XLend. The unfinished page must have been dropped.
void XLprintErrorReport();
