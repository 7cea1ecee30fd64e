// A connection carries one command: a code byte, operands, a line feed. "Receive a job" goes on
// with subcommands of the same form; a file is "code count SP name LF", its bytes, and a zero byte.
// The printer acknowledges each line and each file with a zero byte, and refuses with any other.
#include "common/services/lpd/lpd.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <list>
#include <optional>
#include <string>
#include <vector>

#include "common/base/text/str.h"
#include "common/network/interface/net_iface.h"
#include "common/network/log/net_log.h"
#include "common/network/settings/service_settings.h"
#include "common/pages/status/print_status.h"
#include "common/services/channels/socket_session.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::size_t longest_line = 1024;
constexpr std::uint64_t longest_control_file = 64 * 1024;
constexpr std::size_t longest_label = 31;
constexpr std::uint32_t most_copies = 999;
// A client that doesn't know the size yet gives 0 or an absurd one, and closes after the data.
constexpr std::uint64_t longest_known_size = std::uint64_t{1} << 40;
// Commands of a control file that print a data file, one for each format.
constexpr std::string_view print_commands = "cdfglnoprtv";

struct queue_entry {
    std::string owner = "unknown";
    std::string title = "(none)";
    std::string number = "0";
    std::uint64_t size = 0;
};

struct {
    tcp_service service;
    std::list<queue_entry> queue;  // the jobs that are being received
} lpd;

// What the queue's listing may show of a client's text.
std::string label_of(std::string_view text)
{
    std::string label{text.substr(0, longest_label)};
    std::ranges::replace_if(label, [](unsigned char ch) { return ch < ' ' || ch == 0x7F; }, '?');
    return label;
}

class connection {
public:
    explicit connection(tcp_client &client) : client_{client} {}

    tcp_client &client() { return client_; }

    // A data file is complete, so the wait for the next commands begins anew.
    void begin_commands() { client_.wait.begin_anew(); }

    // False when the stream ends first.
    bool read(char *buffer, std::uint64_t count)
    {
        tfSetSockOpt(client_.socket, TM_SO_RCVTIMEO, io_timeout_ms());
        while (count > 0 && client_.wait.ticks_left() > 0) {
            client_.wait.begin();
            int got = tfRecv(client_.socket, buffer, static_cast<int>(count));
            client_.wait.end();
            if (got <= 0)
                return false;
            client_.wait.count_came(static_cast<std::size_t>(got));
            buffer += got;
            count -= got;
        }
        return count == 0;
    }

    // Without its line feed. Empty at the end of the stream, and for a line that is too long.
    std::string read_line()
    {
        std::string line;
        char ch;
        while (line.size() < longest_line && read(&ch, 1)) {
            if (ch == '\n')
                return line;
            line += ch;
        }
        return {};
    }

    bool read_end_of_file()
    {
        char zero;
        return read(&zero, 1) && zero == '\0';
    }

    void write(std::string_view text)
    {
        tfSetSockOpt(client_.socket, TM_SO_SNDTIMEO, io_timeout_ms());
        tfSend(client_.socket, text.data(), static_cast<int>(text.size()));
    }

    // Acknowledges or refuses what has come, and returns `is_accepted`.
    bool answer(bool is_accepted)
    {
        const char code = is_accepted ? '\0' : '\1';
        write({&code, 1});
        return is_accepted;
    }

private:
    static int io_timeout_ms()
    {
        return static_cast<int>(host_io_timeout_ticks() * TX_MSEC_PER_TICK);
    }

    tcp_client &client_;
};

struct file_header {
    std::uint64_t size;
    std::string name;
};

std::optional<file_header> parse_file_header(std::string_view operands)
{
    std::uint64_t size;
    const char *end = operands.data() + operands.size();
    auto [rest, error] = std::from_chars(operands.data(), end, size);
    if (error != std::errc{} || rest == end || *rest != ' ')
        return std::nullopt;
    return file_header{size, {rest + 1, end}};
}

class job_receiver {
public:
    explicit job_receiver(connection &client)
        : client_{client}, entry_{lpd.queue.emplace(lpd.queue.end())}
    {
    }
    ~job_receiver() { lpd.queue.erase(entry_); }
    job_receiver(const job_receiver &) = delete;
    job_receiver &operator=(const job_receiver &) = delete;

    // Returns whether another subcommand may follow.
    bool receive_subcommand()
    {
        std::string line = client_.read_line();
        if (line.empty())
            return false;
        if (line[0] == lpd_abort_job)
            return abort();
        std::optional<file_header> file = parse_file_header(std::string_view{line}.substr(1));
        if (!file || (line[0] != lpd_control_file && line[0] != lpd_data_file))
            return client_.answer(false);
        // A name is "cf" or "df", a letter, the job's number in three digits, and the client's
        // name.
        if (file->name.size() >= 6)
            entry_->number = label_of(file->name.substr(3, 3));
        return line[0] == lpd_control_file ? receive_control_file(*file) : receive_data_file(*file);
    }

private:
    bool abort()
    {
        if (last_file_)
            last_file_->cancel();
        last_file_.reset();
        files_to_print_.clear();
        return client_.answer(true);
    }

    bool receive_control_file(const file_header &file)
    {
        if (!client_.answer(file.size <= longest_control_file))
            return false;
        std::string text(file.size, '\0');
        if (!client_.read(text.data(), file.size) || !client_.read_end_of_file())
            return false;
        files_to_print_.clear();
        for (std::string_view rest = text; !rest.empty();) {
            std::string_view line = str_take_until(rest, "\n");
            if (!line.empty())
                take_control_line(line[0], line.substr(1));
        }
        return client_.answer(true);
    }

    void take_control_line(char command, std::string_view operand)
    {
        if (command == 'P')
            entry_->owner = label_of(operand);
        else if (command == 'J' || command == 'N')
            entry_->title = label_of(operand);
        else if (print_commands.find(command) != print_commands.npos)
            files_to_print_.emplace_back(operand);
    }

    bool receive_data_file(const file_header &file)
    {
        sjm_host_to_tell host;  // a shutdown waits until this one has its answer
        bool has_size = file.size != 0 && file.size <= longest_known_size;
        auto copies = static_cast<std::uint32_t>(std::ranges::count(files_to_print_, file.name));
        entry_->size = has_size ? file.size : 0;
        client_.answer(true);
        last_file_.emplace(
            client_.client(),
            socket_session::options{.length = has_size ? file.size : socket_session::until_closed,
                                    .copies = copies > 1 ? std::min(copies, most_copies) : 0});
        if (!last_file_->run() || !has_size)
            return false;
        client_.begin_commands();
        if (last_file_->unread() > 0)
            LOG_LINE(net_log_print, LOG_NOTICE, "LPD: job %s was cut short\n",
                     entry_->number.c_str());
        return client_.answer(last_file_->unread() == 0 && client_.read_end_of_file() &&
                              !last_file_->was_interrupted());
    }

    connection &client_;
    std::list<queue_entry>::iterator entry_;
    std::vector<std::string> files_to_print_;  // once for each copy
    std::optional<socket_session> last_file_;  // stays open, so that the client can still abort it
};

std::string queue_state()
{
    std::string text =
        std::string{"Printer status: "} + print_status_text(pec_get_current_printstatus()) + "\n";
    if (lpd.queue.empty())
        return text + "no entries\n";
    text += "Rank   Owner      Job  Files                           Total Size\n";
    unsigned rank = 1;
    for (const queue_entry &entry : lpd.queue) {
        char line[128];
        std::snprintf(line, sizeof line, "%-6u %-10s %-4s %-31s %llu bytes\n", rank,
                      entry.owner.c_str(), entry.number.c_str(), entry.title.c_str(),
                      static_cast<unsigned long long>(entry.size));
        text += line;
        ++rank;
    }
    return text;
}

// The commands that start a queue or remove its jobs have nothing to do without a spool.
void serve(tcp_client &waiting)
{
    connection client{waiting};
    std::string command = client.read_line();
    if (command[0] == lpd_receive_job) {
        client.answer(true);
        job_receiver job{client};
        while (job.receive_subcommand()) {
        }
    } else if (command[0] == lpd_short_queue_state || command[0] == lpd_long_queue_state) {
        client.write(queue_state());
    }
}

bool is_enabled()
{
    return net_service_is_enabled(net_service::lpd) && net_iface_main_index() != 0;
}

constexpr tcp_service_definition lpd_port{.name = "netLPD",
                                          .client_thread_name = "LPD client",
                                          .port = net_lpd_port,
                                          .most_clients = net_io_most_print_clients,
                                          .is_enabled = is_enabled,
                                          .place = &host_places::print_connection,
                                          .serve = serve};

}  // namespace

void net_lpd_init()
{
    lpd.service.start(lpd_port);
    net_service_settings_watch([] { lpd.service.update(); });
}
