/*
 * Keeps the registered resources in one linked list, newest first, where registering and looking
 * up both search by id.
 */
#include "common/system/jobs/resource_mgr.h"

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"

namespace {

resource_t *resources;

}  // namespace

resource_t *rm_find_resource(resource_id id)
{
    resource_t *resource = resources;
    while (resource && resource->id != id)
        resource = resource->next;
    return resource;
}

int rm_register_resource(resource_id id, MODULE_ID owner)
{
    if (resource_t *known = rm_find_resource(id)) {
        // Only the owner changes: the semaphore stays as it is, since a job may have the resource
        // just now.
        known->owner = owner;
        return 1;
    }
    auto *LinkMember = new (mem_system) resource_t{.id = id, .owner = owner};
    DBG_ASSERT(LinkMember != NULL);
    tx_semaphore_create(LinkMember->free, "ResourceSema", 1);
    LinkMember->next = resources;
    resources = LinkMember;
    return 1;
}

int rm_register_resource_cb(resource_id id, void *, int, MODULE_ID owner)
{
    return rm_register_resource(id, owner);
}

void resource_mgr_init()
{
    // Must run before the first registration, as it empties the list.
    resources = nullptr;
}
