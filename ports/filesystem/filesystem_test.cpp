/*
 * Drives the unified file system's calls through the kit down to the sectors of a drive held in
 * memory. Each Volume test runs four times, on the memory volume at "/tmp" and on drives of three
 * sizes mounted as "/disk", so a test mustn't depend on how files are kept. Drive tests mount
 * their own drive to look at partitions, failures and driver codes, and FileSystemStart checks
 * when "/tmp" appears. Where a file is missing, read returns the name of the error, "ENOENT",
 * instead of the content.
 */
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <deque>
#include <functional>

#include "common/base/startup/stages.h"
#include "common/files/ufs/files_fixture.h"
#include "kits/filesystem/drive.h"
#include "ports/filesystem/fs_init.h"

using testing::HasSubstr;

namespace {

// A drive in memory, and what its driver was asked for.
struct test_drive {
    // Sector n starts at n * fskit_sector_size. The drive begins as zeros, so it has no file
    // system until it is formatted.
    std::string bytes;
    std::vector<int> codes;
    // While this is set, reads and writes return -1, but control still succeeds.
    bool fails = false;

    explicit test_drive(std::uint32_t sectors)
        : bytes(std::size_t{sectors} * fskit_sector_size, '\0')
    {
    }

    // The record points back to this object and to the name, so both must stay in place while the
    // drive is mounted.
    fskit_drive describe(const char *name)
    {
        return {.name = name,
                .sectors = static_cast<std::uint32_t>(bytes.size() / fskit_sector_size),
                .user_data = this,
                .read = read,
                .write = write,
                .control = control};
    }

    // Null when the drive fails.
    char *find_sectors(std::uint32_t sector, std::uint32_t count)
    {
        // The kit must not go past the end. The sum is taken in std::size_t, since in 32 bits a
        // high sector could wrap round and pass.
        EXPECT_LE((std::size_t{sector} + count) * fskit_sector_size, bytes.size());
        return fails ? nullptr : bytes.data() + std::size_t{sector} * fskit_sector_size;
    }

    static int read(void *user_data, std::uint32_t sector, std::uint32_t count, void *buffer)
    {
        const char *place = static_cast<test_drive *>(user_data)->find_sectors(sector, count);
        if (!place)
            return -1;
        std::memcpy(buffer, place, std::size_t{count} * fskit_sector_size);
        return 0;
    }

    static int write(void *user_data, std::uint32_t sector, std::uint32_t count, const void *data)
    {
        char *place = static_cast<test_drive *>(user_data)->find_sectors(sector, count);
        if (!place)
            return -1;
        std::memcpy(place, data, std::size_t{count} * fskit_sector_size);
        return 0;
    }

    static int control(void *user_data, int code)
    {
        static_cast<test_drive *>(user_data)->codes.push_back(code);
        return 0;
    }
};

struct error_case {
    std::function<int(int *err)> call;
    int error;
};

// What keeps a volume's files: memory, or a drive of so many sectors. Its size decides how many
// bits the entries of its table have.
constexpr std::uint32_t in_memory = 0, fat12_sectors = 4000, fat16_sectors = 40'000,
                        fat32_sectors = 1'100'000;

}  // namespace

// What holds for every volume that can be written, whatever keeps its files.
class Volume : public files_test, public testing::WithParamInterface<std::uint32_t> {
protected:
    void SetUp() override
    {
        files_test::SetUp();
        // For memory the drive has 0 sectors and isn't mounted; root stays "/tmp".
        if (GetParam() == in_memory)
            return;
        root = "/disk";
        ASSERT_EQ(file_system_mount_drive(drive.describe("disk"), drive_content::erased), 0);
    }

    // The path of an entry, valid until the test ends.
    const char *at(const std::string &name)
    {
        // A deque doesn't move its elements when it grows at the end. A vector could, and earlier
        // pointers from at() would dangle, for instance the first of the two in a rename.
        return paths.emplace_back(root + "/" + name).c_str();
    }

    void expect_errors(std::initializer_list<error_case> cases)
    {
        for (unsigned number = 0; const auto &[call, expected] : cases) {
            // Set back for each case, so that an error left by the case before can't match.
            int error = 0;
            EXPECT_EQ(call(&error), -1) << "case " << number;
            EXPECT_EQ(error, expected) << "case " << number;
            ++number;
        }
    }

    std::uint64_t used()
    {
        ufs_statvfs_t volume{};
        ufs_statvfs(nullptr, root.c_str(), &volume);
        return volume.used_sectors;
    }

    test_drive drive{GetParam()};
    std::string root = "/tmp";
    std::deque<std::string> paths;
};

std::string volume_name(const testing::TestParamInfo<std::uint32_t> &info)
{
    constexpr const char *names[] = {"memory", "fat12", "fat16", "fat32"};
    // The index counts the values of the suite below, so both lists must keep the same order.
    return names[info.index];
}
INSTANTIATE_TEST_SUITE_P(, Volume,
                         testing::Values(in_memory, fat12_sectors, fat16_sectors, fat32_sectors),
                         volume_name);

TEST_P(Volume, keeps_files_and_directories)
{
    EXPECT_EQ(ufs_mkdir(nullptr, at("Directory")), 0);
    EXPECT_EQ(ufs_mkdir(nullptr, at("Directory")), 0) << "one that exists is fine";
    std::string expected;
    // The files grow from 0 to 5900 bytes. On FAT each name takes three long entries and a short
    // one, of 32 bytes each, so the names alone need 7680 bytes of directory.
    for (int i = 0; i < 60; ++i) {
        std::string name = "a file with a long name " + std::to_string(i) + ".text";
        EXPECT_EQ(write(at("Directory/" + name), std::string(static_cast<unsigned>(i) * 100, 'x')),
                  0);
        expected += name + " ";
    }
    EXPECT_EQ(list(at("Directory")), expected);
    EXPECT_EQ(read(at("Directory/a file with a long name 59.text")), std::string(5900, 'x'));
    EXPECT_EQ(write(at("SHORT.TXT"), "short"), 0);
    // The last character lies beyond 16 bits and takes two units in a long name of FAT.
    EXPECT_EQ(write(at("\u00fcn\u00efc\u00f6de \U0001F5A8"), "names"), 0);
    EXPECT_EQ(list(root.c_str()), "Directory SHORT.TXT \u00fcn\u00efc\u00f6de \U0001F5A8 ");
    EXPECT_EQ(read(at("\u00fcn\u00efc\u00f6de \U0001F5A8")), "names");
}

TEST_P(Volume, takes_a_name_that_is_the_short_form_of_another)
{
    EXPECT_EQ(write(at("a long name"), "long"), 0);
    // FAT may give "a long name" this very short form. Writing to it must make a second file and
    // not overwrite the first.
    EXPECT_EQ(write(at("ALONGN~1"), "short"), 0);
    EXPECT_EQ(read(at("a long name")), "long");
    EXPECT_EQ(read(at("ALONGN~1")), "short");
}

TEST_P(Volume, refuses_what_cant_be)
{
    write(at("file"), "x");
    ufs_mkdir(nullptr, at("dir"));
    write(at("dir/file"), "x");
    // Some cases miss a limit by one: a name of 256 letters is one too long, and 1ll << 32 is one
    // more than 32 bits hold. "../file" leads above the volume's root. A directory can't move into
    // itself or be replaced by a file.
    expect_errors({
        {[&](int *err) { return ufs_rmdir(err, at("dir")); }, ENOTEMPTY},
        {[&](int *err) { return ufs_rmdir(err, at("file")); }, ENOTDIR},
        {[&](int *err) { return ufs_unlink(err, at("dir")); }, EISDIR},
        {[&](int *err) { return ufs_mkdir(err, at("file")); }, EEXIST},
        {[&](int *err) { return ufs_mkdir(err, at("none/dir")); }, ENOENT},
        {[&](int *err) { return ufs_mkdir(err, at(std::string(256, 'n'))); }, ENAMETOOLONG},
        {[&](int *err) { return ufs_creat(err, at("../file"), 0); }, ENOENT},
        {[&](int *err) { return ufs_creat(err, at(".."), 0); }, ENOENT},
        {[&](int *err) { return ufs_creat(err, at("dir"), 0); }, EISDIR},
        {[&](int *err) { return ufs_open(err, at("none"), UFS_READ_ONLY); }, ENOENT},
        {[&](int *err) {
             return ufs_open(err, at("file"), UFS_WRITE_ONLY | UFS_CREATE | UFS_EXCLUSIVE);
         },
         EEXIST},
        {[&](int *err) { return ufs_rename(err, at("dir"), at("dir/inner")); }, EINVAL},
        {[&](int *err) { return ufs_rename(err, at("file"), at("dir")); }, EEXIST},
        {[&](int *err) { return ufs_truncate(err, at("file"), 1ll << 32); }, EFBIG},
    });
    EXPECT_EQ(read(at("file")), "x");
}

TEST_P(Volume, moves_entries_and_replaces_files)
{
    write(at("old"), "old");
    write(at("other"), "other");
    ufs_mkdir(nullptr, at("from"));
    ufs_mkdir(nullptr, at("to"));
    write(at("from/inner"), "inner");
    EXPECT_EQ(ufs_rename(nullptr, at("old"), at("other")), 0);
    EXPECT_EQ(read(at("other")), "old");
    EXPECT_EQ(ufs_rename(nullptr, at("from"), at("to/a longer name")), 0);
    EXPECT_EQ(read(at("to/a longer name/inner")), "inner");
    EXPECT_EQ(read(at("old")), "ENOENT");
    EXPECT_EQ(read(at("from/inner")), "ENOENT");
}

TEST_P(Volume, changes_the_case_of_a_name)
{
    ufs_mkdir(nullptr, at("dir"));
    write(at("dir/FILE"), "kept");
    // FAT ignores case when it looks for a name, so the new name finds the old entry. That must
    // not count as a target that already exists.
    EXPECT_EQ(ufs_rename(nullptr, at("dir/FILE"), at("dir/File")), 0);
    EXPECT_EQ(ufs_rename(nullptr, at("dir"), at("Dir")), 0);
    EXPECT_EQ(list(root.c_str()), "Dir ");
    EXPECT_EQ(list(at("Dir")), "File ");
    EXPECT_EQ(read(at("Dir/File")), "kept");
}

TEST_P(Volume, writes_anywhere_in_a_file)
{
    int file = ufs_open(nullptr, at("file"), UFS_READ_WRITE | UFS_CREATE);
    std::string expected(20000, '\0');
    // Covers both sides of byte 512, a leap ahead, a step back and overlap. At 511 go 512 letters
    // 'r', then at 512 go 513 letters 's', which leave one 'r'. Gaps must read as zeros.
    for (std::uint32_t place : {0u, 511u, 512u, 9000u, 4096u, 19000u}) {
        std::string piece(place % 1000 + 1, static_cast<char>('a' + place % 26));
        expected.replace(place, piece.size(), piece);
        ufs_lseek(nullptr, file, place, SEEK_SET);
        ufs_write(nullptr, file, piece.data(), static_cast<std::int64_t>(piece.size()));
    }
    expected.resize(19001);  // the last piece is one byte at 19000
    EXPECT_EQ(read(at("file")), expected) << "another reader sees what was written";
    // Bytes 700 to 1024 still held letters. After cutting and growing they must read as zeros.
    EXPECT_EQ(ufs_ftruncate(nullptr, file, 700), 0);
    EXPECT_EQ(ufs_ftruncate(nullptr, file, 3000), 0);
    expected.resize(700);
    expected.resize(3000);
    ufs_close(nullptr, file);
    EXPECT_EQ(read(at("file")), expected) << "nothing old comes back";
}

TEST_P(Volume, frees_what_is_removed_when_nobody_uses_it)
{
    std::uint64_t before = used();
    write(at("file"), std::string(5000, 'x'));
    int file = ufs_open(nullptr, at("file"), UFS_READ_ONLY);
    EXPECT_EQ(ufs_unlink(nullptr, at("file")), 0);
    // Takes sectors while the removed file is still open. Had unlink freed them already, the read
    // below could find 'y'.
    write(at("new"), std::string(5000, 'y'));
    char ch;
    EXPECT_EQ(ufs_read(nullptr, file, &ch, 1), 1);
    EXPECT_EQ(ch, 'x');
    ufs_close(nullptr, file);
    ufs_unlink(nullptr, at("new"));
    EXPECT_EQ(used(), before);
}

TEST_P(Volume, says_when_it_is_full)
{
    if (GetParam() == fat32_sectors)
        return;  // half a gigabyte
    std::uint64_t before = used();
    std::string piece(100'000, 'x');
    int file = ufs_creat(nullptr, at("file"), 0);
    int error = 0;
    // A write may take part of the piece when little room is left, so the loop runs until one
    // takes nothing.
    while (ufs_write(&error, file, piece.data(), 100'000) > 0)
        ;
    EXPECT_EQ(error, ENOSPC);
    // This length still fits into 32 bits, so it must be refused for lack of room and not with
    // EFBIG.
    EXPECT_EQ(ufs_truncate(&error, at("file"), 2'000'000'000), -1);
    EXPECT_EQ(error, ENOSPC);
    ufs_close(nullptr, file);
    ufs_unlink(nullptr, at("file"));
    EXPECT_EQ(used(), before);
}

// --- drives

class Drive : public files_test {};

TEST_F(Drive, is_found_again_in_its_partition)
{
    test_drive drive{5000};
    // One partition of type FAT16: 4000 sectors from sector 100 on.
    constexpr std::uint8_t table[] = {0x80, 0, 0, 0, 0x06, 0, 0, 0, 100, 0, 0, 0, 0xA0, 0x0F, 0, 0};
    constexpr unsigned table_place = 446;
    std::memcpy(drive.bytes.data() + table_place, table, sizeof(table));
    std::memcpy(drive.bytes.data() + fskit_signature_place, &fskit_signature, 2);
    ASSERT_EQ(file_system_mount_drive(drive.describe("disk"), drive_content::erased), 0);
    write("/disk/file", "kept");
    ufs_mkdir(nullptr, "/disk/dir");
    // A removal that fails changes nothing and must add no code to the list checked below.
    ufs_unlink(nullptr, "/disk/none");
    // The new directory is announced, the new file isn't.
    EXPECT_THAT(drive.codes, testing::ElementsAre(fskit_directory_changed));

    int file = ufs_open(nullptr, "/disk/file", UFS_READ_ONLY);
    EXPECT_EQ(file_system_unmount_drive("disk", open_files::refuse), -1);
    EXPECT_EQ(ufs_close(nullptr, file), 0) << "nothing has changed";
    EXPECT_EQ(file_system_unmount_drive("disk", open_files::refuse), 0);
    EXPECT_EQ(read("/disk/file"), "ENOENT");
    ASSERT_EQ(file_system_mount_drive(drive.describe("disk"), drive_content::kept), 0);
    EXPECT_EQ(read("/disk/file"), "kept");
    constexpr std::size_t gap = 99 * fskit_sector_size;  // from the table to the partition
    // Sectors 1 to 99 lie between the table and the partition. If they are still zeros, formatting
    // and writing kept out of them.
    EXPECT_EQ(drive.bytes.substr(fskit_sector_size, gap), std::string(gap, '\0'));

    // Left open on purpose: unmounting with open_files::close must succeed all the same.
    ufs_open(nullptr, "/disk/file", UFS_READ_ONLY);
    EXPECT_EQ(file_system_unmount_drive("disk", open_files::close), 0);
}

TEST_F(Drive, may_fail_at_any_time)
{
    test_drive drive{5000};
    EXPECT_EQ(file_system_mount_drive(drive.describe("disk"), drive_content::kept), -1)
        << "it isn't formatted";
    // The same name can be used again because the failed mount has deleted its volume.
    ASSERT_EQ(file_system_mount_drive(drive.describe("disk"), drive_content::erased), 0);
    write("/disk/file", std::string(3000, 'x'));
    int file = ufs_open(nullptr, "/disk/file", UFS_READ_WRITE);
    drive.fails = true;
    char buffer[1000];
    int error = 0;
    EXPECT_EQ(ufs_read(&error, file, buffer, sizeof(buffer)), -1);
    EXPECT_EQ(error, EIO);
    error = 0;
    EXPECT_EQ(ufs_write(&error, file, buffer, sizeof(buffer)), -1);
    EXPECT_EQ(error, EIO);
}

TEST_F(Drive, is_controlled_through_its_record_only)
{
    test_drive drive{100};
    fskit_drive record = drive.describe("disk");
    EXPECT_EQ(fskit_flush_drive(&record), 0);
    EXPECT_EQ(fskit_eject_drive(&record), 0);
    EXPECT_THAT(drive.codes, testing::ElementsAre(fskit_drive_flush, fskit_drive_eject));
    // A record whose marker is wrong must be refused, even though its control function would still
    // work.
    record.marker = 0;
    EXPECT_EQ(fskit_flush_drive(&record), -1);
}

// --- start-up

class FileSystemStart : public board_test {};

TEST_F(FileSystemStart, precedes_that_of_the_services)
{
    sys_init_create_flags();
    ufs_init();
    fs_thread_start();
    ufs_stat_t status;
    // The thread of fs_thread_start still waits for the earlier stage, so there is no volume yet.
    EXPECT_EQ(ufs_stat(nullptr, "/tmp", &status), -1);
    SysInitDone(0);
    SysWaitForInit();
    EXPECT_EQ(ufs_stat(nullptr, "/tmp", &status), 0);
    // Stage 1 is reported done shortly before is_ready is set, so this may still sleep for a tick.
    file_system_wait_until_ready();
}
