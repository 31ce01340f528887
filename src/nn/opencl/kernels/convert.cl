// Between the caller's type and the tensors'.

#if defined(OP_uchar2dt)
__kernel void KERNEL(__global const uchar* restrict in, PITCHES(in), OUTPUT(out), PITCHES(out), WORK) {
    EACH_ELEMENT(out, value = in[z * inSlice + y * inRow + x];)
}

#elif defined(OP_dt2uchar)
// Below 0 is 0, above 255 is 255, and fractions go to the nearest.
__kernel void KERNEL(INPUT(in), PITCHES(in), __global uchar* restrict out, PITCHES(out), WORK) {
#undef PUT
#define PUT(t, x, y, z, v)                                                                         \
    for (int k = 0; k < LANES && (x) + k < workW; ++k) {                                           \
        (t)[(z) * t##Slice + (y) * t##Row + (x) + k] = convert_uchar_sat_rte((v)[k]);              \
    }
    EACH_ELEMENT(out, value = GET(in, x, y, z);)
}

#elif defined(OP_float2half) || defined(OP_half2float)
// Images convert by themselves.
#ifdef IMAGE
__kernel void KERNEL(INPUT(in), PITCHES(in), OUTPUT(out), PITCHES(out), WORK) {
    EACH_ELEMENT(out, value = GET(in, x, y, z);)
}
#elif defined(OP_float2half)
__kernel void KERNEL(__global const float* restrict in, PITCHES(in), OUTPUT(out), PITCHES(out), WORK) {
    EACH_ELEMENT(out, value = in[z * inSlice + y * inRow + x];)
}
#else
#undef SAVE
#define SAVE(t, i, value) (t)[i] = (value)
__kernel void KERNEL(INPUT(in), PITCHES(in), __global float* restrict out, PITCHES(out), WORK) {
    EACH_ELEMENT(out, value = GET(in, x, y, z);)
}
#endif
#endif
