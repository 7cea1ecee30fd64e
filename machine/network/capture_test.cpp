/*
 * Runs the whole printer twice, each time in a child process with a lossy network, and demands
 * captures that are equal byte for byte.
 */
#include "machine/network/capture.h"

#include <fstream>
#include <sys/wait.h>
#include <unistd.h>

#include "testing/network_fixture.h"

namespace {

class Capture : public network_test {
protected:
    // Each run is in a process of its own, and switches the printer on there.
    void SetUp() override {}

    void record_run(const std::string &path)
    {
        std::ofstream file{path};
        // Attached before SetUp() switches the printer on, so the capture includes the start.
        board.ethernet().observe(
            machine::capture(machine::link_type::ethernet, [&](machine::frame_view record) {
                file.write(reinterpret_cast<const char *>(record.data()), std::ssize(record));
            }));
        lan.router.advertises = lan.dhcp6.serves = true;
        network_test::SetUp();
        lan.loss = 0.05;
        test_socket listener = test_socket::listen(5001);
        start_test_thread([] { connect(5001).write(std::string(200'000, 'x')); });
        listener.accept().read_to_end();
        board.run_for(10s);
    }

    std::string run()
    {
        std::string path = testing::TempDir() + "capture_" + std::to_string(getpid());
        // The parent never runs the printer itself, so both children start from the state it had
        // before the fork.
        pid_t child = fork();
        if (child == 0) {
            record_run(path);
            // Leaves without the test framework's exit work, which belongs to the parent. The file
            // was closed when record_run() returned.
            _exit(0);
        }
        waitpid(child, nullptr, 0);
        std::ostringstream content;
        content << std::ifstream{path}.rdbuf();
        unlink(path.c_str());
        return content.str();
    }
};

TEST_F(Capture, is_the_same_in_two_runs_of_the_whole_printer)
{
    std::string first = run();
    EXPECT_THAT(first, testing::StartsWith("\xA1\xB2\xC3\xD4"));
    EXPECT_GT(first.size(), 200'000u);
    // A plain comparison keeps the captures' binary content out of a failure message.
    EXPECT_TRUE(first == run());
}

}  // namespace
