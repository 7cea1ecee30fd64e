// pager.h: turns every second page of a scan by 180 degrees, as the backs of sheets need it that
// the feeder turned over, and can spread the greys of mono pages.
//
// A client sets its hooks, and gives the pager what the scanner sends. A closed pager passes it on
// as it comes. An open one holds the rows of a page that it turns until the page ends.
#pragma once

#include <array>
#include <cstdint>

#include "common/base/lists/list.h"
#include "common/scan/manager/scan_messages.h"
#include "common/scan/support/scan_errors.h"

struct pager_hooks {
    // Each may be null; rows are freed then.
    void (*scan_size)(const scan_page_size &size);
    void (*page_start)();
    void (*plane_data)(const scan_rows &rows);  // takes the data over
    void (*page_end)();
};

// With the value 1, PAGER_EQUALISE spreads the greys of turned pages.
enum pager_option : std::uint8_t { PAGER_EQUALISE = 1 };

struct pager {
    char name[33];
    pager_hooks hooks;
    bool is_open;
    scan_page_size size;
    std::uint32_t page_count;  // pages that have ended
    std::array<std::uint32_t, 256> histogram;
    struct option {
        std::uint8_t key, value;
    };
    option options[6];
    ATLISTENTRY empties, running;  // free descriptors, and held rows with the newest first
    std::int32_t num_empties, num_running;
};

void pager_init(pager &pager, const char *name, const pager_hooks &hooks);
// SCANERR_OUT_OF_MEMORY: it stays closed.
SCANERR pager_open(pager &pager);
// Between two pages.
void pager_close(pager &pager);
// The pager must be open. The options last until pager_init(). Returns 0, or -1 when there are six
// others.
int pager_set_option(pager &pager, std::uint8_t key, std::uint8_t value);

void pager_scan_size(pager &pager, const scan_page_size &size);
void pager_page_start(pager &pager);
void pager_plane_data(pager &pager, const scan_rows &rows);
void pager_page_end(pager &pager);
