#include "common/system/jobs/job_classes.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

namespace {

constexpr job_class_t job_class(JOB_TYPES type, std::initializer_list<resource_id> resources,
                                resource_id kept = no_resource)
{
    job_class_t made{.job_type = type,
                     .resource_count = static_cast<std::uint8_t>(resources.size()),
                     .resources = {},
                     .kept = kept};
    std::ranges::copy(resources, made.resources);
    return made;
}

// A parser adds its own resource with the start record.
job_class_t job_class_table[] = {
    job_class(ejob_PrintIO, {resource_pipp_pipr, e_Printer}),
    job_class(ejob_zjs_host_print, {e_Printer}),
    job_class(ejob_PCL, {e_Printer}),
    job_class(ejob_PJL, {}),
    job_class(ejob_ACL, {}),
    job_class(ejob_CMD, {}),

    job_class(ejob_Copy,
              {resource_scanner, resource_copy, resource_pipp_pipr, resource_nup, resource_compress,
               e_Printer},
              resource_copy_path),
    job_class(ejob_Poster_Copy,
              {resource_scanner, resource_copy, resource_pipp_pipr, resource_nup, resource_poster,
               resource_compress, e_Printer},
              resource_copy_path),
    job_class(ejob_ID_Copy,
              {resource_scanner, resource_copy, resource_id_deskew, resource_nup, resource_compress,
               e_Printer},
              resource_copy_path),
    job_class(ejob_CopyToHost, {resource_scanner, resource_copy, resource_copy_to_host},
              resource_copy_path),

    job_class(ejob_ScanToHost, {resource_scanner, resource_scan_to_host}),
    job_class(ejob_ScanToFile, {resource_scanner, resource_scan_to_file}),
    job_class(ejob_HttpScan, {resource_scanner, resource_http_scan}),
    job_class(ejob_WsdScanApp, {resource_scanner, resource_wsd_scan}),
    job_class(ejob_SmJobScanApp, {resource_scanner, resource_network_scan}),

    job_class(ejob_Faxout, {resource_pipp_pipr, resource_fax_page, resource_fax_line}),
};

}  // namespace

bool sjm_is_copy(JOB_TYPES type)
{
    return type == ejob_Copy || type == ejob_ID_Copy || type == ejob_Poster_Copy;
}

job_class_t *sjm_find_job_class(JOB_TYPES type)
{
    auto found = std::ranges::find(job_class_table, type, &job_class_t::job_type);
    return found == std::end(job_class_table) ? nullptr : found;
}
