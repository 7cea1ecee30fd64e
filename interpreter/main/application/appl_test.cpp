// The application personality: its data goes to the host, or nowhere.

#include "interpreter/main/application/appl.h"

#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/runtime_fixture.h"

namespace {

std::string taken;
int limit;  // how much the host still takes

class Application : public runtime_test {
protected:
    Application()
    {
        taken.clear();
        HostOperations operations = host();
        operations.INFwrite = [](const void *data, std::int32_t count) {
            int accepted = std::min(count, limit);
            taken.append(static_cast<const char *>(data), accepted);
            limit -= accepted;
            return accepted;
        };
        hostInstall(operations);
    }

    void run_application(std::string_view data)
    {
        IOchannel *from_host = channelFindByName("IoFireStarter");
        jobRequest(jobCreateRequest("enter language", "BRIVAN", from_host));
        run(data);
    }
};

const std::string large(20000, 'x');

TEST_F(Application, copies_its_data_to_the_host)
{
    limit = 1 << 20;
    run_application(large);
    EXPECT_EQ(taken, large);
}

TEST_F(Application, drops_what_the_host_does_not_take)
{
    for (int accepted : {0, 100}) {
        taken.clear();
        limit = accepted;
        run_application(large);
        EXPECT_EQ(taken.size(), accepted);
        EXPECT_EQ(input, "");
        EXPECT_EQ(jobFirstRequested(), nullptr);
    }
}

}  // namespace
