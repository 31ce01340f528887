// How shaders find numbers in memory, and the ways there from planes. Tensors come in groups of four
// channels:
//
//     element (c, y, x) of W x H x C    (c / 4) 4WH + 4W y + 4x + c % 4
//
// Weights of `o` outputs and `i` inputs, with taps k, are given output by output, each input's taps in a row,
// and come in blocks as each function says. X4 stands for X / 4, rounded up. Places that no weight goes to
// keep what they have.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tov::nn::vulkan {

/// To the nearest number, ties to even. Every NaN becomes 0x7fff, and back the positive one with all bits
/// set.
uint16_t Float2Half(float x);
float Half2Float(uint16_t half);
void TovN_Vk_FloatToHalfArray(uint16_t* out, const float* in, int n);
void TovN_Vk_HalfToFloatArray(float* out, const uint16_t* in, int n);

/// Between planes and groups of four channels. Strides count elements.
void TransformNCHWtoNHWC4(float* to, const float* from, int w, int h, int c, ptrdiff_t toRow,
                          ptrdiff_t toSlice, ptrdiff_t fromRow, ptrdiff_t fromPlane);
void TransformNCHWtoNHWC4_half(uint16_t* to, const float* from, int w, int h, int c, ptrdiff_t toRow,
                               ptrdiff_t toSlice, ptrdiff_t fromRow, ptrdiff_t fromPlane);
void TransformNHWC4toNCHW(float* to, const float* from, int w, int h, int c, ptrdiff_t toRow,
                          ptrdiff_t toPlane, ptrdiff_t fromRow, ptrdiff_t fromSlice);
void TransformNHWC4toNCHW_half(float* to, const uint16_t* from, int w, int h, int c, ptrdiff_t toRow,
                               ptrdiff_t toPlane, ptrdiff_t fromRow, ptrdiff_t fromSlice);
/// Copies n numbers of each row of each plane; returns `to`.
void* Transform3D(void* to, const void* from, int n, int rows, int planes, ptrdiff_t toRow, ptrdiff_t toPlane,
                  ptrdiff_t fromRow, ptrdiff_t fromPlane);

/// k (I4 O4 16) + (o / 4) (I4 16) + 4i + o % 4: what all convolutions here read.
void ReorderWeight(float* to, const float* from, int kw, int kh, int ic, int oc);
void ReorderWeight_half(uint16_t* to, const float* from, int kw, int kh, int ic, int oc);
/// ((o / 4) I4 + i / 4) K 16 + 16k + 4 (i % 4) + o % 4
void ReorderWeight_Buffer(float* to, const float* from, int kw, int kh, int ic, int oc);
/// The same with i % 4 and o % 4 exchanged.
void ReorderWeight_Buffer_half(uint16_t* to, const float* from, int kw, int kh, int ic, int oc);
/// ((k O4 + o / 4) ic + i) 4 + o % 4, for convolutions in groups; ic are the inputs of one.
void ReorderDepthwiseWeight_Buffer(float* to, const float* from, int kw, int kh, int ic, int oc);
void ReorderDepthwiseWeight_Buffer_half(uint16_t* to, const float* from, int kw, int kh, int ic, int oc);

/// Kernels g of 3 x 3 taps as U = G g G^T of 4 x 4, for convolutions by products of 2 x 2 results at a time:
///
///     G = [1 0 0; 1/2 1/2 1/2; 1/2 -1/2 1/2; 0 0 1]
///
/// Images: p (oc 4 I4) + o 4 I4 + i for place p of U; inputs behind the last one are zero.
/// Buffers: ((o / 4) I4 + i / 4) 256 + 16p + 4 (i % 4) + o % 4; only whole groups of four are written.
void TransformWinograd_Image(float* to, const float* from, int, int, int ic, int oc);
void TransformWinograd_Image_half(uint16_t* to, const float* from, int, int, int ic, int oc);
void TransformWinograd_Buffer(float* to, const float* from, int, int, int ic, int oc);
void TransformWinograd_Buffer_half(uint16_t* to, const float* from, int, int, int ic, int oc);

}  // namespace tov::nn::vulkan
