#include "interpreter/output/drivers/od.h"

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"

struct ODdriverEntry {
    int driver;
    const char *name;
    const ODdriverOps *operations;
    ODdriverEntry *next;
};

namespace {

constexpr std::uint32_t trace_capabilities = 0x80;

ODdriverEntry *slots;  // the memory of all entries
ODdriverEntry *freeDrivers;
ODdriverEntry *installed;  // newest first
int current_driver;
int installed_count;

const ODdriverEntry &look_up(int driver, const char *caller)
{
    if (const ODdriverEntry *entry = ODFindDriver(driver))
        return *entry;
    DBGwarn(DBGOUTPUTDRIVER, "%s(%d):  no such driver\n", caller, driver);
    DBGstop();
}

void print_depths(std::uint32_t devMask)
{
    if ((devMask & OD_ALL_DEPTHS) == ONE_BIT_ABLE) {
        BIOSprintf("\tone bit per pixel\n");
        return;
    }
    BIOSprintf("\t%s %s %s %s bits per pixel\n", devMask & ONE_BIT_ABLE ? "1" : "",
               devMask & TWO_BIT_ABLE ? "2" : "", devMask & FOUR_BIT_ABLE ? "4" : "",
               devMask & EIGHT_BIT_ABLE ? "8" : "");
}

void print_capabilities(const ODdriverEntry &entry)
{
    const ODconfig *config;
    if (!entry.operations->getconfig(&config)) {
        BIOSprintf("%s driver not initialized\n", entry.name);
        return;
    }
    BIOSprintf("%s driver supports:\n", entry.name);
    if ((config->devMask & OD_PLANES) == ONE_PLANE_READY)
        BIOSprintf("\tone plane");
    print_depths(config->devMask);
    BIOSprintf("\t%ssynchronous banding\n", config->devMask & OD_ASYNCHRONOUS ? "a" : "");
    BIOSprintf("\tdriver capacity = %d\n", static_cast<int>(config->capacity));
}

}  // namespace

int ODPrologue(int numDrivers, int current)
{
    DBGassert(numDrivers > 0);
    slots = static_cast<ODdriverEntry *>(bitfieldMalloc(numDrivers * sizeof(ODdriverEntry)));
    if (!slots)
        return -1;
    freeDrivers = installed = nullptr;
    for (int i = numDrivers; i-- > 0;) {
        slots[i] = {.driver = 0, .name = nullptr, .operations = nullptr, .next = freeDrivers};
        freeDrivers = &slots[i];
    }
    current_driver = current;
    installed_count = 0;
    return 0;
}

void ODEpilogue()
{
    bitfieldFree(slots);
    slots = freeDrivers = installed = nullptr;
    installed_count = 0;
}

int ODInstall(int driver, const char *name, const ODenvironment *environment,
              const ODdriverOps *operations)
{
    DBGassert(freeDrivers != NULL);
    if (!name) {
        DBGwarn(DBGOUTPUTDRIVER, "Yo!  Driver %d has no debug name\n", driver);
        name = "unknown";
    }
    ODdriverEntry *entry = freeDrivers;
    freeDrivers = entry->next;
    *entry = {driver, name, operations, installed};
    installed = entry;

    DBGprint(DBGOUTPUTDRIVER, OD_TRACE_INSTALL, "Installing %s driver\n", name);
    BIOSprintf("[ODInstall]Installing %s driver\n", name);
    operations->startup(environment);
    ++installed_count;
    if (DBGmask(DBGOUTPUTDRIVER) & trace_capabilities)
        print_capabilities(*entry);
    return 0;
}

void ODUninstall(int driver)
{
    ODdriverEntry **link = &installed;
    while (*link && (*link)->driver != driver)
        link = &(*link)->next;
    ODdriverEntry *pCurrent = *link;
    DBGassert(pCurrent != NULL);
    *link = pCurrent->next;
    pCurrent->next = freeDrivers;
    freeDrivers = pCurrent;

    DBGprint(DBGOUTPUTDRIVER, OD_TRACE_INSTALL, "Unplugging %s driver\n", pCurrent->name);
    pCurrent->operations->shutdown();
    --installed_count;
}

const ODdriverEntry *ODFindDriver(int driver)
{
    ODdriverEntry *entry = installed;
    while (entry && entry->driver != driver)
        entry = entry->next;
    return entry;
}

int ODValidateDriver(int driver)
{
    return ODFindDriver(driver) ? 0 : -1;
}

const char *ODGetName(int driver)
{
    return look_up(driver, "ODGetName").name;
}

const ODdriverOps *ODGetVector(int driver)
{
    return look_up(driver, "ODGetVector").operations;
}

const ODconfig *ODGetConfig(int driver)
{
    const ODconfig *config;
    // 0: the driver doesn't run. The assertion prints the variable's name.
    int other_result = look_up(driver, "ODGetConfig").operations->getconfig(&config);
    DBGassert(other_result);
    return config;
}

void ODSetDriver(int driver)
{
    current_driver = look_up(driver, "ODSetDriver").driver;
}

int ODGetDriver()
{
    return current_driver;
}

int ODGetDriverCount()
{
    return installed_count;
}

const ODdriverEntry *ODFirstDriver(int *driver)
{
    if (installed)
        *driver = installed->driver;
    return installed;
}

const ODdriverEntry *ODNextDriver(const ODdriverEntry *entry, int *driver)
{
    if (entry->next)
        *driver = entry->next->driver;
    return entry->next;
}
