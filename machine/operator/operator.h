// operator.h: the person who stands at the printer, loads paper, clears jams and changes
// cartridges.
//
// Orders are lines of text such as "load a4 20", from tests, from the console and from
// `./printer --do`. Each part of the machine adds its own verbs. For the core's host thread only.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace machine {

class printer_operator {
public:
    struct answer {
        enum outcome { done, refused };

        outcome result = done;
        std::string text;  // whole lines, or nothing
        // An order that waits for something is over once this returns true. The caller polls it.
        std::function<bool()> is_over = [] { return true; };
    };
    // The words after the verb.
    using arguments = std::span<const std::string>;

    struct verb {
        std::string name;
        std::string usage;  // of the arguments
        std::string help;
        // A refusal without a text is answered with the usage.
        std::function<answer(arguments)> run;
    };

    void add(verb added) { verbs_.push_back(std::move(added)); }

    answer carry_out(std::string_view order) const;
    // One line for each verb.
    std::string help() const;

private:
    std::vector<verb> verbs_;
};

// A verb without arguments.
printer_operator::verb plain_verb(const char *name, const char *help, std::function<void()> action);

}  // namespace machine
