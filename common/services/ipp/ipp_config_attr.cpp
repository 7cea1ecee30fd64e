/*
 * Copies the attributes of an IPP request into a job ticket or a document ticket. Both entry
 * points pick the group, look attributes up by name and pass the first value to a helper. The
 * helpers for numbers, texts and resolutions write only when the value fits, so what the ticket
 * held before serves as the default. The paper is built up in steps, from a default through media
 * to media-col, and their order decides which size wins.
 */
#include "common/services/ipp/ipp_config_attr.h"

#include "common/pages/media/media.h"
#include "common/services/jobs/values/smjob_media.h"
#include "common/services/jobs/values/smjob_values.h"

namespace {

// Each of these takes a value that may be null.

template <typename Number>
void take_number(const ipp_attr_value *value, Number &field)
{
    // A null value becomes an empty span, so the read fails and the field stays. A value under
    // four bytes does the same: a print-quality sent as the keyword "x" changes nothing.
    byte_reader in{value ? value->data : byte_span{}};
    std::uint32_t number = in.be32();
    if (!in.failed())
        field = static_cast<Number>(number);
}

template <std::size_t size>
void take_text(const ipp_attr_value *value, char (&field)[size])
{
    // The comparison is strict to leave room for the terminator: a field of 16 bytes takes 15
    // characters at most.
    if (value && value->data.size() < size)
        smjob_set_text(field, as_text(value->data));
}

void take_resolution(const ipp_attr_value *value, smjob_resolution_t &field)
{
    byte_reader in{value ? value->data : byte_span{}};
    // Braces make the reads run from left to right, which the order of the nine bytes needs: two
    // numbers of four bytes, then the units. As arguments in parentheses they could run in any
    // order.
    smjob_resolution_t resolution{in.be32(), in.be32(), smjob_resolution_units_t{in.u8()}};
    if (!in.failed())
        field = resolution;
}

// The name of paper that the printer doesn't know says how large it is.
void take_media(const ipp_attr_value *value, smjob_print_doc_processing &print)
{
    const std::string_view name = value ? as_text(value->data) : "";
    int code = smjob_get_media_size_code_by_name(name);
    if (code >= 0)
        print.media_size = code;
    // A name can have a code and still no known size. Then the code is kept and the size is read
    // from the name as well.
    if (code >= 0 && media_size_is_known(print.media_size))
        return;
    // For example, om_folio_210x330mm is 33000 high against 29700 for A4 and is dropped, while
    // na_index-4x6_4x6in gives 10160 by 15240.
    const media_dims dims = smjob_get_media_dims_by_name(name);
    // A page that is longer than the paper jams. So only custom paper, which is on offer, may be
    // longer than A4.
    if (dims.height > media_size_find(media_a4)->dims.height && !name.starts_with("custom_"))
        return;
    print.media_col.x_dimension = static_cast<std::int32_t>(dims.width);
    print.media_col.y_dimension = static_cast<std::int32_t>(dims.height);
}

constexpr struct {
    std::string_view name;
    std::int32_t smjob_media_col_t::*field;
} media_lengths[] = {
    {"x-dimension", &smjob_media_col_t::x_dimension},
    {"y-dimension", &smjob_media_col_t::y_dimension},
    {"media-bottom-margin", &smjob_media_col_t::bottom_margin},
    {"media-top-margin", &smjob_media_col_t::top_margin},
    {"media-left-margin", &smjob_media_col_t::left_margin},
    {"media-right-margin", &smjob_media_col_t::right_margin},
};

void take_media_member(std::string_view name, const ipp_attr_value &value, smjob_media_col_t &media)
{
    for (const auto &length : media_lengths) {
        // Without the check of the tag, take_number() would take the lower bound of a range for
        // the length.
        if (name == length.name && value.tag == ipp_tag::INTEGER)
            take_number(&value, media.*length.field);
    }
    if (name == "media-source" && value.tag == ipp_tag::KEYWORD)
        smjob_set_text(media.media_source, as_text(value.data));
    if (name == "media-type" && value.tag == ipp_tag::KEYWORD)
        smjob_set_text(media.media_type, as_text(value.data));
}

// The collection is flat, so the members of the nested media-size are found too.
void take_media_col(const ipp_attr_value *value, smjob_media_col_t &media)
{
    // A member is two values in a row, its name and then its content, so the loop needs a next
    // value and ignores a name at the very end. media-size itself matches no member; the walk goes
    // on to the x-dimension inside it.
    for (; value && value->next; value = value->next) {
        if (value->tag == ipp_tag::MEMBER_ATTR_NAME)
            take_media_member(as_text(value->data), *value->next, media);
    }
}

// False for a value that the printer doesn't support.
bool take_copies(const ipp_attr_value *value, std::uint32_t &field)
{
    // Starts from the ticket's own number, so a request without copies is checked with that. The
    // field is written only after the check: with a range of 1 to 99, a value of 0 returns false
    // and the ticket keeps what it had.
    std::uint32_t copies = field, fewest, most;
    take_number(value, copies);
    smjob_get_supported_copies(&fewest, &most);
    if (copies < fewest || copies > most)
        return false;
    field = copies;
    return true;
}

}  // namespace

const ipp_attr *ipp_config_job_ticket(const ipp_attr_grps &reqattr, smjob_job_ticket *ticket)
{
    const ipp_attr_grp *group = ipp_find_job_group(reqattr);
    auto value = [=](std::string_view name) { return ipp_first_value(ipp_find_attr(group, name)); };
    smjob_doc_processing &processing = ticket->processing;
    smjob_print_doc_processing &print = processing.print;

    // These two must come before the lookups, which overwrite them only with something usable.
    processing.orientation = SMJOB_ORIENTATION_AUTO;
    print.media_size = media_size_default;
    take_number(value("orientation-requested"), processing.orientation);
    take_resolution(value("printer-resolution"), processing.resolution);
    take_media(value("media"), print);
    // Comes after media, so that x-dimension and y-dimension of the collection replace those from
    // the paper's name. The size code from media stays.
    take_media_col(value("media-col"), print.media_col);
    take_text(value("output-bin"), print.media_col.output_bin);
    take_text(value("print-color-mode"), print.color_mode);
    take_text(value("print-content-optimize"), print.print_content_optimize);
    take_number(value("print-quality"), print.quality);
    take_text(value("print-scaling"), print.print_scaling);
    take_text(value("sides"), print.sides);
    // The ticket is complete even when copies is refused, so the job can be printed and the
    // attribute reported as ignored.
    return take_copies(value("copies"), print.copies) ? nullptr : ipp_find_attr(group, "copies");
}

void ipp_config_doc_ticket(const ipp_attr_grps &reqattr, smjob_doc_ticket *ticket)
{
    // Both are looked up in the operation group alone; in the job group they have no effect.
    const ipp_attr_grp *group = ipp_find_operation_group(reqattr);
    take_text(ipp_first_value(ipp_find_attr(group, "compression")), ticket->compression);
    take_text(ipp_first_value(ipp_find_attr(group, "document-format")), ticket->format);
}
