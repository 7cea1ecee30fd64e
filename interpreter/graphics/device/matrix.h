// matrix.h: affine matrices, and the current transformation matrix (CTM) of a state.
//
//     x' = a x + c y + tx
//     y' = b x + d y + ty
//
// The CTM maps user space to device space. A zero coefficient contributes exactly +0, so it never
// turns an infinite coordinate into NaN.
#pragma once

#include <cstdint>

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/graphics/device/result.h"

struct PDIstate;

template <class T>
struct PDImatrixOf {
    T a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;

    // Matrices with the same non-zero stamp are copies of one value. For caches; none uses it now.
    std::int32_t stamp = 0;
};

using PDImatrix = PDImatrixOf<float>;
using PDIdmatrix = PDImatrixOf<double>;

constexpr PDImatrix matrixIdentity()
{
    return {};
}
constexpr PDImatrix matrixScale(float sx, float sy)
{
    return {.a = sx, .d = sy};
}
constexpr PDImatrix matrixTranslate(float tx, float ty)
{
    return {.tx = tx, .ty = ty};
}

// (cos, -sin, sin, cos): counter-clockwise where y grows downward. Exact for multiples of 90
// degrees from -360 to 360.
PDImatrix matrixRotate(float degrees);

// (cos, sin, -sin, cos): the other way round, and never exact.
PDImatrix matrixRotateAny(float degrees);

PDIdmatrix matrixToDouble(const PDImatrix &m);
PDImatrix matrixFromDouble(const PDIdmatrix &m);

// `first` is applied first, then `second`. The product has a fresh stamp.
PDImatrix matrixConcat(PDIstate *state, const PDImatrix &second, const PDImatrix &first);
PDIdmatrix matrixConcatDouble(PDIstate *state, const PDIdmatrix &second, const PDIdmatrix &first);

// PDI_SINGULAR, with `inverse` unchanged, when the determinant is exactly 0.
PDIresult matrixInvert(const PDImatrix &m, PDImatrix &inverse);
PDIresult matrixInvertDouble(const PDIdmatrix &m, PDIdmatrix &inverse);

PDIpoint matrixTransformPoint(const PDImatrix &m, PDIpoint point);
PDIdpoint matrixTransformPoint(const PDIdmatrix &m, PDIdpoint point);
PDIpoint matrixTransformDistance(const PDImatrix &m, PDIpoint delta);
PDIdpoint matrixTransformDistance(const PDIdmatrix &m, PDIdpoint delta);

// Makes coefficients within 0.0002 of 1 or -1 exactly that.
void matrixSnapUnit(PDImatrix &m);

// PDI_SINGULAR when the matrix is degenerate, or skews by nearly 90 degrees.
PDIresult matrixCheckSkew(const PDImatrix &m);

struct PDImatrixParts {
    double xScale, yScale;
    double angle;  // degrees, 0 to 360, as matrixRotate() takes them
    double skew;   // degrees
    double cosine, sine;
};

PDImatrixParts matrixDecompose(const PDImatrix &m);

// The matrices of a state.
struct PDItransform {
    PDImatrix CTM;
    PDImatrix inverseCTM;  // valid while inverseStatus is PDI_OK
    std::int32_t matrixStamp = 0;
    PDIresult inverseStatus = PDI_OK;
};

void ctmInit(PDIstate *state);           // restarts the stamps, too
void ctmResetToDevice(PDIstate *state);  // to the base matrix of the output device

// These return the status of the inverse, which is computed unless it is given. A singular matrix
// is stored all the same; only inverse transforms fail then.
PDIresult ctmSet(PDIstate *state, const PDImatrix &m, const PDImatrix *inverse = nullptr);
PDIresult ctmSetDouble(PDIstate *state, const PDIdmatrix &m, const PDIdmatrix *inverse = nullptr);

PDImatrix ctmGet(const PDIstate *state);
PDImatrix ctmGetInverse(const PDIstate *state);
PDImatrix ctmGetStamped(PDIstate *state);  // a copy with a fresh stamp, for callers that change it
PDImatrix ctmGetInverseStamped(PDIstate *state);
PDIdmatrix ctmGetDouble(const PDIstate *state);
PDIdmatrix ctmGetInverseDouble(const PDIstate *state);

// These apply their matrix before the CTM, and return the new inverse status.
PDIresult ctmConcatMatrix(PDIstate *state, const PDImatrix &m);
PDIresult ctmConcatSnapped(PDIstate *state, const PDImatrix &m);  // with matrixSnapUnit()
PDIresult ctmScale(PDIstate *state, float sx, float sy);
PDIresult ctmTranslate(PDIstate *state, float tx, float ty);
PDIresult ctmRotate(PDIstate *state, float degrees);
PDIresult ctmRotateAny(PDIstate *state, float degrees);

// User space to device space.
PDIpoint ctmTransformPoint(const PDIstate *state, PDIpoint point);
PDIpoint ctmTransformDelta(const PDIstate *state, PDIpoint delta);
PDIdpoint ctmTransformPointDouble(const PDIstate *state, PDIdpoint point);
PDIdpoint ctmTransformDeltaDouble(const PDIstate *state, PDIdpoint delta);
PDIpoint ctmTransformPointViaDouble(const PDIstate *state, PDIpoint point);

// Device space to user space in place, by the inverse of `m` or else of the CTM. PDI_SINGULAR
// leaves the value as it is.
PDIresult ctmInverseTransformPoint(const PDIstate *state, PDIpoint &point,
                                   const PDImatrix *m = nullptr);
PDIresult ctmInverseTransformDelta(const PDIstate *state, PDIpoint &delta,
                                   const PDImatrix *m = nullptr);

PDIresult ctmCheckFinite(const PDIstate *state);  // PDI_SINGULAR for an infinity or NaN
PDIresult ctmInverseStatus(const PDIstate *state);
