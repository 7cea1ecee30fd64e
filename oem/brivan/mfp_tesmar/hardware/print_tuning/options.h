// options.h: what the commands that tune the print image have in common: each has options, which
// take numbers or a letter.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "common/base/text/str.h"

// The words behind an option.
class tuning_arguments {
public:
    explicit tuning_arguments(std::span<char *> words) : words_{words} {}

    bool has(unsigned count) const { return words_.size() >= count; }
    // Ask has() before.
    char letter(unsigned index) const { return words_[index][0]; }
    // Nothing when the word is missing, or is no decimal number of that type.
    template <typename Number = std::int32_t>
    std::optional<Number> number(unsigned index) const
    {
        return has(index + 1) ? str_to_number<Number>(words_[index]) : std::nullopt;
    }

private:
    std::span<char *> words_;
};

struct tuning_option {
    const char *name;
    const char *usage;
    void (*carry_out)(tuning_arguments arguments);
};

// Carries out the option that the command line names, and returns CMD_OK whatever that prints.
// Without a known option it prints the title and every usage, and returns CMD_ERROR.
int run_tuning_option(std::span<const tuning_option> options, const char *title, int argc,
                      char **argv);
