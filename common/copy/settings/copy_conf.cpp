#include "common/copy/settings/copy_conf.h"

#include <cstring>

#include "common/copy/settings/copy_counters.h"
#include "common/copy/settings/copy_oids.h"
#include "common/pages/settings/printvar.h"
#include "common/settings/nvram/stored_record.h"

namespace {

constexpr std::uint32_t record_version = 11;

stored_record<CopyConf> saved;

struct {
    tx_mutex lock;
    CopyConf conf;
    bool is_loaded = false;  // else the saved settings count
} job;

// --- what can be copied with

bool is_paper(std::uint32_t size)
{
    return size == media_size_default || size == media_folio_alias || media_size_is_known(size);
}

constexpr bool lies_within(std::uint32_t value, std::uint32_t least, std::uint32_t most)
{
    return value >= least && value <= most;
}

bool is_scale(std::uint8_t code, std::uint32_t percentage)
{
    return code <= copy_resize_region &&
           lies_within(percentage, copy_min_percentage, copy_max_percentage);
}

bool is_fit(const CopyConf &conf)
{
#define COPY_SETTING(setter, field, least, most)                                                   \
    if (!lies_within(conf.field, least, most))                                                     \
        return false;
#define COPY_PAPER(setter, field)                                                                  \
    if (!is_paper(conf.field))                                                                     \
        return false;
#include "common/copy/settings/copy_settings.def"
    return is_scale(conf.resize, conf.resize_percentage);
}

// --- the records

int load(nvram_init_type_t init_type, std::uint32_t, void *location, std::uint32_t, std::uintptr_t)
{
    plat_check_restore_pending(&init_type);
    CopyConf stored;
    std::memcpy(&stored, location, sizeof stored);
    return init_type == NVRAM_OK && is_fit(stored) ? saved.take(location)
                                                   : saved.put(copyapp_init_settings(), location);
}

void set_job(const CopyConf &conf)
{
    mutex_guard guard{job.lock};
    job.conf = conf;
    job.is_loaded = true;
}

CopyConf with_counters(CopyConf conf)
{
    conf.counters = copyapp_get_fp_copy_counts();
    return conf;
}

template <typename Change>
void save(Change change)
{
    saved.change([&](CopyConf &conf) {
        change(conf);
        conf = with_counters(conf);
    });
    set_job(*saved);
}

template <typename Field>
void save(Field CopyConf::*field, std::uint32_t value)
{
    save([=](CopyConf &conf) { conf.*field = static_cast<Field>(value); });
}

}  // namespace

CopyConf copyapp_init_settings()
{
    CopyConf defaults;
    std::uint16_t type;
    if (printvar_get_default_media_type(&type) == 0 &&
        lies_within(type, copy_min_media_type, copy_max_media_type))
        defaults.media_type = type;
    return defaults;
}

CopyConf copyapp_nvram_get_saved_copy_conf()
{
    return with_counters(*saved);
}

CopyConf copyapp_nvram_get_job_copy_conf()
{
    mutex_guard guard{job.lock};
    return with_counters(job.is_loaded ? job.conf : *saved);
}

CopyConf copyapp_nvram_get_copy_conf()
{
    set_job(*saved);
    return copyapp_nvram_get_saved_copy_conf();
}

bool copyapp_nvram_set_job_copy_conf(const CopyConf &conf)
{
    if (!is_fit(conf))
        return false;
    set_job(conf);
    return true;
}

bool copyapp_nvram_set_copy_conf(const CopyConf &conf)
{
    if (!is_fit(conf))
        return false;
    save([&](CopyConf &settings) { settings = conf; });
    return true;
}

// --- single settings

#define COPY_SETTING(setter, field, least, most)                                                   \
    bool setter(std::uint32_t value)                                                               \
    {                                                                                              \
        if (!lies_within(value, least, most))                                                      \
            return false;                                                                          \
        save(&CopyConf::field, value);                                                             \
        return true;                                                                               \
    }
#define COPY_PAPER(setter, field)                                                                  \
    bool setter(std::uint32_t media_size)                                                          \
    {                                                                                              \
        if (!is_paper(media_size))                                                                 \
            return false;                                                                          \
        save(&CopyConf::field, media_size);                                                        \
        return true;                                                                               \
    }
#include "common/copy/settings/copy_settings.def"

bool copyapp_nvram_set_quality_and_color(std::uint32_t quality, std::uint32_t color_mode)
{
    return copyapp_nvram_set_quality(quality) && copyapp_nvram_set_color_mode(color_mode);
}

bool copyapp_nvram_set_resize(std::uint8_t code, std::uint32_t percentage)
{
    if (code != copy_resize_custom)
        percentage = 100;
    if (!is_scale(code, percentage))
        return false;
    save([=](CopyConf &conf) {
        conf.resize = code;
        conf.resize_percentage = percentage;
    });
    return true;
}

void copyapp_nvram_set_orientation(std::uint8_t landscape)
{
    save([=](CopyConf &conf) { conf.orientation_2up = conf.orientation_4up = landscape; });
}

void copyapp_nvram_set_color_tint(std::uint32_t red, std::uint32_t green, std::uint32_t blue)
{
    save([=](CopyConf &conf) {
        conf.tint_red = red;
        conf.tint_green = green;
        conf.tint_blue = blue;
    });
}

void copyapp_init_copy_config()
{
    tx_mutex_create(job.lock, "copy job settings", true);
    copy_counters_init();
    saved.open("CDOC", record_version, load);
    copyapp_nvram_set_color_mode(COPY_CMODE_MONO);  // the engine prints black only
    copy_oids_init();
}
