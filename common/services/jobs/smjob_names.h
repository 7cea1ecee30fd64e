// smjob_names.h: the job model's values as texts. An unknown value gives a text that says so.
#pragma once

#include "common/services/jobs/smjob_types.h"

// The names of the constants, for logs. SMJOB_STATE_PAGE_DONE counts as unknown.
const char *smjob_name(smjob_type_t type);
const char *smjob_name(smjob_state_t state);
const char *smjob_name(smjob_reason_t reason);
const char *smjob_name(smjob_orientation_t orientation);
const char *smjob_name(smjob_quality_t quality);
const char *smjob_name(smjob_resolution_units_t units);
const char *smjob_name(smjob_input_source_t source);

// For IPP's job-state-reasons; empty where IPP has none.
const char *smjob_get_reason_keyword(smjob_reason_t reason);

// The MIME types that the job model knows, whether this product takes them or not. The first one is
// empty, and an index beyond the last one halts the printer.
constexpr std::uint32_t SMJOB_FORMAT_NUM_ENTRIES = 10;
const char *smjob_get_format_name(std::uint32_t index);
