// resource_mgr.h: resources that only one job can hold at a time, and the modules that own them.
//
// Modules register what they own. The system job manager alone takes resources and gives them back.
#pragma once

#include <cstdint>

#include "common/system/router/router.h"
#include "kits/kernel/kernel.h"

// Most are named after the module that owns them, such as an image generator
// (common/imaging/generators).
enum resource_id : std::uint32_t {
    no_resource = 0,
    e_Printer = 1,  // the job manager, which every printed page passes
    resource_cmd_parser = 4,
    resource_scanner = 10,
    resource_scan_to_host = 13,
    resource_copy = 17,
    resource_copy_to_host = 18,
    resource_copy_path = 0x10000,  // of no module: kept until the last page of a copy is out
    resource_http_scan = 0x10005,
    resource_scan_to_file = 0x10008,
    resource_wsd_scan = 0x10009,
    resource_pipp_pipr = 0x10012,
    resource_compress = 0x10013,
    resource_decompress = 0x10014,
    resource_mip = 0x10016,
    resource_nup = 0x1001C,
    resource_network_scan = 0x1001D,
    resource_pnm_parser = 0x10023,
    resource_poster = 0x10024,
    resource_fax_page = 0x10025,
    resource_fax_line = 0x10026,
    resource_id_correction = 0x10028,
    resource_id_up = 0x10029,
    resource_id_deskew = 0x1002A,
    resource_pcl_parser = 0x10030,
    resource_zj_parser = 0x10031,
    resource_urf_parser = 0x10032,
};

struct resource_t {
    resource_id id;
    MODULE_ID owner;
    tx_semaphore free;  // counts 1 while no job has the resource
    resource_t *next;
};

// A known resource gets the new owner. Both return 1. They do the same: the arguments without a
// name have no effect.
int rm_register_resource(resource_id resource, MODULE_ID owner);
int rm_register_resource_cb(resource_id resource, void *, int, MODULE_ID owner);

// Null when nobody registered it. Resources are never removed.
resource_t *rm_find_resource(resource_id resource);

void resource_mgr_init();
