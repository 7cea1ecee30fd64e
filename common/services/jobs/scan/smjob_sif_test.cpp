#include <gmock/gmock.h>
TEST(SmjobSif, todo) {}
