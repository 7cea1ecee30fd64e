#include "testing/power_fixture.h"

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using machine::change_state;
using machine::stored_bytes;

// Stops the process wherever the power could fail: before the first change, and three times in
// each. The state before a later change is that after the one before it.
void stop_at_changes(test_board &board)
{
    static bool changed = false;
    auto stop = [](change_state state) {
        if (state != change_state::before || !changed)
            std::raise(SIGSTOP);
        changed = true;
    };
    board.flash_cells().on_change(stop);
    board.eeprom_cells().on_change(stop);
}

enum class stops { never, at_changes };

// Returns the process in which the board is.
pid_t switch_on(const std::string &folder, stored_bytes::keep what, stops when,
                const std::function<void(test_board &)> &action)
{
    std::fflush(nullptr);
    pid_t process = fork();
    if (process != 0)
        return process;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    // In the test's own group, a stopped process gets SIGHUP when whoever started the tests ends.
    setpgid(0, 0);
    test_board board{folder, what};
    if (when == stops::at_changes)
        stop_at_changes(board);
    tx_thread self;
    board.start_kernel(self);
    action(board);
    std::fflush(nullptr);
    std::_Exit(testing::Test::HasFailure());
}

// Returns false when the process has ended, and true when it has stopped.
bool wait_for_stop(pid_t process)
{
    int status = 0;
    waitpid(process, &status, WUNTRACED);
    if (WIFSTOPPED(status))
        return true;
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0)
        << "the board's test failed, or a signal ended it: wait status " << status;
    return false;
}

}  // namespace

power_test::power_test()
{
    std::string name = std::filesystem::temp_directory_path() / "board.XXXXXX";
    folder_ = mkdtemp(name.data());
}

power_test::~power_test()
{
    std::filesystem::remove_all(folder_);
}

void power_test::run(const board_action &action)
{
    wait_for_stop(switch_on(folder_, stored_bytes::keep::changes, stops::never, action));
}

void power_test::run_with_failures(const board_action &action, const board_action &check)
{
    pid_t process = switch_on(folder_, stored_bytes::keep::changes, stops::at_changes, action);
    unsigned moments = 0;
    while (wait_for_stop(process)) {
        wait_for_stop(switch_on(folder_, stored_bytes::keep::nothing, stops::never, check));
        if (HasFailure()) {
            kill(process, SIGKILL);
            waitpid(process, nullptr, 0);
            // The first moment, before all changes, is "after change 0".
            static constexpr const char *states[] = {"after", "in the first half of",
                                                     "in the second half of"};
            FAIL() << "when the power had failed " << states[moments % 3] << " change "
                   << (moments + 2) / 3;
        }
        ++moments;
        kill(process, SIGCONT);
    }
    EXPECT_GT(moments, 0u) << "nothing was stored";
}
