// option_tables.h: what every option can hold, where its values live, and which belong together.
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/runtime/options/options.h"

// What an option holds, and whether its default lies in the byte store or in a variable.
enum OMkind : std::uint8_t {
    OMSTORED_ENUM,
    OMVOLATILE_ENUM,
    OMSTORED_INT,
    OMVOLATILE_INT,
    OMSTORED_STRING,
    OMVOLATILE_STRING
};

// The values r_low to r_high in steps of r_by; stored as the indexes r_ilow to r_ihigh in steps of
// r_iby. Rows stand from the highest values to the lowest.
struct OMintRow {
    int r_low, r_high, r_by;
    int r_ilow, r_ihigh, r_iby;
};

// One value with its name in up to four languages, an empty slot standing for the first.
struct OMenumRow {
    int value;
    const char *names[4];
    int index;  // as stored
};

// Where a value lives: an integer or value id, or a counted string.
union OMplace {
    int *number;
    char *string;
};

struct OMoption {
    int id;
    OMkind kind;
    int size;     // of a string: its length byte and characters
    int factory;  // the value of an integer, the stored index of an enumerated value
    const char *factoryText;
    OMplace current;
    OMplace defaultPlace;     // of volatile options
    int bitOffset, bitWidth;  // of stored options
    std::span<const OMintRow> ranges;
    std::span<const OMenumRow> values;

    bool isStored() const
    {
        return kind == OMSTORED_ENUM || kind == OMSTORED_INT || kind == OMSTORED_STRING;
    }
};

struct OMkey {
    int option, entity;
};

// The options of an entity in their order; none for an entity without options.
std::span<const OMoption> OMentityOptions(int entity);

// The options that PJL resets.
std::span<const OMkey> OMpjlGroup();

// The record of an option, or null when the entity doesn't have it or an id is unknown.
const OMoption *OMfindOption(int option, int entity);

// The same for code that knows what it asks for: an option that the entity doesn't have is fatal.
const OMoption &OMrecordOf(int option, int entity);
