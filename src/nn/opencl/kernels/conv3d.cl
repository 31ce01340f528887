// Convolutions over volumes, from an input with its border.

#ifdef OP_conv3d
__kernel void KERNEL(INPUT(in), VOLUME_SIZES(in), PITCHES(in), OUTPUT(out), VOLUME_SIZES(out), PITCHES(out),
                     WEIGHTS(weights), VECTOR(bias), int groups, ACTIVATION, WORK) {
    EACH_ELEMENT(out, float sum = AT(bias, c); for (int i = 0; i < inC; ++i) {
        for (int dz = 0; dz < KERNEL_D; ++dz) {
            const int from = (n * inC + i) * inD + d * STRIDE_D + dz * DILATION_D;
            for (int dy = 0; dy < KERNEL_H; ++dy) {
                for (int dx = 0; dx < KERNEL_W; ++dx) {
                    const int tap = (dz * KERNEL_H + dy) * KERNEL_W + dx;
                    sum += GET(in, x * STRIDE_W + dx * DILATION_W, y * STRIDE_H + dy * DILATION_H, from) *
                           WEIGHT(weights, i * weightsRow + tap, c);
                }
            }
        }
    } value = ACTIVATE(sum, c);)
}
#endif
