// wizard_page.cpp: the instructions around the QR code and the login of the printer's own Wi-Fi
// network. The firmware draws those two.
#include "common/print/reports/pages/wifi_wizard.h"
#include "common/print/reports/writer/frame.h"
#include "oem/brivan/mfp_tesmar/romfiles/reports/artwork.h"
#include "oem/brivan/mfp_tesmar/romfiles/reports/page_font.h"

namespace {

// A line of text. y is its baseline.
struct line {
    double points;
    int x, y;
    // Both are views of string literals, which live as long as the program, so the table copies no
    // text.
    std::u16string_view english, chinese;
};

constexpr int left = ipage_left, text_x = 758;
// The box for the login.
constexpr int login_left = 1940, login_top = 1500, login_bottom = 2000, login_x = 1982;
// Baselines of the two headings. y grows down the page, and the steps follow at one to three times
// `leading`: 3040, 3230 and 3420 under the first heading.
constexpr int first_steps_y = 2850, second_steps_y = 4050, leading = 190;

// The step numbers are entries of their own, so that the digits stand at `left` and the sentences
// line up at `text_x`.
constexpr line lines[] = {
    {24, left, 560, u"Print without a cable", u"无线打印设置"},
    {11, left, 830,
     u"The printer has a Wi-Fi network of its own. Your phone or computer can join it.",
     u"打印机自带无线网络，手机和电脑可以直接连接。"},
    {13, text_x, 1150, u"Scan this code with your phone, or choose this network:",
     u"用手机扫描二维码，或者选择下面的网络："},
    {11, login_x, ipage_hotspot_name_y, u"Name", u"名称"},
    {11, login_x, ipage_hotspot_passphrase_y, u"Password", u"密码"},

    {15, left, first_steps_y, u"Print from your phone or computer", u"用手机或电脑打印"},
    {11, left, first_steps_y + 1 * leading, u"1.", u"1."},
    {11, left, first_steps_y + 2 * leading, u"2.", u"2."},
    {11, left, first_steps_y + 3 * leading, u"3.", u"3."},
    {11, text_x, first_steps_y + 1 * leading, u"Open its Wi-Fi settings.", u"打开无线网络设置。"},
    {11, text_x, first_steps_y + 2 * leading, u"Choose the network above, and enter the password.",
     u"选择上面的网络，输入密码。"},
    {11, text_x, first_steps_y + 3 * leading,
     u"Print as usual, or open the printer's web site: http://192.168.223.1",
     u"开始打印，或者打开打印机网页：http://192.168.223.1"},

    {15, left, second_steps_y, u"Bring the printer into your own network", u"让打印机加入您的网络"},
    {11, left, second_steps_y + 1 * leading, u"1.", u"1."},
    {11, left, second_steps_y + 2 * leading, u"2.", u"2."},
    {11, left, second_steps_y + 3 * leading, u"3.", u"3."},
    {11, text_x, second_steps_y + 1 * leading,
     u"Open the printer's web site as above, and there the page Wi-Fi.",
     u"打开打印机网页，进入 Wi-Fi 页面。"},
    {11, text_x, second_steps_y + 2 * leading, u"Enter the name and the password of your network.",
     u"输入您的网络名称和密码。"},
    {11, text_x, second_steps_y + 3 * leading, u"Unplug the network cable, if there is one.",
     u"拔掉网线。"},
};

// Gathers the characters from the table that the page is drawn from, so a new entry in `lines`
// brings its own along.
std::u16string chinese_characters()
{
    std::u16string characters;
    for (const line &each : lines) {
        for (char16_t character : each.chinese) {
            // '~' is the last printable ASCII character. Digits, Latin letters and blanks are thus
            // left out, while the full-width comma, U+FF0C, is taken. The search keeps out
            // repeats: 码 comes in several lines, but is added once.
            if (character > '~' && characters.find(character) == characters.npos)
                characters += character;
        }
    }
    return characters;
}

}  // namespace

void write_wizard_page(ipage_writer &writer, bool is_chinese)
{
    // The English text is plain ASCII and names no extra characters. Chinese text drawn from
    // elsewhere than `lines` could have characters that are not in this set.
    page_font font{writer, micro_hei_path, "Wizard Sans",
                   is_chinese ? chinese_characters() : std::u16string{}};
    for (const line &each : lines)
        font.draw(each.points, each.x, each.y, is_chinese ? each.chinese : each.english);
    ipage_draw_rule(writer, left, 640);
    ipage_draw_frame(writer, login_left, login_top, ipage_right, login_bottom);
    // The rules lie 50 below the headings' baselines, at 2900 and 4100, and so above the first
    // steps at 3040 and 4240.
    for (int y : {first_steps_y, second_steps_y})
        ipage_draw_rule(writer, left, y + 50);
}
