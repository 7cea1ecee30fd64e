#include "interpreter/runtime/files/fsi.h"

#include <gtest/gtest.h>

#include "interpreter/host/host.h"
#include "interpreter/runtime/files/host_options.h"
#include "interpreter/runtime/files/testing_volume.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

class Volumes : public testing::Test {
protected:
    Volumes()
    {
        bitfieldProlog(pool, sizeof pool);
        volume = {};
        EXPECT_EQ(FSIprologue(), 0);
    }
    ~Volumes() override
    {
        EXPECT_EQ(FSIepilogue(), 0);
        EXPECT_EQ(bitfieldBytesInUse(), 0u);
    }

    alignas(64) static inline std::uint8_t pool[64 << 10];
};

TEST_F(Volumes, that_do_not_exist_answer_everything)
{
    FSIentry entry;
    FSIpartitions partitions;
    EXPECT_EQ(FSIopen("0:/name", 6, 41), FSI_NODEVICE);
    EXPECT_EQ(FSIclose(0), FSI_BADHANDLE);
    EXPECT_EQ(FSIreaddir(5, &entry), FSI_BADCONTEXT);
    EXPECT_EQ(FSIalias("0:", 0), FSI_NODEVICE);
    EXPECT_EQ(FSIunalias("0:"), FSI_NOTFOUND);
    EXPECT_EQ(FSIpartitiontab(&partitions), 0);
    EXPECT_EQ(partitions.count, 0);
}

TEST_F(Volumes, hold_files_by_path)
{
    FSIinstallPartition(testing_partition, testing_volume_ops);
    ASSERT_EQ(FSIalias("0:", 0), 0);
    EXPECT_EQ(FSIalias("0:", 0), FSI_EXISTS);

    int handle = FSIopen("0://fonts/a", 6, 41);
    ASSERT_EQ(handle, 0);
    EXPECT_EQ(FSIwrite(handle, "hello", 5), 5);
    EXPECT_EQ(FSIclose(handle), 0);
    EXPECT_EQ(FSIclose(handle), FSI_BADHANDLE);
    EXPECT_EQ(volume.files["fonts/a"], "hello");

    EXPECT_EQ(FSIrename("0:fonts/a", "0:b", 0), 0);
    int context = FSIopendir("0:");
    FSIentry entry;
    EXPECT_EQ(FSIreaddir(context, &entry), 1);
    EXPECT_STREQ(entry.name, "b");
    EXPECT_EQ(FSIreaddir(context, &entry), 0);
    EXPECT_EQ(FSIreaddir(context, &entry), FSI_BADCONTEXT);
}

TEST_F(Volumes, have_as_many_aliases_as_asked_for)
{
    FSIinstallPartition(testing_partition, testing_volume_ops);
    for (const char *alias : {"a", "b", "c", "d", "e"})
        EXPECT_EQ(FSIalias(alias, 0), 0);
    EXPECT_EQ(FSIunalias("a"), 0);
    EXPECT_EQ(FSIopen("a/x", 6, 41), FSI_NODEVICE);
    EXPECT_EQ(FSIopen("e/x", 6, 41), 0);
}

std::string host_copies;

TEST(HostOptions, become_defaults_and_current_values)
{
    HostOperations operations = host();
    operations.INFgetOptionValue = [](const char *name, char *buffer, std::int32_t,
                                      std::int32_t *length) {
        std::string text = name == std::string("OMNCOPIES")                            ? host_copies
                           : std::string(name).find("RESOLUTION") != std::string::npos ? "600"
                                                                                       : "1";
        *length = text.copy(buffer, text.size());
        return 0;
    };
    hostInstall(operations);
    ASSERT_EQ(OMPrologue(1), 0);
    host_copies = "7";
    BIOSjobBoundary();
    EXPECT_EQ(OMGetCurrentInt(OMNCOPIES, OMSYSTEM), 7);
    EXPECT_EQ(OMGetDefaultBool(OMDUPLEX, OMSYSTEM), 1);

    // PJL's DEFAULT lasts until the host changes its mind.
    OMSetDefaultInt(OMNCOPIES, OMSYSTEM, 3);
    BIOSjobBoundary();
    EXPECT_EQ(OMGetDefaultInt(OMNCOPIES, OMSYSTEM), 3);
    host_copies = "8";
    BIOSjobBoundary();
    EXPECT_EQ(OMGetDefaultInt(OMNCOPIES, OMSYSTEM), 8);

    host_copies = "0";  // no printer makes no copies
    BIOSjobBoundary();
    EXPECT_EQ(OMGetDefaultInt(OMNCOPIES, OMSYSTEM), 8);

    operations.INFgetOptionValue = [](const char *, char *, std::int32_t, std::int32_t *) {
        return 1;
    };
    hostInstall(operations);
    EXPECT_EXIT(BIOSjobBoundary(), testing::ExitedWithCode(255),
                "INFgetOptionValue returns 1, option = OMNCOPIES");
}

}  // namespace
