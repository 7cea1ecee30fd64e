// operator.h: the person who stands at the printer, loads paper, clears jams and changes
// cartridges.
//
// Orders are lines of text such as "load a4 20", from tests, from the console and from
// `./printer --do`. Each part of the machine adds its own verbs. For the core's host thread only.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace machine {

// What the operator learns from the firmware, such as what the display means. Whoever connects him
// with it sets these. They are called like a device's events, so they can't call the kernel.
struct firmware_signs {
    // Whether a key of the panel, by its code, would have an effect now.
    std::function<bool(std::uint8_t code)> heeds_key = [](std::uint8_t) { return true; };
    // Whether the panel shows a notice until a key is pressed.
    std::function<bool()> keeps_notice = [] { return false; };
    // Whether the panel shows a job that is at work, and waits for nobody.
    std::function<bool()> shows_work = [] { return false; };
    // Whether a job has the scanner.
    std::function<bool()> scans = [] { return true; };
    // Whether the firmware has noticed that the document feeder is like this.
    std::function<bool(bool has_paper, bool is_open)> feels_feeder = [](bool, bool) {
        return true;
    };
};

class printer_operator {
public:
    struct answer {
        enum outcome { done, refused };

        outcome result = done;
        std::string text;  // whole lines, or nothing
        // An order that waits for something is over once this returns true. The caller polls it.
        std::function<bool()> is_over = [] { return true; };
        // Then this says why it wasn't done after all, or nothing.
        std::function<std::string()> complaint = [] { return std::string{}; };
        // And this says what there is to see then: whole lines, or nothing.
        std::function<std::string()> sight = [] { return std::string{}; };
    };
    // The words after the verb.
    using arguments = std::span<const std::string>;

    struct verb {
        std::string name;
        std::string usage;  // the arguments, such as "[COUNT]"
        std::string help;   // what the operator does then, in a few words
        // A refusal without a text is answered with the usage.
        std::function<answer(arguments)> run;
    };

    // Several parts of the machine may add the same verb. An order then goes to all of them, and is
    // refused when none accepts it. A verb without a help text isn't listed.
    void add(verb added) { verbs_.push_back(std::move(added)); }

    // A word with blanks in it stands in quotes. "help", or no word at all, lists the verbs.
    answer carry_out(std::string_view order) const;
    // The list of verbs, with their arguments and help texts.
    std::string help() const;

    firmware_signs signs;

private:
    std::vector<verb> verbs_;
};

// The words of an order, without their quotes. A quote that nobody closes ends with the order.
std::vector<std::string> split_order(std::string_view order);

// A verb without arguments.
printer_operator::verb plain_verb(const char *name, const char *help, std::function<void()> action);

}  // namespace machine
