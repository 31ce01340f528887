// Functions of single elements.

#if defined(OP_sigmoid)
#define FUNCTION(v) (1 / (1 + exp(-(v))))
#elif defined(OP_tanh)
#define FUNCTION(v) tanh(v)
#elif defined(OP_softplus)
// Far out both are the same, and the exponential would overflow.
#define FUNCTION(v) ((v) > 80 ? (v) : log(1 + exp(v)))
#elif defined(OP_hardswish)
#define FUNCTION(v) ((v) * fmin(fmax((v) + 3, 0.0f), 6.0f) / 6)
#endif

#ifdef FUNCTION
__kernel void KERNEL(INPUT(in), PITCHES(in), OUTPUT(out), PITCHES(out), WORK) {
    EACH_ELEMENT(out, const float v = GET(in, x, y, z); value = FUNCTION(v);)
}
#endif

#ifdef OP_relu
__kernel void KERNEL(INPUT(in), PITCHES(in), OUTPUT(out), PITCHES(out), PLANE_SIZES(out), float most, VECTOR(slopes),
                     WORK) {
    EACH_ELEMENT(out, const float v = GET(in, x, y, z); value = fmin(v >= 0 ? v : v * AT(slopes, c), most);)
}
#endif

#ifdef OP_clamp
__kernel void KERNEL(INPUT(in), PITCHES(in), OUTPUT(out), PITCHES(out), VECTOR(upper), VECTOR(lower), WORK) {
    EACH_ELEMENT(out, value = fmax(fmin(GET(in, x, y, z), AT(upper, c)), AT(lower, c));)
}
#endif

#ifdef OP_scale
__kernel void KERNEL(INPUT(in), PITCHES(in), OUTPUT(out), PITCHES(out), VECTOR(factors), VECTOR(offsets), ACTIVATION,
                     WORK) {
    EACH_ELEMENT(out, const float v = GET(in, x, y, z) * AT(factors, c) + AT(offsets, c); value = ACTIVATE(v, c);)
}
#endif

#ifdef OP_gman
// A sum of hinges for each channel.
__kernel void KERNEL(INPUT(in), PITCHES(in), OUTPUT(out), PITCHES(out), VECTOR(slopes), VECTOR(points), int hinges,
                     WORK) {
    const int count = hinges > 0 ? hinges : 16;
    EACH_ELEMENT(out, const float v = GET(in, x, y, z); for (int k = c * count; k < (c + 1) * count; ++k) {
        value += AT(slopes, k) * fmax(v - AT(points, k), 0.0f);
    })
}
#endif

#ifdef OP_equal_select
__kernel void KERNEL(INPUT(a), PITCHES(a), INPUT(b), PITCHES(b), INPUT(same), PITCHES(same), OUTPUT(out), PITCHES(out),
                     WORK) {
    EACH_ELEMENT(out, const float v = GET(a, x, y, z); value = v == GET(b, x, y, z) ? v : 0;)
}
#endif

#ifdef OP_max_select
// 1 in the channels that hold the greatest value of their position.
__kernel void KERNEL(INPUT(in), PITCHES(in), OUTPUT(out), PITCHES(out), WORK) {
    EACH_ELEMENT(out, const float v = GET(in, x, y, z); value = 1; for (int k = 0; k < workC; ++k) {
        if (GET(in, x, y, (n * workC + k) * workD + d) > v) value = 0;
    })
}
#endif
