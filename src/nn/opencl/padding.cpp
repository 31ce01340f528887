/*
 * Writes a tensor's border into pooled memory ahead of the kernel that reads it, and finds memory
 * for tensors that live inside one operator. While converting, plan() sizes the padded tensor and
 * picks a node. In a running net bind() makes the kernel, then reshape() sizes the tensor again,
 * fetches the node's object and sets the arguments. Without pads, on stays 0 and no kernel is
 * made.
 */
#include "nn/opencl/padding.h"

#include <iterator>

namespace tov::nn::opencl {
namespace {

// Starts from the input each time, so repeated calls don't add up: a width of 30 with pads 1 and 2
// becomes 33.
void grow(TovN_Blob_Stru& blob, const TovN_Blob_Stru& in, const Pads& p) {
    std::copy(std::begin(in.dims), std::end(in.dims), blob.dims);
    blob.dims[3] += p.left + p.right;
    blob.dims[2] += p.top + p.bottom;
    blob.dims[4] += p.front + p.back;
    setExtents(blob);
}

template <size_t N>
const char* nameAt(const char* const (&names)[N], uint32_t i) {
    return i < N ? names[i] : nullptr;
}

}  // namespace

// The node is freed at once, so later picks can share it, even one by the same operator.
NetStatus planBetween(const Call& c, TovN_Blob_Stru& blob, int32_t* node) {
    TovN_Vec& nodes = at<OclPool>(c.net, c.net->pool)->nodes;
    NN_TRY(TovN_OclPool_PickNode(c.net, &nodes, &blob, node));
    return TovN_OclPool_FreeNode(c.net, &nodes, *node);
}

NetStatus placeBetween(const Call& c, TovN_Blob_Stru& blob, int32_t node, uint32_t type) {
    blob.data = reinterpret_cast<uint64_t>(TovN_OclPool_NodeData(c.net, node));
    // An index out of range has no data, so nodeAt() isn't reached with it.
    const bool fits =
        blob.data && blob.data_type == type &&
        nodeHolds(nodeAt(c.net, *at<OclPool>(c.net, c.net->pool), static_cast<uint32_t>(node)), blob);
    return fits ? NetStatus::ok : NetStatus::invalid;
}

NetStatus Border::plan(const Call& c, const Pads& pads) const {
    if (pads.none()) return NetStatus::ok;
    *on = 1;
    *blob = c.in();
    grow(*blob, c.in(), pads);
    return planBetween(c, *blob, node);
}

NetStatus Border::bind(const Call& c, const char* kernel) const {
    return *on ? createKernel(*stage, kernel, c.type()) : NetStatus::ok;
}

NetStatus Border::place(const Call& c, const Pads& p) const {
    grow(*blob, c.in(), p);
    return placeBetween(c, *blob, *node);
}

NetStatus Border::reshape(const Call& c, const Pads& p) const {
    // Without a planned node there is no room for pads that appear later.
    if (!*on) return p.none() ? NetStatus::ok : NetStatus::invalid;
    NN_TRY(place(c, p));
    const TovN_Blob_Stru& in = c.in();
    Arguments a(c, *stage);
    a.memory(dataOf(in)).numbers(in.dims[3], in.dims[2]).pitches(in).tensor(*blob);
    a.numbers(p.left, p.right, p.top, p.bottom);
    return a.work(*blob);
}

NetStatus Border::reshape3d(const Call& c, const Pads& p) const {
    if (!*on) return p.none() ? NetStatus::ok : NetStatus::invalid;
    NN_TRY(place(c, p));
    const TovN_Blob_Stru& in = c.in();
    Arguments a(c, *stage);
    a.memory(dataOf(in)).numbers(in.dims[3], in.dims[2], in.dims[4]).pitches(in);
    // tensor() can't be used, as the depth goes between object and pitches.
    a.memory(dataOf(*blob)).numbers(blob->dims[4]).pitches(*blob);
    a.numbers(p.left, p.right, p.top, p.bottom, p.front, p.back);
    return a.work(*blob);
}

void Border::unbind() const {
    TovN_Ocl_ReleaseKernel(stage);
    blob->data = 0;
}

const char* paddingKernel(uint32_t mode) {
    return nameAt({"padding_constant", "padding_reflect", "padding_symmetric", "padding_replicate"}, mode);
}
// Mode 3 gives null here, which createKernel() reports as kNoKernel.
const char* padding3dKernel(uint32_t mode) {
    return nameAt({"padding3d_constant", "padding3d_reflect", "padding3d_symmetric"}, mode);
}

}  // namespace tov::nn::opencl
