#include "common/system/pipes/file_to_pipe.h"

#include "common/base/memory/memory.h"
#include "common/files/ufs/files_fixture.h"
#include "common/system/pipes/stand_in_parser.h"
#include "testing/command.h"

using testing::HasSubstr;

namespace {

constexpr int first_descriptor = 3;
constexpr char no_output[] = "\r\n\r\n";

}  // namespace

class FileToPipe : public files_test {};

TEST_F(FileToPipe, feeds_the_connection_manager)
{
    stand_in_parser parser{"01"};
    // The callback is a plain function pointer, so the lambda can't capture a local variable.
    static std::string finished;
    write("/tmp/a", "0123456789");
    auto done = [](const char *path, void *user_data) {
        finished = std::string{path} + static_cast<const char *>(user_data);
    };
    char user_data[] = "!";
    EXPECT_EQ(file_to_pipe("/tmp/a", done, user_data), 0);
    IOReg *pipe = parser.wait_for_pipe();
    ASSERT_NE(pipe, nullptr);
    EXPECT_EQ(connmgr_get_current_port(), port_file);
    // A file takes no answer: the pipe frees what is written to it.
    EXPECT_EQ(pipe->write(pipe, mem_malloc(9), 9), 9);
    EXPECT_EQ(parser.parse(pipe), "0123456789");
    EXPECT_EQ(finished, "/tmp/a!");
    // A new file gets this descriptor only if the fed one has given it back.
    EXPECT_EQ(ufs_open(nullptr, "/tmp/a", UFS_READ_ONLY), first_descriptor) << "it is still open";
}

TEST_F(FileToPipe, has_a_command)
{
    stand_in_parser parser{"01"};
    file_to_pipe_cmd_register();
    write("/tmp/a", "012");
    EXPECT_THAT(run_command("file_to_pipe"), HasSubstr("Usage: file_to_pipe <dirpath>"));
    EXPECT_EQ(run_command("file_to_pipe /tmp/a"), no_output);
    EXPECT_NE(parser.wait_for_pipe(), nullptr);
    EXPECT_THAT(run_command("file_to_pipe /tmp/none"), HasSubstr("can't read /tmp/none"));
    // A file that can't be opened leads to no pipe.
    EXPECT_EQ(parser.wait_for_pipe(), nullptr);
}
