// arcs.h: arcs and circles, which HP-GL/2 draws as chords of a given angle.
//
// Everything is in user units. Angles are degrees, counter-clockwise from the x axis.
#pragma once

#include "interpreter/graphics/device/geometry.h"

constexpr float GL_DEFAULT_CHORD = 5;

float GLangleOf(PDIpoint direction);
PDIpoint GLpointOnCircle(PDIpoint center, float radius, double angle);

// From the pen, which is on the circle at the angle `start`. A `chord` of 0 is the default angle.
// On small circles, chords up to that angle may become longer ones.
void GLarcSegments(PDIpoint center, float sweep, float start, float radius, float chord);

// From the pen round the centre, with any chord angle that a job may give; here 0 is one degree.
void GLarcCenter(PDIpoint center, float sweep, float chord);
