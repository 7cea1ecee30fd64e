/*
 * Leads reads, tests and writes of numbered values to the callbacks of the module that owns each
 * number. oid_register() hangs the entries into a tree of three levels. The calls to get, set and
 * test build an oid_call, whose carry_out() finds the entry, checks the index and runs the
 * callback under one lock. Entries can be registered before oid_controller_init(), but until it
 * has finished all those calls answer OID_ERROR.
 */
#include "common/settings/oid/oid.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/tree/tree_unordered.h"
#include "common/settings/oid/oid_cmd.h"
#include "common/settings/oid/oid_memory.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t longest_string = 16384;

// Namespaces, the modules below them, and the OIDs below those.
struct oid_node : tree_node {
    // For 0x01020304 the three levels hold 0x01000000, 0x01020000 and 0x01020304.
    oid_t part = 0;  // the OID, as far as it leads to the node
    // Null above the lowest level.
    const oid_callback_entry_t *entry = nullptr;
};
constexpr oid_t levels[] = {0xFF000000, 0xFFFF0000, 0xFFFFFFFF};

struct {
    bool started = false;
    tx_mutex lock;
    oid_node root;
} oids;

oid_node *first_child(oid_node &parent)
{
    return static_cast<oid_node *>(tree_first_child(&parent));
}

oid_node *next_child(oid_node &parent, oid_node &child)
{
    return static_cast<oid_node *>(tree_next_child(&parent, &child));
}

oid_node *find_child(oid_node &parent, oid_t part)
{
    oid_node *child = first_child(parent);
    while (child && child->part != part)
        child = next_child(parent, *child);
    return child;
}

// Needs the lock once the controller has started. Null means that a level of the path is missing.
const oid_callback_entry_t *find(oid_t oid)
{
    oid_node *node = &oids.root;
    for (oid_t level : levels) {
        node = find_child(*node, oid & level);
        if (!node)
            return nullptr;
    }
    return node->entry;
}

// Creates the levels that are missing. The tree keeps the entry's address, so the entry must
// outlive it.
void add(const oid_callback_entry_t &entry)
{
    oid_node *node = &oids.root;
    for (oid_t level : levels) {
        oid_node *child = find_child(*node, entry.oid & level);
        if (!child) {
            child = new (mem_system) oid_node{.part = entry.oid & level};
            DBG_ASSERT(child != NULL);
            tree_add_child(node, child);
        }
        node = child;
    }
    DBG_ASSERT_TEXT_VALUE("each OID has one owner", node->entry == nullptr, entry.oid);
    node->entry = &entry;
}

void add_all(std::span<const oid_callback_entry_t> entries)
{
    for (const oid_callback_entry_t &entry : entries)
        add(entry);
}

// Copies the pointers under the lock, so that oid_list() can call its reader without it. Entries
// registered meanwhile aren't in the copy.
std::vector<const oid_callback_entry_t *> all_entries()
{
    std::vector<const oid_callback_entry_t *> entries;
    mutex_guard guard{oids.lock};
    oid_node &root = oids.root;
    for (oid_node *space = first_child(root); space; space = next_child(root, *space)) {
        for (oid_node *module = first_child(*space); module; module = next_child(*space, *module)) {
            for (oid_node *item = first_child(*module); item; item = next_child(*module, *item))
                entries.push_back(item->entry);
        }
    }
    return entries;
}

// What the calls have in common.
struct oid_call {
    oid_t oid;
    oid_type_t type;
    std::uint32_t index;

    // Runs `action` on the owner's callbacks, with the lock held.
    template <typename Action>
    int carry_out(Action action) const
    {
        // Checked before the lock is taken, because oid_controller_init() has to create it first.
        if (!oids.started || oid_get_type(oid) != type)
            return OID_ERROR;
        // set() comes here twice, as it calls test() with the lock held. A ThreadX mutex lets its
        // owner take it again.
        mutex_guard guard{oids.lock};
        const oid_callback_entry_t *entry = find(oid);
        if (!entry)
            return OID_ERROR;
        // With 3 values the indices 0 to 2 pass and 3 gets OID_NO_MORE, so a caller can count up
        // until then.
        if (entry->values != any_number_of_values && index >= entry->values)
            return OID_NO_MORE;
        return action(*entry);
    }

    // The length isn't set when carry_out() refuses the call, so it counts only with a result of
    // 0.
    int get(std::span<std::byte> room, std::size_t *length) const
    {
        return carry_out([&](const oid_callback_entry_t &entry) {
            oid_reply reply{room};
            int result = entry.get ? entry.get(oid, index, reply) : OID_ERROR;
            *length = reply.length();
            return result;
        });
    }

    // An OID without a setter fails here too, while one that has a setter but no test accepts the
    // value.
    int test(const oid_value &value) const
    {
        return carry_out([&](const oid_callback_entry_t &entry) {
            if (!entry.set)
                return OID_ERROR;
            return entry.test ? entry.test(oid, index, value) : 0;
        });
    }

    int set(const oid_value &value) const
    {
        return carry_out([&](const oid_callback_entry_t &entry) {
            // A result of 0 also proves that there is a setter. The lock is held from the test to
            // the set, so no other call comes between.
            int result = test(value);
            return result == 0 ? entry.set(oid, index, value) : result;
        });
    }
};

oid_value make_value(const void *data, std::uint32_t length)
{
    return {.bytes = {static_cast<const std::byte *>(data), length}};
}

}  // namespace

int oid_reply::put(std::span<const std::byte> bytes)
{
    // A value that doesn't fit leaves the room and the length as they were. A second put()
    // replaces the first.
    if (bytes.size() > room_.size())
        return OID_TOO_LONG;
    std::ranges::copy(bytes, room_.begin());
    length_ = bytes.size();
    return 0;
}

int oid_reply::put(std::string_view text)
{
    return put(std::as_bytes(std::span{text}));
}

int oid_reply::put(std::uint32_t number)
{
    return put(std::as_bytes(std::span{&number, 1}));
}

int oid_get_string(oid_t oid, std::uint32_t index, char *buffer, std::uint32_t size)
{
    // A size of 0 must stop here, or size - 1 would wrap.
    if (!buffer || size == 0 || size > longest_string)
        return OID_ERROR;
    std::size_t length = 0;
    // A buffer of 8 takes 7 characters, as the last byte is kept for the terminator, which put()
    // doesn't add.
    int result = oid_call{oid, OID_TYPE_STRING, index}.get(
        std::as_writable_bytes(std::span{buffer, size - 1}), &length);
    if (result == 0)
        buffer[length] = '\0';
    return result;
}

int oid_get_uint32(oid_t oid, std::uint32_t index, std::uint32_t *value)
{
    if (!value)
        return OID_ERROR;
    std::uint32_t number = 0;
    std::size_t length;
    int result = oid_call{oid, OID_TYPE_UINT32, index}.get(
        std::as_writable_bytes(std::span{&number, 1}), &length);
    // The caller's variable keeps its value when the call fails.
    if (result == 0)
        *value = number;
    return result;
}

int oid_get_bytearray(oid_t oid, std::uint32_t index, void *buffer, std::uint32_t *length)
{
    if (!buffer || !length)
        return OID_ERROR;
    std::size_t value_length = 0;
    int result = oid_call{oid, OID_TYPE_BYTEARRAY, index}.get(
        {static_cast<std::byte *>(buffer), *length}, &value_length);
    // The length comes in as the room and goes out as the size. On failure it stays as it was.
    if (result == 0)
        *length = static_cast<std::uint32_t>(value_length);
    return result;
}

int oid_set_string(oid_t oid, std::uint32_t index, const char *text)
{
    return text ? oid_call{oid, OID_TYPE_STRING, index}.set({.text = text}) : OID_ERROR;
}

int oid_set_uint32(oid_t oid, std::uint32_t index, std::uint32_t value)
{
    return oid_call{oid, OID_TYPE_UINT32, index}.set({.number = value});
}

int oid_set_bytearray(oid_t oid, std::uint32_t index, const void *data, std::uint32_t length)
{
    return oid_call{oid, OID_TYPE_BYTEARRAY, index}.set(make_value(data, length));
}

int oid_test_string(oid_t oid, std::uint32_t index, const char *text)
{
    return text ? oid_call{oid, OID_TYPE_STRING, index}.test({.text = text}) : OID_ERROR;
}

int oid_test_uint32(oid_t oid, std::uint32_t index, std::uint32_t value)
{
    return oid_call{oid, OID_TYPE_UINT32, index}.test({.number = value});
}

int oid_test_bytearray(oid_t oid, std::uint32_t index, const void *data, std::uint32_t length)
{
    return oid_call{oid, OID_TYPE_BYTEARRAY, index}.test(make_value(data, length));
}

void oid_register(std::span<const oid_callback_entry_t> entries)
{
    // The first module to register sets up the root, whichever it is.
    if (oids.root.cookie != TREE_COOKIE)
        tree_node_init(&oids.root);
    if (!oids.started) {  // there is no lock yet, and no other thread that would register
        add_all(entries);
        return;
    }
    mutex_guard guard{oids.lock};
    add_all(entries);
}

void oid_list(const std::function<void(const oid_callback_entry_t &)> &reader)
{
    for (const oid_callback_entry_t *entry : all_entries())
        reader(*entry);
}

void oid_controller_init()
{
    tx_status status = tx_mutex_create(oids.lock, "OID Global Mutex", true);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    oid_memory_init();
    oid_cmd_init();
    // Comes last, since calls and registrations take the lock from here on.
    oids.started = true;
}

std::string oid_text(oid_t oid, std::uint32_t index)
{
    // Empty at first, so a refused call gives an empty text. Up to 1023 characters fit, and put()
    // refuses longer ones instead of cutting them.
    char text[1024] = "";
    oid_get_string(oid, index, text, sizeof text);
    return text;
}

std::uint32_t oid_number(oid_t oid, std::uint32_t index)
{
    // A failure gives 0, which the caller can't tell from a stored 0.
    std::uint32_t number = 0;
    oid_get_uint32(oid, index, &number);
    return number;
}
