#include "ports/iperf3/iperf3_port.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

#include "common/network/sockets/tcp_connect.h"
#include "kits/kernel/outside.h"
#include "ports/relay/local_client.h"
#include "ports/relay/socket_relay.h"

namespace {

constexpr std::uint32_t connect_timeout_ms = 10'000;

// Returns a listening socket of this computer, on a port that the host chooses, or -1 on failure.
int listen_here(std::uint16_t &port)
{
    int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in own{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t length = sizeof own;
    auto *address = reinterpret_cast<sockaddr *>(&own);
    // Port 0 in `own` lets the host choose; getsockname then reads the choice back. A failed
    // socket call also ends here, because bind refuses -1.
    if (bind(listener, address, length) != 0 || listen(listener, SOMAXCONN) != 0 ||
        getsockname(listener, address, &length) != 0) {
        close(listener);
        return -1;
    }
    port = ntohs(own.sin_port);
    return listener;
}

std::vector<std::string> arguments_for(const iperf3_plan &plan, std::uint16_t local_port)
{
    std::vector<std::string> arguments{"iperf3", "--forceflush",
                                       "-c",     "127.0.0.1",
                                       "-p",     std::to_string(local_port),
                                       "-t",     std::to_string(plan.seconds)};
    if (plan.receives)
        arguments.push_back("-R");
    return arguments;
}

// Starts the program, whose output goes to `report`. Returns its process, or 0.
pid_t start(std::vector<std::string> arguments, int report)
{
    // The pointers lead into `arguments`, which is this function's own copy and outlives the call
    // to posix_spawnp.
    std::vector<char *> pointers;
    for (std::string &each : arguments)
        pointers.push_back(each.data());
    pointers.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_adddup2(&files, report, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&files, report, STDERR_FILENO);
    // Must follow the two copies, since it closes the pipe's own descriptors in the program.
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    pid_t process = 0;
    if (posix_spawnp(&process, pointers[0], &files, nullptr, pointers.data(), environ) != 0)
        process = 0;
    posix_spawn_file_actions_destroy(&files);
    return process;
}

}  // namespace

bool iperf3_port_run(const iperf3_plan &plan, const std::function<void(std::string_view)> &print)
{
    std::uint16_t local_port;
    int listener = listen_here(local_port);
    int report[2];
    if (listener < 0 || pipe2(report, O_CLOEXEC) != 0) {
        close(listener);
        return false;
    }
    socket_relay relay{listener, local_client_is_trusted, [&] {
                           return tcp_connect(plan.server.c_str(), plan.port, connect_timeout_ms);
                       }};

    bool has_succeeded = false;
    outside_call([&] {
        pid_t process = start(arguments_for(plan, local_port), report[1]);
        // The program has its own copy of this end. While ours stayed open, read would never
        // return 0. If the program didn't start, this ends the loop at once.
        close(report[1]);
        char piece[512];
        for (ssize_t length; (length = read(report[0], piece, sizeof piece)) > 0;)
            step_inside([&] { print({piece, static_cast<std::size_t>(length)}); });
        close(report[0]);
        int status;
        // waitpid with 0 would wait for some other child, so a failed start is sorted out first. A
        // status of 0 means a normal exit with code 0.
        has_succeeded = process != 0 && waitpid(process, &status, 0) == process && status == 0;
    });
    return has_succeeded;
}
