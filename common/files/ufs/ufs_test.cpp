#include "common/files/ufs/ufs.h"

#include <cerrno>
#include <vector>

#include "common/base/shell/cmd.h"
#include "common/files/ufs/files_fixture.h"
#include "common/files/ufs/ufs_tables.h"
#include "testing/command.h"

using testing::HasSubstr;

constexpr int first_free_descriptor = 3;  // after the standard streams

class Ufs : public files_test {
protected:
    int error = 0;
};

TEST_F(Ufs, gives_the_lowest_free_descriptor_until_none_is_left)
{
    write("/tmp/a", "a");
    constexpr int last = UFS_NODES - 1;
    for (int expected = first_free_descriptor; expected < last; ++expected)
        ASSERT_EQ(ufs_open(nullptr, "/tmp/a", UFS_READ_ONLY), expected);
    ufs_node_t *directory = ufs_opendir(nullptr, "/tmp");
    ASSERT_NE(directory, nullptr) << "directories count too";
    EXPECT_EQ(ufs_open(&error, "/tmp/a", UFS_READ_ONLY), -1);
    EXPECT_EQ(error, EMFILE);
    EXPECT_EQ(ufs_close(nullptr, 50), 0);
    EXPECT_EQ(ufs_open(nullptr, "/tmp/a", UFS_READ_ONLY), 50);
}

TEST_F(Ufs, refuses_what_is_no_path_of_a_volume)
{
    struct {
        const char *path;
        int open, opendir;  // the error of each call; 0: none
    } const cases[] = {
        {"/datax/a", ENOENT, ENOENT}, {"tmp/a", EINVAL, ENOTDIR},
        {nullptr, EINVAL, ENOTDIR},   {"/", ENOENT, 0},
        {"//data/", EISDIR, 0},       {"/data", EISDIR, 0},
    };
    for (const auto &[path, open, opendir] : cases) {
        EXPECT_EQ(ufs_open(&error, path, UFS_READ_ONLY), -1);
        EXPECT_EQ(error, open) << path;
        error = 0;
        ufs_closedir(nullptr, ufs_opendir(&error, path));
        EXPECT_EQ(error, opendir) << path;
    }
}

TEST_F(Ufs, lists_its_volumes)
{
    EXPECT_EQ(list("/"), "data tmp ");
    ufs_stat_t status;
    EXPECT_EQ(ufs_stat(nullptr, "/", &status), 0);
    EXPECT_EQ(status.mode, UFS_DIRECTORY | 0444);
    constexpr int most_open_roots = 10;
    for (int i = 0; i < most_open_roots; ++i)
        EXPECT_NE(ufs_opendir(nullptr, "/"), nullptr);
    EXPECT_EQ(ufs_opendir(&error, "/"), nullptr);
    EXPECT_EQ(error, ENFILE);
}

TEST_F(Ufs, renames_within_a_volume_only)
{
    write("/tmp/a", "a");
    EXPECT_EQ(ufs_rename(&error, "/tmp/a", "/data/a"), -1);
    EXPECT_EQ(error, EXDEV);
    EXPECT_EQ(ufs_rename(&error, "/", "/"), -1);
    EXPECT_EQ(error, ENOENT);
    EXPECT_EQ(ufs_rename(nullptr, "/tmp/a", "/tmp/b"), 0);
    EXPECT_EQ(read("/tmp/b"), "a");
}

TEST_F(Ufs, takes_an_open_file_and_an_open_directory_for_what_they_are)
{
    ufs_node_t *directory = ufs_opendir(nullptr, "/tmp");
    ASSERT_EQ(directory, &ufs_nodes[first_free_descriptor]);
    char buffer[10];
    EXPECT_EQ(ufs_read(&error, first_free_descriptor, buffer, sizeof(buffer)), -1);
    EXPECT_EQ(error, EBADF);
    write("/tmp/a", "a");
    ufs_node_t *file = &ufs_nodes[ufs_open(nullptr, "/tmp/a", UFS_READ_ONLY)];
    auto *no_node = reinterpret_cast<ufs_node_t *>(reinterpret_cast<char *>(directory) + 1);
    for (ufs_node_t *wrong : {file, no_node}) {
        EXPECT_EQ(ufs_readdir(&error, wrong), nullptr);
        EXPECT_EQ(ufs_closedir(&error, wrong), -1);
    }
    EXPECT_EQ(ufs_closedir(nullptr, directory), 0);
    EXPECT_EQ(ufs_closedir(&error, directory), -1);
}

TEST_F(Ufs, connects_the_standard_streams)
{
    static std::string written;
    EXPECT_EQ(ufs_write(&error, 1, "a", 1), -1);
    EXPECT_EQ(error, EACCES);
    ufs_set_stdout_writer([](const void *data, std::int64_t length) {
        written.append(static_cast<const char *>(data), static_cast<std::size_t>(length));
        return length;
    });
    EXPECT_EQ(ufs_write(nullptr, 1, "abc", 3), 3);
    EXPECT_EQ(written, "abc");
    char buffer[10];
    EXPECT_EQ(ufs_read(&error, 0, buffer, sizeof(buffer)), -1);
    EXPECT_EQ(error, EACCES);
    EXPECT_EQ(ufs_close(nullptr, 1), -1);
    EXPECT_EQ(ufs_write(nullptr, 1, "d", 1), 1) << "it stays open";
}

TEST_F(Ufs, names_errors)
{
    constexpr int unused = 41;
    EXPECT_STREQ(ufs_strerror(nullptr, ENOENT, false), "ENOENT");
    EXPECT_STREQ(ufs_strerror(nullptr, ENOTRECOVERABLE, true),
                 "State not recoverable : ENOTRECOVERABLE");
    EXPECT_STREQ(ufs_strerror(nullptr, unused, true), "Unrecognized errno : BADERRNO");
    EXPECT_EQ(ufs_strerror(&error, unused, true), nullptr);
    EXPECT_EQ(error, EINVAL);
}

// --- volumes that come and go

namespace {

// Every file of this volume has the handle 7, and holds that digit without end.
std::uintptr_t open_seven(int *, void *, const char *, int, std::uint32_t)
{
    return 7;
}

std::int64_t read_number(int *, void *, std::uintptr_t file, void *buffer, std::int64_t)
{
    *static_cast<char *>(buffer) = static_cast<char>('0' + file);
    return 1;
}

int refuse_mount(int *, void *, const char *)
{
    return 1;
}

int closed_files;

int count_close(int *, void *, std::uintptr_t)
{
    ++closed_files;
    return 0;
}

constexpr ufs_backend_ops_t sevens = {
    .open = open_seven, .close = count_close, .read = read_number};

}  // namespace

TEST_F(Ufs, takes_fifteen_volumes_with_different_names)
{
    // "/data" and "/tmp" are there already.
    const std::vector<std::string> names{"a", "b", "c", "d", "e", "f", "g",
                                         "h", "i", "j", "k", "l", "m"};
    EXPECT_EQ(ufs_register_backend("data", nullptr, &sevens), -1);
    static constexpr ufs_backend_ops_t refusing = {.mount = refuse_mount};
    EXPECT_EQ(ufs_register_backend("x", nullptr, &refusing), -1);
    for (const std::string &name : names)
        EXPECT_EQ(ufs_register_backend(name.c_str(), nullptr, &sevens), 0);
    EXPECT_EQ(ufs_register_backend("n", nullptr, &sevens), -1);
    EXPECT_EQ(ufs_unregister_backend("c", false), 0);
    EXPECT_EQ(ufs_register_backend("n", nullptr, &sevens), 0);
}

TEST_F(Ufs, forgets_open_files_of_a_volume_that_was_forced_out)
{
    ufs_register_backend("old", nullptr, &sevens);
    int file = ufs_open(nullptr, "/old/file", UFS_READ_ONLY);
    EXPECT_EQ(ufs_unregister_backend("old", false), -2);
    EXPECT_EQ(ufs_unregister_backend("old", true), 0);
    EXPECT_EQ(closed_files, 1);

    ufs_register_backend("new", nullptr, &sevens);  // in the same place
    char ch;
    EXPECT_EQ(ufs_read(&error, file, &ch, 1), -1) << "that would be the new volume's file";
    EXPECT_EQ(error, EBADF);
    EXPECT_NE(ufs_open(nullptr, "/new/file", UFS_READ_ONLY), file) << "somebody still has it";
    EXPECT_EQ(ufs_close(&error, file), -1);
    EXPECT_EQ(ufs_open(nullptr, "/new/file", UFS_READ_ONLY), file);
}

// --- commands

struct command_case {
    const char *line;
    const char *output;  // a part of it; empty when nothing is printed
};

class FileCommands : public files_test {
protected:
    void SetUp() override
    {
        files_test::SetUp();
        cmd_init();
    }
};

TEST_F(FileCommands, work_on_the_volumes)
{
    constexpr char data[] = "A line of text\n";
    datafs_add_file("/dir/text", data, sizeof(data) - 1, false);
    constexpr command_case cases[] = {
        {"ls",
         "Directory contents: /\n  drwxrwxrwx          1 data\n  drwxrwxrwx          0 tmp\n"},
        {"cp /data/dir/text /tmp/a 7", "Result of read(7) is 1.\nResult of read(7) is 0.\n"},
        {"cat /tmp/a /data/dir/text", "A line of text\nA line of text\n"},
        {"ufs seekcat /tmp/a 2 4 10 100", "linetext\n"},
        {"ufs seekcat /tmp/a 2 all", "ERROR: Usage: ufs seekcat"},
        {"ufs chmod 640 /tmp/a", ""},
        {"ufs chmod 40000 /tmp/a",
         "Mode of 40000 is not valid\nERROR: Usage: ufs chmod <mode> <path>"},
        {"ufs chmod x /tmp/a", "ERROR: Usage: ufs chmod"},
        {"ufs adjtime /tmp/a 3700", ""},
        {"ufs adjtime /tmp/a -100", ""},
        {"ufs adjtime /tmp/a 1h", "ERROR: Usage: ufs adjtime"},
        // The board has no clock: new files are of second 0.
        {"ll /tmp/", "  -rw-r-----         15         no D/T: 3600 a\n"},
        {"touch /tmp/b 40000", ""},
        {"touch /tmp/b 10k", "ERROR: Usage: touch"},
        {"ls /tmp", "  -rwxrwxrwx      40000 b\n"},
        // 80 of b, 2 of a, and the folder's: each takes one sector more than its data.
        {"statvfs /tmp", "Sector size: 512, Num Sectors: 131072, Used Sectors: 83\n"},
        {"statvfs /data", "Path /data could not be vfstat'ed (No such file or directory : ENOENT)"},
        {"mkdir /tmp/d", ""},
        {"mv /tmp/a /tmp/d/a", ""},
        {"rmdir /tmp/d", "/tmp/d could not be removed (Directory not empty : ENOTEMPTY)"},
        {"rm /tmp/d", "File /tmp/d could not be removed (Is a directory : EISDIR)"},
        {"cp /tmp/d/a /data/a", "File /data/a could not be created (Permission denied : EACCES)"},
        {"cp /tmp/d/a //tmp//d/a",
         "File //tmp//d/a could not be created (Invalid argument : EINVAL)"},
        {"cat /tmp/d/a", "A line of text\n"},
        {"cmd store /tmp/c {puts first}", ""},
        {"cmd store +/tmp/c {puts second}", ""},
        {"cat /tmp/c", "first\nsecond\n"},
        {"cmd store /data/c {puts first}", "Failed to open file /data/c\n"},
        {"ufs files", "0 stdin\n1 stdout\n2 stderr\n"},
    };
    for (const auto &[line, output] : cases) {
        std::string shown = run_command(line);
        if (*output)
            EXPECT_THAT(shown, HasSubstr(output)) << line;
        else
            EXPECT_EQ(shown, "\r\n\r\n") << line;
    }
}

TEST_F(FileCommands, leave_zeros_out_of_texts)
{
    write("/tmp/a", std::string("a\0\0b\0", 5) + std::string(300, 'c'));
    EXPECT_EQ(run_command("cat /tmp/a"), "ab" + std::string(300, 'c') + "\r\n\r\n");
}
