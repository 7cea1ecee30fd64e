/*
 * Carries out one PJL line at a time and hands back what the caller has to do next: send an
 * answer, or enter a language. The line is consumed word by word from its front, so the order of
 * the reads in pjl_execute() is the grammar of each command. Settings go straight into the pipe's
 * job and don't show in the outcome. A line that isn't understood gives an empty outcome, not an
 * error.
 */
#include "common/print/parsers/pjl/pjl_commands.h"

#include <algorithm>
#include <cctype>

#include "common/base/text/str.h"
#include "common/pages/job/print_records.h"
#include "common/pages/settings/page_counters.h"
#include "common/pages/status/print_status.h"
#include "common/system/pipes/connect_mgr.h"
#include "common/system/platform/platform.h"

namespace {

// --- the words of a line

class word_reader {
public:
    explicit word_reader(std::string_view line) : rest_{line} {}

    // Letters and digits, in upper case; empty when something else comes.
    std::string word()
    {
        skip_blanks();
        std::string found;
        for (; !rest_.empty() && std::isalnum(front()); rest_.remove_prefix(1))
            found += static_cast<char>(std::toupper(front()));
        return found;
    }

    // The word after an equals sign.
    std::string value()
    {
        skip_blanks();
        // Without the equals sign only the blanks are consumed, and the caller gets an empty
        // value.
        if (!rest_.starts_with('='))
            return {};
        rest_.remove_prefix(1);
        return word();
    }

    // Without the blanks around it.
    std::string_view rest()
    {
        skip_blanks();
        // When nothing is left, find_last_not_of() gives npos, and npos + 1 wraps round to 0, so
        // the result is empty.
        return rest_.substr(0, rest_.find_last_not_of(blanks) + 1);
    }

private:
    static constexpr std::string_view blanks = " \t\r";

    // isalnum() and toupper() are undefined for negative values, which a plain char above 127 can
    // be.
    unsigned char front() const { return static_cast<unsigned char>(rest_.front()); }
    void skip_blanks()
    {
        // With only blanks left the search gives npos, which is cut down to the size because
        // remove_prefix() must not go past the end.
        rest_.remove_prefix(std::min(rest_.find_first_not_of(blanks), rest_.size()));
    }

    // A view into the caller's line, which must outlive the reader.
    std::string_view rest_;
};

// --- SET. A value that is out of range changes nothing.

template <typename Number>
void set_number(Number &setting, const std::string &text, unsigned lowest, unsigned highest)
{
    const auto number = str_to_number<unsigned>(text);
    // The range is checked before the cast, since the setting's type may be narrower: in a single
    // byte, 257 would turn into 1.
    if (number && *number >= lowest && *number <= highest)
        setting = static_cast<Number>(*number);
}

void set_variable(word_reader &words, pjl_job &job)
{
    std::string name = words.word();
    std::string value = words.value();
    if (name == "COPIES")
        set_number(job.copies, value, 1, print_max_copies);
    else if (name == "DENSITY")
        set_number(job.density, value, print_density_min, print_density_max);
    else if (name == "ECONOMODE" && (value == "ON" || value == "OFF"))
        job.economode = value == "ON";
}

// --- INFO

// PJL's own status codes.
unsigned status_code(print_status status)
{
    static constexpr struct {
        print_status_class status_class;
        unsigned code;
    } codes[] = {
        {status_class_ready, 10001},     {status_class_warming_up, 10003},
        {status_class_toner_low, 10006}, {status_class_printing, 10023},
        {status_class_sleeping, 35078},  {status_class_cartridge, 40010},
        {status_class_cover, 40021},     {status_class_jam, 40022},
        {status_class_paper_out, 41200}, {status_class_prompt, 41100},
    };
    constexpr unsigned initializing = 10005;
    constexpr unsigned cancelling = 10007;
    constexpr unsigned tray_empty = 11200;
    constexpr unsigned hardware_failure = 50000;

    // These three tests come before the table so that their codes win over the row of the status's
    // class.
    if (print_status_is_fatal(status))
        return hardware_failure;
    if (status == status_cancelling)
        return cancelling;
    if (status == status_tray_empty)
        return tray_empty;
    for (const auto &row : codes) {
        if (row.status_class == print_status_class_of(status))
            return row.code;
    }
    return initializing;
}

// Empty for a category that isn't known.
std::string info_lines(const std::string &category)
{
    if (category == "ID") {
        const char *model;
        plat_get_model_name(&model);
        return std::string{"\""} + model + "\"\r\n";
    }
    if (category == "STATUS") {
        print_status status = pec_get_current_printstatus();
        return "CODE=" + std::to_string(status_code(status)) + "\r\nDISPLAY=\"" +
               print_status_text(status) +
               "\"\r\nONLINE=" + (print_status_is_stopped(status) ? "FALSE" : "TRUE") + "\r\n";
    }
    if (category == "PAGECOUNT")
        return "PAGECOUNT=" + std::to_string(page_counters_get(pages_total)) + "\r\n";
    return {};
}

// An answer repeats its command, and ends with a form feed.
std::string answer_to(std::string command, std::string_view argument, const std::string &lines = {})
{
    // ECHO without text gets no blank behind it: "@PJL ECHO\r\n\f".
    if (!argument.empty())
        command.append(" ").append(argument);
    return "@PJL " + command + "\r\n" + lines + "\f";
}

}  // namespace

pjl_outcome pjl_execute(std::string_view line, IOReg &pipe)
{
    word_reader words{line};
    std::string command = words.word();
    // Set even when the SET itself changes nothing, as with COPIES=1000.
    if (command == "JOB" || command == "SET")
        pipe.pjl.document_is_due = true;
    if (command == "EOJ")
        connmgr_end_job(&pipe);
    if (command == "SET")
        set_variable(words, pipe.pjl);
    // Because && stops early, the second word is read only behind ENTER, and ECHO and INFO below
    // still find their arguments unread. A missing name gives an empty language, which counts as
    // none.
    if (command == "ENTER" && words.word() == "LANGUAGE")
        return {.language = words.value()};
    if (command == "ECHO")
        return {.answer = answer_to(command, words.rest())};
    if (command == "INFO") {
        std::string category = words.word();
        if (std::string lines = info_lines(category); !lines.empty())
            return {.answer = answer_to(command, category, lines)};
    }
    return {};
}
