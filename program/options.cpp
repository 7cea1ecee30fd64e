#include "program/options.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <getopt.h>
#include <string_view>
#include <unistd.h>

namespace {

constexpr int usage_status = 2;

constexpr std::string_view help =
    R"(Usage: printer [OPTION...]

Switches the printer on. Its serial console is this terminal: type "help" to look around.
Commands may also come from a pipe:   printf 'version\n' | ./printer

  --state DIR      keep the printer's flash and EEPROM there (default: state, beside the program)
  --quiet          leave the console as it is at power-on: no prompt, and soon no output
  --exit-on-halt   end with status 3 when the firmware halts; otherwise it stays halted
  --help           show this

Ctrl-] switches the printer off.
)";

[[noreturn]] void refuse(const std::string &what)
{
    std::fprintf(stderr, "printer: %s\n", what.c_str());
    std::exit(usage_status);
}

std::string default_state()
{
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "state";
}

void prepare_folder(const std::string &folder)
{
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    if (error || access(folder.c_str(), W_OK) != 0)
        refuse("can't write the folder " + folder);
}

}  // namespace

options read_options(int argc, char **argv)
{
    static constexpr option known[] = {
        {"state", required_argument, nullptr, 's'},
        {"quiet", no_argument, nullptr, 'q'},
        {"exit-on-halt", no_argument, nullptr, 'x'},
        {"help", no_argument, nullptr, 'h'},
        {},
    };
    options chosen;
    opterr = 0;
    for (int key; (key = getopt_long(argc, argv, ":", known, nullptr)) != -1;) {
        switch (key) {
        case 's':
            chosen.state = optarg;
            break;
        case 'q':
            chosen.quiet = true;
            break;
        case 'x':
            chosen.exit_on_halt = true;
            break;
        case 'h':
            std::fwrite(help.data(), 1, help.size(), stdout);
            std::exit(0);
        case ':':
            refuse(std::string{argv[optind - 1]} + " needs a value");
        default:
            refuse(std::string{"unknown option "} + argv[optind - 1] + "; try --help");
        }
    }
    if (optind < argc)
        refuse(std::string{"unknown argument "} + argv[optind] + "; try --help");
    if (chosen.state.empty())
        chosen.state = default_state();
    prepare_folder(chosen.state);
    return chosen;
}
