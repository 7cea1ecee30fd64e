// map_commands.cpp: "map list" and "map test".
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/map/map_record.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"

namespace {

struct test_pair {
    char key[5];
    char value[7];
};
// Static, as a map keeps the address of a key: entries from test_insert() point in here long after
// the command has returned.
test_pair test_pairs[] = {
    {"key0", "value0"}, {"key1", "value1"}, {"key2", "value2"}, {"key3", "value3"}};

void print_key(const void *key, std::size_t length)
{
    constexpr std::size_t line_bytes = 16;
    const auto *bytes = static_cast<const unsigned char *>(key);
    // Prints 16 bytes to a line, in hex and then as characters. A key of 18 bytes gives a second
    // line with two bytes and 14 blanks of three columns, which keep the characters aligned.
    for (std::size_t start = 0; start < length; start += line_bytes) {
        std::string characters(line_bytes, ' ');
        cmd_printf("  ");
        for (std::size_t i = 0; i < line_bytes; ++i) {
            if (start + i >= length) {
                cmd_printf("   ");
                continue;
            }
            // Unsigned, so that 0xe9 prints as two digits and counts as greater than '~'.
            unsigned char byte = bytes[start + i];
            cmd_printf("%02x ", byte);
            characters[i] = byte >= ' ' && byte <= '~' ? static_cast<char>(byte) : '.';
        }
        cmd_printf("  %s\n", characters.c_str());
    }
}

int list_maps()
{
    // Held over the count and the walk, or a map created in between would break the assertion
    // below. map_by_index() takes the mutex again, as its owner may.
    map_guard guard{g_map_list_mtx};
    int map_cnt = map_count();
    cmd_printf("map instances (%d):\n", map_cnt);
    int i = 0;
    for (map_t *map = map_by_index(0); map; map = map->next)
        cmd_printf("%d: 0x%08x\n", i++, map);
    DBG_ASSERT(map_cnt == i);
    return CMD_OK;
}

int list_entries(int position)
{
    map_guard list_guard{g_map_list_mtx};
    map_t *map = map_by_index(position);
    if (!map) {
        cmd_printf("map enum %d not found!\n", position);
        return CMD_OK;
    }
    // The list's mutex stays held too: map_destroy() frees entries after leave_list(), which waits
    // for it. map_destroy() lets go of the map's mutex before it asks for the list's, so the two
    // can't block each other.
    map_guard guard{map->mutex};
    cmd_printf("map enum %d has %d entries:\n", position, HASH_COUNT(map->head));
    int number = 0;
    for (const map_entry *entry = map->head; entry; entry = entry->next()) {
        cmd_printf("(%d) key:0x%08x ==> val:0x%08x  key hex:\n", ++number, entry->hh.key,
                   entry->value);
        print_key(entry->hh.key, entry->hh.keylen);
    }
    return CMD_OK;
}

int list_command(int argc, char **argv)
{
    if (argc > 2) {
        cmd_printf("Usage: map list [enum]\n");
        return CMD_USAGE_ERROR;
    }
    if (argc != 2)
        return list_maps();
    // Text that is no number is a usage error, but a number without a map gets a message and
    // CMD_OK.
    std::optional<int> position = str_to_number<int>(argv[1]);
    return position ? list_entries(*position) : CMD_USAGE_ERROR;
}

// --- "map test": argv holds "map test", what to do, the map's position, and a key or an index

void test_insert(map_t *map, int position, const char *index)
{
    std::uint32_t number;
    // number has no value before the conversion has succeeded, so the test of its range comes
    // second.
    if (str_to_u32(index, &number) != 0 || number >= std::size(test_pairs)) {
        cmd_printf("bad test index %s!\n", index);
        return;
    }
    auto &[key, value] = test_pairs[number];
    // The length leaves out the closing null, as it does in the lookup and the removal, so a typed
    // key0 matches.
    int result = map_add(map, key, std::strlen(key), value);
    if (result == MAP_OK) {
        cmd_printf("added to map %d:\nkey:0x%08x '%s' ==> val:0x%08x '%s'\n", position, key, key,
                   value, value);
        return;
    }
    // No return here: a duplicate prints both messages.
    if (result == MAP_DUP_KEY)
        cmd_printf("duplicate key '%s'!\n", key);
    cmd_printf("failed to add '%s' ==> '%s' to map %d!\n", key, value, position);
}

void test_lookup(map_t *map, int position, const char *key)
{
    // The value is printed as text, so it must be a string, as those from test_insert() are.
    void *value = map_lookup(map, key, std::strlen(key));
    if (value)
        cmd_printf("key '%s' ==> val 0x%08x '%s'\n", key, value, value);
    else
        cmd_printf("key '%s' not found in map %d!\n", key, position);
}

void test_remove(map_t *map, int position, const char *key)
{
    void *value = map_remove(map, key, std::strlen(key));
    if (value)  // "/n" is no new line: the text stays as its users know it
        cmd_printf("removed from map %d:/nkey:'%s' ==> val:0x%08x '%s'\n", position, key, value,
                   value);
    else
        cmd_printf("key '%s' not found in map %d!\n", key, position);
}

void test_destroy(map_t *map, int position, const char *)
{
    map_destroy(map);
    // The address is just a number by now. With three maps, destroying map 0 makes the former map
    // 1 the new map 0.
    cmd_printf("destroyed map %d: 0x%08x\n", position, map);
}

struct test_step {
    std::string_view name;  // what argv[1] begins with
    int words;              // argc
    void (*run)(map_t *map, int position, const char *argument);
};
constexpr test_step test_steps[] = {
    {"insert", 4, test_insert},
    {"lookup", 4, test_lookup},
    {"remove", 4, test_remove},
    {"destroy", 3, test_destroy},
};

int test_command(int argc, char **argv)
{
    if (argc == 2 && std::string_view{argv[1]}.starts_with("create")) {
        cmd_printf("created map 0x%08x\n", map_create(0));
        return CMD_OK;
    }
    for (const test_step &step : test_steps) {
        // For "map test insert 0 2" argc is 4. Without the 2 no row fits, and the usage error
        // below is the result.
        if (argc != step.words || !std::string_view{argv[1]}.starts_with(step.name))
            continue;
        std::optional<int> position = str_to_number<int>(argv[2]);
        if (!position)
            return CMD_USAGE_ERROR;
        // Just the steps of four words have argv[3]; test_destroy() gets null and ignores it.
        if (map_t *map = map_by_index(*position))
            step.run(map, *position, argc > 3 ? argv[3] : nullptr);
        else
            cmd_printf("map enum %d not found!\n", *position);
        return CMD_OK;
    }
    return CMD_USAGE_ERROR;
}

}  // namespace

void map_register_commands()
{
    cmd_register("map", "Commands for testing and diagnosing associative arrays", nullptr, nullptr,
                 nullptr);
    cmd_register("map list", "List currently instantiated associative arrays and their contents",
                 "[enum]", nullptr, list_command);
    cmd_register("map test", "simple sanity testing of map implementation",
                 "<command>\n       commands:\n           create\n           insert <map enum> "
                 "<index of static key-value pair (0-3)>\n           lookup <map enum> <key>\n"
                 "           remove <map enum> <key>\n           destroy <map enum>\n",
                 nullptr, test_command);
}
