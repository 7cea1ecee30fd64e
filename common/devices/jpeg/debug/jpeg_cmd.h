// jpeg_cmd.h: the debug command "jpeg".
#pragma once

// Where the self-test, the PNM parser and decoder_done_cb() save images, if there is such a volume.
constexpr char jpeg_image_folder[] = "/Region1";
// Whether the latter two save any. "jpeg _file" toggles it.
extern bool jpeg_save_images;

// Registers the command.
void register_jpeg_cmd_plugin();
