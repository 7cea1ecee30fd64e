/*
 * Turns the command line into an options value and claims the folders that it names.
 * read_options() starts from defaults, lets each option overwrite its field, and settles the
 * sheets folder last, since that may depend on the state folder. claim_folders() takes the
 * finished value, makes both folders and locks the first. A bad argument or an unusable folder
 * ends in refuse(), which doesn't return, so the code after a check can rely on it.
 */
#include "program/options.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <getopt.h>
#include <string_view>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "common/base/text/str.h"
#include "machine/engine/mechanism_clock.h"
#include "machine/scanner/scanner_pace.h"
#include "program/kept_files.h"

namespace {

constexpr unsigned highest_engine_speed = machine::mechanism_clock::highest_speed;
constexpr unsigned highest_scanner_speed = machine::scanner_pace::highest_speed;

// CMakeLists.txt makes help.inc from help.txt.
constexpr std::string_view help =
#include "help.inc"
    ;

// The folder "state" beside the executable, whatever the current directory is: /proc/self/exe
// links to the running program, so /opt/p/printer gives /opt/p/state.
std::string default_state()
{
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "state";
}

unsigned read_speed(const std::string &option, const char *text, unsigned highest)
{
    std::uint32_t speed;
    // str_to_u32() returns 0 for success, and speed has no value before that, so this test must
    // stay first.
    if (str_to_u32(text, &speed) != 0 || speed < 1 || speed > highest)
        refuse(option + " takes a number from 1 to " + std::to_string(highest));
    return speed;
}

void read_network(std::string_view text, options &chosen)
{
    constexpr std::string_view tap = "tap:";
    if (text == "local") {
        chosen.network = network_kind::local;
    } else if (text == "nat") {
        chosen.network = network_kind::nat;
    } else if (text == "none") {
        chosen.network = network_kind::none;
    } else if (text.starts_with(tap) && text != tap) {
        chosen.network = network_kind::tap;
        // "tap:tap0" leaves "tap0". The condition has already excluded a bare "tap:", so the name
        // is never empty.
        chosen.tap_device = text.substr(tap.size());
    } else {
        refuse("--network takes local, nat, tap:NAME or none");
    }
}

void make_writable_folder(const std::string &folder, const char *option)
{
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    // create_directories() reports no error for a folder that exists, even if this user can't
    // write there, so that is asked separately.
    if (!error && access(folder.c_str(), W_OK) != 0)
        error = {errno, std::system_category()};
    if (error)
        refuse("can't write the folder \"" + folder + "\": " + error.message() +
               "; choose another: " + option + " DIR");
}

// Keeps the folder's lock until the program ends, however it does. Whoever may read a file can lock
// it, so this one is the owner's alone.
void lock_folder(const std::string &folder)
{
    kept_file("lock", [&] {
        std::string path = folder + "/lock";
        // The file may remain from an earlier run, which means nothing: only the lock on it
        // counts. O_NOFOLLOW makes this fail if "lock" is a symbolic link.
        int lock = open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, S_IRUSR | S_IWUSR);
        if (lock < 0)
            refuse("can't open \"" + path + "\": " + std::strerror(errno));
        // Without LOCK_NB a second printer would wait here silently until the first one ends.
        if (flock(lock, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
            refuse("another printer uses the folder \"" + folder +
                   "\"; give this one its own: --state DIR");
        // The descriptor stays open on purpose, since closing it would release the lock.
        return lock;
    });
}

}  // namespace

void refuse(const std::string &what)
{
    std::fprintf(stderr, "printer: %s\n", what.c_str());
    std::exit(usage_status);
}

options read_options(int argc, char **argv)
{
    // The letters are only labels for the switch below: the string of short options is empty, so
    // "-s" is an unknown option. The empty last entry marks the table's end for getopt_long().
    static constexpr option known[] = {
        {"state", required_argument, nullptr, 's'},
        {"sheets", required_argument, nullptr, 'S'},
        {"engine-speed", required_argument, nullptr, 'E'},
        {"scanner-speed", required_argument, nullptr, 'F'},
        {"network", required_argument, nullptr, 'N'},
        {"wifi-module", required_argument, nullptr, 'W'},
        {"capture", required_argument, nullptr, 'C'},
        {"do", required_argument, nullptr, 'D'},
        {"panel", no_argument, nullptr, 'p'},
        {"quiet", no_argument, nullptr, 'q'},
        {"exit-on-halt", no_argument, nullptr, 'x'},
        {"stay-on", no_argument, nullptr, 'o'},
        {"service", no_argument, nullptr, 'v'},
        {"help", no_argument, nullptr, 'h'},
        {},
    };
    options chosen{.state = default_state(),
                   .engine_speed = highest_engine_speed,
                   .scanner_speed = highest_scanner_speed};
    // A repeated option overwrites the earlier value, so the last one counts.
    for (int key; (key = getopt_long(argc, argv, "", known, nullptr)) != -1;) {
        switch (key) {
        case 's':
            chosen.state = optarg;
            break;
        case 'S':
            chosen.sheets = optarg;
            break;
        case 'E':
            chosen.engine_speed = read_speed("--engine-speed", optarg, highest_engine_speed);
            break;
        case 'F':
            chosen.scanner_speed = read_speed("--scanner-speed", optarg, highest_scanner_speed);
            break;
        case 'N':
            read_network(optarg, chosen);
            break;
        case 'W':
            chosen.wifi_module = optarg;
            break;
        case 'C':
            chosen.capture = optarg;
            break;
        case 'D':
            chosen.order = optarg;
            break;
        case 'p':
            chosen.panel = true;
            break;
        case 'q':
            chosen.quiet = true;
            break;
        case 'x':
            chosen.exit_on_halt = true;
            break;
        case 'o':
            chosen.stay_on = true;
            break;
        case 'v':
            chosen.service = true;
            break;
        case 'h':
            std::fwrite(help.data(), 1, help.size(), stdout);
            std::exit(0);
        default:
            refuse("try --help");  // getopt has said why
        }
    }
    // getopt_long() leaves arguments that belong to no option at the end, so this finds one
    // wherever it stood.
    if (optind < argc)
        refuse(std::string{"unknown argument "} + argv[optind] + "; try --help");
    // This waits until all options are read, as --sheets and --state may come in either order.
    // "--state /a" alone gives /a/sheets.
    if (chosen.sheets.empty())
        chosen.sheets = chosen.state + "/sheets";
    return chosen;
}

void claim_folders(const options &chosen)
{
    // The lock's file needs the state folder to exist. The sheets folder comes after the lock, so
    // a printer that is turned away doesn't make one.
    make_writable_folder(chosen.state, "--state");
    lock_folder(chosen.state);
    make_writable_folder(chosen.sheets, "--sheets");
}
