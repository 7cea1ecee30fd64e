// session.h: the start and end of a session, and what lasts from one of its pages to the next.
#pragma once

#include <cstdint>
#include <optional>

#include "interpreter/graphics/device/matrix.h"

struct XLSessionState {
    PDIpoint unitsPerInch{600, 600};
    PDImatrix pageDefaultCTM;
    std::uint16_t pageCopies = 1;

    // Settings of the previous page.
    std::optional<int> orientation;
    std::optional<int> paperCode;  // none after a custom size too
    std::optional<int> binding;    // of the last DuplexPageMode
};

extern XLSessionState XLsession;

void doBeginSession();
void doEndSession();
void doComment();
void doOpenDataSource();
void doCloseDataSource();

// Frees what doesn't outlast a session, as streams and fonts do. Harmless without one.
void XLcloseSession();

// From the attributes Measure and UnitsPerMeasure. Always positive.
PDIpoint XLgetUnitsPerInch();

// Inch, millimetre and tenth of a millimetre, by their numbers.
constexpr double XL_MEASURES_PER_INCH[] = {1, 25.4, 254};
