// jux_parser.h: starts the page-description interpreter inside the firmware.
#pragma once

void jux_parser_init();
