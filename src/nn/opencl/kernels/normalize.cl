// Elements that depend on their whole channel or position.

#ifdef OP_instance_norm_step0
// Mean and variance of a set of planes, by one work group. The items' sums meet in local memory.
float LOCAL(total)(__local float* parts, float part) {
    const int i = get_local_id(0);
    barrier(CLK_LOCAL_MEM_FENCE);
    parts[i] = part;
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int step = get_local_size(0) / 2; step > 0; step /= 2) {
        if (i < step) parts[i] += parts[i + step];
        barrier(CLK_LOCAL_MEM_FENCE);
    }
    return parts[0];
}

__kernel void KERNEL(INPUT(in), int inW, int inH, PITCHES(in), __global REAL* mean, PITCHES(mean),
                     __global REAL* variance, PITCHES(variance), int planes, float epsilon, WORK) {
    __local float parts[256];
    const int set = get_global_id(1), count = planes * inH * inW;
    float sum = 0;
    for (int i = get_local_id(0); i < count; i += get_local_size(0)) {
        sum += GET(in, i % inW, i / inW % inH, set * planes + i / inW / inH);
    }
    const float middle = LOCAL(total)(parts, sum) / count;
    sum = 0;
    for (int i = get_local_id(0); i < count; i += get_local_size(0)) {
        const float v = GET(in, i % inW, i / inW % inH, set * planes + i / inW / inH) - middle;
        sum += v * v;
    }
    sum = LOCAL(total)(parts, sum);
    if (get_local_id(0) == 0) {
        SAVE(mean, set, middle);
        SAVE(variance, set, sum / count + epsilon);
    }
}
#endif

#ifdef OP_instance_norm_step1
__kernel void KERNEL(INPUT(in), PITCHES(in), OUTPUT(out), int outD, PITCHES(out), VECTOR(mean), VECTOR(variance),
                     VECTOR(factors), VECTOR(offsets), ACTIVATION, int planes, WORK) {
    EACH_ELEMENT(out, const int set = z / planes;
                 const float v = (GET(in, x, y, z) - LOAD(mean, set)) / sqrt(LOAD(variance, set)) * AT(factors, c) +
                                 AT(offsets, c);
                 value = ACTIVATE(v, c);)
}
#endif

#ifdef OP_max_select_norm_step0
// Shares of a position's greatest value; small ones become 0.
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PLANE_SIZES(out), PITCHES(out),
                     float threshold, float epsilon, WORK) {
    EACH_ELEMENT(out, float greatest = -MAXFLOAT; for (int k = 0; k < workC; ++k) {
        greatest = fmax(greatest, GET(in, x, y, (n * workC + k) * workD + d));
    } const float share = GET(in, x, y, z) / (greatest + epsilon);
                 value = share <= threshold ? 0 : share;)
}
#endif

#ifdef OP_max_select_norm_step1
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PLANE_SIZES(out), PITCHES(out),
                     float epsilon, WORK) {
    EACH_ELEMENT(out, float sum = epsilon;
                 for (int k = 0; k < workC; ++k) sum += GET(in, x, y, (n * workC + k) * workD + d);
                 value = GET(in, x, y, z) / sum;)
}
#endif

#if defined(OP_softmax_axis_c) || defined(OP_softmax_axis_h) || defined(OP_softmax_axis_w)
#if defined(OP_softmax_axis_c)
#define COUNT workC
#define AT_STEP(k) GET(in, x, y, (n * workC + (k)) * workD + d)
#elif defined(OP_softmax_axis_h)
#define COUNT workH
#define AT_STEP(k) GET(in, x, k, z)
#else
#define COUNT workW
#define AT_STEP(k) GET(in, k, y, z)
#endif
__kernel void KERNEL(INPUT(in), VOLUME_SIZES(in), PITCHES(in), OUTPUT(out), VOLUME_SIZES(out), PITCHES(out), WORK) {
    EACH_ELEMENT(out, float greatest = -MAXFLOAT; float sum = 0;
                 for (int k = 0; k < COUNT; ++k) greatest = fmax(greatest, AT_STEP(k));
                 for (int k = 0; k < COUNT; ++k) sum += exp(AT_STEP(k) - greatest);
                 value = exp(GET(in, x, y, z) - greatest) / sum;)
}
#undef COUNT
#undef AT_STEP
#endif
