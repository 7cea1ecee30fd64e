// Whatever an FTP server answers, an upload ends in time, and its memory comes back.
//
// An input is the greeting and the answers to the commands, with a zero byte between them. An empty
// one is silence. After the last one the server closes the connection.
#include <cstdlib>

#include "common/base/memory/memory.h"
#include "common/base/text/str.h"
#include "common/files/syscalls/gloss.h"
#include "common/files/ufs/ufs.h"
#include "common/network/ftp/ftp.h"
#include "kits/filesystem/filesystem.h"
#include "ports/filesystem/fs_init.h"
#include "testing/bare_board.h"
#include "testing/loopback.h"

namespace {

constexpr std::uint16_t control_port = 21, data_port = 50000;  // a seed names the latter
constexpr char file[] = "/tmp/page";
constexpr std::uint32_t patience_ticks = 20 * TX_TICKS_PER_SECOND;
constexpr std::uint32_t memory_slack = 64 * 1024;

std::string_view answers;

void serve(const test_socket &control)
{
    do {
        control.write(str_take_until(answers, std::string_view{"\0", 1}));
    } while (!answers.empty() && !control.read_through("\r\n").empty());
}

void start_server()
{
    auto serve_port = [](std::uint16_t port, void (*use)(const test_socket &)) {
        start_test_thread([=] {
            test_socket listener = test_socket::listen(port);
            for (;;) {
                if (test_socket accepted = listener.accept(); accepted.is_open())
                    use(accepted);
            }
        });
    };
    serve_port(control_port, serve);
    serve_port(data_port, [](const test_socket &data) { data.read_to_end(); });
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    start_bare_board();
    ufs_init();
    fskit_start_ram();
    file_system_init_ram_storage("tmp");
    gloss_ftruncate(gloss_creat(file), 50'000);
    start_loopback();
    start_server();
    // What the threads hold would seem lost at the end.
    std::atexit([] { std::_Exit(0); });
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    static std::uint32_t least_free = 0;
    answers = {reinterpret_cast<const char *>(data), size};
    const std::uint32_t start = tx_time_get();
    ftp_put_file({.server = "127.0.0.1/scans/today", .login = "ann", .password = "secret"}, file,
                 "page.jpg");
    if (tx_time_get() - start > patience_ticks)
        std::abort();

    tx_thread_sleep(TX_TICKS_PER_SECOND);  // for both ends to close
    if (least_free == 0)
        least_free = mem_get_free_size() - memory_slack;
    if (mem_get_free_size() < least_free)
        std::abort();
    return 0;
}
