/*
 * Looks up the Chinese text for an English one and turns Chinese characters into the codes of the
 * second font. Both answers come from one table: ipage_translate searches its English column,
 * while the Chinese column is scanned once, during compilation, to build the list of distinct
 * characters. A character's place in that list is its code, so ipage_glyph_code and
 * ipage_chinese_characters agree as long as the font was cut from the same table. Nothing here
 * changes at run time, and no call has to come before another.
 */
#include "common/print/reports/writer/chinese.h"

#include <algorithm>
#include <array>
#include <cctype>

#include "common/print/reports/writer/text.h"

namespace {

// One row of the table. The views point to string literals, which last as long as the program, so
// a caller may keep what ipage_translate returns.
struct translation {
    // The search key. Apart from the case of letters it has to equal the caller's text in each
    // character, including brackets, double spaces, a leading space as in " 1min", and the
    // spelling. A key that differs by one space is simply not found, and the page shows English.
    std::string_view english;
    // Must not be empty, because callers take an empty result as "no translation". The order of
    // rows matters too: a row added in the middle moves the codes of the characters that first
    // appear after it, so the font has to be cut again along with the program.
    std::u16string_view chinese;
};

// Titles are translated without their brackets. In a menu item, a line feed moves the rest of the
// text to the next row.
constexpr translation translations[] = {
    // The information pages
    {"[  Printer Information Page ]", u"打印机信息页"},
    {"Printer Information", u"基本信息"},
    {"Product Name", u"产品名称"},
    {"Firmware Version", u"固件版本"},
    {"Panel Version", u"面板版本"},
    {"Memory Size", u"内存大小"},
    {"Printing Mode", u"打印方式"},
    {"Product Serial No.", u"产品序列号"},
    {"Cartridge Information", u"硒鼓信息"},
    {"Cartridge Model", u"硒鼓型号"},
    {"Remaining Amount of Toner", u"碳粉剩余量"},
    {"Actual Pages Printed", u"实际打印页数"},
    {"Average Coverage", u"平均覆盖率"},
    {"Expected Pages Printed", u"预计打印页数"},
    {"Others", u"其他"},
    {"Print Information", u"打印信息"},
    {"Total Pages Printed", u"打印总页数"},
    {"Pages Printed With Different Paper Types", u"各种纸张的打印页数"},
    {"Copyer Information", u"复印信息"},
    {"Total Copy Pages", u"复印总页数"},
    {"Pages Copied With Different Paper Types", u"各种纸张的复印页数"},
    {"Scanner Information", u"扫描信息"},
    {"Number of Copied Pages by Pad Scanning", u"平板扫描复印页数"},
    {"Number of Pages by Pad Sacnning to Host", u"平板扫描到主机页数"},
    {"Number of Copied Pages by ADF Scanning", u"ADF扫描复印页数"},
    {"Number of Pages by ADF Sacnning to Host", u"ADF扫描到主机页数"},

    // The network pages
    {"[ Network Configuration Information Page ]", u"网络配置信息页"},
    {"Basic Information", u"基本信息"},
    {"Connection Status", u"连接状态"},
    {"Connected", u"已连接"},
    {"Disconnected", u"未连接"},
    {"Network Used", u"使用的网络"},
    {"Host Name", u"主机名称"},
    {"Hardware Address", u"硬件地址"},
    {"Total Packets Received", u"接收的数据包总数"},
    {"Bad Packets Received", u"接收的错误数据包"},
    {"Framing Errors Received", u"接收的帧错误"},
    {"Total Packets Transmitted", u"发送的数据包总数"},
    {"IPv4 Configuration Information", u"IPv4 配置信息"},
    {"IPv4 Configured By", u"IPv4 配置方式"},
    {"Custom", u"手动"},
    {"Auto", u"自动"},
    {"IPv4 Address", u"IPv4 地址"},
    {"IPv4 Subnet Mask", u"IPv4 子网掩码"},
    {"IPv4 Default Gateway", u"IPv4 默认网关"},
    {"Bonjour Name", u"Bonjour 名称"},
    {"DHCP Server Address", u"DHCP 服务器地址"},
    {"IPv6 Configuration Information", u"IPv6 配置信息"},
    {"IPv6 status", u"IPv6 状态"},
    {"Enabled", u"启用"},
    {"Disabled", u"禁用"},
    {"IPv6 Link-Local Address", u"IPv6 链路本地地址"},
    {"IPv6 Stateless Address", u"IPv6 无状态地址"},
    {"IPv6 Stateful Address", u"IPv6 有状态地址"},
    {"IPv6 DHCP Server Address", u"IPv6 DHCP 服务器地址"},
    {"[ Network Services Status Information Page ]", u"网络服务状态信息页"},
    {"WPS Status", u"WPS状态"},
    {"IPv4 Status", u"IPv4状态"},
    {"IPv6 Status", u"IPv6状态"},
    {"DHCPv6 Status", u"DHCPv6状态"},
    {"LPD Status", u"LPD状态"},
    {"Bonjour Status", u"Bonjour状态"},
    {"WSD Status", u"WSD状态"},
    {"SNMP Status", u"SNMP状态"},
    {"Port9100 Status", u"Port9100状态"},
    {"Email Alert Status", u"Email Alert状态"},

    // The Wi-Fi pages
    {"[ WiFi Configuration Information Page ]", u"WiFi配置信息页"},
    {"Wireless Status", u"无线状态"},
    {"On", u"开启"},
    {"Off", u"关闭"},
    {"Communication Mode", u"通信模式"},
    {"Basic Connection Mode", u"基本连接模式"},
    {"Network Name (SSID)", u"网络名称(SSID)"},
    {"Authentication Type", u"认证类型"},
    {"None", u"无"},
    {"Wireless Hotspot Information", u"无线热点信息"},
    {"Wireless Hotspot Status", u"无线热点状态"},
    {"Hotspot IP Address", u"热点IP地址"},
    {"Subnet Mask", u"子网掩码"},
    {"DHCP Service Status", u"DHCP服务状态"},
    {"Starting Address for IP Address Pool", u"IP地址池起始地址"},
    {"Ending Address for IP Address Pool", u"IP地址池结束地址"},
    {"Lease Time", u"租约时间"},
    {"Primary DNS Server Address", u"主DNS服务器地址"},
    {"Secondary DNS Server Address", u"次DNS服务器地址"},
    {"Password", u"密码"},
    {"[  WiFi Hotspot List Page ]", u"WiFi热点列表页"},
    {"No.", u"序号"},
    {"Hotspot Name", u"热点名称"},
    {"Signal Strength(%)", u"信号强度(%)"},
    {"No available hotspots found for connection.", u"没有找到可用的热点"},
    {"Hotspots scan timeout,you can have a try again.", u"热点扫描超时请再试一次"},

    // The address lists
    {"[  FTP Address List Page ]", u"FTP地址列表页"},
    {"NO.", u"序号"},
    {"FTP Name", u"FTP名称"},
    {"FTP Address / File Path", u"FTP地址/文件路径"},
    {"[  Email  Address  List  Page ]", u"邮件地址列表页"},
    {"Contact Name", u"联系人名称"},
    {"Email Address", u"邮件地址"},
    {"[  Group Mail Infomation Page ]", u"邮件群组信息页"},
    {"Group Name", u"群组名称"},
    {"Contained Contact / Email Address", u"包含联系人/邮件地址"},
    {"[  Contacts List Page ]", u"联系人列表页"},
    {"Number", u"编号"},
    {"User Name", u"用户名称"},
    {"Fax Number", u"传真号码"},

    // The system setting page
    {"[  System Setting Information Page ]", u"系统设置信息"},
    {"Basic Setting", u"基本设置项"},
    {"Sleep Time", u"休眠时间"},
    {"minute", u"分钟"},
    {"Toner Save", u"省墨模式"},
    {"Open", u"开启"},
    {"Close", u"关闭"},

    // The menu settings, whose other words are those of the menus
    {"[  Menu Setting Information Page ]", u"菜单设置信息页"},
    {"Ordinary Copy Setting", u"普通复印设置"},
    {"ID Card Copy Setting", u"身份证复印设置"},
    {"Bill Copy Setting", u"票据复印设置"},
    {"Paper Inform", u"纸盒装纸提示"},
    {"Default", u"默认"},

    // The heads of the menu pages
    {"[ System Menu Structure ]", u"菜单结构页"},
    {"[ Function Menu ]", u"功能菜单页"},
    {"Function Mode", u"功能模式"},
    {"First-level", u"一级菜单"},
    {"Second-level", u"二级菜单"},
    {"Third-level", u"三级菜单"},
    {"Fourth-level", u"四级菜单"},
    {"Fifth-level", u"五级菜单"},
    {"Sixth-level", u"六级菜单"},

    // Menu items, without their numbers: copying
    {"Copy setting", u"复印设置"},
    {"Ordinary copy", u"普通复印"},
    {"ID card copy", u"身份证复印"},
    {"Bill copy", u"票据复印"},
    {"Image quality", u"图像质量"},
    {"T + I", u"文本 + 图像"},
    {"Image", u"图像"},
    {"Text", u"文本"},
    {"Luminosity", u"浓度"},
    {"Zoom", u"缩放"},
    {"N-in-1", u"多合一"},
    {"2-in-1", u"2合1"},
    {"4-in-1 land", u"4合1横向"},
    {"4-in-1 Port", u"4合1纵向"},
    {"Clone", u"克隆"},
    {"Poster", u"海报"},
    {"Collate", u"逐份"},
    {"Manual duplex", u"手动双面"},
    {"Arrangement", u"排列方式"},
    {"Full up&down", u"全页上下"},
    {"Half up&down", u"半页上下"},
    {"Half lef.&rig.", u"半页左右"},
    {"A5 length", u"A5长边"},
    {"Auto Deskew", u"自动纠偏"},

    // Paper
    {"Paper setting", u"纸张设置"},
    {"Paper size", u"纸张尺寸"},
    {"Paper type", u"纸张类型"},
    {"Plain", u"普通纸"},
    {"Thick", u"厚纸"},
    {"Envelope", u"信封"},
    {"Transparency", u"透明胶片"},
    {"Card stock", u"卡片纸"},
    {"Label", u"标签纸"},
    {"Thin", u"薄纸"},

    // Scanning
    {"Single page", u"单页扫描"},
    {"Merge scan", u"合并扫描"},
    {"Scan to", u"扫描到"},
    {"Scan to PC", u"扫描到PC"},
    {"Scan to Email", u"扫描到Email"},
    {"Scan to FTP", u"扫描到FTP"},
    {"Email ADD.", u"邮件地址簿"},
    {"Group Email", u"邮件群组"},
    {"Scan setting", u"扫描设置"},
    {"Resolution", u"分辨率"},
    {"Scan color", u"扫描颜色"},
    {"Color", u"彩色"},
    {"Mono", u"黑白"},
    {"Grey", u"灰度"},
    {"File format", u"文件格式"},
    {"Scan scope", u"扫描区域"},
    {"Full platen", u"全平板"},

    // The system
    {"System set", u"系统设置"},
    {"Toner save set", u"省墨设置"},
    {"Language set", u"语言设置"},
    {"Chinese", u"简体中文"},
    {"Russian", u"俄语"},
    {"French", u"法语"},
    {"Spanish", u"西班牙语"},
    {"Trad. Chinese", u"繁体中文"},
    {"Japanese", u"日语"},
    {"Turkish", u"土耳其语"},
    {"Portuguese", u"葡萄牙语"},
    {"Arabic", u"阿拉伯语"},
    {"Restore set", u"恢复出厂设置"},
    {"Yes", u"是"},
    {"No", u"否"},
    {"Sleep time set", u"休眠时间设置"},
    {" 1min", u" 1分钟"},
    {" 5min", u" 5分钟"},
    {" 15min", u" 15分钟"},
    {" 30min", u" 30分钟"},
    {" 60min", u" 60分钟"},
    {"Auto off set", u"自动关机设置"},
    {"Off cond. cfg.", u"关机条件"},
    {"NoPrt.Conne.", u"无端口连接"},
    {"Idle state", u"空闲状态"},
    {"Off delay cfg.", u"关机延时"},
    {" 2 hrs", u" 2小时"},
    {" 4 hrs", u" 4小时"},
    {" 8 hrs", u" 8小时"},
    {" Always On", u" 永不关机"},
    {"Tray Inform", u"纸盒装纸提示"},
    {"Update firmware", u"固件升级"},

    // The network
    {"Network set", u"网络设置"},
    {"Wired config.", u"有线网络设置"},
    {"Wireless conf.", u"无线网络设置"},
    {"WPS PIN Mode", u"WPS PIN码\n模式"},
    {"Linking WPS...", u"正在连接WPS..."},
    {"WPS connected", u"WPS连接成功"},
    {"WPS PIN:xxxxxxxx", u"WPS PIN:xxxxxx"},
    {"Connect WPS fail", u"WPS连接失败"},
    {"Network info.", u"网络信息"},
    {"IP add.", u"IP地址"},
    {"Sebnet mask", u"子网掩码"},
    {"Gateway", u"网关"},
    {"WiFi info.", u"WiFi信息"},
    {"MAC add.", u"MAC地址"},
    {"WiFi status", u"WiFi状态"},
    {"Connected/No WiFi singal", u"连接成功/无WiFi信号"},
    {"WiFi channel", u"WiFi信道"},
    {"xx/No WiFi signal", u"xx/无WiFi信号"},
    {"SSID info", u"SSID信息"},
    {"WiFi AP/No WiFi signal", u"WiFi AP/无WiFi信号"},

    // Reports and versions
    {"Info. report", u"信息报告"},
    {"Prt Demo Page", u"打印Demo页"},
    {"Prt Info Page", u"打印信息页"},
    {"Prt Menu Frame", u"打印菜单结构"},
    {"Prt Menu Set", u"打印菜单设置"},
    {"Prt NetConf.", u"打印网络配置"},
    {"Prt NW Service", u"打印网络服务"},
    {"Prt Email ADD.", u"打印邮件地址簿"},
    {"Prt Group Mail", u"打印邮件群组"},
    {"Prt FTP ADD.", u"打印FTP地址簿"},
    {"Prt WiFi Hots", u"打印WiFi热点"},
    {"Prt WiFi Conf", u"打印WiFi配置"},
    {"Version info.", u"版本信息"},
    {"PNL FW Version", u"面板固件版本"},
    {"DC FW Version", u"主板固件版本"},
};

// A list of fixed capacity that can be filled during compilation. It keeps a count instead of a
// stored view, since a view would still point into the old object after the list is copied.
struct character_list {
    // Room for 512 different characters. If the table ever needs more, the write past the end
    // isn't allowed in a constant expression, so the build stops instead of the program running
    // with a damaged list.
    std::array<char16_t, 512> characters{};
    std::size_t count = 0;

    // The filled part only. The unused places hold zeros, which a search must not see. The view is
    // valid as long as this object is.
    constexpr std::u16string_view view() const { return {characters.data(), count}; }
};

// Collects the characters in the order of their first appearance. The first row gives 打印机信息页 the
// places 0 to 5. The next, 基本信息, adds just 基 and 本 at 6 and 7, because 信 and 息 are there already.
// The search through the whole list for each character costs time in the compiler, not in the
// printer.
constexpr character_list second_font = [] {
    character_list list;
    for (const translation &text : translations) {
        for (char16_t character : text.chinese) {
            // Latin letters, digits, spaces and line feeds stay out, as they are at most 0x7F and
            // are drawn in Courier. Searching only what has been collected so far keeps each
            // character unique, so that it has a single code.
            if (ipage_is_chinese(character) && list.view().find(character) == list.view().npos)
                list.characters[list.count++] = character;
        }
    }
    return list;
}();

}  // namespace

// Walks the table from the top, so where two keys differ only in case the upper row wins.
// Traditional Chinese gets an empty result like the other languages, which makes the callers draw
// the English text.
std::u16string_view ipage_translate(std::string_view english, ipage_language language)
{
    if (language != ipage_chinese)
        return {};
    // Both sides are folded to small letters while they are compared, so nothing is copied. The
    // lengths have to agree as well: "No" finds 否, while "No." and "NO." find 序号.
    auto is_same = [english](std::string_view other) {
        return std::ranges::equal(english, other, {}, ::tolower, ::tolower);
    };
    const translation *found = std::ranges::find_if(translations, is_same, &translation::english);
    // Without a match the search ends one past the last row, which must not be read.
    return found != std::end(translations) ? found->chinese : std::u16string_view{};
}

// The view refers to the constant list, so it stays valid for the whole run. The character at
// index i has the code i + 1.
std::u16string_view ipage_chinese_characters()
{
    return second_font.view();
}

// Searches the list from its start for each character. Latin characters are never in it and give
// 0, so callers have to sort them out first, as ipage_draw_chinese does by cutting a text into
// Latin and Chinese pieces.
std::uint16_t ipage_glyph_code(char16_t character)
{
    const std::size_t index = second_font.view().find(character);
    // Adding 1 keeps 0 free for "not found". 固件版本 becomes 13, 14, 15 and 8: the first three are
    // new in that row, and 本 was met earlier in 基本信息. The list holds at most 512 characters, so
    // the largest code, 512, fits into 16 bits but not into 8.
    return index == std::u16string_view::npos ? 0 : static_cast<std::uint16_t>(index + 1);
}
