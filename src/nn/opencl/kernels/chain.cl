// Two tensors into one, and one into two.

#if defined(OP_eltwise_matrix_matrix) || defined(OP_eltwise_matrix_vector) || defined(OP_eltwise_matrix_scalar)
#if defined(OP_eltwise_matrix_matrix)
// Where one has fewer channels, each serves several of the output.
#define SECOND GET(b, x, y, (n * bC + c / (workC / bC)) * workD + d)
#elif defined(OP_eltwise_matrix_vector)
#define SECOND GET(b, 0, 0, c)
#else
#define SECOND GET(b, 0, 0, 0)
#endif

float LOCAL(combine)(int operation, float a, float b) {
    switch (operation) {
        case 1: return a + b;
        case 2: return fmax(a, b);
        case 4: return fmin(a, b);
        case 5: return a - b;
        case 6: return a / b;
        default: return a * b;
    }
}

__kernel void KERNEL(INPUT(a), VOLUME_SIZES(a), PITCHES(a), INPUT(b), VOLUME_SIZES(b), PITCHES(b), OUTPUT(out),
                     VOLUME_SIZES(out), PITCHES(out), ACTIVATION, int swapped, int operation, WORK) {
    EACH_ELEMENT(out, const float first = GET(a, x, y, (n * aC + c / (workC / aC)) * workD + d);
                 const float second = SECOND;
                 const float v = swapped ? LOCAL(combine)(operation, second, first)
                                         : LOCAL(combine)(operation, first, second);
                 value = ACTIVATE(v, c);)
}
#undef SECOND
#endif

#ifdef OP_concat_axis_c
// Of every `unit` planes the first aC come from a.
__kernel void KERNEL(INPUT(a), PLANE_SIZES(a), PITCHES(a), INPUT(b), PITCHES(b), OUTPUT(out), PITCHES(out), ACTIVATION,
                     int unit, WORK) {
    EACH_ELEMENT(out, const int whole = z / unit; const int part = z % unit;
                 const float v = part < aC ? GET(a, x, y, whole * aC + part)
                                           : GET(b, x, y, whole * (unit - aC) + part - aC);
                 value = ACTIVATE(v, c);)
}
#endif

#ifdef OP_concat_axis_h
__kernel void KERNEL(INPUT(a), PLANE_SIZES(a), PITCHES(a), INPUT(b), PITCHES(b), OUTPUT(out), PITCHES(out), ACTIVATION,
                     int unit, WORK) {
    EACH_ELEMENT(out, const float v = y < aH ? GET(a, x, y, z) : GET(b, x, y - aH, z); value = ACTIVATE(v, c);)
}
#endif

#ifdef OP_shuffle_channel_concat
// Channels of both alternate.
__kernel void KERNEL(INPUT(a), PITCHES(a), INPUT(b), PITCHES(b), OUTPUT(out), PITCHES(out), ACTIVATION, int unit,
                     WORK) {
    EACH_ELEMENT(out, const int from = (n * (workC / 2) + c / 2) * workD + d;
                 const float v = c % 2 == 0 ? GET(a, x, y, from) : GET(b, x, y, from); value = ACTIVATE(v, c);)
}
#endif

#ifdef OP_slice_axis_c
// Of every `unit` planes the first `split` go to one output, the others to the next.
__kernel void KERNEL(INPUT(in), PITCHES(in), OUTPUT(first), PITCHES(first), OUTPUT(rest), PITCHES(rest), int split,
                     int unit, WORK) {
    const int z = get_global_id(2), whole = z / unit, part = z % unit;
    for (int y = get_global_id(1) * UNIT_H; y < min((int)(get_global_id(1) + 1) * UNIT_H, workH); ++y) {
        for (int x = get_global_id(0) * UNIT_W; x < min((int)(get_global_id(0) + 1) * UNIT_W, workW); x += LANES) {
            float pixel[LANES];
            for (int i = 0; i < LANES; ++i) pixel[i] = GET(in, x + i, y, z);
            if (part < split) {
                PUT(first, x, y, whole * split + part, pixel);
            } else {
                PUT(rest, x, y, whole * (unit - split) + part - split, pixel);
            }
        }
    }
}
#endif
