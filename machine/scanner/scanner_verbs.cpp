// scanner_verbs.cpp: what the operator can be told to do with the scanner.
#include <optional>
#include <thread>

#include "machine/core/core.h"
#include "machine/core/true_time.h"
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

// The glass, or the feeder's tray. What a later order has laid there stays, although the files of
// an earlier one took longer to read.
class place {
public:
    explicit place(std::function<void(documents)> lay) : lay_{std::move(lay)} {}

    unsigned take_turn() { return ++turns_; }
    void lay(unsigned turn, documents sheets)
    {
        if (turn <= last_laid_)
            return;
        last_laid_ = turn;
        lay_(std::move(sheets));
    }

private:
    std::function<void(documents)> lay_;
    unsigned turns_ = 0, last_laid_ = 0;
};

// Lays the documents there when all of them could be read.
answer fetch(arguments files, place &where)
{
    auto read = std::make_shared<pile>();
    auto work = std::make_shared<outside_work>();
    const unsigned turn = where.take_turn();
    std::thread{[=, &where, names = std::vector(files.begin(), files.end())]() mutable {
        read_files(*read, names);
        post([=, &where, work = std::move(work)]() mutable {
            if (read->complaint.empty())
                where.lay(turn, std::move(read->sheets));
            read->is_read = true;
            work.reset();
        });
    }}.detach();
    return {.is_over = [read] { return read->is_read; },
            .complaint = [read] { return read->complaint; }};
}

answer lay_documents(place &where, arguments words)
{
    if (words.empty())
        return wrong_usage;
    if (words[0] != empty)
        return fetch(words, where);
    where.lay(where.take_turn(), {});
    return done;
}

void set_cover(scan_mechanism &scanner, bool open)
{
    scanner.document_feeder().set_cover_open(open);
    scanner.touch_levers();
}

// Opens the cover for it, and leaves the cover as it was. Documents that are being scanned are left
// alone, and a jam that jam_next() has announced doesn't come any more.
answer clear_feeder(scan_mechanism &scanner, const firmware_signs &signs)
{
    feeder &feeder = scanner.document_feeder();
    bool is_abandoned =
        feeder.is_stuck() || feeder.was_opened() || (!scanner.moves() && !signs.scans());
    if (feeder.sheets_inside() == 0 || !is_abandoned) {
        feeder.let_pass();
        return done;
    }
    bool was_open = feeder.cover_is_open();
    set_cover(scanner, true);
    feeder.clear_path();
    scanner.touch_levers();
    if (!was_open)
        scanner.close_cover_soon();
    return {.is_over = [&scanner] { return !scanner.is_cover_to_close(); }};
}

answer repair(scan_mechanism &scanner, const firmware_signs &signs)
{
    scanner.set_lamp_broken(false);
    scanner.set_carriage_broken(false);
    scanner.set_dusty(false);
    return clear_feeder(scanner, signs);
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

// Has the orders of a verb end only when the firmware's sensors have noticed what they changed. A
// printer that sleeps or has halted notices nothing.
printer_operator::verb noticed(printer_operator::verb change, const feeder &feeder,
                               const firmware_signs &signs)
{
    static constexpr std::chrono::seconds patience = 1s;
    change.run = [&, run = std::move(change.run)](arguments words) {
        answer given = run(words);
        given.is_over = [&, is_changed = given.is_over,
                         changed_at = std::make_shared<std::optional<nanoseconds>>()] {
            if (!is_changed())
                return false;
            if (!changed_at->has_value())
                *changed_at = true_now();
            return signs.feels_feeder(feeder.has_paper(), feeder.cover_is_open()) ||
                   true_now() - **changed_at >= patience;
        };
        return given;
    };
    return change;
}

}  // namespace

void add_scanner_verbs(printer_operator &person, scan_mechanism &scanner)
{
    const firmware_signs &signs = person.signs;
    auto add_noticed = [&](printer_operator::verb change) {
        person.add(noticed(std::move(change), scanner.document_feeder(), signs));
    };
    auto glass = std::make_shared<place>(
        [&](documents sheets) { scanner.lay_on_glass(sheets.empty() ? nullptr : sheets.front()); });
    auto tray = std::make_shared<place>([&](documents sheets) {
        scanner.document_feeder().load(std::move(sheets));
        scanner.touch_levers();
    });
    person.add({"glass", "FILE | empty", "lay a PNG, JPEG or PNM picture on the glass",
                [=](arguments words) {
                    return words.size() == 1 ? lay_documents(*glass, words) : wrong_usage;
                }});
    add_noticed({"feeder", "FILE... | empty", "put such pictures into the document feeder",
                 [=](arguments words) { return lay_documents(*tray, words); }});
    person.add(part_verb("jam", "feeder", "have the next document get stuck",
                         [&] { scanner.document_feeder().jam_next(); }));
    add_noticed(part_verb("open", "feeder", "open the document feeder's cover",
                          [&] { set_cover(scanner, true); }));
    add_noticed(part_verb("close", "feeder", "close it", [&] { set_cover(scanner, false); }));
    person.add(plain_verb("dust", "leave a speck on the feeder's window",
                          [&] { scanner.set_dusty(true); }));
    person.add(part_verb("break", "lamp", "have the scanner's lamp fail",
                         [&] { scanner.set_lamp_broken(true); }));
    person.add(part_verb("break", "carriage", "have the scanner's carriage get stuck",
                         [&] { scanner.set_carriage_broken(true); }));
    // The print engine has the help for these.
    add_noticed({"clear", "", "", [&](arguments words) {
                     return words.empty() ? clear_feeder(scanner, signs) : wrong_usage;
                 }});
    add_noticed({"repair", "", "", [&](arguments words) {
                     return words.empty() ? repair(scanner, signs) : wrong_usage;
                 }});
    person.add({"show", "", "", [&](arguments words) {
                    return words.empty() ? answer{answer::done, describe(scanner)} : wrong_usage;
                }});
}

}  // namespace machine
