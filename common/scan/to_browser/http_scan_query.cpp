#include "common/scan/to_browser/http_scan_query.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <string_view>
#include <utility>

#include "common/base/text/str.h"
#include "common/scan/client/scan_area.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"

namespace {

constexpr std::uint32_t resolutions[] = {75, 150, 300, 600}, usual_resolution = 300;
constexpr std::int32_t most_percent = 300;
// As wide as Letter and as high as A4, in hundredths of an inch.
constexpr scan_rectangle whole_glass{0, 0, 850, 1170};

struct color_type {
    std::string_view name;
    scanvar *(*make)();
    scan_pieout format;
};
// The first is the default.
constexpr color_type types[] = {
    {"mono", scanplat_new_file_mono_scan_scanvar, PIE_PIXEL_MONO},
    {"color", scanplat_new_file_color_scan_scanvar, PIE_PIXEL_RGB},
};

struct tone {
    std::string_view name;
    SCANERR (*set)(scanvar &sv, std::int32_t percent);
};
constexpr tone tones[] = {
    {"brightness", scanvar_set_brightness},
    {"contrast", scanvar_set_contrast},
    {"sharpness", scanvar_set_sharpness},
};

std::int32_t *find_scale_term(scan_scale &scale, std::string_view name)
{
    if (name == "xn")
        return &scale.x.numer;
    if (name == "xd")
        return &scale.x.denom;
    if (name == "yn")
        return &scale.y.numer;
    if (name == "yd")
        return &scale.y.denom;
    return nullptr;
}

template <typename Row, std::size_t size>
const Row *find(const Row (&table)[size], std::string_view name)
{
    const Row *found = std::ranges::find(table, name, &Row::name);
    return found == std::end(table) ? nullptr : found;
}

std::optional<std::int32_t> read_number(std::string_view text)
{
    const auto number = str_to_number<std::int32_t>(text);
    return number && *number >= 0 ? number : std::nullopt;
}

class query_reader {
public:
    ~query_reader() { drop(); }

    http_status_t read(const http_pairs &arguments)
    {
        http_status_t status = begin(types[0]);
        for (const auto &[name, value] : arguments) {
            if (status == http_ok)
                status = take(name, value);
        }
        if (status != http_ok)
            return status;
        return finish() ? http_ok : http_bad_request;
    }

    scanvar *release() { return std::exchange(settings_, nullptr); }

private:
    void drop()
    {
        if (settings_)
            scanvar_delete(settings_);
    }

    http_status_t begin(const color_type &type)
    {
        drop();
        settings_ = type.make();
        format_ = type.format;
        return settings_ ? http_ok : http_service_unavailable;
    }

    http_status_t take(std::string_view name, std::string_view value)
    {
        if (name == "type") {
            const color_type *type = find(types, value);
            return type ? begin(*type) : http_ok;
        }
        std::optional<std::int32_t> number = read_number(value);
        if (name == "dpi") {
            auto wanted = static_cast<std::uint32_t>(number.value_or(0));
            dpi_ = std::ranges::count(resolutions, wanted) ? wanted : usual_resolution;
        } else if (const tone *tone = find(tones, name)) {
            if (!number || *number > most_percent || tone->set(*settings_, *number) != SCANERR_NONE)
                return http_bad_request;
        } else if (std::int32_t *term = find_scale_term(scale_, name)) {
            if (!number)
                return http_bad_request;
            *term = *number;
        }
        return http_ok;
    }

    bool finish()
    {
        const auto &[x, y] = scale_;
        bool is_scaled = x.numer && x.denom && y.numer && y.denom;
        if (is_scaled && scanvar_set_xyscale(*settings_, scale_) != SCANERR_NONE)
            return false;
        scanvar_set_pieout(*settings_, format_);
        if (scanvar_set_dpi(*settings_, dpi_) != SCANERR_NONE)
            return false;
        scanvar_set_area(*settings_, scan_area_for_sensor(*settings_, whole_glass));
        return scanvar_is_fit(settings_);
    }

    scanvar *settings_ = nullptr;
    scan_pieout format_{};
    std::uint32_t dpi_ = usual_resolution;
    scan_scale scale_{};
};

}  // namespace

http_status_t http_scan_read_query(const http_pairs &arguments, scanvar *&settings)
{
    query_reader reader;
    http_status_t status = reader.read(arguments);
    settings = status == http_ok ? reader.release() : nullptr;
    return status;
}
