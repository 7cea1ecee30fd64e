// command_tables.h: the commands of each subject, defined in its source. raster/raster.h has those
// of raster graphics and colour.
#pragma once

#include "interpreter/languages/pcl5/commands.h"

extern const HPcommandTable HPjobCommands;
extern const HPcommandTable HPpageCommands;
extern const HPcommandTable HPcursorCommands;
extern const HPcommandTable HPverticalFormatCommands;
extern const HPcommandTable HPtextCommands;
extern const HPcommandTable HPfontCommands;
extern const HPcommandTable HPsoftFontCommands;
extern const HPcommandTable HPfontDownloadCommands;
extern const HPcommandTable HPsymbolSetCommands;
extern const HPcommandTable HPfillCommands;
extern const HPcommandTable HPpatternCommands;
extern const HPcommandTable HPmacroCommands;
extern const HPcommandTable HPplottingCommands;
extern const HPcommandTable HPreadbackCommands;
