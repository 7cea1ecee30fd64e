// flow.cpp: breaks texts into lines.
#include <string_view>

#include "common/base/shell/builtin.h"
#include "common/base/shell/cmd.h"

namespace {

constexpr char separators[] = " \t\n";

// How many characters of the text fit on the next line.
std::size_t line_length(std::string_view text, int room)
{
    if (room > 0) {
        auto most = static_cast<std::size_t>(room);
        if (text.size() <= most)
            return text.size();
        std::size_t cut = text.find_last_of(separators, most);
        if (cut != std::string_view::npos)
            return cut;
    }
    // The first word is too long. The line goes on to the first blank, past line feeds and tabs. In
    // a text without blanks it ends at a line feed, or else at a tab.
    for (char separator : {' ', '\n', '\t'}) {
        std::size_t cut = text.find(separator);
        if (cut != std::string_view::npos)
            return cut;
    }
    return text.size();
}

}  // namespace

void cmd_flow_text(int columns, const char *prefix, const char *text)
{
    if (columns == 0)
        columns = cmd_default_columns;
    int room = columns - static_cast<int>(std::string_view{prefix}.size());
    std::string_view rest = text;
    for (;;) {
        std::size_t start = rest.find_first_not_of(separators);
        if (start == std::string_view::npos)
            return;
        rest.remove_prefix(start);
        std::size_t length = line_length(rest, room);
        cmd_printf("%s%.*s\n", prefix, static_cast<int>(length), rest.data());
        rest.remove_prefix(length);
    }
}
