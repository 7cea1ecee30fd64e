/*
 * Carries open descriptors through an exec. The first program opens them and puts their numbers
 * into an environment variable; the next one inherits both and reads the numbers instead of
 * opening anything.
 */
#include "program/kept_files.h"

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <iterator>
#include <sstream>
#include <unistd.h>

namespace {

std::vector<int> all;  // every descriptor that is kept

}  // namespace

// The next program finds the descriptors' numbers in its environment.
std::vector<int> kept_files(const std::string &name, const std::function<std::vector<int>()> &open)
{
    std::string variable = "PRINTER_KEEPS_" + name;
    std::vector<int> files;
    if (const char *before = std::getenv(variable.c_str())) {
        std::istringstream numbers{before};
        files.assign(std::istream_iterator<int>{numbers}, {});
    } else {
        files = open();
        if (std::ranges::count(files, -1) > 0)
            return files;  // the next program tries again
        std::ostringstream numbers;
        std::ranges::copy(files, std::ostream_iterator<int>{numbers, " "});
        // Descriptors 5 and 6 become "5 6 ", which the stream iterator above reads back.
        setenv(variable.c_str(), numbers.str().c_str(), true);
    }
    // Inherited ones are entered too: `all` starts empty in each program, and a second restart
    // would lose them otherwise.
    all.insert(all.end(), files.begin(), files.end());
    return files;
}

int kept_file(const std::string &name, const std::function<int()> &open)
{
    return kept_files(name, [&] { return std::vector{open()}; }).front();
}

void kept_files_prepare_restart()
{
    // Marks everything above stderr to be closed, then exempts the kept ones. The other order
    // would close those as well.
    close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
    for (int file : all)
        fcntl(file, F_SETFD, 0);
}
