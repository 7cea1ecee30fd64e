// images.h: the operators of PCL XL's raster images.
#pragma once

void doBeginImage();
void doReadImage();
void doEndImage();

// Drops the image that is open, if there is one.
void XLimageRelease();
