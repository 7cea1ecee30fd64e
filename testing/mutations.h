// mutations.h: damaged copies of good input, and the length and the seed of tests with random
// input.
#pragma once

#include <cstdlib>
#include <random>
#include <string>

#include <gtest/gtest.h>

// How many mutations a test tries: `usual`, unless PRINTER_MUTATIONS in the environment gives
// another number for a long run.
inline unsigned mutation_rounds(unsigned usual)
{
    const char *wanted = std::getenv("PRINTER_MUTATIONS");
    return wanted ? std::strtoul(wanted, nullptr, 10) : usual;
}

// The seed is the same in every run, unless --gtest_random_seed gives another.
inline unsigned mutation_seed()
{
    return std::mt19937::default_seed + static_cast<unsigned>(GTEST_FLAG_GET(random_seed));
}

class mutator {
public:
    // Returns the data with one to four changes: cut off, removed, repeated or replaced bytes.
    std::string operator()(std::string data)
    {
        constexpr char boundary_bytes[] = {0, 1, 0x3F, 0x7F, '\x80', '\xC0', '\xFF'};
        for (std::size_t changes = 1 + below(4); changes > 0 && !data.empty(); --changes) {
            std::size_t at = below(data.size());
            switch (below(8)) {
            case 0:
                data.resize(at);
                break;
            case 1:
                data.erase(at, below(8));
                break;
            case 2:
                data.insert(at, data.substr(below(data.size()), below(32)));
                break;
            case 3:
            case 4:
                data[at] = boundary_bytes[below(sizeof boundary_bytes)];
                break;
            default:
                data[at] = static_cast<char>(dice_());
            }
        }
        return data;
    }

    // A random number from 0 to limit - 1.
    std::size_t below(std::size_t limit) { return dice_() % limit; }

private:
    std::mt19937 dice_{mutation_seed()};
};
