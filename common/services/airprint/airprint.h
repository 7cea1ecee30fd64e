// airprint.h: what AirPrint adds to the printer: its OIDs, its IPP attributes, and the entries of
// the TXT records with which mDNS announces the print and scan services.
#pragma once

#include <cstdint>

#include "common/settings/oid/oid.h"

// Registers the OIDs and the attribute provider. Call it before ipp_init().
void airprint_init();

// --- TXT entries

// A value callback's result for an entry that the record leaves out.
constexpr int NET_MDNS_TXT_OMIT = -21;

// Writes item `index` of a value. The caller puts the separator between the items. `length` is the
// buffer's size, and then the item's length; there is no terminator. Returns 0, OID_NO_MORE,
// OID_SKIP, NET_MDNS_TXT_OMIT or -1.
using net_mdns_txt_func = int (*)(oid_t oid, std::uint32_t index, const char *separator,
                                  char *buffer, std::uint32_t *length);

// One "name=value". The value is fixed, or is the items of the callback or else of the OID, joined
// by the separator.
struct net_mdns_txt_entry_t {
    const char *name;
    const char *value = nullptr;
    oid_t oid = 0;
    net_mdns_txt_func trans_func = nullptr;
    const char *separator = ",";
};

// Adds entries to the list of "_ipp._tcp", "_ipps._tcp", "_uscan._tcp" or "_uscans._tcp". Behind
// the first ones, a list also gets AirPrint's own entries for printing (URF, kind) or scanning (rs,
// is, cs...). An entry replaces an earlier one of the same name, whose letters may differ in case.
// The texts aren't copied. For start-up only, before or after airprint_init(). Returns 0, or -1 for
// another service type or when the list is full.
int airprint_mdns_txt_add_entries(const net_mdns_txt_entry_t *entries, std::uint32_t count,
                                  const char *service_type);

// Stores the list of that service type and returns its length: 0 when nothing was added to it.
std::uint32_t airprint_mdns_txt_get_entries(const char *service_type,
                                            const net_mdns_txt_entry_t **entries);
