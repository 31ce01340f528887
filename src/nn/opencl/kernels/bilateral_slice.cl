// Coefficients from a coarse grid, for each pixel of an image.

#ifdef OP_bilateral_slice_apply
// Linear along the picture. Along the guide smooth at 0, as networks are trained with it.
__kernel void KERNEL(INPUT(image), PITCHES(image), float perW, float perH, int imageC, INPUT(guide), PITCHES(guide),
                     INPUT(grid), PITCHES(grid), OUTPUT(out), PITCHES(out), int gridH, int gridW, int gridD, int each,
                     int channels, WORK) {
    EACH_ELEMENT(out, const float atX = (x + 0.5f) * gridW * perW; const float atY = (y + 0.5f) * gridH * perH;
                 const float atZ = GET(guide, x, y, 0) * gridD; for (int i = 0; i < 8; ++i) {
                     const float cellX = floor(atX - 0.5f) + i % 2;
                     const float cellY = floor(atY - 0.5f) + i / 2 % 2;
                     const float cellZ = floor(atZ - 0.5f) + i / 4;
                     const float far = cellZ + 0.5f - atZ;
                     const float weight = fmax(1 - fabs(cellX + 0.5f - atX), 0.0f) *
                                          fmax(1 - fabs(cellY + 0.5f - atY), 0.0f) *
                                          fmax(1 - sqrt(far * far + 1e-8f), 0.0f);
                     const int fromX = clamp((int)cellX, 0, gridW - 1);
                     const int fromY = clamp((int)cellY, 0, gridH - 1);
                     const int fromZ = clamp((int)cellZ, 0, gridD - 1);
                     for (int k = 0; k < each; ++k) {
                         const float factor = k < imageC ? GET(image, x, y, k) : 1;
                         value += weight * factor * GET(grid, fromX, fromY, fromZ * channels + c * each + k);
                     }
                 })
}
#endif
