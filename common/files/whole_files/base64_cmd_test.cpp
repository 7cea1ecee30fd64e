#include <string>

#include "common/base/digest/base64.h"
#include "common/base/shell/cmd.h"
#include "common/files/ufs/files_fixture.h"
#include "common/files/whole_files/files.h"
#include "kits/board/bus.h"
#include "testing/command.h"

using testing::StartsWith;

namespace {

class Base64Commands : public files_test {
protected:
    void SetUp() override
    {
        files_test::SetUp();
        cmd_init();
        base64_cmd_register();
        base64_file_cmd_register();
    }

    // Returns what the command printed, without the line ends behind it.
    static std::string run(const std::string &line)
    {
        std::string output = run_command(line.c_str());
        return output.substr(0, output.find("\r\n\r\n"));
    }
};

// "Zm9vYmFy" is "foobar".
TEST_F(Base64Commands, read_and_write_memory)
{
    static char memory[] = "########";
    std::string address = std::to_string(bus_address(memory));
    // The room is for 4 bytes, and the answer is how many the text has.
    EXPECT_EQ(run("base64 decode Zm9vYmFy " + address + " 4"), "6");
    EXPECT_EQ(std::string(memory, 5), "foob#");
    EXPECT_EQ(run("base64 encode " + address + " 4"), "Zm9vYg==");
    EXPECT_EQ(run("base64 decode Zm9v 0"), "Destination address may not be zero!\n");
    EXPECT_EQ(run("base64 decode Z{== " + address), "Invalid base64 data\n");
    for (const char *line : {"base64 encode 1", "base64 encode hello 5"})
        EXPECT_THAT(run(line), StartsWith("ERROR: Usage: base64 encode <src addr> <len>")) << line;
}

TEST_F(Base64Commands, read_and_append_to_files)
{
    EXPECT_EQ(run("base64 cat /tmp/file"), "File open error\n");
    EXPECT_EQ(run("base64 store Zm9v /tmp/file"), "");
    EXPECT_EQ(run("base64 store YmFy /tmp/file"), "");
    EXPECT_EQ(run("base64 cat /tmp/file"), "Zm9vYmFy");
    EXPECT_EQ(run("base64 store {} /tmp/file"), "Write failure\n");
    EXPECT_EQ(run("base64 store Zm9v /nowhere/file"), "File open error\n");
    EXPECT_EQ(read("/tmp/file"), "foobar");
}

}  // namespace
