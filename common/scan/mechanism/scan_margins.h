// scan_margins.h: a mechanism's tables of margins: one row for each resolution and colour mode.
#pragma once

#include <algorithm>
#include <span>
#include <type_traits>

#include "common/scan/mechanism/scanmech.h"

// A table of scan_flatbed_margins, or of scan_feeder_margins. With std::type_identity_t, the record
// alone decides which, so that callers can pass an array.
template <class Margins>
using margins_table = std::span<std::type_identity_t<Margins>>;

// The row of the record's resolution and colour mode, or null.
template <class Margins>
Margins *scanmargin_find(margins_table<Margins> table, const Margins &record)
{
    const auto row = std::ranges::find_if(table, [&](const Margins &each) {
        return each.dpi == record.dpi && each.cmode == record.cmode;
    });
    return row != table.end() ? &*row : nullptr;
}

// Both return SCANERR_NO_ENTRY, and change nothing, when the table has no such row.

// Copies the row of the record's resolution and colour mode into the record.
template <class Margins>
SCANERR scanmargin_get(margins_table<Margins> table, Margins &record)
{
    const Margins *row = scanmargin_find(table, record);
    if (row == nullptr)
        return SCANERR_NO_ENTRY;
    record = *row;
    return SCANERR_NONE;
}

// Copies the record over its row.
template <class Margins>
SCANERR scanmargin_set(margins_table<Margins> table, const Margins &record)
{
    Margins *row = scanmargin_find(table, record);
    if (row == nullptr)
        return SCANERR_NO_ENTRY;
    *row = record;
    return SCANERR_NONE;
}
