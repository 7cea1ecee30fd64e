// menu_tree.h: the control panel's menus, as the pages of the menu structure report show them.
//
// There is one tree for all models. An item says which models have it.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

// What decides the content of a page. A model is the set of those that hold.
enum menu_feature : std::uint16_t {
    menu_feeder = 1 << 0,
    menu_ethernet = 1 << 1,
    menu_wifi = 1 << 2,
    menu_network = 1 << 3,  // Ethernet or Wi-Fi
    menu_europe = 1 << 4,
    menu_sold_in_china = 1 << 5,
    menu_in_chinese = 1 << 6,
};
using menu_model = unsigned;

enum class menu_item_kind : std::uint8_t { text, level_icon, zoom_range };

struct menu_item {
    // With its number. An item without a label takes its place in the grid, and draws nothing.
    std::string_view label;
    std::span<const menu_item> children = {};
    menu_model with = 0;     // shown on models that have all of these,
    menu_model without = 0;  // and none of these
    menu_item_kind kind = menu_item_kind::text;

    constexpr bool is_shown(menu_model model) const
    {
        return (model & with) == with && (model & without) == 0;
    }
};

enum class menu_family : std::uint8_t { system, function };

struct menu_page {
    int number;
    menu_family family;
    std::span<const menu_item> items;
};

// Pages 1 to 6. The last has nothing to show on a model without a network.
constexpr int menu_page_count = 6;
const menu_page &menu_get_page(int number);
// The only page of a model without a scanner.
const menu_page &menu_get_whole_chart();
