// Symbol sets that a job downloads, and deletes. Their data, with high bytes first:
//
//     0  size of the header     5  type            10  character requirements, 8 bytes
//     2  the set's value        6  first code
//     4  format                 8  last code       then a character number for each code
//
// The format is an HPSymSetFormat, which says whose numbers the characters have, and the type a
// PDIfontType.
#include <algorithm>
#include <optional>

#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/downloads.h"
#include "interpreter/languages/pcl5/font_selection.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

// The fields before the character requirements take 10 bytes and the requirements 8. A header may
// be longer, but not shorter.
constexpr int least_header_size = 18;
// A code with this number has no character, so the check for unknown symbols passes over it.
constexpr int unused_code = 0xffff;

enum symbol_set_control {
    DELETE_ALL = 0,
    DELETE_TEMPORARY = 1,
    DELETE_ONE = 2,
    MAKE_TEMPORARY = 4,
    MAKE_PERMANENT = 5,
};

// Meant for sets with MSL numbers, since it asks PDI1validMSL() about each one. The loop stops
// when fewer than two bytes are left, so an odd last byte is ignored.
bool has_unknown_symbol(byte_span characters)
{
    for (byte_reader in(characters); in.left() >= 2;)
        if (int number = in.be16(); number != unused_code && !PDI1validMSL(number))
            return true;
    return false;
}

// The last three bits say for which numbers the others are: 0 for MSL's, 1 for Unicode.
bool has_valid_requirements(const HPSymSetHead &set)
{
    const PDIcollections &needs = set.requirements;
    if (set.Format != SSFORMUNI)
        return true;
    // For Unicode, a last byte of 0x01 passes and 0x03 is refused. With 0x00 the set claims MSL
    // requirements, which pass only while the first four bytes are all zero.
    if (needs.back() & 0x6)
        HP_REFUSE("PCL: Unicode Symbol set %d must have bits 2 and 1 (0x6) clear\n", set.value);
    else if (!(needs.back() & 1) && byte_reader(needs).be32() != 0)
        HP_REFUSE("PCL: Unicode Symbol set %d cannot have MSL character requirements set\n",
                  set.value);
    else
        return true;
    return false;
}

// Refuses the set at the first rule that it breaks. The exact size is tested only after the
// characters are scanned, so the scan limits its start to the end of the block. As an example,
// codes 32 to 127 are 96 characters, and with a header of 18 bytes the block must have 18 + 2 * 96
// = 210 bytes.
bool HPCheckSymbolSetHeader(const HPSymSetHead &set, int header_size, byte_span block)
{
    int id = options.symSetID, size = block.size();
    if (header_size < least_header_size)
        HP_REFUSE("PCL: Symbol set %d header size %d is too small\n", id, header_size);
    else if (set.value != id)
        HP_REFUSE("PCL: Unexpected symbol set id %d not %d\n", set.value, id);
    else if (set.Format != SSFORMMSL && set.Format != SSFORMUNI)
        HP_REFUSE("PCL: Symbol set %d format %d is unknown\n", id, set.Format);
    else if (set.Format == SSFORMMSL &&
             has_unknown_symbol(block.subspan(std::min(header_size, size))))
        HP_REFUSE("PCL: Symbol set %d type contains non-printable symbol\n", id);
    else if (set.type > FONT_PC)
        HP_REFUSE("PCL: Symbol set %d type %d is unknown\n", id, set.type);
    else if (set.firstCode > set.lastCode)
        HP_REFUSE("PCL: Symbolset %d: FirstCode %d is greater than LastCode %d\n", id,
                  set.firstCode, set.lastCode);
    else if (size != header_size + 2 * (set.lastCode - set.firstCode + 1))
        HP_REFUSE("PCL: Symbol set %d header size %d incorrect\n", id, size);
    else if (set.lastCode >= set.characters.size())
        HP_REFUSE("PCL: Symbol set %d: LastCode %d is greater than MAXUINT8(255)\n", id,
                  set.lastCode);
    else
        return has_valid_requirements(set);
    return false;
}

// Gives nothing when the block is refused.
std::optional<HPSymSetHead> read_set(byte_span block)
{
    byte_reader in(block);
    int header_size = in.be16();
    // The initializers run in the order in which they are written, which must stay the order of
    // the bytes in the block. A new set is temporary until a control command makes it permanent.
    HPSymSetHead set{.value = in.be16(),
                     .Format = HPSymSetFormat(in.u8()),
                     .type = in.u8(),
                     .firstCode = in.be16(),
                     .lastCode = in.be16(),
                     .temporary = true};
    std::ranges::generate(set.requirements, [&] { return in.u8(); });
    if (!HPCheckSymbolSetHeader(set, header_size, block))
        return {};
    // The check above has made sure that this isn't negative. A header of 20 bytes has 2 to skip
    // before the character numbers begin.
    in.skip(header_size - least_header_size);
    std::ranges::generate(set.characters, [&] { return in.be16(); });
    return set;
}

// A request whose set was a downloaded one, or is one now, needs its font selected again.
void look_sets_up_again()
{
    for (HPFontDesc *request : {&HPfonts.primary, &HPfonts.secondary}) {
        // Taken before setSymbolSet() renews the index. Otherwise a request whose set has just
        // been deleted would no longer show that it had used a download, and would keep its old
        // font.
        bool was_downloaded = request->symSetIndex == DownloadIdx;
        request->setSymbolSet(request->symSet);
        request->saved.setSymbolSet(request->saved.symSet);
        if (was_downloaded || request->symSetIndex == DownloadIdx)
            HPMarkReselect(*request);
    }
}

void download_set(const HPcommand &command)
{
    // Without data there is nothing to collect, and the sets stay as they are.
    if (command.value == 0)
        return;
    std::optional<HPSymSetHead> set = read_set(HPDataCollect().bytes);
    if (!set)
        return;
    // A failure is reported and waits for memory, but the requests are still looked up afterwards.
    if (!PDI1symsetAdd(*set)) {
        PCL_TRACE(DOWNLOADS,
                  PDIdlCsetList
                      ? "PCL(): Couldn't alloc mem for download symbol set %d -- discarding it!\n"
                      : "PCL(): Couldn't alloc mem for 1st download sym set %d -- discarding it!\n",
                  set->value);
        PDI1waitForMemory();
    }
    look_sets_up_again();
}

void control_sets(const HPcommand &command)
{
    // Deleting can change what a request finds, so those cases look the sets up again. A change
    // between temporary and permanent removes nothing and needs no lookup. Other values, such as
    // 3, do nothing.
    switch (command.value) {
    case DELETE_ALL:
    case DELETE_TEMPORARY:
        PDI1symsetDeleteDownloaded(command.value == DELETE_ALL);
        return look_sets_up_again();
    case DELETE_ONE:
        PDI1symsetDelete(options.symSetID);
        return look_sets_up_again();
    case MAKE_TEMPORARY:
    case MAKE_PERMANENT:
        PDI1symsetSetTemporary(options.symSetID, command.value == MAKE_TEMPORARY);
    }
}

void set_symbol_set_id(const HPcommand &command)
{
    // A value that is too large leaves the previous ID in place, and later downloads and control
    // commands work on that one.
    if (command.value <= PCL_MAX_VALUE)
        options.symSetID = command.value;
}

constexpr HPcommandEntry commands[] = {
    {"(fW", download_set},
    {"*cR", set_symbol_set_id},
    {"*cS", control_sets},
};

}  // namespace

constinit const HPcommandTable HPsymbolSetCommands = commands;
