/*
 * Turns class references into the records that create and destroy objects in a net. A sorted list
 * gives every id a dense index, and static initialization fills an array of records and an array
 * of kinds at those indices. Lookups take either an index or an id marked with kClassId, and
 * resolving replaces the reference with the index, so that a caller who keeps it avoids the search
 * next time. Environments and net methods are chosen by device alone, without these arrays.
 */
#include "nn/registry.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>

#include "nn/env.h"
#include "nn/front_end.h"
#include "nn/graph/heap.h"
#include "nn/graph/op_classes.h"
#include "nn/graph/pool.h"
#include "nn/opencl/classes.h"
#include "nn/opencl/pool.h"
#include "nn/portable/classes.h"
#include "nn/remote/front_end.h"
#include "nn/vector/classes.h"
#include "nn/vulkan/classes.h"
#include "nn/vulkan/pool.h"

using namespace tov::nn;

// A null entry means that the id is known but has no class behind it.
const ClassRecord* g_v_table_array[kClassCount];

namespace {

/// All ids that graphs may name, whether or not anything here serves them: an id's place is its index.
constexpr auto kIds = [] {
    // Both ends of a range are included, and the ranges must ascend without overlap because ids
    // are found by binary search. Id 27 has index 27, id 29 has 28 and id 37 has 35, so a new id
    // in the middle shifts all later indices.
    constexpr uint32_t kRanges[][2] = {
        {0, 27},    {29, 35},   {37, 64},   {106, 113}, {117, 134}, {136, 136}, {139, 142}, {181, 186},
        {192, 197}, {204, 207}, {231, 233}, {237, 244}, {250, 261}, {265, 265}, {269, 316}, {324, 326},
        {341, 344}, {378, 383}, {390, 393}, {408, 413}, {440, 453}, {459, 467}, {469, 469}, {477, 477},
        {580, 581}, {584, 585}, {593, 595}, {597, 611}, {613, 613}, {615, 629}, {636, 637}, {639, 640},
        {643, 649}, {651, 652}, {654, 672}, {678, 680}, {690, 692}, {694, 701}, {730, 731}};
    std::array<uint32_t, kClassCount> ids{};
    size_t n = 0;
    for (const auto& range : kRanges) {
        for (uint32_t id = range[0]; id <= range[1]; ++id) ids[n++] = id;
    }
    return ids;
}();
// Too few ids would leave zeros at the end of the array and fail here; too many would already fail
// as an out-of-range write in a constant expression.
static_assert(kIds.back() == 731);

Kind kinds[kClassCount];

// Values below kClassId are taken as indices, the rest as marked ids. Failure gives ~0u, which is
// above any index, so callers need just one comparison with kClassCount.
uint32_t indexOf(uint32_t reference) {
    if (reference < kClassId) return reference < kClassCount ? reference : ~0u;
    return TovN_BinarySearchU32(kIds.data(), kClassCount, reference - kClassId);
}

// The id must occur in kIds, since the index is used as found. A second call for the same id
// replaces the first.
void add(uint32_t id, const ClassRecord* record, Kind kind) {
    const uint32_t i = indexOf(kClassId | id);
    g_v_table_array[i] = record;
    kinds[i] = kind;
}

// The variable exists for its initializer, which fills both arrays during static initialization.
// Static initializers elsewhere can't count on the arrays being filled yet.
[[maybe_unused]] const bool filled = [] {
    const auto addAll = [](ClassList list, Kind kind) {
        for (int i = 0; i < list.count; ++i) add(list.classes[i].id, list.classes[i].record, kind);
    };
    addAll(opClasses(), Kind::op);
    addAll(portable::classes(), Kind::state);
    addAll(vector::classes(), Kind::state);
    addAll(opencl::classes(), Kind::state);
    addAll(vulkan::classes(), Kind::state);
    add(kHostPool, &g_TovN_Pool_Host_Stru_VTable, Kind::pool);
    add(kNeonPool, &g_TovN_Pool_Neon_Stru_VTable, Kind::pool);
    add(opencl::kOclPool, &g_TovN_Pool_Ocl_Stru_VTable, Kind::pool);
    add(vulkan::kVulkanPool, &g_TovN_Pool_Vulkan_Stru_VTable, Kind::pool);
    return true;
}();

struct DeviceClasses {
    const EnvClass* env;
    const NetMethods* net;
};

DeviceClasses classesOf(uint32_t device) {
    switch (device) {
        case kHost:
            return {&g_TovN_Env_Host_Stru_VTable, &kGenericMethods};
        case kNeon:
            return {&g_TovN_Env_Neon_Stru_VTable, &g_TovN_Net_Neon_Methods};
        case kDsp:
            // This device has net methods but no environment class, so TovN_CreateEnv can't
            // succeed for it.
            return {nullptr, &kRemoteMethods};
        case kOpenCl:
            return {&g_TovN_Env_Ocl_Stru_VTable, &kGenericMethods};
        case kVulkan:
            return {&g_TovN_Env_Vulkan_Stru_VTable, &kGenericMethods};
        default:
            return {};
    }
}

}  // namespace

Kind tov::nn::kindOf(uint32_t reference) {
    const uint32_t i = indexOf(reference);
    return i < kClassCount ? kinds[i] : Kind::unknown;
}

uint32_t tov::nn::idOf(uint32_t reference) {
    const uint32_t i = indexOf(reference);
    // The result 0 is also the id at index 0, so it doesn't by itself show that a lookup failed.
    return i < kClassCount ? kIds[i] : 0;
}

// The array must be in ascending order. A negative count is treated as an empty array, and a
// missing value gives ~0u.
uint32_t TovN_BinarySearchU32(const uint32_t* array, int32_t count, uint32_t value) {
    const uint32_t* const end = array + std::max(count, 0);
    const uint32_t* const found = std::lower_bound(array, end, value);
    return found != end && *found == value ? static_cast<uint32_t>(found - array) : ~0u;
}

const ClassRecord* TovN_ResolveClass(TovN_Net_Stru*, uint32_t* reference) {
    const uint32_t i = indexOf(*reference);
    // On failure the caller's reference keeps its value.
    if (i >= kClassCount || !g_v_table_array[i]) return nullptr;
    *reference = i;
    return g_v_table_array[i];
}

// Returns the object's offset in the net, not a pointer; 0 stands for an unknown class or a failed
// allocation.
uint32_t TovN_NewObject(TovN_Net_Stru* net, uint32_t reference) {
    const ClassRecord* const c = TovN_ResolveClass(net, &reference);
    const uint32_t offset = c ? TovN_HeapAlloc(net, c->object_size) : 0;
    if (!offset) return 0;
    // The constructor can rely on finding zeros in all fields.
    std::memset(at<uint8_t>(net, offset), 0, c->object_size);
    c->ctor(net, at<uint8_t>(net, offset));
    return offset;
}

void TovN_DeleteObject(TovN_Net_Stru* net, uint32_t object) {
    if (!object) return;
    const ClassRecord* const c = classOf<ClassRecord>(net, object);
    if (!c) return;
    // The destructor needs the object's memory intact, so the block is freed after it.
    c->dtor(net, at<uint8_t>(net, object));
    TovN_HeapFree(net, object, c->object_size);
}

const EnvClass* TovN_FindEnvClass(uint32_t device) { return classesOf(device).env; }
const NetMethods* TovN_FindNetClass(uint32_t device) { return classesOf(device).net; }

NetStatus TovN_CreateEnv(TovN_Env_Stru** env, uint32_t device) {
    if (!env) return NetStatus::invalid;
    const EnvClass* const c = TovN_FindEnvClass(device);
    TovN_Env_Stru* const made = c ? c->create() : nullptr;
    // An unknown device, one without an environment class and a failed creation all end here, with
    // the caller's pointer untouched.
    if (!made) return NetStatus::noMemory;
    *env = made;
    return NetStatus::ok;
}

NetStatus TovN_DestroyEnv(TovN_Env_Stru* env) {
    if (env) env->methods->release(env);
    return NetStatus::ok;
}
