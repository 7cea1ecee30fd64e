// scanner_verbs.cpp: what the operator can be told to do with the scanner.
#include <thread>

#include "machine/core/core.h"
#include "machine/operator/operator.h"
#include "machine/scanner/scan_mechanism.h"

namespace machine {
namespace {

using answer = printer_operator::answer;
using arguments = printer_operator::arguments;
using documents = std::deque<feeder::sheet>;

const answer done{answer::done};
const answer wrong_usage{answer::refused};

constexpr char empty[] = "empty";

// Documents that a host thread reads. The core's thread looks at it once `is_read` is set.
struct pile {
    documents sheets;
    std::string complaint;
    bool is_read = false;
};

void read_files(pile &read, const std::vector<std::string> &files)
{
    for (const std::string &file : files) {
        feeder::sheet sheet = read_picture(file, read.complaint);
        if (!sheet)
            return;
        read.sheets.push_back(std::move(sheet));
    }
}

// Gives the documents to `lay` when all of them could be read.
answer fetch(arguments files, std::function<void(documents)> lay)
{
    auto read = std::make_shared<pile>();
    auto work = std::make_shared<outside_work>();
    std::thread{[=, names = std::vector(files.begin(), files.end())]() mutable {
        read_files(*read, names);
        post([=, work = std::move(work)]() mutable {
            if (read->complaint.empty())
                lay(std::move(read->sheets));
            read->is_read = true;
            work.reset();
        });
    }}.detach();
    return {.is_over = [read] { return read->is_read; },
            .complaint = [read] { return read->complaint; }};
}

answer lay_on_glass(scan_mechanism &scanner, arguments words)
{
    if (words.size() != 1)
        return wrong_usage;
    if (words[0] != empty)
        return fetch(words, [&](documents read) { scanner.lay_on_glass(read.front()); });
    scanner.lay_on_glass(nullptr);
    return done;
}

answer fill_feeder(scan_mechanism &scanner, arguments words)
{
    auto load = [&](documents sheets) {
        scanner.document_feeder().load(std::move(sheets));
        scanner.touch_levers();
    };
    if (words.empty())
        return wrong_usage;
    if (words[0] != empty)
        return fetch(words, load);
    load({});
    return done;
}

void set_cover(scan_mechanism &scanner, bool open)
{
    scanner.document_feeder().set_cover_open(open);
    scanner.touch_levers();
}

// Opens the cover for it, and leaves the cover as it was. Documents that are being scanned are left
// alone, and a jam that is still to come won't.
void clear_feeder(scan_mechanism &scanner)
{
    if (scanner.is_feeding() || scanner.document_feeder().sheets_inside() == 0) {
        scanner.document_feeder().let_pass();
        return;
    }
    bool was_open = scanner.document_feeder().cover_is_open();
    set_cover(scanner, true);
    scanner.document_feeder().clear_path();
    scanner.touch_levers();
    if (!was_open)
        scanner.close_cover_soon();
}

void repair(scan_mechanism &scanner)
{
    scanner.set_lamp_broken(false);
    scanner.set_carriage_broken(false);
    scanner.set_dusty(false);
    clear_feeder(scanner);
}

std::string describe(scan_mechanism &scanner)
{
    const feeder &feeder = scanner.document_feeder();
    return std::string{"glass: "} + (scanner.document() ? "a document" : empty) +
           "\nfeeder: " + std::to_string(feeder.sheets_in_tray()) + " sheets, " +
           std::to_string(feeder.sheets_inside()) + " inside, cover " +
           (feeder.cover_is_open() ? "open" : "closed") + "\n";
}

// A verb that the print engine has too, with the part of the scanner as its argument.
printer_operator::verb part_verb(const char *name, const char *part, const char *help,
                                 std::function<void()> action)
{
    return {name, part, help, [=](arguments words) {
                if (words.size() != 1 || words[0] != part)
                    return wrong_usage;
                action();
                return done;
            }};
}

}  // namespace

void add_scanner_verbs(printer_operator &person, scan_mechanism &scanner)
{
    person.add({"glass", "FILE | empty", "lay a PNG, JPEG or PNM picture on the glass",
                [&](arguments words) { return lay_on_glass(scanner, words); }});
    person.add({"feeder", "FILE... | empty", "put such pictures into the document feeder",
                [&](arguments words) { return fill_feeder(scanner, words); }});
    person.add(part_verb("jam", "feeder", "have the next document get stuck",
                         [&] { scanner.document_feeder().jam_next(); }));
    person.add(part_verb("open", "feeder", "open the document feeder's cover",
                         [&] { set_cover(scanner, true); }));
    person.add(part_verb("close", "feeder", "close it", [&] { set_cover(scanner, false); }));
    person.add(plain_verb("dust", "leave a speck on the feeder's window",
                          [&] { scanner.set_dusty(true); }));
    person.add(part_verb("break", "lamp", "have the scanner's lamp fail",
                         [&] { scanner.set_lamp_broken(true); }));
    person.add(part_verb("break", "carriage", "have the scanner's carriage get stuck",
                         [&] { scanner.set_carriage_broken(true); }));
    // The print engine has the help for these.
    person.add(plain_verb("clear", "", [&] { clear_feeder(scanner); }));
    person.add(plain_verb("repair", "", [&] { repair(scanner); }));
    person.add({"show", "", "", [&](arguments words) {
                    return words.empty() ? answer{answer::done, describe(scanner)} : wrong_usage;
                }});
}

}  // namespace machine
