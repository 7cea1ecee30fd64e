/*
 * Tests the file layer together with the ROM driver on a small table of three files, whose
 * contents are all beginnings of the same five letters.
 */
#include "interpreter/runtime/files/fs.h"

#include <gtest/gtest.h>

#include "interpreter/runtime/files/fs_rom.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

constexpr std::uint8_t letters[] = {'a', 'b', 'c', 'd', 'e'};
constexpr ROMfile files[] = {
    {"l16.bmf", letters, 5}, {"stkfont.fnt", letters, 3}, {"PCL_FFi.pfr", letters, 1}};
constexpr int unknown_id = ROM_DEVICE_ID + 1;
constexpr char rom[] = {ROM_DEVICE_ID, 0};  // as a text of device ids

class Files : public testing::Test {
protected:
    Files()
    {
        // The pool comes first because FSProlog() allocates the table of open files from it, and
        // the files must be known before they are opened.
        bitfieldProlog(pool, sizeof pool);
        ROMsetFiles(files);
        EXPECT_EQ(FSProlog(), 0);
    }
    ~Files() override { FSEpilog(); }

    alignas(64) static inline std::uint8_t pool[64 << 10];
};

TEST_F(Files, are_read_and_located_in_place)
{
    int handle = FSopenf("l16.bmf", FS_READ);
    ASSERT_EQ(handle, 1);
    char buffer[8];
    EXPECT_EQ(fsSeek(handle, 0, FS_FROMEND), 5);
    EXPECT_EQ(fsRead(handle, buffer, 8), 0);
    // From the end at 5, back by 2 gives 3, so the next read gets only the last 2 bytes.
    EXPECT_EQ(fsSeek(handle, -2, FS_FROMPOSITION), 3);
    EXPECT_EQ(fsRead(handle, buffer, 8), 2);
    EXPECT_EQ(fsSeek(handle, 1, FS_FROMSTART), 1);
    // Exactly the 4 bytes that are left after position 1; the address shows that nothing was
    // copied.
    EXPECT_EQ(fsLocate(handle, 4), letters + 1);
    EXPECT_EQ(fsSeek(handle, 1, FS_FROMSTART), 1);
    EXPECT_EQ(fsLocate(handle, 5), nullptr);
    EXPECT_EQ(fsLastError(), FS_PASTEND);
    EXPECT_EQ(fsSeek(handle, 6, FS_FROMSTART), -1);
    EXPECT_EQ(fsWrite(handle, buffer, 1), -1);
    EXPECT_EQ(fsLastError(), FS_WRPROT);
    EXPECT_EQ(FSclose(handle), FS_SUCCESS);
    EXPECT_EQ(FSclose(handle), FS_BADHANDLE);
}

TEST_F(Files, can_be_opened_as_often_as_there_are_handles)
{
    for (int i = 1; i <= FShandles; ++i)
        EXPECT_EQ(FSopen(rom, "l16.bmf", FS_READ), i);
    // All 27 handles are still open, so this open finds no free entry.
    EXPECT_EQ(FSopenf("l16.bmf", FS_READ), 0);
    EXPECT_EQ(fsLastError(), FS_XSHANDLE);
}

TEST_F(Files, that_do_not_exist_or_would_be_written_do_not_open)
{
    EXPECT_EQ(FSopenf("plugin.pfr", FS_READ), 0);
    EXPECT_EQ(fsLastError(), FS_NOTFOUND);
    // The error isn't checked here: the only device is passed over, and FS_NOTFOUND from before
    // still stands.
    EXPECT_EQ(FSopenf("l16.bmf", FS_WRITE), 0);
    EXPECT_EQ(FSopen1(ROM_DEVICE_ID, "l16.bmf", FS_WRITE), 0);
    EXPECT_EQ(fsLastError(), FS_WRPROT);
    EXPECT_EQ(FSopen1(unknown_id, "l16.bmf", FS_READ), 0);
    EXPECT_EQ(fsLastError(), FS_BADDEV);
}

TEST_F(Files, are_found_by_pattern)
{
    FSstatus status;
    FSsearch search;
    ASSERT_EQ(fsFindFirst(rom, "*.bmf", status, search), FS_SUCCESS);
    EXPECT_STREQ(status.name, "l16.bmf");
    EXPECT_EQ(status.size, 5u);
    // The second call lists the volume again, skips the one name already taken and finds no other
    // match.
    EXPECT_EQ(fsFindNext(status, search), FS_NOTFOUND);

    ASSERT_EQ(fsFindFirst(rom, "*.*", status, search), FS_SUCCESS);
    ASSERT_EQ(fsFindNext(status, search), FS_SUCCESS);
    ASSERT_EQ(fsFindNext(status, search), FS_SUCCESS);
    EXPECT_STREQ(status.name, "PCL_FFi.pfr");
    EXPECT_EQ(fsFindNext(status, search), FS_NOTFOUND);
    // A pattern without a star or a dot doesn't even match the beginning of "l16.bmf".
    EXPECT_EQ(fsFindFirst(rom, "l16", status, search), FS_NOTFOUND);
}

}  // namespace
