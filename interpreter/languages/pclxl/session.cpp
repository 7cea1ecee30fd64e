#include "interpreter/languages/pclxl/session.h"

#include <cmath>

#include "interpreter/fonts/pclxl/xl_fonts.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/page.h"
#include "interpreter/languages/pclxl/passage.h"
#include "interpreter/languages/pclxl/patterns.h"
#include "interpreter/languages/pclxl/reader.h"
#include "interpreter/languages/pclxl/reports.h"
#include "interpreter/runtime/options/option_manager.h"

using enum XLattr;

XLSessionState XLsession;

PDIpoint XLgetUnitsPerInch()
{
    double factor =
        XL_MEASURES_PER_INCH[XLgetAttrUbyte(Measure, std::size(XL_MEASURES_PER_INCH) - 1)];
    PDIpoint given = XLgetAttrUint16OrRealXY(UnitsPerMeasure);
    PDIpoint units{static_cast<float>(given.x * factor), static_cast<float>(given.y * factor)};
    auto is_usable = [](float value) { return value > 0 && std::isnormal(value); };
    if (XLcheck(is_usable(units.x) && is_usable(units.y), XLerror::IllegalAttributeValue))
        return units;
    return {1, 1};
}

void doBeginSession()
{
    if (XLhasAttr(ErrorReport))
        XLsetReportMode(XLgetAttrUbyte(ErrorReport, XL_HIGHEST_REPORT_MODE));
    XLsession = {.unitsPerInch = XLgetUnitsPerInch()};
}

void doEndSession()
{
    if (!XLcheck(!XLisInStream(), XLerror::InternalStreamError))
        return;
    DLabortpage();  // a stream may have begun a page and not ended it
    XLcompleteSheet();
    PrintWarningPage();
    XLcloseSession();
}

void XLcloseSession()
{
    XLendPageCleanup();
    XLdropWarnings();
    XLendSessionRastPats();
    XLdataSource = {};
    if (OMGetCurrentBool(OMSTATEPRESERVATION, OMSYSTEM))
        XLfdeldownloaded();
    else
        XLclosePCL();
}

void doComment()
{
    if (XLhasAttr(Commentdata))
        XLgetAttrName(Commentdata);
}

void doOpenDataSource()
{
    XLcheck(!XLdataSource.isOpen, XLerror::DataSourceNotClosed);
    XLgetAttrUbyte(SourceType, eDefaultDataSource);
    int organization = XLgetAttrUbyte(DataOrg, eBinaryLowByteFirst);
    XLdataSource = {.isOpen = true, .lowByteFirst = organization == eBinaryLowByteFirst};
}

void doCloseDataSource()
{
    XLdataSource = {};
}
