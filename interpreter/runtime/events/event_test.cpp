#include "interpreter/runtime/events/event.h"

#include "interpreter/host/testing.h"

namespace {

std::string calls;

template <char name>
int handler(STnode *, int event, void *detail)
{
    calls += name;
    calls += std::to_string(event);
    return detail != nullptr;
}

class Events : public hosted_test {};

// The first list goes first, the newest handler of a list first, and a handled event goes on.
TEST_F(Events, reach_every_handler_in_order)
{
    ASSERT_EQ(eventHandlerPrologue(), 0);
    eventPost(1, nullptr, "file", 1);
    eventInstallLastHandler(handler<'a'>, "a");
    eventInstallHandler(handler<'b'>, "b");
    eventInstallHandler(handler<'c'>, "c");
    eventInstallLastHandler(handler<'d'>, "d");
    int detail;
    eventPost(7, &detail, "file", 1);
    EXPECT_EQ(calls, "c7b7d7a7");
    EXPECT_THROW(eventHandlerPrologue(), interpreter_stopped);
    EXPECT_EQ(eventHandlerEpilogue(), 0);
}

}  // namespace
