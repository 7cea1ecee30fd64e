// siq_store.cpp: the files that hosts have sent, one for each class, and what becomes of them.
#include <algorithm>
#include <array>
#include <memory>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/scan/quality/classes.h"
#include "common/scan/quality/grey_ramp.h"
#include "common/scan/quality/scan_quality.h"
#include "common/scan/quality/siq.h"
#include "common/scan/quality/siq_keywords.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/support/scanlog.h"

namespace {

enum file_use : std::uint8_t {
    changes_scans,             // of the class, whoever starts them
    changes_or_defines_scans,  // and scanvar_from_siqfile() makes a scan from it
};

// `make` serves two purposes: it builds the scanvar on which a new file is tried out, and the one
// that scanvar_from_siqfile() hands to its caller.
struct class_name {
    const char *name;
    scan_class id;
    file_use use;
    scanvar *(*make)();
    scanvar *(*make_black_and_white)() = nullptr;  // where the class has such scans too
};

// The place of a class in this table is also the place of its file in `store`. A name must match
// the file's text exactly, capitals and spaces included.
constexpr class_name class_names[] = {
    {"Mono Copy Draft", SCAN_CLASS_MONO_COPY_DRAFT, changes_or_defines_scans,
     scanplat_new_mono_copy_draft_scanvar},
    {"Mono Copy Text", SCAN_CLASS_MONO_COPY_TEXT, changes_or_defines_scans,
     scanplat_new_mono_copy_text_scanvar},
    {"Mono Copy Picture", SCAN_CLASS_MONO_COPY_PICTURE, changes_or_defines_scans,
     scanplat_new_mono_copy_picture_scanvar},
    {"Mono Copy Film", SCAN_CLASS_MONO_COPY_FILM, changes_or_defines_scans,
     scanplat_new_mono_copy_film_scanvar},
    {"Mono Copy Mixed", SCAN_CLASS_MONO_COPY_MIXED, changes_or_defines_scans,
     scanplat_new_mono_copy_mixed_scanvar},
    {"Color Copy Draft", SCAN_CLASS_COLOR_COPY_DRAFT, changes_scans,
     scanplat_new_color_copy_draft_scanvar},
    {"Color Copy Text", SCAN_CLASS_COLOR_COPY_TEXT, changes_scans,
     scanplat_new_color_copy_text_scanvar},
    {"Color Copy Picture", SCAN_CLASS_COLOR_COPY_PICTURE, changes_scans,
     scanplat_new_color_copy_picture_scanvar},
    {"Color Copy Film", SCAN_CLASS_COLOR_COPY_FILM, changes_scans,
     scanplat_new_color_copy_film_scanvar},
    {"Color Copy Mixed", SCAN_CLASS_COLOR_COPY_MIXED, changes_scans,
     scanplat_new_color_copy_mixed_scanvar},
    {"Color Scan Host", SCAN_CLASS_COLOR_SCAN_HOST, changes_or_defines_scans,
     scanplat_new_smjob_color_scan_scanvar},
    {"Mono Scan Host", SCAN_CLASS_MONO_SCAN_HOST, changes_or_defines_scans,
     scanplat_new_smjob_mono_scan_scanvar, scanplat_new_smjob_mono0_scan_scanvar},
    {"Mono Fax Text", SCAN_CLASS_MONO_FAX_TEXT, changes_scans, scanplat_new_fax_text_scanvar},
    {"Mono Fax Mixed", SCAN_CLASS_MONO_FAX_MIXED, changes_scans, scanplat_new_fax_mixed_scanvar},
};

// Null for an id that has no class here. Callers whose id comes from parse() needn't check, as
// parse() takes it from this same table.
const class_name *find_class(std::int32_t id)
{
    const auto *found = std::ranges::find(class_names, id, &class_name::id);
    return found == std::end(class_names) ? nullptr : found;
}

// A file may be replaced while another thread applies it, so that thread keeps a share of it.
using stored_file = std::shared_ptr<const siqdata>;
std::array<stored_file, std::size(class_names)> store;

// The place follows from the address, so `which` must be an element of class_names itself and not
// a copy of one.
stored_file &place_of(const class_name &which)
{
    return store[static_cast<std::size_t>(&which - class_names)];
}

// Null when the scan has no class here, when no file is stored for it, or when the file spares
// black-and-white scans and this is one. Merging and locking both ask here, so a spared scan
// neither gets the file's settings nor is locked by them.
stored_file stored_for(const scanvar &sv)
{
    const class_name *which = find_class(sv.id);
    stored_file set = which ? place_of(*which) : nullptr;
    return set && set->spares_black_and_white && sv.is_black_and_white ? nullptr : set;
}

SCANERR parse(std::string_view text, siqdata &set)
{
    // The whole text must parse before its name is looked at, so a syntax error after a good name
    // is still a syntax error.
    if (SCANERR scerr = siqparse_parse_file(text, set); scerr != SCANERR_NONE)
        return scerr;
    const siq_entry *entry = set.find(siq_name_id);
    // The name must be a text: a number, as in "name = 202", counts as no name.
    const std::string *name = entry ? entry->text() : nullptr;
    if (!name) {
        scanlog_print1("siq parse failure; missing required name\n");
        return SCANERR_NO_ENTRY;
    }
    const auto *found = std::ranges::find(class_names, std::string_view{*name}, &class_name::name);
    if (found == std::end(class_names)) {
        // The name comes from the host and may be long, so the log shows at most 64 characters of
        // it.
        scanlog_print1("siq parse: ignore unknown scanvar name \"%s\"\n",
                       name->substr(0, 64).c_str());
        return SCANERR_NO_ENTRY;
    }
    set.class_id = found->id;
    return SCANERR_NONE;
}

// A refused value doesn't stop the ones after it. The keyword is used without a check for null, so
// entries may only have ids that the keyword table knows.
void apply(const siqdata &set, scanvar &sv)
{
    for (const siq_entry &entry : set.entries) {
        const siq_keyword *keyword = siq_find_keyword(entry.id);
        if (keyword->apply && keyword->apply(*keyword, entry, sv) && keyword->taken)
            scanlog_print2(keyword->taken);
    }
}

// Stops at the first error. What earlier requests changed stays in the scanvar, so the caller has
// to discard it.
SCANERR apply_requests(const siqdata &set, scanvar &sv)
{
    for (const siq_entry &entry : set.entries) {
        const siq_keyword *keyword = siq_find_keyword(entry.id);
        SCANERR scerr = keyword->request ? keyword->request(entry, sv) : SCANERR_NONE;
        if (scerr != SCANERR_NONE)
            return scerr;
    }
    return SCANERR_NONE;
}

// Anybody may send a file, and it lasts until the power goes. So it mustn't spoil all scans of its
// class. Returns null when it doesn't, or what is wrong.
const char *find_fault(scanvar *(*make)())
{
    // The new scanvar carries the file only if that is already in the store.
    scanvar *sv = make();
    if (!sv)
        return "no memory to check it";
    scanvar_complete_cal_targets(*sv);
    // The greys are looked at only when the scanvar is fit. The texts are literals, so the result
    // outlives the scanvar deleted below.
    const char *fault = !scanvar_is_fit(sv)         ? "no scan could run with it"
                        : !scanvar_keeps_greys(*sv) ? "pages would come out blank or black"
                                                    : nullptr;
    scanvar_delete(sv);
    return fault;
}

// While this is null, printing goes to the debug output.
siq_print_sink print_sink;

}  // namespace

// --- files

SCANERR siqdata_add_siqfile(std::string_view text)
{
    // Parses into a file of its own, so an error up to here leaves the stored one untouched. The
    // pointer isn't to const, because the result of the black-and-white check is written after the
    // file has been stored.
    auto set = std::make_shared<siqdata>();
    if (SCANERR scerr = parse(text, *set); scerr != SCANERR_NONE)
        return scerr;
    const class_name &which = *find_class(set->class_id);
    stored_file &place = place_of(which);
    scanlog_print2(place ? "replacing old siq data of %d\n" : "adding siq data of %d\n",
                   set->class_id);
    // The file must be stored before it is checked: find_fault() makes a new scanvar, which gets
    // the settings of the stored file.
    stored_file before = std::exchange(place, set);
    // A file that can't be checked for lack of memory is refused as well.
    if (const char *fault = find_fault(which.make)) {
        // The old file returns to its place, or null if there was none. When a good file with
        // gamma 15 is followed by a refused one, new scans still get 15.
        place = std::move(before);
        scanlog_print1("refused the image-quality file for \"%s\": %s\n", which.name, fault);
        return SCANERR_INVALID_PARAM;
    }
    // What suits greys may leave black-and-white scans blank.
    set->spares_black_and_white =
        which.make_black_and_white && find_fault(which.make_black_and_white);
    scanlog_print1("took the image-quality file for \"%s\"\n", which.name);
    scanlog_print2("%s ok\n", __func__);
    return SCANERR_NONE;
}

SCANERR scanvar_from_siqfile(scanvar *&sv, std::string_view text)
{
    // The caller passes a null pointer, as the new scanvar overwrites it. On success the scanvar
    // is the caller's to delete.
    DBG_ASSERT_TEXT("*sv==NULL", !sv);
    siqdata set;
    if (SCANERR scerr = parse(text, set); scerr != SCANERR_NONE)
        return scerr;
    scanlog_print2("%s id=%d\n", __func__, set.class_id);
    const class_name *which = find_class(set.class_id);
    if (which->use != changes_or_defines_scans) {
        scanlog_print1("%s no constructor for id=%d\n", __func__, set.class_id);
        return SCANERR_INVALID_PARAM;
    }
    sv = which->make();
    if (!sv)
        return SCANERR_OUT_OF_MEMORY;
    // make() may already have brought in the stored file for the class; the settings of this text
    // are laid over them. The requests come last, on a scanvar that has all its settings.
    apply(set, *sv);
    SCANERR scerr = apply_requests(set, *sv);
    // A half-changed scanvar isn't handed out: the caller gets the error and a null pointer.
    if (scerr != SCANERR_NONE)
        scanvar_delete(sv);
    return scerr;
}

// --- scanvars

void scanvar_siq_merge(scanvar &sv)
{
    // `set` keeps its share until apply() is done, even if the stored file is replaced meanwhile.
    if (stored_file set = stored_for(sv))
        apply(*set, sv);
    else
        scanlog_print2("no host scaniq data for %d\n", sv.id);
}

// Tells whether the host's file names this setting, so that setters can leave it alone. The entry
// alone counts, even if apply() refused its value.
bool scanvar_siq_locked(const scanvar &sv, siq_id id)
{
    stored_file set = stored_for(sv);
    return set && set->find(static_cast<std::int32_t>(id));
}

// Never null, so the result can go straight into a printed line.
const char *scanvar_class_name(std::int32_t id)
{
    const class_name *which = find_class(id);
    return which ? which->name : "(no name)";
}

// --- printing

siq_print_sink scanvar_siq_set_print_sink(siq_print_sink sink)
{
    // Returns the sink that was set before, so that a caller can put it back. Null restores the
    // debug output.
    return std::exchange(print_sink, sink);
}

void siq_printf(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    // Only one of the two receives the arguments, since a va_list can't be read a second time
    // without being started again.
    if (print_sink)
        print_sink(format, arguments);
    else
        dbg_vprintf(format, arguments);
    va_end(arguments);
}

void scanvar_siq_print(const scanvar &sv)
{
    // The lines come in the order of the keyword table. Keywords without a printer, and those
    // whose flag in the scanvar is off, are passed over.
    for (const siq_keyword &keyword : siq_keywords()) {
        if (keyword.print && (!keyword.shown_when || sv.*keyword.shown_when))
            keyword.print(keyword, sv);
    }
    scanlog_print2("%s done\n", __func__);
}
