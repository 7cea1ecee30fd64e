#include "common/print/parsers/pnm/pnm_parser.h"

#include "common/files/whole_files/files.h"
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "common/print/parsers/support/documents_fixture.h"
#include "common/system/pipes/host_fixture.h"
#include "ports/filesystem/fs_init.h"
#include "testing/printer_test.h"

class PnmParser : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        file_system_wait_until_ready();
        ASSERT_EQ(file_system_init_ram_storage("Region1"), 0);
        jpeg_pnm_parser_init();
    }

    static std::string job(std::string pnm)
    {
        return exit_language + "@PJL ENTER LANGUAGE=PNM\n" + pnm.insert(3, "# comment\n") +
               exit_language;
    }

    static picture saved(int number)
    {
        char *bytes = nullptr;
        std::uint64_t size = 0;
        if (readfile_into_ram(("/Region1/enc." + std::to_string(number) + ".jpg").c_str(), &bytes,
                              &size) != 0)
            return {};
        const mem_owner<char> owner{bytes};
        return picture::of_jpeg({bytes, size});
    }
};

TEST_F(PnmParser, makes_a_file_of_each_strip)
{
    const picture source = picture::waves(1000, 340, 3, 1);
    send(job(source.pnm()));
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(saved(1).height, 336);
    EXPECT_LT(saved(1).distance_to(source).mean, 2);
    EXPECT_EQ(saved(2).height, 4);  // too few rows for the codec
    EXPECT_EQ(saved(3).height, 0);
}

TEST_F(PnmParser, passes_over_what_it_cannot_use)
{
    const picture source = picture::waves(16, 8, 1);
    send(job("P5\n0 4\n255\n") + job("P6\n999999 999999\n255\n") + job(std::string(200, 'x')) +
         job(source.pnm()));
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(saved(1).width, 16);
}
