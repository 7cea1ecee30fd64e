/*
 * Drives the file interface from start to end on a small pool of its own: first with no partition,
 * then with the volume in memory behind "0:", last with more aliases than its table has room for
 * at first. Each test begins with an empty volume and ends with the check that all pool memory
 * came back.
 */
#include "interpreter/runtime/files/fsi.h"

#include <gtest/gtest.h>

#include "interpreter/runtime/files/volume_fixture.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

class Volumes : public testing::Test {
protected:
    Volumes()
    {
        // The pool is made anew for each test, before FSIprologue(), since the destructor counts
        // what FSI left in it.
        bitfieldProlog(pool, sizeof pool);
        volume = {};
        EXPECT_EQ(FSIprologue(), 0);
    }
    ~Volumes() override
    {
        EXPECT_EQ(FSIepilogue(), 0);
        EXPECT_EQ(bitfieldBytesInUse(), 0u);
    }

    alignas(64) static inline std::uint8_t pool[64 << 10];
};

TEST_F(Volumes, that_do_not_exist_answer_everything)
{
    FSIentry entry;
    FSIpartitions partitions;
    EXPECT_EQ(FSIopen("0:/name", FSI_FILEMODE, FSI_DOWNLOAD), FSI_NODEVICE);
    EXPECT_EQ(FSIclose(0), FSI_BADHANDLE);
    EXPECT_EQ(FSIreaddir(5, &entry), FSI_BADCONTEXT);
    EXPECT_EQ(FSIalias("0:", 0), FSI_NODEVICE);
    EXPECT_EQ(FSIunalias("0:"), FSI_NOTFOUND);
    EXPECT_EQ(FSIpartitiontab(&partitions), 0);
    EXPECT_EQ(partitions.count, 0);
}

TEST_F(Volumes, hold_files_by_path)
{
    FSIinstallPartition(testing_partition, testing_volume_ops);
    ASSERT_EQ(FSIalias("0:", 0), 0);
    EXPECT_EQ(FSIalias("0:", 0), FSI_EXISTS);

    // The device gets "fonts/a": both slashes behind the alias are dropped, and the rename below
    // works with none.
    int handle = FSIopen("0://fonts/a", FSI_FILEMODE, FSI_DOWNLOAD);
    ASSERT_EQ(handle, 0);
    EXPECT_EQ(FSIwrite(handle, "hello", 5), 5);
    EXPECT_EQ(FSIclose(handle), 0);
    EXPECT_EQ(FSIclose(handle), FSI_BADHANDLE);
    EXPECT_EQ(volume.files["fonts/a"], "hello");

    EXPECT_EQ(FSIrename("0:fonts/a", "0:b", 0), 0);
    int context = FSIopendir("0:");
    FSIentry entry;
    EXPECT_EQ(FSIreaddir(context, &entry), 1);
    EXPECT_STREQ(entry.name, "b");
    EXPECT_EQ(FSIreaddir(context, &entry), 0);
    // The result 0 has ended the listing, so the context is already unknown.
    EXPECT_EQ(FSIreaddir(context, &entry), FSI_BADCONTEXT);
}

TEST_F(Volumes, have_as_many_aliases_as_asked_for)
{
    FSIinstallPartition(testing_partition, testing_volume_ops);
    for (const char *alias : {"a", "b", "c", "d", "e"})  // the table starts with room for four
        EXPECT_EQ(FSIalias(alias, 0), 0);
    EXPECT_EQ(FSIunalias("a"), 0);
    EXPECT_EQ(FSIopen("a/x", FSI_FILEMODE, FSI_DOWNLOAD), FSI_NODEVICE);
    EXPECT_EQ(FSIopen("e/x", FSI_FILEMODE, FSI_DOWNLOAD), 0);
}

}  // namespace
