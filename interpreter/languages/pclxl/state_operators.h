// state_operators.h: the operators that change the graphics state, but for font and matrix.
#pragma once

// graphics_state.cpp
void doPushGS();
void doPopGS();
void doSetDefaultGS();
void doSetROP();
void doSetSourceTxMode();
void doSetPaintTxMode();
void doSetFillMode();
void doSetClipMode();
void doSetPenWidth();
void doSetLineCap();
void doSetLineJoin();
void doSetMiterLimit();
void doSetLineDash();

// color.cpp
void doSetColorSpace();
void doSetBrushSource();
void doSetPenSource();

// halftone.cpp
void doSetHalftoneMethod();
void doSetAdaptiveHalftoning();
void doSetNeutralAxis();
void doSetColorTreatment();
void doSetColorTrapping();
