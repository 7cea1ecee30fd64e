#include "interpreter/languages/pcl5/macro_store.h"

#include <memory>
#include <new>
#include <utility>

#include "interpreter/fonts/files/font_files.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/languages/pcl5/source.h"
#include "interpreter/runtime/records/list.h"

namespace {

struct {
    HPmacro *list;
    HPmacro *open;  // the one that is being defined
} store;

HPmacro *find(const HPID &id, bool with_alias)
{
    for (HPmacro *macro = store.list; macro; macro = macro->next)
        if (id.matches({macro->idType, macro->number, macro->stringID.get(), macro->name.get()},
                       with_alias))
            return macro;
    return nullptr;
}

void delete_if(auto is_doomed)
{
    for (HPmacro **link = &store.list; *link;) {
        HPmacro *macro = *link;
        if (!is_doomed(macro)) {
            link = &macro->next;
            continue;
        }
        *link = macro->next;
        std::destroy_at(macro);
        PDI1free(macro);
    }
}

void delete_macro(const HPmacro *doomed)
{
    delete_if([&](const HPmacro *macro) { return macro == doomed; });
}

// Makes a macro that isn't in the list yet. Null after a report that memory is lacking.
HPmacro *HPMacroCreate(const HPID &id)
{
    bool is_named = id.idType == STRINGID;
    PDIowned<char[]> name = is_named ? PDIfcopyText(id.text()) : nullptr;
    void *memory = name || !is_named ? PDI1alloc(sizeof(HPmacro)) : nullptr;
    if (!memory) {
        PDI1waitForMemory();
        return nullptr;
    }
    return new (memory) HPmacro{
        .idType = is_named ? INVALID_ID : NUMERICID, .number = id.number, .name = std::move(name)};
}

HPmacro *load(std::string_view name)
{
    byte_span file = PDI1openPCLMacroFile(name).contents();
    HPmacro *macro = file.empty() ? nullptr : HPMacroCreate(HPID(name));
    if (macro) {
        macro->file = file;
        listAppend(store.list, macro);
    }
    return macro;
}

// The ID of a macro without a name is no alias, and stays.
void drop_alias(HPmacro *macro)
{
    if (!macro || !macro->name)
        return;
    macro->idType = INVALID_ID;
    macro->number = 0;
    macro->stringID = nullptr;
}

}  // namespace

const HPmacro *HPMacroList()
{
    return store.list;
}

const HPmacro *HPFindMacro(const HPID &id, bool withAlias)
{
    return find(id, withAlias);
}

void HPMacroStartDefine(const HPID &id)
{
    HPMacroDelete(id);
    HPsource.macroDef = true;
    store.open = HPMacroCreate(id);
    if (store.open)
        store.open->next = std::exchange(store.list, store.open);
}

void HPMacroAppend(byte_span bytes)
{
    if (!store.open || store.open->recorded.append(bytes))
        return;
    delete_macro(std::exchange(store.open, nullptr));
    PDI1waitForMemory();
}

void HPMacroDropLastByte()
{
    if (store.open)
        store.open->recorded.truncate(store.open->body().size() - 1);
}

void HPMacroEndDefine()
{
    HPsource.macroDef = false;
    if (HPmacro *macro = std::exchange(store.open, nullptr))
        macro->recorded.shrinkToFit();
}

void HPMacroCancelDefine()
{
    HPsource.macroDef = false;
    delete_macro(std::exchange(store.open, nullptr));
}

void HPMacroDelete(const HPID &id)
{
    delete_macro(find(id, false));
}

void HPMacroDeleteAll(bool permanentToo)
{
    delete_if([&](const HPmacro *macro) { return permanentToo || !macro->permanent; });
}

void HPMacroSetPermanent(const HPID &id, bool permanent)
{
    if (HPmacro *macro = find(id, false))
        macro->permanent = permanent;
}

void HPMacroAssociate(const HPID &id, std::string_view name)
{
    if (find(id, true))
        return;
    HPmacro *macro = find(HPID(name), false);
    if (!macro)
        macro = load(name);
    if (!macro)
        return;
    drop_alias(macro);
    if (id.idType == STRINGID) {
        macro->stringID = PDIfcopyText(id.text());
        if (!macro->stringID)
            return PDI1waitForMemory();
    }
    macro->idType = id.idType;
    macro->number = id.number;
}

void HPMacroDropID(const HPID &id)
{
    drop_alias(find(id, true));
}

void HPMacroDropAliases()
{
    for (HPmacro *macro = store.list; macro; macro = macro->next)
        drop_alias(macro);
}
