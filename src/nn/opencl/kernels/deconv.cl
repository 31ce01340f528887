// Transposed convolutions.

#if defined(OP_deconv) || defined(OP_group_deconv)
// Each output sees every STRIDEth tap, counted from the end, for the weights are turned. The input's border is as wide
// as outputs at the edge reach.
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PLANE_SIZES(out), PITCHES(out),
                     WEIGHTS(weights), VECTOR(bias), int groups, ACTIVATION, WORK) {
    const int maps = inC / max(groups, 1), mapsOut = workC / max(groups, 1);
    const int border = (KERNEL_H - 1) / STRIDE_H, borderX = (KERNEL_W - 1) / STRIDE_W;
    EACH_ELEMENT(out, float sum = 0; for (int i = 0; i < maps; ++i) {
        const int from = n * inC + c / mapsOut * maps + i;
        for (int dy = y % STRIDE_H; dy < KERNEL_H; dy += STRIDE_H) {
            for (int dx = x % STRIDE_W; dx < KERNEL_W; dx += STRIDE_W) {
                const int tap = (KERNEL_H - 1 - dy) * KERNEL_W + KERNEL_W - 1 - dx;
                sum += GET(in, (x - dx) / STRIDE_W + borderX, (y - dy) / STRIDE_H + border, from) *
                       WEIGHT(weights, i * weightsRow + tap, c);
            }
        }
    } sum += AT(bias, c);
                 value = ACTIVATE(sum, c);)
}
#endif
