// smjob_media.h: the print system's paper sizes and types under their PWG names. Those without such
// a name aren't published.
#pragma once

#include "common/pages/media/media.h"
#include "common/services/jobs/smjob_types.h"

struct smjob_media_size {
    std::uint32_t code;  // as in media.h
    const char *name;
    std::uint32_t width, height;  // in hundredths of a millimetre
};

// Return SMJOB_OK, or SMJOB_INDEX_END behind the last one.
int smjob_get_supported_media_size(std::uint32_t index, smjob_media_size *size);
int smjob_get_supported_media_type_name(std::uint32_t index, const char **name);

// The size that the print settings have, and its index among the supported ones (else 0).
const char *smjob_get_default_media_name();
std::uint32_t smjob_oem_get_default_media_size_index();
// Returns SMJOB_FAIL for a size that isn't supported.
int smjob_set_default_media_size(std::string_view pwg_name);

// These know more sizes than this printer takes. An unknown code gives "", an unknown name -1.
const char *smjob_get_media_size_name_by_code(std::uint32_t code);
const char *smjob_get_media_type_name_by_code(std::uint16_t code);
int smjob_get_media_size_code_by_name(std::string_view pwg_name);
int smjob_get_media_type_code_by_name(std::string_view keyword);
// The size with which any PWG name ends, such as "custom_card_120x170mm". 0 x 0 for other texts.
media_dims smjob_get_media_dims_by_name(std::string_view pwg_name);
