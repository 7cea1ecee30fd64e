// jpeg_cmd.h: the debug command "jpeg".
#pragma once

// Where the self-test and the PNM parser leave their files, if there is such a volume.
constexpr char jpeg_image_folder[] = "/Region1";
// Whether the PNM parser leaves any. "jpeg _file" toggles it.
extern bool jpeg_save_images;

// Registers the command.
void register_jpeg_cmd_plugin();
