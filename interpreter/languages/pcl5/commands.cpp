/*
 * Finds the handler of a parsed command, runs it, and gives it the bytes that belong to the
 * command. The index over all tables is built once, at the first command. HPDoEscape() sets the
 * count of unread data before the handler runs and skips the rest after it. The reading functions
 * all work from that one count, so a handler can't run on into the next command.
 */
#include "interpreter/languages/pcl5/commands.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/host/cancel.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/source.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

constexpr const HPcommandTable *tables[] = {
    &HPjobCommands,       &HPpageCommands,     &HPcursorCommands,   &HPverticalFormatCommands,
    &HPtextCommands,      &HPfontCommands,     &HPsoftFontCommands, &HPfontDownloadCommands,
    &HPsymbolSetCommands, &HPfillCommands,     &HPpatternCommands,  &HPmacroCommands,
    &HPplottingCommands,  &HPreadbackCommands, &HPrasterCommands,
};

// All tables in one, indexed by the three characters of a command. Of a letter, five bits count;
// the blank and the question mark take the two values that no letter has.
class command_index {
public:
    command_index()
    {
        for (const HPcommandTable *table : tables)
            for (const HPcommandEntry &entry : *table)
                add(entry);
    }

    // An exact letter wins over the "?" entry of the same group; with neither, the number is 0 and
    // entries[0] gives null. An opening outside `openings`, such as "%", has no entry at all.
    const HPcommandEntry *find(const HPcommand &command) const
    {
        std::size_t opening = openings.find(command.opening == ')' ? '(' : command.opening);
        if (opening == openings.npos)
            return nullptr;
        const letter_numbers &letters = numbers[opening][slot(command.group)];
        std::uint8_t number = letters[slot(command.finalChar)];
        return entries[number ? number : letters[slot('?')]];
    }

private:
    static constexpr std::string_view openings = "&*(|!";
    using letter_numbers = std::array<std::uint8_t, 32>;

    // Case disappears: "o" (0x6f) and "O" (0x4f) both give 15. The blank gives 0 and "?" gives 31,
    // while A to Z take 1 to 26.
    static int slot(char letter) { return letter & 31; }

    void add(const HPcommandEntry &entry)
    {
        auto [opening, group, letter, end] = entry.name;
        std::uint8_t &number = numbers[openings.find(opening)][slot(group)][slot(letter)];
        // Catches a name that stands in two tables. The highest number is 255, which still fits
        // the byte and is the last index of `entries`.
        DBGassert(number == 0 && count < entries.size() - 1);
        number = ++count;
        entries[number] = &entry;
    }

    std::array<std::array<letter_numbers, 32>, openings.size()> numbers{};
    std::array<const HPcommandEntry *, 256> entries{};  // the first is null
    std::size_t count = 0;
};

std::size_t dataCount;  // bytes of the running command's data that are still unread

bool has_data(const HPcommand &command, const HPcommandEntry *entry)
{
    if (entry && (entry->flags & CMD_DATA))
        return true;
    // Without a group, "W" is the letter of a symbol set; after "!", that of a debug module.
    return command.letter() == 'W' && command.group != ' ' && command.opening != '!';
}

bool is_wanted(const HPcommand &command, const HPcommandEntry &entry)
{
    return (!HPsource.macroDef || (entry.flags & CMD_DEFINING)) &&
           (command.rel != REL_ERROR || (entry.flags & CMD_ANY_SIGN));
}

}  // namespace

void HPDoEscape(const HPcommand &command)
{
    static const command_index index;
    const HPcommandEntry *entry = index.find(command);

    // An overlay may play while the data of another command is being read.
    std::size_t outer = std::exchange(dataCount, has_data(command, entry) ? command.value : 0);
    if (entry && is_wanted(command, *entry))
        entry->run(command);
    // Also reached when the command is unknown or refused, so that its data isn't parsed as text
    // and commands.
    HPDataSkip(dataCount);
    dataCount = outer;
}

std::size_t HPDataLeft()
{
    return dataCount;
}

int HPDataByte()
{
    int byte = dataCount ? HPReadByte() : -1;
    dataCount = byte < 0 ? 0 : dataCount - 1;
    return byte;
}

byte_span HPDataTake(std::size_t count)
{
    count = std::min(count, dataCount);
    if (count == 0)
        return {};
    // May give fewer than asked before the data ends, so HPDataRead() and HPDataSkip() loop. An
    // empty span means that the input has ended; clearing the count ends those loops.
    byte_span bytes = HPTakeBytes(count);
    dataCount = bytes.empty() ? 0 : dataCount - bytes.size();
    return bytes;
}

bool HPDataRead(std::span<std::uint8_t> to)
{
    while (!to.empty() && dataCount) {
        byte_span bytes = HPDataTake(to.size());
        std::ranges::copy(bytes, to.begin());
        to = to.subspan(bytes.size());
    }
    return to.empty();
}

void HPDataSkip(std::size_t count)
{
    while (count && dataCount && !hostYieldAndCheckCancel())
        count -= HPDataTake(count).size();
}

HPdataBlock HPDataCollect(byte_span head)
{
    std::size_t size = head.size() + dataCount;
    if (size == 0)
        return {};
    PDIowned<std::uint8_t[]> memory = PDInewArray<std::uint8_t>(size, PDI_MEM_TEMPORARY);
    if (!memory) {
        PDI1waitForMemory();
        return {};
    }
    std::span bytes{memory.get(), size};
    // Copied before the next read, as `head` may come from HPDataTake() and is valid only until
    // then.
    std::ranges::copy(head, bytes.begin());
    return HPDataRead(bytes.subspan(head.size())) ? HPdataBlock{std::move(memory), bytes}
                                                  : HPdataBlock{};
}
