#include "common/pages/settings/print_oids.h"

#include <cstring>

#include "common/pages/settings/page_counters.h"
#include "common/pages/settings/printvar.h"
#include "common/pages/status/print_status.h"
#include "common/settings/nvram/stored_record.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/platform/platform.h"

namespace {

constexpr std::uint32_t record_version = 1;
constexpr std::size_t longest_text = 63;
constexpr std::string_view no_punch = "3";  // "none" among IPP's finishings

using stored_text = char[longest_text + 1];

struct owner_texts {
    stored_text location = {};
    stored_text contact = {};
};

stored_record<owner_texts> owner;

bool are_terminated(const owner_texts &texts)
{
    return texts.location[longest_text] == '\0' && texts.contact[longest_text] == '\0';
}

template <stored_text owner_texts::*field>
int get_text(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::string_view{(*owner).*field});
}

template <stored_text owner_texts::*field>
int set_text(oid_t, std::uint32_t, const oid_value &value)
{
    return owner.change(
        [&](owner_texts &texts) { std::strncpy(texts.*field, value.text, longest_text); });
}

int test_text(oid_t, std::uint32_t, const oid_value &value)
{
    return std::strlen(value.text) <= longest_text ? 0 : OID_TOO_LONG;
}

template <typename Code, int (*get)(Code *), int (*set)(const Code *),
          bool (*is_known)(std::uint32_t)>
constexpr oid_callback_entry_t default_media(oid_t oid)
{
    return {oid,
            [](oid_t, std::uint32_t, oid_reply &reply) {
                Code code;
                get(&code);
                return reply.put(std::uint32_t{code});
            },
            [](oid_t, std::uint32_t, const oid_value &value) {
                auto code = static_cast<Code>(value.number);
                return set(&code);
            },
            [](oid_t, std::uint32_t, const oid_value &value) {
                return is_known(value.number) ? 0 : OID_ERROR;
            }};
}

int get_status_text(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::string_view{print_status_text(pec_get_current_printstatus())});
}

int get_tray_has_paper(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::uint32_t{print_tray_has_paper()});
}

template <page_counter counter>
int get_count(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(page_counters_get(counter));
}

template <bool is_supported>
int get_feature(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::uint32_t{is_supported});
}

template <int (*is_fitted)()>
int get_fitted(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::uint32_t{is_fitted() != 0});
}

int get_punch(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(no_punch);
}

constexpr oid_callback_entry_t print_oids[] = {
    {OID_PRINT_CONSUMER_POSITION, get_text<&owner_texts::location>,
     set_text<&owner_texts::location>, test_text},
    {OID_PRINT_CONTACT_INFO, get_text<&owner_texts::contact>, set_text<&owner_texts::contact>,
     test_text},

    default_media<std::uint32_t, printvar_get_default_media_size, printvar_set_default_media_size,
                  media_size_is_known>(OID_PRINT_DEFAULT_MEDIA_SIZE),
    default_media<std::uint16_t, printvar_get_default_media_type, printvar_set_default_media_type,
                  media_type_is_known>(OID_PRINT_DEFAULT_MEDIA_TYPE),
    {OID_PRINT_STATUS_TEXT, get_status_text},
    {OID_PRINT_TRAY_HAS_PAPER, get_tray_has_paper},

    {OID_PRINT_TOTAL_PAGE_COUNT, get_count<pages_total>},
    {OID_PRINT_A5_PAGE_COUNT, get_count<pages_a5>},
    {OID_PRINT_A4_LETTER_PAGE_COUNT, get_count<pages_a4_letter>},
    {OID_PRINT_LEGAL_FOLIO_PAGE_COUNT, get_count<pages_legal_folio>},
    {OID_PRINT_B5_EXECUTIVE_PAGE_COUNT, get_count<pages_b5_executive>},
    {OID_PRINT_OTHER_PAGE_COUNT, get_count<pages_other>},

    {OID_PRINT_HAVE_COLOR, get_feature<false>},
    {OID_PRINT_BIND_SUPPORT, get_feature<false>},
    {OID_PRINT_COLLATE_SUPPORT, get_feature<true>},
    {OID_PRINT_SORT_SUPPORT, get_feature<false>},
    {OID_PRINT_STAPLE_SUPPORT, get_feature<false>},
    {OID_PRINT_PUNCH_SUPPORT, get_punch},
    {OID_DUPLEXER_SUPPORT, get_feature<false>},
    {OID_SCAN_SUPPORT, get_fitted<plat_fb_supported>},
    {OID_FAX_SUPPORT, get_fitted<plat_fax_supported>},
};

}  // namespace

void print_oids_init()
{
    owner.open("POWN", record_version, are_terminated);
    oid_register(print_oids);
}
