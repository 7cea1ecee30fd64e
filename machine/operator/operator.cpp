#include "machine/operator/operator.h"

#include <algorithm>
#include <iterator>
#include <sstream>

namespace machine {
namespace {

constexpr std::size_t help_column = 28;

std::string synopsis(const printer_operator::verb &verb)
{
    return verb.usage.empty() ? verb.name : verb.name + " " + verb.usage;
}

}  // namespace

printer_operator::answer printer_operator::carry_out(std::string_view order) const
{
    std::istringstream line{std::string{order}};
    std::vector<std::string> words{std::istream_iterator<std::string>{line}, {}};
    if (words.empty() || words[0] == "help")
        return {answer::done, help()};
    auto found = std::ranges::find(verbs_, words[0], &verb::name);
    if (found == verbs_.end())
        return {answer::refused, "The operator doesn't know \"" + words[0] +
                                     "\"; try \"help\" (on the console, \"!help\").\n"};
    answer given = found->run(std::span{words}.subspan(1));
    if (given.result == answer::refused && given.text.empty())
        given.text = "Usage: " + synopsis(*found) + "\n";
    return given;
}

std::string printer_operator::help() const
{
    std::string text;
    for (const verb &each : verbs_) {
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
    using answer = printer_operator::answer;
    return {name, "", help, [=](printer_operator::arguments words) {
                if (!words.empty())
                    return answer{answer::refused};
                action();
                return answer{answer::done};
            }};
}

}  // namespace machine
