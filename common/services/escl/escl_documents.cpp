#include "common/services/escl/escl_documents.h"

#include <algorithm>

#include "common/scan/manager/scanman.h"
#include "common/scan/settings/scancap.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/services/escl/escl_jobs.h"
#include "common/services/escl/escl_log.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/platform/platform.h"
#include "common/system/uuid/uuid.h"

namespace {

constexpr char version[] = "2.63";

struct {
    std::string model_name;  // clients get it up to its first blank
    std::string serial_number;
} escl_scanner_caps;

template <typename Content>
std::string document(const char *root, const Content &content)
{
    xml_writer out;
    out.add_markup(
        "<!-- THIS DATA SUBJECT TO DISCLAIMER(S) INCLUDED WITH THE PRODUCT OF ORIGIN. -->");
    out.element(root, {{"xmlns:scan", escl_scan_namespace}, {"xmlns:pwg", escl_pwg_namespace}},
                [&] {
                    out.element("pwg:Version", version);
                    content(out);
                });
    return out.text();
}

// --- capabilities

void write_choice(xml_writer &out, const char *list, const char *item, const escl_choice &choice)
{
    out.element(list, [&] {
        for (std::string_view keyword : choice.keywords) {
            if (keyword == choice.preset)
                out.element(item, {{"scan:default", "true"}}, keyword);
            else
                out.element(item, keyword);
        }
    });
}

void write_profile(xml_writer &out, const escl_setting_profile_t &profile)
{
    out.element("scan:ColorModes", [&] {
        for (escl_color mode : profile.color_modes)
            out.element("scan:ColorMode", escl_keyword(escl_color_modes, mode));
    });
    out.element("scan:DocumentFormats", [&] {
        for (escl_format format : profile.formats)
            out.element("pwg:DocumentFormat", escl_keyword(escl_formats, format));
    });
    out.element("scan:SupportedResolutions", [&] {
        out.element("scan:DiscreteResolutions", [&] {
            for (int dpi : profile.resolutions) {
                out.element("scan:DiscreteResolution", [&] {
                    out.element("scan:XResolution", dpi);
                    out.element("scan:YResolution", dpi);
                });
            }
        });
    });
    write_choice(out, "scan:CcdChannels", "scan:CcdChannel", profile.ccd_channels);
    write_choice(out, "scan:BinaryRenderings", "scan:BinaryRendering", profile.binary_renderings);
}

void eSCL_WriteSettingProfile(xml_writer &out, const escl_setting_profile_t &profile)
{
    out.element("scan:SettingProfiles", [&] {
        auto content = [&] { write_profile(out, profile); };
        if (*profile.name)
            out.element("scan:SettingProfile", {{"name", profile.name}}, content);
        else
            out.element("scan:SettingProfile", content);
    });
}

void write_limits(xml_writer &out, const escl_input_caps &caps)
{
    out.element("scan:MinWidth", caps.min_width);
    out.element("scan:MaxWidth", caps.max_width);
    out.element("scan:MinHeight", caps.min_height);
    out.element("scan:MaxHeight", caps.max_height);
}

void write_optical_resolution(xml_writer &out, const escl_input_caps &caps)
{
    out.element("scan:MaxOpticalXResolution", caps.max_optical_resolution);
    out.element("scan:MaxOpticalYResolution", caps.max_optical_resolution);
}

void write_platen(xml_writer &out)
{
    out.element("scan:Platen", [&] {
        out.element("scan:PlatenInputCaps", [&] {
            write_limits(out, escl_platen_caps);
            out.element("scan:MaxScanRegions", 1);
            eSCL_WriteSettingProfile(out, escl_platen_caps.profile);
            out.element("scan:SupportedIntents", [&] {
                for (const char *intent : escl_intents)
                    out.element("scan:Intent", intent);
            });
            write_optical_resolution(out, escl_platen_caps);
        });
    });
}

void write_adf(xml_writer &out)
{
    out.element("scan:Adf", [&] {
        out.element("scan:AdfSimplexInputCaps", [&] {
            write_limits(out, escl_adf_caps);
            eSCL_WriteSettingProfile(out, escl_adf_caps.profile);
            out.element("scan:EdgeAutoDetection",
                        [&] { out.element("scan:SupportedEdge", "BottomEdge"); });
            write_optical_resolution(out, escl_adf_caps);
        });
        out.element("scan:FeederCapacity", 35);
        out.element("scan:AdfOptions", [&] {
            for (const char *option : {"DetectPaperLoaded", "SelectSinglePage"})
                out.element("scan:AdfOption", option);
        });
    });
}

std::string uuid()
{
    char text[uuid_text_size] = "";
    uuid_to_string(text, sizeof text);
    return text;
}

// --- status

// "Idle" means that a new job may come. It isn't told while a client still fetches its pages, even
// if the scanner is free by then: SANE's own client would take it for the end of the job, and leave
// the other pages behind. The feeder's open cover stops all of the scanner, as it does for the scan
// manager, which ends scans from the glass as well.
escl_scanner_state scanner_state(bool has_job)
{
    if (!scan_is_online() || escl_get_adf_state() == escl_adf_state::door_open)
        return escl_scanner_state::stopped;
    return scanman_takes_jobs() && !has_job ? escl_scanner_state::idle
                                            : escl_scanner_state::processing;
}

// What the user has to mend comes before what a job does.
escl_adf_state adf_state(bool has_feeder_job)
{
    escl_adf_state state = escl_get_adf_state();
    bool is_good = state == escl_adf_state::loaded || state == escl_adf_state::empty;
    return has_feeder_job && is_good ? escl_adf_state::processing : state;
}

void eSCL_WriteJobInfo(xml_writer &out, const escl_job_info &job)
{
    std::string id = std::to_string(job.job_id);
    out.element("scan:JobInfo", [&] {
        out.element("pwg:JobUri", std::string{escl_jobs_path} + '/' + id);
        out.element("pwg:JobUuid", "1879-" + id);  // no real UUID: only the id tells jobs apart
        out.element("scan:Age", 0);
        out.element("pwg:ImagesCompleted", job.images_completed);
        out.element("pwg:ImagesToTransfer",
                    job.images_completed - std::min(job.images_completed, job.images_transferred));
        out.element("pwg:JobState", escl_keyword(escl_job_states, job.state));
        out.element("pwg:JobStateReasons", [&] {
            out.element("pwg:JobStateReason", escl_keyword(escl_reasons, job.reason));
        });
    });
}

}  // namespace

void escl_scan_init_scan_capabilities()
{
    const char *text = "";
    if (plat_get_model_name(&text) == 0)
        escl_scanner_caps.model_name = text;
    else
        ESCL_LOG(LOG_ERR, "eSCLScan: %s: call platvars_get_prtnamestr returns failure.\n",
                 __func__);
    if (plat_get_serial_number(&text) == 0)
        escl_scanner_caps.serial_number = text;
    else
        ESCL_LOG(LOG_ERR, "eSCLScan: %s: call platvars_get_prod_serialnum returns failure.\n",
                 __func__);
}

std::string eSCL_BuildScannerCapabilities(const std::string &origin)
{
    const std::string &model = escl_scanner_caps.model_name;
    return document("scan:ScannerCapabilities", [&](xml_writer &out) {
        out.element("pwg:MakeAndModel",
                    oid_text(OID_PLATFORM_USB_MFG_STRING) + ' ' + model.substr(0, model.find(' ')));
        out.element("pwg:SerialNumber", escl_scanner_caps.serial_number);
        out.element("scan:Certifications", [&] {
            out.element("scan:Certification", [&] {
                out.element("scan:Name", "mopria-certified-scan");
                out.element("scan:Version", "1.3");
            });
        });
        out.element("scan:Manufacturer", oid_text(OID_PLATFORM_USB_MFG_STRING));
        out.element("scan:UUID", uuid());
        out.element("scan:AdminURI", origin + "/index.html?tab=airprint");
        out.element("scan:IconURI",
                    origin + (plat_adf_supported() ? "/images/airprint_ADF_128.png"
                                                   : "/images/airprint_FB_128.png"));
        scancap capabilities = scancap_get();
        if (capabilities.has_flatbed)
            write_platen(out);
        if (capabilities.has_adf)
            write_adf(out);
    });
}

std::string eSCL_BuildScannerStatus()
{
    std::vector<escl_job_info> jobs = escl_list_jobs();
    bool has_job = std::ranges::any_of(jobs, &escl_job_info::is_at_work);
    bool has_feeder_job = std::ranges::any_of(
        jobs, [](const escl_job_info &job) { return job.is_at_work() && job.from_feeder; });
    return document("scan:ScannerStatus", [&](xml_writer &out) {
        out.element("pwg:State", escl_keyword(escl_scanner_states, scanner_state(has_job)));
        if (scancap_get().has_adf)
            out.element("scan:AdfState", escl_keyword(escl_adf_states, adf_state(has_feeder_job)));
        if (!jobs.empty()) {
            out.element("scan:Jobs", [&] {
                for (const escl_job_info &job : jobs)
                    eSCL_WriteJobInfo(out, job);
            });
        }
    });
}
