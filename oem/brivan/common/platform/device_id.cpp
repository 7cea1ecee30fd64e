// device_id.cpp: what the printer tells hosts about itself: its maker and firmware, its USB
// numbers, and the IEEE 1284 device id, by which they choose a driver.
#include <algorithm>
#include <cstring>

#include "common/base/debug/dbg.h"
#include "common/base/version/version.h"
#include "common/system/platform/platform.h"
#include "common/system/platform/product.h"

namespace {

constexpr char command_sets[] = "PJL,ZJ,URF";
constexpr char compatible_id[] = "BRIVAN_ZJ_MONO";  // the driver that hosts fall back to
constexpr char device_class[] = "PRINTER";

constexpr std::uint16_t usb_vendor_id = 0xB41A;
constexpr std::uint16_t us_english = 0x0409;

char published_1284_id[256];

}  // namespace

int plat_get_manufacturer(const char **name)
{
    *name = product.maker;
    return 0;
}

int plat_get_firmware_version(const char **version)
{
    *version = fw_version_string;
    return 0;
}

int plat_get_usb_vid(std::uint16_t *id)
{
    *id = usb_vendor_id;
    return 0;
}

int plat_get_usb_langid(std::uint16_t *id)
{
    *id = us_english;
    return 0;
}

int plat_get_1284_cid(const char **cid)
{
    *cid = compatible_id;
    return 0;
}

int plat_get_1284_device_id(const char **id)
{
    *id = published_1284_id;
    return 0;
}

void plat_build_1284_device_id()
{
    const char *model;
    plat_get_model_name(&model);
    // The length replaces the two x.
    char id[sizeof published_1284_id];
    int whole = dbg_snprintf(id, sizeof id, "xxMFG:%s;MDL:%s;CMD:%s;CID:%s;CLS:%s;DES:%s %s;",
                             product.maker, model, command_sets, compatible_id, device_class,
                             product.maker, model);
    auto length = std::min<std::size_t>(whole, sizeof id - 1);
    id[0] = static_cast<char>(length >> 8);
    id[1] = static_cast<char>(length);
    std::memcpy(published_1284_id, id, sizeof id);
}
