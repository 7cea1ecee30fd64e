/*
 * Checks the read-only volume "/data" through the calls of the unified file system. Each test
 * starts from the same two entries, one text stored as a gzip member and once more as it is, so
 * both must read alike. The tests then seek about in the member, damage it, list and unlink the
 * entries, and try paths that must be refused. Entries refer to the strings they were added from,
 * which therefore have to live as long as the entries are read.
 */
#include "common/files/datafs/datafs.h"

#include <cerrno>
#include <cstdio>

#include "common/files/ufs/files_fixture.h"
#include "testing/gzip.h"

class Datafs : public files_test {
protected:
    void SetUp() override
    {
        files_test::SetUp();
        // The numbers take 18890 digits and 5000 separators, so the text has 23890 bytes and the
        // offsets used below lie inside it.
        for (int i = 0; i < 5000; ++i)
            text += std::to_string(i) + (i % 7 ? " " : "\n");
        packed = gzip(text);
        // One path goes without "/data" and the other with it; both end up in the volume.
        datafs_add_file("/dir/packed", packed.data(), packed.size(), true);
        datafs_add_file("/data/plain", text.data(), text.size(), false);
    }

    // Stands for a failed ufs_stat(), since 0 could be taken for an empty file's size.
    static constexpr std::uint64_t no_size = ~0ull;

    static std::uint64_t size(const char *path)
    {
        ufs_stat_t status;
        return ufs_stat(nullptr, path, &status) == 0 ? status.size : no_size;
    }

    std::string text;
    std::string packed;
    int error = 0;
};

TEST_F(Datafs, delivers_gzip_members_inflated)
{
    EXPECT_EQ(read("/data/dir/packed"), text);
    EXPECT_EQ(read("/data/plain"), text);
    EXPECT_EQ(size("/data/dir/packed"), text.size());
}

TEST_F(Datafs, reads_a_gzip_member_from_anywhere)
{
    int file = ufs_open(nullptr, "/data/dir/packed", UFS_READ_ONLY);
    char piece[100];
    // The offsets go far ahead, back, on from where the last piece ended (3000 + 100 = 3100), back
    // to the start and far ahead again.
    for (std::size_t at : {0u, 20000u, 3000u, 3100u, 0u, 23000u}) {
        EXPECT_EQ(ufs_lseek(nullptr, file, static_cast<std::int64_t>(at), SEEK_SET), at);
        EXPECT_EQ(ufs_read(nullptr, file, piece, sizeof(piece)), sizeof(piece));
        EXPECT_EQ(std::string(piece, sizeof(piece)), text.substr(at, sizeof(piece))) << at;
    }
    EXPECT_EQ(ufs_lseek(nullptr, file, -5, SEEK_END), text.size() - 5);
    EXPECT_EQ(ufs_read(nullptr, file, piece, sizeof(piece)), 5);
    // A position past the end is allowed; reading there gives 0 bytes, not an error.
    EXPECT_EQ(ufs_lseek(nullptr, file, 1000, SEEK_END), text.size() + 1000);
    EXPECT_EQ(ufs_read(nullptr, file, piece, sizeof(piece)), 0);
    EXPECT_EQ(ufs_lseek(&error, file, -1, SEEK_SET), -1);
    EXPECT_EQ(error, EOVERFLOW);
    // The position is already above 0, so adding INT64_MAX leaves the range of a signed 64-bit
    // number.
    EXPECT_EQ(ufs_lseek(&error, file, INT64_MAX, SEEK_CUR), -1);
}

TEST_F(Datafs, fails_to_read_a_damaged_member)
{
    std::string flipped = packed;
    // One changed bit in the middle hits the compressed data itself.
    flipped[flipped.size() / 2] ^= 4;
    std::string wrong_sum = packed;
    // The second byte of the checksum changes, so the data still inflates and only the final check
    // can notice.
    wrong_sum[wrong_sum.size() - 7] ^= 1;  // the last 8 bytes are the checksum and the size
    for (const std::string &damaged :
         {flipped, wrong_sum, packed.substr(0, packed.size() - 3), std::string{"no member"}}) {
        datafs_add_file("/damaged", damaged.data(), damaged.size(), true);
        EXPECT_EQ(read("/data/damaged"), "EIO");
        EXPECT_EQ(size("/data/damaged"), no_size);
    }
}

TEST_F(Datafs, lists_the_newest_entry_first)
{
    // "plain" was added after "dir" and so comes before it.
    EXPECT_EQ(list("/data"), "plain dir ");
    // A directory's size is the number of its entries.
    EXPECT_EQ(size("/data"), 2u);
    EXPECT_EQ(size("/data/dir"), 1u);

    ufs_node_t *directory = ufs_opendir(nullptr, "/data");
    EXPECT_STREQ(ufs_readdir(nullptr, directory), "plain");
    // The open directory has delivered "plain" and would go on to "dir". Unlinking the only file
    // in "dir" removes that directory too, so the listing has to end instead of following an entry
    // that is gone.
    ufs_unlink(nullptr, "/data/plain");
    ufs_unlink(nullptr, "/data/dir/packed");
    EXPECT_EQ(ufs_readdir(nullptr, directory), nullptr);
    ufs_closedir(nullptr, directory);
}

TEST_F(Datafs, keeps_an_unlinked_file_for_who_reads_it)
{
    int file = ufs_open(nullptr, "/data/dir/packed", UFS_READ_ONLY);
    EXPECT_EQ(ufs_unlink(nullptr, "/data/dir/packed"), 0);
    EXPECT_EQ(ufs_unlink(&error, "/data/dir/packed"), -1);
    EXPECT_EQ(error, ENOENT);
    EXPECT_EQ(list("/data"), "plain ") << "a directory goes with its last file";

    // The path now names another file, while the descriptor from before has to keep delivering the
    // old content.
    datafs_add_file("/dir/packed", "new", 3, false);
    std::string data(text.size(), '\0');
    EXPECT_EQ(ufs_read(nullptr, file, data.data(), static_cast<std::int64_t>(data.size())),
              data.size());
    EXPECT_EQ(data, text);
    EXPECT_EQ(ufs_close(nullptr, file), 0);
    EXPECT_EQ(read("/data/dir/packed"), "new");
}

TEST_F(Datafs, refuses_paths_that_cant_be)
{
    // A null or empty path gives -1. The others give -2: no leading slash, no file name, the name
    // of a directory, or a way that leads through a file.
    struct {
        const char *path;
        int result;
    } const cases[] = {
        {nullptr, -1}, {"", -1},    {"a", -2},        {"/", -2},
        {"/dir", -2},  {"/a/", -2}, {"/plain/a", -2}, {"/data/", -2},
    };
    for (auto [path, result] : cases)
        EXPECT_EQ(datafs_add_file(path, "x", 1, false), result) << path;
    EXPECT_EQ(datafs_add_file("/a", "x", 0, false), -1);
    EXPECT_EQ(list("/data"), "plain dir ");
    // The name merely begins with "/data", which must not be cut off as the volume's prefix.
    EXPECT_EQ(datafs_add_file("/database", "x", 1, false), 0);
    EXPECT_EQ(read("/data/database"), "x");
}
