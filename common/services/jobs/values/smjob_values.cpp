/*
 * Answers which values a job starts with and which it may ask for, nearly all taken from the
 * device's configuration. smjob_oem_config() holds what all job types share,
 * smjob_oem_config(type) what differs between them. The getters pick one list there and leave the
 * checks to get_default and get_supported, so the result codes mean the same throughout. Default
 * tickets are put together from the same presets by the set_..._defaults helpers. A document's
 * ticket builds on its job's, so that job must exist first.
 */
#include "common/services/jobs/values/smjob_values.h"

#include "common/pages/media/media.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_log.h"
#include "common/services/jobs/values/smjob_config.h"
#include "common/system/platform/platform.h"

namespace {

constexpr std::uint8_t default_priority = 1;
// Received faxes have scan_job_resolution too.
constexpr smjob_resolution_t scan_job_resolution{300, 300, SMJOB_RES_UNIT_DOTS_PER_INCH};
// Only the ticket of a scanned document starts with this; the scan job's own ticket has 300 x 300.
constexpr smjob_resolution_t scan_doc_resolution{150, 150, SMJOB_RES_UNIT_DOTS_PER_INCH};
constexpr char no_compression[] = "none";
constexpr char any_format[] = "application/octet-stream";

template <typename Value>
int get_default(const smjob_choices<Value> &choices, Value *value)
{
    // An empty list marks an attribute that the job type doesn't have. Its preset means nothing
    // then, and `value` stays as it was.
    if (choices.supported.empty())
        return SMJOB_FAIL;
    *value = choices.preset;
    return SMJOB_OK;
}

template <typename Value>
int get_supported(const smjob_choices<Value> &choices, std::uint32_t index, Value *value)
{
    // With two choices, index 2 is the end of the list. With none, even index 0 is a failure, so
    // callers can tell a finished list from an attribute that doesn't apply.
    if (index >= choices.supported.size())
        return choices.supported.empty() ? SMJOB_FAIL : SMJOB_INDEX_END;
    *value = choices.supported[index];
    return SMJOB_OK;
}

// What print jobs, received faxes and their documents have in common.
void set_sheet_defaults(smjob_print_doc_processing &print)
{
    // These come from the common configuration, so they are equal for all job types that print.
    // Paper starts as plain Letter, whatever size the print settings have.
    const smjob_common_config &config = smjob_oem_config();
    print.copies = config.default_copies;
    print.media_size = media_letter;
    print.media_type = media_type_plain;
    smjob_set_text(print.sides, config.sides.preset);
    print.quality = config.quality.preset;
}

void set_print_defaults(smjob_doc_processing &processing)
{
    const smjob_type_config &config = smjob_oem_config(SMJOB_TYPE_PRINT);
    processing.resolution = config.resolution.preset;
    set_sheet_defaults(processing.print);
    smjob_set_text(processing.print.color_mode, config.color_mode.preset);
    smjob_set_text(processing.print.print_scaling, config.print_scaling.preset);
    smjob_set_text(processing.print.print_content_optimize,
                   smjob_oem_config().print_content_optimize.preset);
}

// Sets only what is particular to scans. Orientation and resolution are up to the caller, because
// jobs and documents differ in them.
void set_scan_defaults(smjob_scan_doc_processing &scan)
{
    scan.input_source = smjob_oem_config().input_source.preset;
    smjob_set_text(scan.compression, no_compression);
    smjob_set_text(scan.format, any_format);
}

}  // namespace

int smjob_get_default_ticket(smjob_type_t type, smjob_job_ticket *ticket)
{
    // Relies on the order of the enum: SMJOB_TYPE_FAXOUT and whatever is numbered above it are
    // refused, and the ticket isn't touched.
    if (type >= SMJOB_TYPE_FAXOUT) {
        SMJOB_LOG(LOG_ERR, "SMJOB: %s: Invalid job_type or job_ticket pointer provided \n",
                  __func__);
        return SMJOB_FAIL;
    }
    *ticket = {.job_type = type};
    // Such a ticket has nothing but its type; all else keeps the initial values from the
    // assignment above.
    if (type == SMJOB_TYPE_UNSPECIFIED)
        return SMJOB_OK;
    ticket->priority = default_priority;
    smjob_doc_processing &processing = ticket->processing;
    // Takes the preset directly, without get_default's check for an empty list.
    processing.orientation = smjob_oem_config(type).orientation.preset;
    // Holds for scans and received faxes. For print jobs set_print_defaults replaces it with the
    // configured preset, so it has to run after this line.
    processing.resolution = scan_job_resolution;
    if (type == SMJOB_TYPE_PRINT)
        set_print_defaults(processing);
    else if (type == SMJOB_TYPE_SCAN)
        set_scan_defaults(processing.scan);
    else
        set_sheet_defaults(processing.print);
    return SMJOB_OK;
}

int smjob_get_default_doc_ticket(std::uint32_t job_id, smjob_doc_ticket *ticket)
{
    smjob_job_ticket job;
    if (smjob_get_ticket(job_id, &job) != SMJOB_OK)
        return SMJOB_FAIL;
    // A scanned document takes nothing from its job but the type: it starts in portrait at
    // scan_doc_resolution even if the job's ticket says otherwise.
    if (job.job_type == SMJOB_TYPE_SCAN) {
        *ticket = {.processing = {SMJOB_ORIENTATION_PORTRAIT, scan_doc_resolution}};
        set_scan_defaults(ticket->processing.scan);
        return SMJOB_OK;
    }
    *ticket = {.processing = {job.processing.orientation, job.processing.resolution}};
    smjob_set_text(ticket->compression, no_compression);
    smjob_set_text(ticket->format, any_format);
    // Only orientation and resolution were taken over from the job. Copies, paper, sides and
    // quality start from the defaults again, so what the job asked for there doesn't show up in
    // this ticket.
    set_sheet_defaults(ticket->processing.print);
    return SMJOB_OK;
}

// SMJOB_FAIL for a job type arises from an empty list in its configuration, not from a check in
// the getter. This is true of all getters here that read smjob_oem_config(type).
int smjob_get_supported_compression(smjob_type_t type, std::uint32_t index, const char **value)
{
    return get_supported(smjob_oem_config(type).compression, index, value);
}

int smjob_get_default_format(smjob_type_t type, const char **value)
{
    return get_default(smjob_oem_config(type).format, value);
}

int smjob_get_supported_format(smjob_type_t type, std::uint32_t index, const char **value)
{
    return get_supported(smjob_oem_config(type).format, index, value);
}

int smjob_get_default_finishings(smjob_type_t type, std::uint32_t *value)
{
    return get_default(smjob_oem_config(type).finishings, value);
}

int smjob_get_supported_finishings(smjob_type_t type, std::uint32_t index, std::uint32_t *value)
{
    return get_supported(smjob_oem_config(type).finishings, index, value);
}

int smjob_get_default_orientation(smjob_type_t type, smjob_orientation_t *value)
{
    return get_default(smjob_oem_config(type).orientation, value);
}

int smjob_get_supported_orientation(smjob_type_t type, std::uint32_t index,
                                    smjob_orientation_t *value)
{
    return get_supported(smjob_oem_config(type).orientation, index, value);
}

int smjob_get_default_resolution(smjob_type_t type, smjob_resolution_t *value)
{
    return get_default(smjob_oem_config(type).resolution, value);
}

int smjob_get_supported_resolution(smjob_type_t type, std::uint32_t index,
                                   smjob_resolution_t *value)
{
    return get_supported(smjob_oem_config(type).resolution, index, value);
}

int smjob_get_default_color_mode(smjob_type_t type, const char **value)
{
    return get_default(smjob_oem_config(type).color_mode, value);
}

int smjob_get_supported_color_mode(smjob_type_t type, std::uint32_t index, const char **value)
{
    return get_supported(smjob_oem_config(type).color_mode, index, value);
}

int smjob_get_default_print_scaling(smjob_type_t type, const char **value)
{
    return get_default(smjob_oem_config(type).print_scaling, value);
}

int smjob_get_supported_print_scaling(smjob_type_t type, std::uint32_t index, const char **value)
{
    return get_supported(smjob_oem_config(type).print_scaling, index, value);
}

int smjob_get_default_output_bin(smjob_type_t type, const char **value)
{
    return get_default(smjob_oem_config(type).output_bin, value);
}

int smjob_get_supported_output_bin(smjob_type_t type, std::uint32_t index, const char **value)
{
    return get_supported(smjob_oem_config(type).output_bin, index, value);
}

int smjob_get_default_sides(smjob_type_t, const char **value)
{
    return get_default(smjob_oem_config().sides, value);
}

int smjob_get_supported_sides(smjob_type_t, std::uint32_t index, const char **value)
{
    return get_supported(smjob_oem_config().sides, index, value);
}

int smjob_get_default_print_content_optimize(smjob_type_t, const char **value)
{
    return get_default(smjob_oem_config().print_content_optimize, value);
}

int smjob_get_supported_print_content_optimize(smjob_type_t, std::uint32_t index,
                                               const char **value)
{
    return get_supported(smjob_oem_config().print_content_optimize, index, value);
}

// Quality is configured once for all job types, hence no type parameter; the OID rows for it name
// none either.
int smjob_get_default_quality(smjob_quality_t *value)
{
    return get_default(smjob_oem_config().quality, value);
}

int smjob_get_supported_quality(std::uint32_t index, smjob_quality_t *value)
{
    return get_supported(smjob_oem_config().quality, index, value);
}

int smjob_get_supported_input_source(std::uint32_t index, smjob_input_source_t *value)
{
    return get_supported(smjob_oem_config().input_source, index, value);
}

// Copies have a range instead of a list, so there is no empty case and this can't fail. The result
// code lets it be called like the other getters.
int smjob_get_default_copies(std::uint32_t *value)
{
    *value = smjob_oem_config().default_copies;
    return SMJOB_OK;
}

// Both bounds belong to the range: `fewest` and `most` are themselves allowed.
int smjob_get_supported_copies(std::uint32_t *fewest, std::uint32_t *most)
{
    *fewest = smjob_oem_config().fewest_copies;
    *most = smjob_oem_config().most_copies;
    return SMJOB_OK;
}

int smjob_get_supported_sheet_collate(bool *value)
{
    *value = smjob_oem_config().sheet_collate;
    return SMJOB_OK;
}

int smjob_get_printer_icon(smjob_type_t type, std::uint32_t index, const char **value)
{
    const smjob_common_config &config = smjob_oem_config();
    // The platform decides which of the two icon sets is offered, depending on whether there is a
    // document feeder. Only print jobs have icons; other types get SMJOB_FAIL at any index.
    smjob_keywords icons{plat_adf_supported() ? config.adf_icons : config.flatbed_icons};
    return type == SMJOB_TYPE_PRINT ? get_supported(icons, index, value) : SMJOB_FAIL;
}

int smjob_get_geo_location(smjob_type_t, const char **value)
{
    *value = smjob_oem_config().geo_location;
    return SMJOB_OK;
}
