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
    std::optional<int> orientation;  // XLorientation
    std::optional<int> paperCode;    // OMpaper; none after a custom size too
    std::optional<int> binding;      // XLduplexPageMode: the last one that a page has named
};

extern XLSessionState XLsession;

void doBeginSession();
void doEndSession();
void doComment();
void doOpenDataSource();
void doCloseDataSource();

// Frees what doesn't outlast a session. Harmless without one. Streams stay. With the option
// OMSTATEPRESERVATION the state of PCL 5 stays and downloaded fonts go, without it the reverse.
void XLcloseSession();

// Works out the units from the attributes Measure and UnitsPerMeasure. Always positive.
PDIpoint XLgetUnitsPerInch();

// How many of each XLmeasure there are in an inch.
constexpr double XL_MEASURES_PER_INCH[] = {1, 25.4, 254};
