// kernel_fixture.h: the kernel and its heap, with a tick and no other hardware.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "kits/kernel/kernel.h"

// The test's body is a kernel thread of priority 16. CTest gives each test a process of its own,
// since the kernel starts only once.
class kernel_test : public testing::Test {
protected:
    void SetUp() override;

    tx_thread self;
};
