#include "interpreter/graphics/device/matrix.h"

#include <cmath>
#include <numbers>

#include "interpreter/graphics/device/state.h"

namespace {

constexpr float radians_per_degree = PDI_RADIANS_PER_DEGREE;
constexpr double degrees_per_radian = 180 / std::numbers::pi;
constexpr double epsilon = 0.00001;
constexpr double snaps_from = 0.9998, snaps_to = 1.0002;
constexpr double least_height = 0.01;  // of the image of the y axis, across that of the x axis
constexpr double most_skew_degrees = 89.9;
constexpr std::int32_t above_all_stamps = std::numeric_limits<std::int32_t>::max();

template <class T>
T times(T a, T b)
{
    return a == 0 || b == 0 ? T(0) : a * b;
}

template <class T>
PDIpointOf<T> map_delta(const PDImatrixOf<T> &m, PDIpointOf<T> p)
{
    return {times(m.a, p.x) + times(m.c, p.y), times(m.b, p.x) + times(m.d, p.y)};
}

template <class T>
PDIpointOf<T> map_point(const PDImatrixOf<T> &m, PDIpointOf<T> p)
{
    return map_delta(m, p) + PDIpointOf<T>{m.tx, m.ty};
}

// Stamps count down, and skip 0.
std::int32_t fresh_stamp(PDIstate *state)
{
    std::int32_t &stamp = state->transform.matrixStamp;
    stamp = (stamp > 1 ? stamp : above_all_stamps) - 1;
    return stamp;
}

PDImatrix stamped(PDIstate *state, PDImatrix m)
{
    m.stamp = fresh_stamp(state);
    return m;
}

template <class T>
PDImatrixOf<T> concat(PDIstate *state, const PDImatrixOf<T> &second, const PDImatrixOf<T> &first)
{
    auto [a, b] = map_delta(second, {first.a, first.b});
    auto [c, d] = map_delta(second, {first.c, first.d});
    auto [tx, ty] = map_point(second, {first.tx, first.ty});
    return {a, b, c, d, tx, ty, fresh_stamp(state)};
}

template <class T>
PDIresult invert(PDImatrixOf<T> m, PDImatrixOf<T> &inverse)
{
    T determinant = m.d * m.a - m.b * m.c;
    if (determinant == 0)
        return PDI_SINGULAR;
    inverse.a = m.d / determinant;
    inverse.b = -m.b / determinant;
    inverse.c = -m.c / determinant;
    inverse.d = m.a / determinant;
    inverse.tx = -(m.tx * inverse.a + m.ty * inverse.c);
    inverse.ty = -(m.tx * inverse.b + m.ty * inverse.d);
    return PDI_OK;
}

template <class To, class From>
PDImatrixOf<To> convert(const PDImatrixOf<From> &m)
{
    return {To(m.a), To(m.b), To(m.c), To(m.d), To(m.tx), To(m.ty), m.stamp};
}

PDIresult inverse_for(const PDIstate *state, const PDImatrix *m, PDImatrix &inverse)
{
    if (m)
        return matrixInvert(*m, inverse);
    inverse = state->transform.inverseCTM;
    return state->transform.inverseStatus;
}

bool is_tiny(double value)
{
    return std::abs(value) < epsilon;
}

}  // namespace

PDImatrix matrixRotate(float degrees)
{
    constexpr PDImatrix quarter_turns[] = {
        {1, 0, 0, 1}, {0, -1, 1, 0}, {-1, 0, 0, -1}, {0, 1, -1, 0}};
    if (std::abs(degrees) <= 360 && std::fmod(degrees, 90.0f) == 0)
        return quarter_turns[PDIturns(static_cast<int>(degrees) / 90)];
    return matrixRotateAny(-degrees);
}

PDImatrix matrixRotateAny(float degrees)
{
    float cosine = std::cos(degrees * radians_per_degree);
    float sine = std::sin(degrees * radians_per_degree);
    return {cosine, sine, -sine, cosine};
}

PDIdmatrix matrixToDouble(const PDImatrix &m)
{
    return convert<double>(m);
}

PDImatrix matrixFromDouble(const PDIdmatrix &m)
{
    return convert<float>(m);
}

PDImatrix matrixConcat(PDIstate *state, const PDImatrix &second, const PDImatrix &first)
{
    return concat(state, second, first);
}

PDIdmatrix matrixConcatDouble(PDIstate *state, const PDIdmatrix &second, const PDIdmatrix &first)
{
    return concat(state, second, first);
}

PDIresult matrixInvert(const PDImatrix &m, PDImatrix &inverse)
{
    return invert(m, inverse);
}

PDIresult matrixInvertDouble(const PDIdmatrix &m, PDIdmatrix &inverse)
{
    return invert(m, inverse);
}

PDIpoint matrixTransformPoint(const PDImatrix &m, PDIpoint point)
{
    return map_point(m, point);
}

PDIdpoint matrixTransformPoint(const PDIdmatrix &m, PDIdpoint point)
{
    return map_point(m, point);
}

PDIpoint matrixTransformDistance(const PDImatrix &m, PDIpoint delta)
{
    return map_delta(m, delta);
}

PDIdpoint matrixTransformDistance(const PDIdmatrix &m, PDIdpoint delta)
{
    return map_delta(m, delta);
}

void matrixSnapUnit(PDImatrix &m)
{
    for (float *value : {&m.a, &m.b, &m.c, &m.d})
        if (double size = std::abs(*value); size > snaps_from && size < snaps_to)
            *value = std::copysign(1.0f, *value);
}

PDIresult matrixCheckSkew(const PDImatrix &m)
{
    double a = m.a, b = m.b, c = m.c, d = m.d;
    if (is_tiny(b) && is_tiny(c)) {
        if (is_tiny(a) || is_tiny(d))
            return PDI_SINGULAR;
        if ((a > 0) == (d > 0))
            return PDI_OK;
    }
    if (is_tiny(a * d - b * c))
        return PDI_SINGULAR;

    double length = std::sqrt(a * a + b * b);
    double cosine = a / length, sine = b / length;
    if (is_tiny(sine) || is_tiny(cosine))
        return PDI_OK;
    // The image of the y axis, as in matrixDecompose(). `across` is d * cosine - c * sine there.
    // This form of it rounds differently, which can decide about matrices at the limits below.
    double along = c * cosine + d * sine;
    double across = (along * cosine - c) / sine;
    if (std::abs(across) < least_height)
        return PDI_SINGULAR;
    double skew = std::atan(along / across) * degrees_per_radian;
    return std::abs(skew) > most_skew_degrees ? PDI_SINGULAR : PDI_OK;
}

PDImatrixParts matrixDecompose(const PDImatrix &m)
{
    double a = m.a, b = m.b, c = m.c, d = m.d;
    if (is_tiny(b) && is_tiny(c) && a > 0 && d > 0)
        return {.xScale = a, .yScale = d, .cosine = 1};
    if (is_tiny(b) && is_tiny(c) && a < 0 && d < 0)
        return {.xScale = -a, .yScale = -d, .angle = 180, .cosine = -1};

    PDImatrixParts parts{.xScale = std::sqrt(a * a + b * b), .cosine = 1};
    if (parts.xScale != 0) {
        parts.cosine = a / parts.xScale;
        parts.sine = b / parts.xScale;
    }
    parts.angle = std::acos(parts.cosine) * degrees_per_radian;
    if (parts.sine > 0)
        parts.angle = 360 - parts.angle;

    // The image of the y axis, along and across the image of the x axis.
    double along = c * parts.cosine + d * parts.sine;
    parts.yScale = d * parts.cosine - c * parts.sine;
    if (parts.yScale != 0)
        parts.skew = std::atan(along / parts.yScale) * degrees_per_radian;
    return parts;
}

void ctmInit(PDIstate *state)
{
    state->transform.matrixStamp = above_all_stamps;
    ctmResetToDevice(state);
}

void ctmResetToDevice(PDIstate *state)
{
    ctmSet(state, stamped(state, state->CurrentDevice.baseMatrix));
}

PDIresult ctmSet(PDIstate *state, const PDImatrix &m, const PDImatrix *inverse)
{
    PDItransform &transform = state->transform;
    transform.CTM = m;
    if (inverse)
        transform.inverseCTM = *inverse;
    transform.inverseStatus = inverse ? PDI_OK : matrixInvert(m, transform.inverseCTM);
    return transform.inverseStatus;
}

PDIresult ctmSetDouble(PDIstate *state, const PDIdmatrix &m, const PDIdmatrix *inverse)
{
    PDItransform &transform = state->transform;
    PDIdmatrix computed;
    transform.CTM = matrixFromDouble(m);
    transform.inverseStatus = inverse ? PDI_OK : matrixInvertDouble(m, computed);
    transform.inverseCTM = matrixFromDouble(inverse ? *inverse : computed);
    return transform.inverseStatus;
}

PDImatrix ctmGet(const PDIstate *state)
{
    return state->transform.CTM;
}

PDImatrix ctmGetInverse(const PDIstate *state)
{
    return state->transform.inverseCTM;
}

PDImatrix ctmGetStamped(PDIstate *state)
{
    return stamped(state, ctmGet(state));
}

PDImatrix ctmGetInverseStamped(PDIstate *state)
{
    return stamped(state, ctmGetInverse(state));
}

PDIdmatrix ctmGetDouble(const PDIstate *state)
{
    return matrixToDouble(ctmGet(state));
}

PDIdmatrix ctmGetInverseDouble(const PDIstate *state)
{
    return matrixToDouble(ctmGetInverse(state));
}

// Both stamp the product again after matrixConcat(): snapping changes its value, and each change of
// the CTM counts two stamps, snapped or not.
PDIresult ctmConcatMatrix(PDIstate *state, const PDImatrix &m)
{
    return ctmSet(state, stamped(state, matrixConcat(state, ctmGet(state), m)));
}

PDIresult ctmConcatSnapped(PDIstate *state, const PDImatrix &m)
{
    PDImatrix product = matrixConcat(state, ctmGet(state), m);
    matrixSnapUnit(product);
    return ctmSet(state, stamped(state, product));
}

PDIresult ctmScale(PDIstate *state, float sx, float sy)
{
    return ctmConcatMatrix(state, matrixScale(sx, sy));
}

PDIresult ctmTranslate(PDIstate *state, float tx, float ty)
{
    return ctmConcatMatrix(state, matrixTranslate(tx, ty));
}

PDIresult ctmRotate(PDIstate *state, float degrees)
{
    return ctmConcatMatrix(state, matrixRotate(degrees));
}

PDIresult ctmRotateAny(PDIstate *state, float degrees)
{
    return ctmConcatMatrix(state, matrixRotateAny(degrees));
}

PDIpoint ctmTransformPoint(const PDIstate *state, PDIpoint point)
{
    return map_point(state->transform.CTM, point);
}

PDIpoint ctmTransformDelta(const PDIstate *state, PDIpoint delta)
{
    return map_delta(state->transform.CTM, delta);
}

PDIdpoint ctmTransformPointDouble(const PDIstate *state, PDIdpoint point)
{
    return map_point(ctmGetDouble(state), point);
}

PDIdpoint ctmTransformDeltaDouble(const PDIstate *state, PDIdpoint delta)
{
    return map_delta(ctmGetDouble(state), delta);
}

PDIpoint ctmTransformPointViaDouble(const PDIstate *state, PDIpoint point)
{
    auto [x, y] = ctmTransformPointDouble(state, {point.x, point.y});
    return {static_cast<float>(x), static_cast<float>(y)};
}

PDIresult ctmInverseTransformPoint(const PDIstate *state, PDIpoint &point, const PDImatrix *m)
{
    PDImatrix inverse;
    if (PDIresult error = inverse_for(state, m, inverse))
        return error;
    point = map_point(inverse, point);
    return PDI_OK;
}

PDIresult ctmInverseTransformDelta(const PDIstate *state, PDIpoint &delta, const PDImatrix *m)
{
    PDImatrix inverse;
    if (PDIresult error = inverse_for(state, m, inverse))
        return error;
    delta = map_delta(inverse, delta);
    return PDI_OK;
}

PDIresult ctmCheckFinite(const PDIstate *state)
{
    const PDImatrix &m = state->transform.CTM;
    for (float value : {m.a, m.b, m.c, m.d, m.tx, m.ty})
        if (!std::isfinite(value))
            return PDI_SINGULAR;
    return PDI_OK;
}

PDIresult ctmInverseStatus(const PDIstate *state)
{
    return state->transform.inverseStatus;
}
