// Ways to enter HP-GL/2 that only a GLPCLLink can ask for: PCL 5's own command gives 0 or 1.
#include "interpreter/graphics/device/device_fixture.h"
#include "interpreter/languages/hpgl/hpgl.h"
#include "interpreter/languages/input/input.h"
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/source.h"

TEST(HpglLink, makes_the_dots_of_the_page_user_units)
{
    PDIipoint origin;
    drawn_page page = draw_page(PDI_PCL, [&] {
        GLPCLLink link{.anchorX = 7200, .anchorY = 7200, .frameWidth = 36000, .frameHeight = 36000};
        link.enterArg = 2;  // user units are the dots of PCL 5's page
        origin = PDI1page.origin;
        ASSERT_TRUE(HPcolorProlog());
        ASSERT_EQ(GLprologue(&link), 0);
        // IP and DF don't change the user units.
        HPPushInputBuffer(as_byte_span("IN;IP0,0,9,9;DF;PP1;PA900,600;RR300,100;"));
        GLparse();
        HPPopInputBuffer();
        GLepilogue();
        HPcolorEpilog();
        EXPECT_TRUE(link.pageMarked);
    });
    // The dots count down from the default top margin of half an inch.
    auto [x, y] = origin + PDIipoint{900, 600 + 300};
    EXPECT_EQ(page.marks(), (PDIibox{x, y, x + 299, y + 99}));
}
