#include "common/print/reports/menu/menu_tree.h"

namespace {

// An item is {label, children, with, without}. Labels are printed as they stand, misspelt or not,
// and writer/chinese.cpp finds their translations by them.

// --- choices that several menus have

constexpr menu_item close_open[] = {{"1.Close"}, {"2.Open"}};
constexpr menu_item level_icon[] = {{.kind = menu_item_kind::level_icon}};
constexpr menu_item luminosity[] = {
    {"1.Custom", level_icon},
    {"2.Auto"},
};
constexpr menu_item paper_types[] = {
    {"1.Plain"},      {"2.Thick"}, {"3.Envelope"}, {"4.Transparency"},
    {"5.Card stock"}, {"6.Label"}, {"7.Thin"},
};
constexpr menu_item dotted_number[] = {{"x.x.x.x"}};

// --- copying

constexpr menu_item image_quality[] = {{"1.Auto"}, {"2.T + I"}, {"3.Image"}, {"4.Text"}};
constexpr menu_item zoom_range[] = {{.kind = menu_item_kind::zoom_range}};
constexpr menu_item zoom[] = {
    {"1.100%"},        {"2.141% A5->A4"},         {"3.122% A5->B5"}, {"4.115% B5->A4"},
    {"5.97% LTR->A4"}, {"6.94% A4->LTR"},         {"7.86% A4->B5"},  {"8.81% B5->A5"},
    {"9.70% A4->A5"},  {"10.Custom", zoom_range},
};
constexpr menu_item n_in_1[] = {{"1.Close"}, {"2.2-in-1"}, {"3.4-in-1 land"}, {"4.4-in-1 Port"}};
constexpr menu_item tiling[] = {{"1.Close"}, {"2.2X2"}, {"3.3X3"}, {"4.4X4"}};
constexpr menu_item copy_paper_sizes[] = {
    {"1.A4"},
    {"2.Letter"},
    {"3.B5"},
    {"4.A5"},
    {"5.A6"},
    {"6.Executive"},
    {"7.Legal", {}, menu_feeder},
    {"8.Folio", {}, menu_feeder},
};
constexpr menu_item copy_paper[] = {
    {"1.Paper size", copy_paper_sizes},
    {"2.Paper type", paper_types},
};
constexpr menu_item ordinary_copy[] = {
    {"1.Image quality", image_quality},
    {"2.Luminosity", luminosity},
    {"3.Zoom", zoom},
    {"4.N-in-1", n_in_1},
    {"5.Clone", tiling},
    {"6.Poster", tiling},
    {.label = "7.Paper setting", .children = copy_paper, .without = menu_feeder},
    {"7.Collate", close_open, menu_feeder},
    {"8.Manual duplex", close_open, menu_feeder},
    {"9.Paper setting", copy_paper, menu_feeder},
};

constexpr menu_item card_paper_sizes[] = {{"1.A4"}, {"2.Letter"}};
constexpr menu_item card_paper[] = {{"1.Paper size", card_paper_sizes}};
constexpr menu_item card_copy_defaults[] = {
    {"1.Luminosity", luminosity},
    {"2.Paper setting", card_paper},
};
constexpr menu_item arrangement[] = {
    {"1.Full up&down"}, {"2.Half up&down"}, {"3.Half lef.&rig."}, {"4.A5 length"}};
constexpr menu_item card_copy[] = {
    {"1.Arrangement", arrangement},
    {"2.Luminosity", luminosity},
    {"3.Paper setting", card_paper},
    {"4.Auto Deskew", close_open, menu_sold_in_china},
};

// A bill lies on the flatbed, which takes neither of the last two sizes, Legal and Folio.
constexpr menu_item bill_paper[] = {{"1.Paper size", std::span{copy_paper_sizes}.first(6)}};
constexpr menu_item bill_copy[] = {
    {"1.Luminosity", luminosity},
    {"2.Paper setting", bill_paper},
};

constexpr menu_item copy_setting[] = {
    {"1.Ordinary copy", ordinary_copy},
    {"2.ID card copy", card_copy_defaults},
    {.label = "3.Bill copy", .children = bill_copy, .without = menu_feeder},
};

// --- scanning

constexpr menu_item address_slots[] = {{"01 xxx"}, {"02 xxx"}, {"..."}, {"60 xxx"}};
constexpr menu_item group_slots[] = {{"01 Gxxx"}, {"02 Gxxx"}, {"..."}, {"10 Gxxx"}};
constexpr menu_item email_targets[] = {
    {"1.Email ADD.", address_slots},
    {"2.Group Email", group_slots},
};
constexpr menu_item scan_targets[] = {
    {"1.Scan to PC"},
    {"2.Scan to Email", email_targets, menu_network},
    {"3.Scan to FTP", address_slots, menu_network},
};

constexpr menu_item resolutions[] = {{"1.75dpi"}, {"2.150dpi"}, {"3.300dpi"}, {"4.600dpi"}};
constexpr menu_item scan_colors[] = {{"1.Color"}, {"2.Mono"}, {"3.Grey"}};
constexpr menu_item single_page_formats[] = {{"1.JPEG"}, {"2.TIFF"}, {"3.PDF"}};
constexpr menu_item merge_formats[] = {{"PDF"}};
constexpr menu_item scan_scopes[] = {
    {"1.Full platen"},
    {"2.A4"},
    {"3.A5"},
    {"4.B5"},
    {"5.Letter"},
    {"6.Legal", {}, menu_feeder},
    {"7.Folio", {}, menu_feeder},
};
constexpr menu_item scan_setting[] = {
    {"1.Resolution", resolutions},
    {"2.Scan color", scan_colors},
    {"3.File format", single_page_formats},
    {"4.Scan scope", scan_scopes},
};
constexpr menu_item merge_setting[] = {
    {"1.Resolution", resolutions},
    {"2.Scan color", scan_colors},
    {"3.File format", merge_formats},
    {"4.Scan scope", scan_scopes},
};
constexpr menu_item single_page[] = {
    {"1.Scan to", scan_targets},
    {"2.Scan setting", scan_setting},
};
constexpr menu_item merge_scan[] = {
    {"1.Scan to", scan_targets},
    {"2.Scan setting", merge_setting},
};

// --- the network

constexpr menu_item ipv4[] = {{"1.Auto"}, {"2.Custom"}};
constexpr menu_item wired[] = {
    {"1.IPV4", ipv4},
    {"2.IPV6", close_open},
};
constexpr menu_item wps_success[] = {{"WPS connected"}};
constexpr menu_item wps_failure[] = {{"Connect WPS fail"}};
constexpr menu_item wps[] = {
    {"Linking WPS...", wps_success},
    {"WPS PIN:xxxxxxxx", wps_failure},
};
constexpr menu_item wireless[] = {{"1.WPS PIN Mode", wps}};
// Without Ethernet, only the Chinese chart gives "Wireless conf." the number 1.
constexpr menu_item network_set[] = {
    {"1.Wired config.", wired, menu_ethernet},
    {"2.Wireless conf.", wireless, menu_wifi, menu_in_chinese},
    {"2.Wireless conf.", wireless, menu_wifi | menu_in_chinese | menu_ethernet},
    {"1.Wireless conf.", wireless, menu_wifi | menu_in_chinese, menu_ethernet},
};

constexpr menu_item tcp_ip[] = {
    {"1.IP add.", dotted_number},
    {"2.Sebnet mask", dotted_number},
    {"3.Gateway", dotted_number},
};
constexpr menu_item mac_address[] = {{"xx-xx-xx-xx-xx-xx"}};
constexpr menu_item wifi_status[] = {{"Connected/No WiFi singal"}};
constexpr menu_item wifi_channel[] = {{"xx/No WiFi signal"}};
constexpr menu_item ssid[] = {{"WiFi AP/No WiFi signal"}};
constexpr menu_item wifi_info[] = {
    {"1.MAC add.", mac_address},
    {"2.WiFi status", wifi_status},
    {"3.WiFi channel", wifi_channel},
    {"4.SSID info", ssid},
};
constexpr menu_item network_info[] = {
    {"1.TCP/IP", tcp_ip},
    {"2.WiFi info.", wifi_info, menu_wifi},
};

// --- the system

constexpr menu_item languages[] = {
    {"1.Chinese"}, {"2.English"},  {"3.Italiano"},      {"4.Russian"},
    {"5.French"},  {"6.Spanish"},  {"7.Trad. Chinese"}, {"8.Japanese"},
    {"9.Turkish"}, {"10.Deutsch"}, {"11.Portuguese"},   {"12.Arabic"},
};
constexpr menu_item yes_no[] = {{"1.Yes"}, {"2.No"}};
constexpr menu_item sleep_times[] = {
    {"1. 1min"}, {"2. 5min"}, {"3. 15min"}, {"4. 30min"}, {"5. 60min"}};
constexpr menu_item off_conditions[] = {{"1.NoPrt.Conne."}, {"2.Idle state"}};
constexpr menu_item off_delays[] = {{"1. 2 hrs"}, {"2. 4 hrs"}, {"3. 8 hrs"}, {"4. Always On"}};
constexpr menu_item auto_off[] = {
    {"1.Off cond. cfg.", off_conditions},
    {"2.Off delay cfg.", off_delays},
};
constexpr menu_item system_set[] = {
    {"1.Toner save set", close_open},
    {"2.Language set", languages},
    {"3.Restore set", yes_no},
    {"4.Sleep time set", sleep_times},
    {"5.Auto off set", auto_off, menu_europe},
};

constexpr menu_item printer_paper_sizes[] = {
    {"1.A4"},      {"2.Letter"},  {"3.JIS B5"},       {"4.ISO B5"},
    {"5.A5"},      {"6.A6"},      {"7.Executive"},    {"8.JapanPostcard"},
    {"9.Legal"},   {"10.Folio"},  {"11.NO.10 Env"},   {"12.DL Env"},
    {"13.C5 Env"}, {"14.C6 Env"}, {"15.Monarch Env"}, {"16.Big 16K"},
};
constexpr menu_item printer_paper[] = {
    {"1.Paper size", printer_paper_sizes},
    {"2.Paper type", paper_types},
};

// How page 2's "3.System set" goes on, on page 3.
constexpr menu_item more_system_set[] = {
    {"5.Network set", network_set},
    {"6.Network info.", network_info},
    {"7.Paper setting", printer_paper},
    {"8.Tray Inform", close_open},
    {"9.Update firmware"},
};
constexpr menu_item more_system_set_in_europe[] = {
    {"6.Network set", network_set},
    {"7.Network info.", network_info},
    {"8.Paper setting", printer_paper},
    {"9.Tray Inform", close_open},
    {"10.Update firmware"},
};
constexpr menu_item more_system_set_without_network[] = {
    {"5.Paper setting", printer_paper},
    {"6.Tray Inform", close_open},
    {"7.Update firmware"},
};

// --- reports and versions

constexpr menu_item reports[] = {
    {"1.Prt Demo Page"},
    {"2.Prt Info Page"},
    {"3.Prt Menu Frame"},
    {"4.Prt Menu Set"},
    {"5.Prt NetConf.", {}, menu_network},
    {"6.Prt NW Service", {}, menu_network},
    {"7.Prt Email ADD.", {}, menu_network},
    {"8.Prt Group Mail", {}, menu_network},
    {"9.Prt FTP ADD.", {}, menu_network},
    {"10.Prt WiFi Hots", {}, menu_wifi},
    {"11.Prt WiFi Conf", {}, menu_wifi},
};
constexpr menu_item versions[] = {
    {"1.PNL FW Version", dotted_number},
    {"2.DC FW Version", dotted_number},
};

// --- the pages

constexpr menu_item page_1[] = {{"1.Copy setting", copy_setting}};
constexpr menu_item page_2[] = {
    {"2.Scan setting", scan_setting},
    {"3.System set", system_set},
};
// The rest of "3.System set" comes first, in the second column. Without a network only a feeder's
// English chart has it; that of a flatbed has an empty row in its place.
constexpr menu_item page_3[] = {
    {"", more_system_set, menu_network, menu_europe},
    {"", more_system_set_in_europe, menu_network | menu_europe},
    {"", more_system_set_without_network, menu_feeder, menu_network | menu_in_chinese},
    {.label = "", .without = menu_network | menu_feeder},
    {"4.Info. report", reports},
    {"5.Version info.", versions},
};
constexpr menu_item page_4[] = {{"Ordinary copy", ordinary_copy}};
constexpr menu_item page_5[] = {
    {"ID card copy", card_copy},
    {"Bill copy", bill_copy},
    {"1.Single page", single_page},
    {.label = "2.Merge scan", .children = merge_scan, .without = menu_network},
};
constexpr menu_item page_6[] = {{"2.Merge scan", merge_scan, menu_network}};
constexpr menu_item without_scanner[] = {
    {"1.System set", system_set},
    {"2.Info. report", reports},
    {"3.Version info.", versions},
};

using enum menu_family;
constexpr menu_page pages[menu_page_count] = {
    {1, system, page_1},   {2, system, page_2},   {3, system, page_3},
    {4, function, page_4}, {5, function, page_5}, {6, function, page_6},
};
constexpr menu_page whole_chart = {1, system, without_scanner};

}  // namespace

const menu_page &menu_get_page(int number)
{
    return pages[number - 1];
}

const menu_page &menu_get_whole_chart()
{
    return whole_chart;
}
