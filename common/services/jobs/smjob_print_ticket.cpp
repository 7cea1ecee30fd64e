/*
 * Translates the print side of a job ticket into the ticket of the print path. It can't fail: a
 * value is taken over only where it is recognised, and otherwise its field stays at the default.
 * Size and type each try the media collection first, then the plain code.
 */
#include "common/services/jobs/smjob_print_ticket.h"

#include "common/services/jobs/values/smjob_media.h"

namespace {

// Anything else is print_scaling::automatic.
constexpr struct {
    std::string_view keyword;
    print_scaling scaling;
} scalings[] = {
    {"auto-fit", print_scaling::auto_fit},
    {"fill", print_scaling::fill},
    {"fit", print_scaling::fit},
    {"none", print_scaling::none},
};

// The media collection takes precedence over the size code.
void choose_size(const smjob_print_doc_processing &wanted, print_ticket &ticket)
{
    media_dims dims{static_cast<std::uint32_t>(wanted.media_col.x_dimension),
                    static_cast<std::uint32_t>(wanted.media_col.y_dimension)};
    std::uint32_t code = wanted.media_size == media_folio_alias ? media_folio : wanted.media_size;
    // A match wins over a custom size: 20990 by 29704 becomes media_a4, not a custom sheet. A code
    // that isn't known passes all three tests by, and the size stays as it was.
    if (media_size_t size = media_size_match(dims); size != media_custom) {
        ticket.media_size = size;
    } else if (media_custom_fits(dims)) {
        ticket.media_size = media_custom;
        ticket.custom_size = dims;
    } else if (media_size_is_known(code)) {
        ticket.media_size = media_size_t{code};
    }
}

media_type_t choose_type(const smjob_print_doc_processing &wanted)
{
    if (int code = smjob_get_media_type_code_by_name(wanted.media_col.media_type); code >= 0)
        return static_cast<media_type_t>(code);
    // Plain paper by code becomes the default; a type found by name above isn't filtered in this
    // way.
    bool is_special =
        wanted.media_type != media_type_plain && media_type_is_known(wanted.media_type);
    return is_special ? media_type_t{wanted.media_type} : media_type_default;
}

}  // namespace

print_ticket smjob_to_print_ticket(const smjob_job_ticket &job_ticket)
{
    const smjob_print_doc_processing &wanted = job_ticket.processing.print;
    // One copy is passed on as 0, which leaves the number open; 3 stays 3.
    print_ticket ticket{.copies = wanted.copies > 1 ? wanted.copies : 0,
                        .collate = wanted.collate,
                        .media_type = choose_type(wanted),
                        .end_is_marked = true};
    choose_size(wanted, ticket);
    for (const auto &row : scalings) {
        if (row.keyword == wanted.print_scaling)
            ticket.scaling = row.scaling;
    }
    smjob_orientation_t orientation = job_ticket.processing.orientation;
    // The cast relies on both enums having the same numbers between these two bounds, so other
    // values must not reach it.
    if (orientation >= SMJOB_ORIENTATION_PORTRAIT &&
        orientation <= SMJOB_ORIENTATION_REVERSE_PORTRAIT)
        ticket.orientation = static_cast<print_orientation>(orientation);
    return ticket;
}
