#include "common/files/whole_files/files.h"

#include "common/base/memory/memory.h"
#include "common/files/ufs/files_fixture.h"

class Files : public files_test {};

TEST_F(Files, are_written_and_read_whole)
{
    EXPECT_EQ(file_write_all("/tmp/a", "one ", 4), 0);
    EXPECT_EQ(file_write_all("/tmp/a", "two", 3), 0) << "which appends";
    char *data = nullptr;
    std::uint64_t size = 0;
    EXPECT_EQ(readfile_into_ram("/tmp/a", &data, &size), 0);
    EXPECT_STREQ(data, "one two");
    EXPECT_EQ(size, 7u);
    mem_free(data);

    write("/tmp/empty", "");
    EXPECT_EQ(readfile_into_ram("/tmp/empty", &data, nullptr), 0);
    EXPECT_STREQ(data, "");
    mem_free(data);
}

TEST_F(Files, say_why_they_cant_be_written_or_read)
{
    char *data = nullptr;
    EXPECT_EQ(file_write_all(nullptr, "x", 1), file_no_argument);
    EXPECT_EQ(file_write_all("/tmp/a", "x", 0), file_no_argument);
    EXPECT_EQ(file_write_all("/data/a", "x", 1), file_not_opened) << "it can only be read";
    const std::string too_much(70'000'000, 'x');  // the volume has 64 MiB
    EXPECT_EQ(file_write_all("/tmp/a", too_much.data(), too_much.size()), file_not_written);
    EXPECT_EQ(readfile_into_ram("/tmp/a", nullptr, nullptr), file_no_argument);
    EXPECT_EQ(readfile_into_ram("/tmp/b", &data, nullptr), file_not_opened);
    EXPECT_EQ(data, nullptr);
}
