#include "interpreter/languages/pcl5/jobs_fixture.h"
#include "interpreter/languages/pcl5/pcl5.h"
#include "interpreter/languages/sniffer/sniffer.h"
#include "interpreter/runtime/nodes/node.h"

namespace {

using namespace pcl5_testing;

TEST(Pcl5Sniff, decides_at_the_first_telling_byte)
{
    const struct {
        job data;
        int result;
    } cases[] = {
        {"\r\n ^E", SNIFF_SUCCESS},
        {"text\f", SNIFF_SUCCESS},
        {"text^%-12345X", SNIFF_SUCCESS},
        {"\n^%-12345X", SNIFF_FAILURE},
        {"^%-123", SNIFF_UNKNOWN},
        {"@PJL ^E", SNIFF_FAILURE},
        {"\004%!", SNIFF_FAILURE},
        {"^|q", SNIFF_FAILURE},  // begins another language
        {"^|p", SNIFF_SUCCESS},
        {repeated(SNIFF_LENGTH - 1, "x"), SNIFF_UNKNOWN},
        {repeated(SNIFF_LENGTH, "x"), SNIFF_FAILURE},
    };
    for (const auto &[data, result] : cases) {
        const char *end;
        EXPECT_EQ(pcl5sniff(data.bytes.data(), data.bytes.size(), &end), result)
            << data.bytes.substr(0, 20);
    }
}

}  // namespace
