/*
 * Turns a line of text into calls of the verbs that parts of the machine have added. carry_out
 * splits the line, runs the verbs of that name with the remaining words, and joins their answers
 * into one. The functions in that answer outlive the call, for the caller to poll.
 */
#include "machine/operator/operator.h"

#include <iomanip>
#include <sstream>

namespace machine {
namespace {

using answer = printer_operator::answer;

constexpr std::size_t help_column = 28;

std::string synopsis(const printer_operator::verb &verb)
{
    return verb.usage.empty() ? verb.name : verb.name + " " + verb.usage;
}

// Joins the answers of two parts of the machine to one order. It is done if one of them has done
// it.
answer join(answer first, answer second)
{
    // The refusal's text and functions are dropped here.
    if (first.result != second.result)
        return first.result == answer::done ? first : second;
    first.text += second.text;
    // Each closure copies the old function before the field is overwritten, so further joins nest.
    // The second part isn't polled until the first is over.
    first.is_over = [one = first.is_over, other = second.is_over] { return one() && other(); };
    first.complaint = [one = first.complaint, other = second.complaint] { return one() + other(); };
    first.sight = [one = first.sight, other = second.sight] { return one() + other(); };
    return first;
}

}  // namespace

std::vector<std::string> split_order(std::string_view order)
{
    // An unclosed quote would otherwise take the newline into its word.
    if (order.ends_with('\n'))
        order.remove_suffix(1);
    std::istringstream line{std::string{order}};
    std::vector<std::string> words;
    // Skipping blanks before the test for the end keeps trailing ones from adding an empty word.
    while (!(line >> std::ws).eof())
        line >> std::quoted(words.emplace_back());
    return words;
}

printer_operator::answer printer_operator::carry_out(std::string_view order) const
{
    std::vector<std::string> words = split_order(order);
    if (words.empty() || words[0] == "help")
        return {answer::done, help()};
    // Starting from a refusal lets the first part that accepts replace it whole.
    answer given{answer::refused};
    std::string usage;
    for (const verb &each : verbs_) {
        if (each.name != words[0])
            continue;
        usage += (usage.empty() ? "Usage: " : "       ") + synopsis(each) + "\n";
        given = join(std::move(given), each.run(std::span{words}.subspan(1)));
    }
    if (usage.empty())
        given.text = "The operator doesn't know \"" + words[0] +
                     "\"; try \"help\" (on the console, \"!help\").\n";
    else if (given.result == answer::refused && given.text.empty())
        given.text = usage;
    return given;
}

std::string printer_operator::help() const
{
    std::string text;
    for (const verb &each : verbs_) {
        if (each.help.empty())
            continue;
        // A synopsis of 27 characters still gets one blank; from 28 on, the help text moves to the
        // next line.
        std::string start = synopsis(each);
        if (start.size() < help_column)
            start.resize(help_column, ' ');
        else
            start += "\n" + std::string(help_column, ' ');
        text += start + each.help + "\n";
    }
    return text;
}

printer_operator::verb plain_verb(const char *name, const char *help, std::function<void()> action)
{
    return {name, "", help, [=](printer_operator::arguments words) {
                // Without a text, this refusal makes carry_out show the usage.
                if (!words.empty())
                    return answer{answer::refused};
                action();
                return answer{answer::done};
            }};
}

}  // namespace machine
