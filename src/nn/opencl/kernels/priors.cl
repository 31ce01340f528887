// Boxes for each cell of a feature map.

#ifdef OP_priorbox
// The boxes of a cell: for each size its square, the one between it and the next size, and those of other shapes.
void LOCAL(box)(OUTPUT(out), PITCHES(out), int i, float x, float y, float w, float h, float imageW, float imageH,
                int clip, float4 variances) {
    const float corners[] = {(x - w / 2) / imageW, (y - h / 2) / imageH, (x + w / 2) / imageW, (y + h / 2) / imageH};
    const float spread[] = {variances.x, variances.y, variances.z, variances.w};
    for (int k = 0; k < 4; ++k) {
        float v[LANES] = {clip ? clamp(corners[k], 0.0f, 1.0f) : corners[k]};
        PUT(out, 0, 4 * i + k, 0, v);
        v[0] = spread[k];
        PUT(out, 0, 4 * i + k, 1, v);
    }
}

__kernel void KERNEL(__global const REAL* sizes, int sizeCount, __global const REAL* nextSizes, int nextCount,
                     __global const REAL* ratios, int ratioCount, OUTPUT(out), PLANE_SIZES(out), PITCHES(out), int mapW,
                     int mapH, int imageW, int imageH, float stepW, float stepH, float offset, int unused, int clip,
                     int boxes, float v0, float v1, float v2, float v3, WORK) {
    const float x = stepW * (offset + get_global_id(0)), y = stepH * (offset + get_global_id(1));
    const float4 variances = (float4)(v0, v1, v2, v3);
    int i = (get_global_id(1) * mapW + get_global_id(0)) * boxes;
#define BOX(w, h) LOCAL(box)(out, outRow, outSlice, i++, x, y, w, h, imageW, imageH, clip, variances)
    for (int k = 0; k < sizeCount; ++k) {
        const float size = LOAD(sizes, k);
        BOX(size, size);
        if (nextCount > 0) {
            const float between = sqrt(size * LOAD(nextSizes, k));
            BOX(between, between);
        }
        for (int r = 0; r < ratioCount; ++r) BOX(size * LOAD(ratios, r), size / LOAD(ratios, r));
    }
}
#endif
