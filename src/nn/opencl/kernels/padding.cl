// Borders around planes and volumes.

#if defined(OP_padding_reflect) || defined(OP_padding3d_reflect)
#define FROM(at, size) ((at) < 0 ? -(at) : (at) < (size) ? (at) : 2 * (size)-2 - (at))
#elif defined(OP_padding_replicate)
#define FROM(at, size) clamp(at, 0, (size)-1)
#else
#define FROM(at, size) (at)
#endif
#define INSIDE(at, size) ((at) >= 0 && (at) < (size))

#if defined(OP_padding_constant) || defined(OP_padding_reflect) || defined(OP_padding_replicate)
__kernel void KERNEL(INPUT(in), int inW, int inH, PITCHES(in), OUTPUT(out), PITCHES(out), int left, int right, int top,
                     int bottom, WORK) {
    EACH_ELEMENT(out, const int fromX = FROM(x - left, inW); const int fromY = FROM(y - top, inH);
                 if (INSIDE(fromX, inW) && INSIDE(fromY, inH)) value = GET(in, fromX, fromY, z);)
}
#endif

#if defined(OP_padding3d_constant) || defined(OP_padding3d_reflect)
__kernel void KERNEL(INPUT(in), int inW, int inH, int inD, PITCHES(in), OUTPUT(out), int outD, PITCHES(out), int left,
                     int right, int top, int bottom, int front, int back, WORK) {
    EACH_ELEMENT(out, const int fromX = FROM(x - left, inW); const int fromY = FROM(y - top, inH);
                 const int fromD = FROM(d - front, inD);
                 if (INSIDE(fromX, inW) && INSIDE(fromY, inH) && INSIDE(fromD, inD)) {
                     value = GET(in, fromX, fromY, (n * workC + c) * inD + fromD);
                 })
}
#endif

#ifdef OP_padding_remove
__kernel void KERNEL(INPUT(in), int inW, int inH, PITCHES(in), OUTPUT(out), PITCHES(out), int left, int right, int top,
                     int bottom, WORK) {
    EACH_ELEMENT(out, value = GET(in, x + left, y + top, z);)
}
#endif
#undef FROM
#undef INSIDE
