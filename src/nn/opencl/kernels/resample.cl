// Planes of other sizes.

#if defined(OP_resize_bilinear)
__kernel void KERNEL(INPUT(in), int inW, int inH, PITCHES(in), OUTPUT(out), int outW, int outH, PITCHES(out),
                     float ratioX, float ratioY, int centres, WORK) {
    const float shift = centres ? 0.5f : 0;
    EACH_ELEMENT(out, const float atX = ratioX * (x + shift) - shift; const float atY = ratioY * (y + shift) - shift;
                 const int lowX = (int)floor(atX); const int lowY = (int)floor(atY);
                 const int x0 = clamp(lowX, 0, inW - 1); const int x1 = clamp(lowX + 1, 0, inW - 1);
                 const int y0 = clamp(lowY, 0, inH - 1); const int y1 = clamp(lowY + 1, 0, inH - 1);
                 const float upper = mix(GET(in, x0, y0, z), GET(in, x1, y0, z), atX - lowX);
                 const float lower = mix(GET(in, x0, y1, z), GET(in, x1, y1, z), atX - lowX);
                 value = mix(upper, lower, atY - lowY);)
}

#elif defined(OP_resize_nearest)
__kernel void KERNEL(INPUT(in), PITCHES(in), OUTPUT(out), PITCHES(out), float ratioX, float ratioY, int centres,
                     int corners, int inW, int inH, WORK) {
    const float shift = centres ? 0.5f : 0;
    EACH_ELEMENT(out, const float atX = ratioX * (x + shift) - shift; const float atY = ratioY * (y + shift) - shift;
                 const int fromX = (int)(corners ? round(atX) : floor(atX));
                 const int fromY = (int)(corners ? round(atY) : floor(atY));
                 value = GET(in, clamp(fromX, 0, inW - 1), clamp(fromY, 0, inH - 1), z);)
}

#elif defined(OP_upsample)
__kernel void KERNEL(INPUT(in), PITCHES(in), OUTPUT(out), int outW, int outH, PITCHES(out), int factorW, int factorH,
                     float scale, WORK) {
    EACH_ELEMENT(out, value = scale * GET(in, x / factorW, y / factorH, z);)
}

#elif defined(OP_upsample3d)
__kernel void KERNEL(INPUT(in), VOLUME_SIZES(in), PITCHES(in), OUTPUT(out), VOLUME_SIZES(out), PITCHES(out),
                     int factorW, int factorH, int factorD, WORK) {
    EACH_ELEMENT(out, value = GET(in, x / factorW, y / factorH, (n * inC + c) * inD + d / factorD);)
}
#endif
