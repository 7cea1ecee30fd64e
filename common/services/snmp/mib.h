// mib.h: the objects that the agent shows.
//
// They are in groups, each below one root. A group's values are read when a request first needs one
// of them, so all that one response holds of a table belongs together.
#pragma once

#include <map>
#include <span>

#include "ports/netsnmp/snmp_codec.h"

snmp_oid operator+(snmp_oid front, const snmp_oid &back);

// --- for groups

struct mib_value : snmp_value {
    mib_value(std::int64_t integer) : snmp_value{snmp_type::integer, integer} {}
    mib_value(std::string text) : snmp_value{.type = snmp_type::octets, .octets = std::move(text)}
    {
    }
    template <std::size_t size>
    mib_value(const char (&text)[size]) : mib_value{std::string{text}}
    {
    }
    mib_value(snmp_value value) : snmp_value{std::move(value)} {}
};

inline snmp_value mib_counter(std::uint32_t count)
{
    return {snmp_type::counter, count};
}
inline snmp_value mib_gauge(std::uint32_t level)
{
    return {snmp_type::gauge, level};
}
inline snmp_value mib_ticks(std::uint32_t hundredths)
{
    return {snmp_type::time_ticks, hundredths};
}
inline snmp_value mib_object_id(snmp_oid name)
{
    return {.type = snmp_type::object_id, .object_id = std::move(name)};
}
snmp_value mib_address(std::uint32_t ipv4);

// Takes the values of a group. Names are given from the group's root on.
class mib_writer {
public:
    struct column {
        std::uint32_t number;
        mib_value value;
    };

    mib_writer(snmp_oid root, std::map<snmp_oid, snmp_value> &values)
        : root_{std::move(root)}, values_{values}
    {
    }

    void scalars(const snmp_oid &parent, std::initializer_list<column> objects)
    {
        row(parent, {0}, objects);
    }
    void row(const snmp_oid &entry, const snmp_oid &index, std::initializer_list<column> columns);

private:
    snmp_oid root_;
    std::map<snmp_oid, snmp_value> &values_;
};

struct mib_group {
    snmp_oid root;
    void (*read)(mib_writer &out);
};

// In the order of their roots; those of MIB-II come first. `enterprise` is the maker's number.
std::vector<mib_group> mib2_groups(std::uint32_t enterprise);
std::vector<mib_group> printer_groups(std::uint32_t enterprise);

// In hundredths of a second, as mib_ticks() takes it.
std::uint32_t mib_up_time();

// --- for the agent

// The objects as one request sees them.
class mib_view {
public:
    explicit mib_view(std::span<const mib_group> groups) : groups_{groups}, values_(groups.size())
    {
    }

    // These give one of the three exceptions as the value when there is no such object.
    snmp_binding get(const snmp_oid &name);
    snmp_binding get_next(const snmp_oid &name);

private:
    const std::map<snmp_oid, snmp_value> &values_of(std::size_t group);

    std::span<const mib_group> groups_;
    std::vector<std::map<snmp_oid, snmp_value>> values_;
};
