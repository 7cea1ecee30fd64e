// copyapp.h: what other modules ask of the copy application.
#pragma once

#include <cstdint>

enum copy_quality_t : std::uint8_t {
    copy_quality_text,
    copy_quality_draft,
    copy_quality_mixed,
    copy_quality_film,
    copy_quality_picture,
    copy_quality_inverted = 9,
};

// Of the current copy job.
copy_quality_t copyapp_get_copy_quality();
