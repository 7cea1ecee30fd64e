// font_trace.h: the trace of font selection. Nothing is printed unless PCL_TRACE_EVENTS is on.
#pragma once

#include "interpreter/languages/pcl5/font_selection.h"

void HPTraceRequest(const HPFontDesc &request, bool includeBitmap, bool includeTwoByte);
void HPTraceRequirements(PDIrequirements requirements);
void HPPrintFontInfo(const FONT &font, const char *prefix, const char *reason);
