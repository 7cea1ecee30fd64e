// escl_terms.h: the words of eSCL, which the documents and the reader of settings share, and what
// the scanner offers in them.
#pragma once

#include <cstdint>
#include <span>

#include "common/network/xml/xml.h"
#include "common/services/jobs/scan/ippscan_settings.h"

constexpr char escl_scan_namespace[] = "http://schemas.hp.com/imaging/escl/2011/05/03";
constexpr char escl_pwg_namespace[] = "http://www.pwg.org/schemas/2010/12/sm";

// --- keywords, by their codes. Null: the code has none.

using escl_keywords = std::span<const char *const>;

// Their codes are escl_color, escl_format and escl_source.
constexpr const char *escl_color_modes[] = {"BlackAndWhite1", "Grayscale8", "RGB24", "RGB48"};
constexpr const char *escl_formats[] = {"application/pdf", "image/jpeg"};
constexpr const char *escl_input_sources[] = {"Feeder", nullptr, "Platen"};

constexpr const char *escl_color_spaces[] = {"YCC", "CMYK", "RGB"};
constexpr const char *escl_intents[] = {"Document", "Photo", "Preview", "TextAndGraphic"};

enum class escl_scanner_state : std::uint8_t { idle, processing, testing, stopped, down };
constexpr const char *escl_scanner_states[] = {"Idle", "Processing", "Testing", "Stopped", "Down"};

enum class escl_job_state : std::uint8_t {
    aborted,
    canceled,
    completed,
    pending,
    processing,
    unknown
};
constexpr const char *escl_job_states[] = {"Aborted", "Canceled",   "Completed",
                                           "Pending", "Processing", "Unknown"};

enum class escl_reason : std::uint8_t {
    invalid_ticket,
    format_error,
    transfer_error,
    canceled_at_device,
    canceled_by_user,
    completed,
    scanning,
    scanning_and_transferring,
    timed_out,
    transferring,
    none,
    resources_not_ready,
};
constexpr const char *escl_reasons[] = {"InvalidScanTicket",
                                        "DocumentFormatError",
                                        "ImageTransferError",
                                        "JobCanceledAtDevice",
                                        "JobCanceledByUser",
                                        "JobCompletedSuccessfully",
                                        "JobScanning",
                                        "JobScanningAndTransferring",
                                        "JobTimedOut",
                                        "JobTransferring",
                                        "None",
                                        "ResourcesAreNotReady"};

enum class escl_adf_state : std::uint8_t { processing, empty, jam, loaded, mispick, door_open };
// For the open cover there is more than one word. This is the one that sane-airscan knows.
constexpr const char *escl_adf_states[] = {"ScannerAdfProcessing", "ScannerAdfEmpty",
                                           "ScannerAdfJam",        "ScannerAdfLoaded",
                                           "ScannerAdfMispick",    "ScannerAdfDoorOpen"};

template <typename Code>
const char *escl_keyword(escl_keywords keywords, Code code)
{
    return keywords[static_cast<std::size_t>(code)];
}

// --- what the scanner offers

// Keywords of which one is the default.
struct escl_choice {
    escl_keywords keywords;
    const char *preset;
};

struct escl_setting_profile_t {
    const char *name;  // may be empty
    std::span<const escl_color> color_modes;
    std::span<const escl_format> formats;
    std::span<const int> resolutions;  // in dots per inch, both ways
    escl_choice ccd_channels;
    escl_choice binary_renderings;
};

// What the glass or the feeder can scan. Lengths are in 1/300 inch.
struct escl_input_caps {
    std::int32_t min_width, max_width, min_height, max_height;
    std::int32_t max_optical_resolution;
    escl_setting_profile_t profile;
};

extern const escl_input_caps escl_platen_caps, escl_adf_caps;

// --- what a client asks for

// Reads a ScanSettings document. What it doesn't say, or says in unknown words, has its default.
// What a region leaves out is 0, and so is a text where a number should be.
ippscan_settings_t eSCL_GetScanJobInfo(std::string_view document);
