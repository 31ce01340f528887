// Products with matrices.

#ifdef OP_inner_product
// A work group has UNIT_H outputs; each item sums a part of the products.
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PITCHES(out), WEIGHTS(weights), VECTOR(bias),
                     ACTIVATION, int outW, int outH, WORK) {
    __local float parts[64];
    const int item = get_local_id(0), n = get_global_id(2), pitch = (inW + 3) / 4 * 4;
    for (int o = get_global_id(1) * UNIT_H; o < min((int)(get_global_id(1) + 1) * UNIT_H, workH); ++o) {
        float sum = 0;
        for (int i = item; i < inC * inH * inW; i += get_local_size(0)) {
            const int x = i % inW, y = i / inW % inH, c = i / inW / inH;
            sum += GET(in, x, y, n * inC + c) * WEIGHT(weights, c * weightsRow + y * pitch + x, o);
        }
        barrier(CLK_LOCAL_MEM_FENCE);
        parts[item] = sum;
        barrier(CLK_LOCAL_MEM_FENCE);
        if (item > 0) continue;
        for (int i = 1; i < get_local_size(0); ++i) sum += parts[i];
        const int plane = o / outW / outH;
        const float v = sum + AT(bias, o);
        float pixel[LANES] = {ACTIVATE(v, plane)};
        PUT(out, o % outW, o / outW % outH, n * (workH / outW / outH) + plane, pixel);
    }
}
#endif

#ifdef OP_matmul_axis_c
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PITCHES(out), WEIGHTS(weights), VECTOR(bias),
                     ACTIVATION, int outW, int outH, WORK) {
    EACH_ELEMENT(out, float sum = AT(bias, c); const int i = y * workW + x; for (int k = 0; k < inC; ++k) {
        sum += GET(in, i % inW, i / inW, n * inC + k) * WEIGHT(weights, k, c);
    } value = ACTIVATE(sum, c);)
}
#endif

#ifdef OP_matmul_axis_w
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PITCHES(out), WEIGHTS(weights), VECTOR(bias),
                     ACTIVATION, int outW, int outH, WORK) {
    EACH_ELEMENT(out, float sum = AT(bias, x);
                 for (int k = 0; k < inW; ++k) sum += GET(in, k, y, z) * WEIGHT(weights, k, x);
                 value = ACTIVATE(sum, c);)
}
#endif

// A recurrent layer. Gates: input, forget, cell, output.
#ifdef OP_lstm_step0
// What the inputs add to the gates, for all steps at once.
__kernel void KERNEL(INPUT(in), int inW, PITCHES(in), OUTPUT(sums), int units, PITCHES(sums), WEIGHTS(weights),
                     VECTOR(bias), WORK) {
    const int padded = (workW + 3) / 4 * 4;
    EACH_ELEMENT(sums, value = AT(bias, y * padded + x);
                 for (int k = 0; k < inW; ++k) value += GET(in, k, d, 0) * WEIGHT(weights, k, y * padded + x);)
}
#endif

#ifdef OP_lstm_step1
__kernel void KERNEL(int t, INPUT(out), int outW, PITCHES(out), __global REAL* gates, int units, WEIGHTS(weights),
                     INPUT(sums), PITCHES(sums), WORK) {
    const int padded = (workW + 3) / 4 * 4, gate = get_global_id(1);
    for (int x = get_global_id(0) * UNIT_W; x < min((int)(get_global_id(0) + 1) * UNIT_W, workW); ++x) {
        float sum = GET(sums, x, gate, t);
        for (int k = 0; t > 0 && k < workW; ++k) sum += GET(out, k, t - 1, 0) * WEIGHT(weights, k, gate * padded + x);
        SAVE(gates, gate * padded + x, gate == 2 ? tanh(sum) : 1 / (1 + exp(-sum)));
    }
}
#endif

#ifdef OP_lstm_step2
__kernel void KERNEL(int t, __global const REAL* gates, OUTPUT(out), PITCHES(out), __global REAL* cells, WORK) {
    const int padded = (workW + 3) / 4 * 4;
    for (int x = get_global_id(0) * UNIT_W; x < min((int)(get_global_id(0) + 1) * UNIT_W, workW); x += LANES) {
        float pixel[LANES];
        for (int i = 0; i < LANES; ++i) {
            const int k = x + i;
            const float before = t > 0 ? LOAD(cells, k) : 0;
            const float cell = before * LOAD(gates, padded + k) + LOAD(gates, k) * LOAD(gates, 2 * padded + k);
            SAVE(cells, k, cell);
            pixel[i] = tanh(cell) * LOAD(gates, 3 * padded + k);
        }
        PUT(out, x, t, 0, pixel);
    }
}
#endif
