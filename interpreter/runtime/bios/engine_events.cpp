// The names of the engine's status events, for logs.
#include <cstdio>
#include <iterator>

#include "interpreter/runtime/bios/bios.h"
#include "interpreter/runtime/nodes/events.h"

namespace {

// From ENGINE_READY on. STengineEvent has only those that are used.
constexpr const char *names[] = {
    "ENGINE_READY",   "ENGINE_MOVING", "COVEROPEN",          "COVERCLOSED",
    "PAPERJAM",       "JAMCLEAR",      "PAPEROUT",           "PAPERIN",
    "TRAY1INSERT",    "TRAY1REMOVE",   "TRAY2INSERT",        "TRAY2REMOVE",
    "TRAY3INSERT",    "TRAY3REMOVE",   "MANUAL_FEED_ACTIVE", "MANUAL_FEED_CLEAR",
    "ENGOPTSYSERR",   "ENGOPTSYSOK",   "ENGMOTORERR",        "ENGMOTOROK",
    "ENGPOLYGONERR",  "ENGPOLYGONOK",  "ENGFUSERHOT",        "ENGFUSERCOLD",
    "ENGFUSEROK",     "ENGTHERMHOT",   "ENGTHERMOK",         "ENGROMERR",
    "ENGROMOK",       "ENGRAMERR",     "ENGRAMOK",           "ENGNVRAMERR",
    "ENGNVRAMOK",     "ENGCOMMERR",    "ENGCOMMOK",          "ENGTONEREMPTY",
    "ENGTONEROK",     "ENGPHOTODYING", "ENGPHOTOOK",         "ENGTONERLOW",
    "ENGDEVELOK",     "ENGPAPEROUT",   "ENGPAPERIN",         "ENGWARMING",
    "ENGNOERRORS",    "ENGPHOTODEAD",  "ENGMANUALPAPERYES",  "ENGMANUALPAPERNO",
    "ENGTONERMIXING", "ENGTONERMIXED", "ENGSELFTESTING",     "PAGEINFO",
};

}  // namespace

// Uses the distance from ENGINE_READY as the index into `names`: with ENGINE_READY at 100, code
// 102 gives "COVEROPEN". The table's order must therefore follow the codes without gaps, and a
// name added at its end widens the accepted range by itself. Codes below or above the range get a
// numbered text instead of a null pointer.
const char *BIOSEngineEventName(int code)
{
    if (code >= ENGINE_READY && code < ENGINE_READY + static_cast<int>(std::size(names)))
        return names[code - ENGINE_READY];
    // Static, so that the text outlives the call. The longest one, with -2147483648, takes 25
    // characters and the final 0.
    static char unknown[32];
    std::snprintf(unknown, sizeof unknown, "Unknown event %d", code);
    return unknown;
}
