// ipp_message.h: an IPP message in memory: groups of attributes, each with its values.
//
// Collections stay flat, as they are on the wire: a BEG_COLLECTION value, for each member a
// MEMBER_ATTR_NAME value and the member's values, and an END_COLLECTION value.
//
// A message owns copies of all that is added to it. When memory runs out it is marked as failed and
// ignores further additions, so a caller builds the whole message and checks failed() once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "common/base/bytes/byte_reader.h"
#include "common/services/ipp/message/ipp_const.h"

// Items in the order in which they were added, linked through their member `next`.
template <typename Item>
struct ipp_list {
    struct iterator {
        const Item *item;
        const Item &operator*() const { return *item; }
        void operator++() { item = item->next; }
        bool operator==(const iterator &) const = default;
    };
    iterator begin() const { return {first}; }
    iterator end() const { return {nullptr}; }

    void append(Item *item)
    {
        if (last)
            last->next = item;
        else
            first = item;
        last = item;
    }

    Item *first = nullptr;
    Item *last = nullptr;
};

struct ipp_attr_value {
    ipp_tag tag;
    byte_span data;
    ipp_attr_value *next = nullptr;
};

struct ipp_attr {
    std::string_view name;
    ipp_list<ipp_attr_value> val;
    ipp_attr *next = nullptr;
};

struct ipp_attr_grp {
    ipp_tag tag;
    ipp_list<ipp_attr> attr;
    ipp_attr_grp *next = nullptr;
};

class ipp_attr_grps {
public:
    ipp_attr_grps() = default;
    ~ipp_attr_grps();
    ipp_attr_grps(const ipp_attr_grps &) = delete;
    ipp_attr_grps &operator=(const ipp_attr_grps &) = delete;

    // An attribute goes to the last group, and a value to its last attribute.
    void add_group(ipp_tag tag);
    void add_attr(std::string_view name);
    void add_value(ipp_tag tag, byte_span data = {});
    void add_text(ipp_tag tag, std::string_view text) { add_value(tag, as_byte_span(text)); }
    // One byte for BOOLEAN, four for other tags.
    void add_number(ipp_tag tag, std::uint32_t number);
    void add_range(std::uint32_t lower, std::uint32_t upper);
    void add_member(std::string_view name) { add_text(ipp_tag::MEMBER_ATTR_NAME, name); }

    const ipp_list<ipp_attr_grp> &groups() const { return grp_; }
    bool failed() const { return failed_; }

private:
    struct block;

    void *allocate(std::size_t size);
    byte_span copy(byte_span bytes);
    template <typename Item>
    void append(ipp_list<Item> &list, const Item &item);

    ipp_list<ipp_attr_grp> grp_;
    block *newest_block_ = nullptr;
    bool failed_ = false;
};

// The first one with that tag or name, or null.
const ipp_attr_grp *ipp_find_group(const ipp_attr_grps &message, ipp_tag tag);
const ipp_attr *ipp_find_attr(const ipp_attr_grps &message, std::string_view name);
// The group may be null.
const ipp_attr *ipp_find_attr(const ipp_attr_grp *group, std::string_view name);

// Null when there is no attribute, or it has no value.
inline const ipp_attr_value *ipp_first_value(const ipp_attr *attribute)
{
    return attribute ? attribute->val.first : nullptr;
}

inline const ipp_attr_grp *ipp_find_operation_group(const ipp_attr_grps &message)
{
    return ipp_find_group(message, ipp_tag::OPERATION_ATTRIBUTES);
}

inline const ipp_attr_grp *ipp_find_job_group(const ipp_attr_grps &message)
{
    return ipp_find_group(message, ipp_tag::JOB_ATTRIBUTES);
}
