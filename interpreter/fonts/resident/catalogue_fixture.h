// catalogue_fixture.h: places of fonts in the catalogue (FRSresidentFonts), for tests.
#pragma once

enum catalogue_place {
    cg_times = 0,
    courier = 23,
    times_new = 39,
    symbol = 43,
    wingdings = 44,
    dingbats = 79,
    david = 80,
    naskh = 87,
    last_font = 92,
};
