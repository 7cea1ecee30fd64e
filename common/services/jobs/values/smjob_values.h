// smjob_values.h: what a job gets when its creator says nothing, and what it may ask for.
//
// A "supported" getter is asked with the indexes from 0 on, until it returns SMJOB_INDEX_END. All
// return SMJOB_FAIL where the attribute doesn't apply to the job type; sides, optimization and
// location don't depend on it. They store a value only with SMJOB_OK; texts are constant.
#pragma once

#include "common/services/jobs/smjob_types.h"

// How long a new print job waits for its first document.
constexpr std::uint32_t smjob_multiple_operation_timeout_s = 120;

// SMJOB_FAIL for a fax-out job, which has no default ticket.
int smjob_get_default_ticket(smjob_type_t type, smjob_job_ticket *ticket);
// The ticket for a document of that job, or SMJOB_FAIL for an unknown one. It has no receive
// function yet.
int smjob_get_default_doc_ticket(std::uint32_t job_id, smjob_doc_ticket *ticket);

int smjob_get_supported_compression(smjob_type_t type, std::uint32_t index, const char **value);

int smjob_get_default_format(smjob_type_t type, const char **value);
int smjob_get_supported_format(smjob_type_t type, std::uint32_t index, const char **value);

int smjob_get_default_finishings(smjob_type_t type, std::uint32_t *value);
int smjob_get_supported_finishings(smjob_type_t type, std::uint32_t index, std::uint32_t *value);

int smjob_get_default_orientation(smjob_type_t type, smjob_orientation_t *value);
int smjob_get_supported_orientation(smjob_type_t type, std::uint32_t index,
                                    smjob_orientation_t *value);

int smjob_get_default_resolution(smjob_type_t type, smjob_resolution_t *value);
int smjob_get_supported_resolution(smjob_type_t type, std::uint32_t index,
                                   smjob_resolution_t *value);

int smjob_get_default_color_mode(smjob_type_t type, const char **value);
int smjob_get_supported_color_mode(smjob_type_t type, std::uint32_t index, const char **value);

int smjob_get_default_print_scaling(smjob_type_t type, const char **value);
int smjob_get_supported_print_scaling(smjob_type_t type, std::uint32_t index, const char **value);

int smjob_get_default_output_bin(smjob_type_t type, const char **value);
int smjob_get_supported_output_bin(smjob_type_t type, std::uint32_t index, const char **value);

int smjob_get_default_sides(smjob_type_t type, const char **value);
int smjob_get_supported_sides(smjob_type_t type, std::uint32_t index, const char **value);

int smjob_get_default_print_content_optimize(smjob_type_t type, const char **value);
int smjob_get_supported_print_content_optimize(smjob_type_t type, std::uint32_t index,
                                               const char **value);

int smjob_get_default_quality(smjob_quality_t *value);
int smjob_get_supported_quality(std::uint32_t index, smjob_quality_t *value);

int smjob_get_supported_input_source(std::uint32_t index, smjob_input_source_t *value);

int smjob_get_default_copies(std::uint32_t *value);
int smjob_get_supported_copies(std::uint32_t *fewest, std::uint32_t *most);
int smjob_get_supported_sheet_collate(bool *value);

int smjob_get_printer_icon(smjob_type_t type, std::uint32_t index, const char **value);
int smjob_get_geo_location(smjob_type_t type, const char **value);
