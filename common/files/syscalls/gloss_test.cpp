/*
 * Runs the gloss calls against the printer's volumes and compares the outcome with what the
 * fixture reads and writes there. It covers the way from open to close, the error kept for each
 * thread, the status of files and directories, and the C library's streams on top of these calls.
 */
#include "common/files/syscalls/gloss.h"

#include <cerrno>
#include <functional>

#include "common/base/threads/threads.h"
#include "common/files/ufs/files_fixture.h"

class Gloss : public files_test {};

TEST_F(Gloss, reads_back_what_it_wrote)
{
    int file = gloss_open("/tmp/a", gloss_read_write | gloss_create);
    EXPECT_EQ(gloss_write(file, "0123456789", 10), 10);
    // Three bytes before the end of ten is position 7, which leaves "789" to read.
    EXPECT_EQ(gloss_lseek(file, -3, SEEK_END), 7);
    char buffer[20] = {};
    EXPECT_EQ(gloss_read(file, buffer, sizeof(buffer)), 3);
    EXPECT_STREQ(buffer, "789");
    EXPECT_EQ(gloss_ftruncate(file, 4), 0);
    EXPECT_EQ(gloss_close(file), 0);

    file = gloss_open("/tmp/a", gloss_write_only | gloss_append);
    gloss_write(file, "!", 1);
    gloss_close(file);
    EXPECT_EQ(read("/tmp/a"), "0123!");
    gloss_close(gloss_creat("/tmp/a"));
    EXPECT_EQ(read("/tmp/a"), "");
}

TEST_F(Gloss, says_why_a_call_failed)
{
    // Gives the last case a file that exists but can't be opened for writing.
    datafs_add_file("/a", "a", 1, false);
    const std::string long_name = "/tmp/" + std::string(300, 'x');
    struct {
        std::function<int()> call;
        int error;
    } const cases[] = {
        {[] { return gloss_open("/data/b", gloss_read_only); }, ENOENT},
        {[&] { return gloss_mkdir(long_name.c_str(), 0777); }, ENAMETOOLONG},
        {[] { return gloss_close(77); }, EBADF},
        {[] { return gloss_open("/data/a", gloss_write_only); }, EACCES},
    };
    // The order matters: EACCES has to come last, since the checks after the loop expect it to be
    // still in place.
    for (const auto &[call, error] : cases) {
        EXPECT_EQ(call(), -1);
        EXPECT_EQ(gloss_errno(), error);
    }
    EXPECT_EQ(errno, EACCES);
    static tx_thread other;
    // Static, so that the lambda reaches it without a capture. Nothing waits for the other thread,
    // so it must have run by the time threads_start() returns.
    static int result_there;
    threads_start(other, "other", [](std::uintptr_t) { result_there = gloss_close(77); },
                  {.priority = 1});
    EXPECT_EQ(result_there, -1);
    EXPECT_EQ(gloss_errno(), EACCES) << "each thread has its own";
}

TEST_F(Gloss, describes_files)
{
    write("/tmp/a", "abc");
    gloss_stat_t status;
    EXPECT_EQ(gloss_chmod("/tmp/a", 0640), 0);
    EXPECT_EQ(gloss_utime("/tmp/a", 5, 6), 0);
    EXPECT_EQ(gloss_stat("/tmp/a", &status), 0);
    EXPECT_EQ(status.mode, 0640u) << "a file has only permissions";
    EXPECT_EQ(status.size, 3u);
    EXPECT_EQ(status.accessed, 5u);
    EXPECT_EQ(status.modified, 6u);
    EXPECT_EQ(gloss_stat("/", &status), 0);
    EXPECT_EQ(status.mode, UFS_DIRECTORY | 0444);
}

TEST_F(Gloss, has_the_library_work_on_the_printers_files)
{
    std::FILE *stream = gloss_fopen("/tmp/a", "w");
    std::fprintf(stream, "%d lines\n", 2);
    EXPECT_EQ(std::fclose(stream), 0);
    stream = gloss_fopen("/tmp/a", "a+");
    std::fputs("second\n", stream);
    // C requires a reposition between writing and reading on the same stream; this one also
    // returns to the first line, as "a+" wrote at the end.
    std::rewind(stream);
    char line[20];
    int number = 0;
    EXPECT_EQ(std::fscanf(stream, "%d lines %19s", &number, line), 2);
    EXPECT_STREQ(line, "second");
    std::fclose(stream);
    EXPECT_EQ(gloss_fopen("/etc/passwd", "r"), nullptr) << "that is the host's";

    stream = gloss_fopen("/tmp/full", "w");
    // 64 MiB are 67108864 bytes, so 70000000 can't fit and fwrite() has to return a short count.
    std::string too_much(70'000'000, 'x');  // the volume has 64 MiB
    EXPECT_LT(std::fwrite(too_much.data(), 1, too_much.size(), stream), too_much.size());
    std::fclose(stream);
}
