/*
 * Answers get and get-next requests from named values that each group's read function supplies on
 * demand. mib_view picks the group by its root and has values_of() fill that group's map through a
 * mib_writer; later lookups in the same view use the filled map. get_next() walks the groups in
 * turn, so they must stand in ascending order of their roots.
 */
#include "common/services/snmp/mib.h"

#include <algorithm>

#include "kits/kernel/kernel.h"

namespace {

bool starts_with(const snmp_oid &name, std::span<const std::uint32_t> front)
{
    return name.size() >= front.size() && std::equal(front.begin(), front.end(), name.begin());
}

}  // namespace

snmp_oid operator+(snmp_oid front, const snmp_oid &back)
{
    front.insert(front.end(), back.begin(), back.end());
    return front;
}

snmp_value mib_address(std::uint32_t ipv4)
{
    // The bytes go out as they lie in memory, so ipv4 must be in network order.
    return {.type = snmp_type::ip_address,
            .octets = {reinterpret_cast<const char *>(&ipv4), sizeof ipv4}};
}

std::uint32_t mib_up_time()
{
    static_assert(TX_TICKS_PER_SECOND == 100);
    return tx_time_get();
}

void mib_writer::row(const snmp_oid &entry, const snmp_oid &index,
                     std::initializer_list<column> columns)
{
    for (const auto &[number, value] : columns)
        values_[root_ + entry + snmp_oid{number} + index] = value;
}

const std::map<snmp_oid, snmp_value> &mib_view::values_of(std::size_t group)
{
    if (values_[group].empty()) {
        mib_writer out{groups_[group].root, values_[group]};
        groups_[group].read(out);
    }
    return values_[group];
}

snmp_binding mib_view::get(const snmp_oid &name)
{
    for (std::size_t group = 0; group < groups_.size(); ++group) {
        if (!starts_with(name, groups_[group].root))
            continue;
        const auto &values = values_of(group);
        if (auto found = values.find(name); found != values.end())
            return {name, found->second};
        // Dropping the last number of a known name leaves its object: when 1.1.0 is known, 1.1.5
        // is a missing instance, not a missing object.
        auto is_other_instance = [&](const auto &known) {
            return starts_with(name, std::span{known.first}.first(known.first.size() - 1));
        };
        if (std::ranges::any_of(values, is_other_instance))
            return {name, {snmp_type::no_such_instance}};
    }
    return {name, {snmp_type::no_such_object}};
}

snmp_binding mib_view::get_next(const snmp_oid &name)
{
    for (std::size_t group = 0; group < groups_.size(); ++group) {
        // Passes over a group without reading it when name lies beyond its whole subtree. A name
        // before the root gets the group's first value.
        if (name > groups_[group].root && !starts_with(name, groups_[group].root))
            continue;
        const auto &values = values_of(group);
        if (auto found = values.upper_bound(name); found != values.end())
            return {found->first, found->second};
    }
    return {name, {snmp_type::end_of_mib}};
}
