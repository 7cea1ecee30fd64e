#include "common/base/startup/stages.h"

#include "testing/kernel_fixture.h"

class Stages : public kernel_test {
protected:
    void SetUp() override
    {
        kernel_test::SetUp();
        sys_init_create_flags();
    }

    // Starts a service that says when it may begin its work.
    void start_service()
    {
        auto wait = [](std::uintptr_t running) {
            SysWaitForInit();
            *reinterpret_cast<bool *>(running) = true;
        };
        constexpr unsigned priority = 10;  // more urgent than the test, so it runs at once
        tx_thread_start(service, "service", wait, priority,
                        reinterpret_cast<std::uintptr_t>(&running));
    }

    tx_thread service;
    bool running = false;
};

TEST_F(Stages, let_services_go_when_the_start_ends)
{
    start_service();
    EXPECT_FALSE(running);
    SysInitDone(0);
    EXPECT_TRUE(running);
}

TEST_F(Stages, wait_for_the_last_that_has_early_work)
{
    SysInitRegister(1);
    SysInitRegister(1);
    start_service();
    SysInitDone(0);
    sys_init_wait_stage(1);
    SysInitDone(1);
    EXPECT_FALSE(running);
    SysInitDone(1);
    EXPECT_TRUE(running);
}
