#include "interpreter/graphics/pattern/tables.h"

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/pattern/dither.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/pattern/halftone.h"
#include "interpreter/graphics/pattern/raster_patterns.h"
#include "interpreter/graphics/pattern/user_patterns.h"

namespace {

unsigned languages_with_tables;  // each PDIinterpreter value is one bit

bool create_own_tables()
{
    if (pPDIstate->interpreter == PDI_PCL)
        return PDI1setupUDFPTables();
    return PDIsetupRastPatTable() && PDIsetupAdjDithMatTable();
}

}  // namespace

bool PDI1grafinit()
{
    PDIsetBrushChanged();
    languages_with_tables |= pPDIstate->interpreter;
    if (create_own_tables() && PDI1setupUDDTable())
        return true;
    PDI1freePatternTables();
    return false;
}

void PDI1freePatternTables()
{
    PDI1freeCreatedDLScreens();
    if (pPDIstate->interpreter == PDI_PCL) {
        PDI1freeUDFPTables();
    } else {
        PDIfreeRastPatTable();
        PDIfreeAdjDithMatTable();
    }
    languages_with_tables &= ~pPDIstate->interpreter;
    if (languages_with_tables == 0)
        PDI1freeUDDTable();
}
