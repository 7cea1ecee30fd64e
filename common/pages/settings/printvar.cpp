#include "common/pages/settings/printvar.h"

#include <algorithm>

#include "common/pages/settings/page_counters.h"
#include "common/pages/settings/print_oids.h"
#include "common/settings/nvram/stored_record.h"

namespace {

constexpr std::uint32_t record_version = 1;

struct print_settings {
    std::uint32_t media_size = media_size_default;  // that of the country
    std::uint32_t media_type = media_type_plain;
};

struct {
    stored_record<print_settings> settings;
    std::uint32_t cached_media_size = 0;
    DOCTYPE doc_type = e_NO_DOCUMENT;
} printvar;

media_size_t without_alias(std::uint32_t size)
{
    return size == media_folio_alias ? media_folio : media_size_t{size};
}

bool is_valid(const print_settings &settings)
{
    return (settings.media_size == media_size_default ||
            media_size_is_known(settings.media_size)) &&
           media_type_is_known(settings.media_type);
}

media_size_t default_size()
{
    if (printvar.settings->media_size != media_size_default)
        return media_size_t{printvar.settings->media_size};
    std::uint16_t usual;
    plat_get_country_media_size(&usual);
    return media_size_is_known(usual) ? media_size_t{usual} : media_a4;
}

media_type_t default_type()
{
    auto type = static_cast<media_type_t>(printvar.settings->media_type);
    return type == media_type_default ? media_type_plain : type;
}

template <typename Value>
int give(Value *result, Value value)
{
    if (!result)
        return -1;
    *result = value;
    return 0;
}

void complete_paper(PAGE_DATA &page)
{
    page.media_size = without_alias(page.media_size);
    if (page.media_size == media_custom && media_custom_fits(page.paper)) {
        page.paper = {
            std::clamp(page.paper.width, media_custom_min.width, media_custom_max.width),
            std::clamp(page.paper.height, media_custom_min.height, media_custom_max.height)};
        return;
    }
    if (!media_size_is_known(page.media_size))
        page.media_size = default_size();
    media_size_table_get_dims(page.media_size, &page.paper.width, &page.paper.height);
}

}  // namespace

int printvar_get_trayconfig(tray_config_t *config)
{
    return give(config, {.tray1_media_type = default_type(),
                         .tray1_media_size = default_size(),
                         .default_media_type = default_type(),
                         .default_media_size = default_size()});
}

int printvar_get_default_media_size(std::uint32_t *size)
{
    return give<std::uint32_t>(size, default_size());
}

int printvar_set_default_media_size(const std::uint32_t *size)
{
    if (!size || !media_size_is_known(without_alias(*size)))
        return -1;
    printvar.cached_media_size = without_alias(*size);
    printvar.settings.change([=](print_settings &s) { s.media_size = without_alias(*size); });
    return 0;
}

int printvar_get_default_media_type(std::uint16_t *type)
{
    return give<std::uint16_t>(type, default_type());
}

int printvar_set_default_media_type(const std::uint16_t *type)
{
    if (!type || !media_type_is_known(*type))
        return -1;
    printvar.settings.change([=](print_settings &s) { s.media_type = *type; });
    return 0;
}

std::uint32_t printvar_get_cached_media_size()
{
    return printvar.cached_media_size;
}

void printvar_set_cached_media_size(std::uint32_t size)
{
    printvar.cached_media_size = size;
}

int printvar_get_doc_type(DOCTYPE *type)
{
    return give(type, printvar.doc_type);
}

void printvar_set_doc_type(DOCTYPE type)
{
    printvar.doc_type = type;
}

void printvar_complete_page(PAGE_DATA &page)
{
    complete_paper(page);
    if (page.media_type == media_type_default || page.media_type == media_type_any ||
        !media_type_is_known(page.media_type))
        page.media_type = default_type();
    if (page.density < print_density_min || page.density > print_density_max)
        page.density = print_density_normal;
    page.copies = std::clamp(page.copies, 1u, print_max_copies);
}

void printvar_init()
{
    printvar.settings.open("PRNT", record_version, is_valid);
    page_counters_init();
    print_oids_init();
}
