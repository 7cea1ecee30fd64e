#include "common/system/strings/string_mgr.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/observer/observer.h"
#include "common/settings/nvram/stored_record.h"
#include "common/system/strings/string_tables.h"

namespace {

constexpr int missing_pointer = -11;

struct string_settings {
    std::uint8_t language = STRING_MGR_ENGLISH;
    std::uint8_t default_language = STRING_MGR_ENGLISH;
};

struct language_subject : Subject_t {
    std::uint8_t language;
};

struct {
    bool started = false;
    stored_record<string_settings> settings;
    language_subject subject;
} manager;

bool are_valid(const string_settings &settings)
{
    return settings.language < STRING_MGR_LANGUAGES &&
           settings.default_language < STRING_MGR_LANGUAGES;
}

int store(std::uint8_t string_settings::*which, std::uint8_t language)
{
    if (language >= STRING_MGR_LANGUAGES)
        return -1;
    return manager.settings.change([=](string_settings &settings) { settings.*which = language; });
}

int read(std::uint8_t language, std::uint8_t *result)
{
    if (!result)
        return missing_pointer;
    *result = language;
    return 0;
}

void tell_observers()
{
    mutex_guard guard{manager.subject.observers.mutex};
    manager.subject.language = manager.settings->language;
    subject_notify(&manager.subject);
}

}  // namespace

const char *string_mgr_get_string(string_id_t id, string_mgr_localization localization)
{
    static constexpr char no_string[] = "NO STRING!";
    DBG_ASSERT(localization <= string_mgr_loc_full);
    if (!manager.started)
        return no_string;
    std::uint32_t table = string_table_index(id);
    std::uint32_t index = string_text_index(id);
    DBG_ASSERT(table < string_tables.size());
    const string_table &texts = string_tables[table];
    auto found = std::ranges::lower_bound(texts, index, {}, &string_texts::index);
    DBG_ASSERT_TEXT("index <= last index of the table", found != texts.end());
    std::uint8_t language = STRING_MGR_ENGLISH;
    if (localization == string_mgr_loc_full)
        language = manager.settings->language;
    const char *text = found->index == index ? found->in_language[language] : nullptr;
    return text ? text : no_string;
}

// --- languages

std::uint8_t string_mgr_get_language()
{
    return manager.settings->language;
}

std::uint8_t string_mgr_get_default_language()
{
    return manager.settings->default_language;
}

int string_mgr_set_language(std::uint8_t language)
{
    int result = string_mgr_config_set_language(language);
    if (result == 0)
        tell_observers();
    return result;
}

int string_mgr_set_default_language(std::uint8_t language)
{
    int result = string_mgr_config_set_default_language(language);
    if (result == 0)
        tell_observers();
    return result;
}

int string_mgr_config_get_language(std::uint8_t *language)
{
    return read(string_mgr_get_language(), language);
}

int string_mgr_config_get_default_language(std::uint8_t *language)
{
    return read(string_mgr_get_default_language(), language);
}

int string_mgr_config_set_language(std::uint8_t language)
{
    return store(&string_settings::language, language);
}

int string_mgr_config_set_default_language(std::uint8_t language)
{
    int result = store(&string_settings::default_language, language);
    return result != 0 ? result : string_mgr_config_set_language(language);
}

// --- notification of a new language

int string_mgr_attach_observer(Observer_t *observer)
{
    subject_attach(&manager.subject, observer);
    return 0;
}

std::uint8_t string_mgr_get_new_language(const Subject_t *subject)
{
    VALIDATE_OBJECT_KEY(subject, Subject_t, subject_observer_oid_key, STRING_MGR_EVENT_ID);
    return static_cast<const language_subject *>(subject)->language;
}

void string_mgr_init()
{
    subject_init(&manager.subject, STRING_MGR_EVENT_ID);
    manager.settings.open("STRM", 1, are_valid);
    manager.started = true;
}
