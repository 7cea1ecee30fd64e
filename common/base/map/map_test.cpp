#include "common/base/map/map.h"

#include <cstring>

#include "common/base/map/key_table.h"
#include "common/base/memory/mlimiter.h"
#include "common/base/shell/cmd.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

class Maps : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
        map_init();
        used_before = system->current;
        map = map_create(0);
    }

    int add(const char *key, int index)
    {
        return map_add(map, key, std::strlen(key), &values[index]);
    }
    void *lookup(const char *key) { return map_lookup(map, key, std::strlen(key)); }
    void *remove(const char *key) { return map_remove(map, key, std::strlen(key)); }

    std::vector<std::ptrdiff_t> walk()
    {
        std::vector<std::ptrdiff_t> indexes;
        map_iterator_t *iterator = map_iterator_create(map);
        while (void *value = map_iterator_next(iterator))
            indexes.push_back(static_cast<int *>(value) - values);
        map_iterator_destroy(iterator);
        return indexes;
    }

    mlimiter_t *system = mlimiter_by_name("syslimiter");
    std::uint32_t used_before = 0;
    map_t *map = nullptr;
    int values[1000];
};

TEST_F(Maps, find_what_was_added)
{
    EXPECT_EQ(add("one", 1), MAP_OK);
    EXPECT_EQ(add("two", 2), MAP_OK);
    EXPECT_EQ(add("one", 3), MAP_DUP_KEY);
    EXPECT_EQ(lookup("one"), &values[1]);
    // The length belongs to the key.
    EXPECT_EQ(map_lookup(map, "one", 4), nullptr);
    EXPECT_EQ(remove("one"), &values[1]);
    EXPECT_EQ(remove("one"), nullptr);
    EXPECT_EQ(remove("two"), &values[2]);
    EXPECT_EQ(add("one", 3), MAP_OK);
    EXPECT_EQ(lookup("one"), &values[3]);
    map_destroy(map);
    EXPECT_EQ(system->current, used_before);
}

TEST_F(Maps, hold_many_entries_in_their_order)
{
    std::vector<std::ptrdiff_t> odd;
    for (int &value : values) {
        value = static_cast<int>(&value - values);
        ASSERT_EQ(map_add(map, &value, sizeof value, &value), MAP_OK);
    }
    for (int &value : values) {
        if (value % 2 == 0)
            EXPECT_EQ(map_remove(map, &value, sizeof value), &value);
        else
            odd.push_back(value);
    }
    EXPECT_EQ(walk(), odd);
}

TEST_F(Maps, keep_iterators_valid)
{
    for (int i = 0; const char *key : {"a", "b", "c", "d"})
        add(key, i++);
    EXPECT_EQ(map_remove_at_iterator(map), nullptr);
    map_iterator_t *iterator = map_iterator_create(map);
    EXPECT_EQ(map_iterator_next(iterator), &values[0]);
    remove("b");
    EXPECT_EQ(map_remove_at_iterator(map), &values[2]);
    EXPECT_EQ(map_iterator_next(iterator), &values[3]);
    EXPECT_EQ(map_iterator_next(iterator), nullptr);
    EXPECT_EQ(map_iterator_next(iterator), nullptr);
    EXPECT_THAT(walk(), ElementsAre(0, 3));
    // Ends the iterator as well.
    map_destroy(map);
    EXPECT_EQ(system->current, used_before);
}

TEST_F(Maps, answer_the_commands)
{
    EXPECT_THAT(run_command("map test create"), StartsWith("created map 0x"));
    EXPECT_THAT(run_command("map list"), StartsWith("map instances (2):\n0: 0x"));
    EXPECT_THAT(run_command("map test insert 0 2"), HasSubstr("'key2' ==> val:0x"));
    EXPECT_THAT(run_command("map test insert 0 2"), StartsWith("duplicate key 'key2'!\n"));
    EXPECT_THAT(run_command("map list 0"),
                HasSubstr("\n  6b 65 79 32                                       key2"));
    EXPECT_THAT(run_command("map test lookup 0 key2"), HasSubstr("'value2'"));
    EXPECT_THAT(run_command("map test remove 0 key3"),
                StartsWith("key 'key3' not found in map 0!\n"));
    EXPECT_THAT(run_command("map test destroy 0"), StartsWith("destroyed map 0: 0x"));
    EXPECT_THAT(run_command("map test destroy 5"), StartsWith("map enum 5 not found!\n"));
    EXPECT_THAT(run_command("map test destroy key2"), StartsWith("ERROR: Usage: map test "));
    EXPECT_EQ(map_count(), 1);
}

TEST(KeyTables, name_objects)
{
    static int print, scan;
    static const char *const names[] = {"print", "scan", "again", nullptr};
    static int *const objects[] = {&print, &scan, &print, nullptr};
    constexpr keyed_table<int> table{names, objects};
    EXPECT_EQ(table.by_name("SCAN"), &scan);
    EXPECT_EQ(table.by_name("fax"), nullptr);
    EXPECT_STREQ(table.name_of(&print), "print");
    EXPECT_EQ(table.name_at(-1), nullptr);
    EXPECT_EQ(table.at(3), nullptr);
}
