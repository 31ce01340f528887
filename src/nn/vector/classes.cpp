/*
 * Lists the back end's classes and picks one for an operator. One list, classes.def, is included
 * three times with a different OPENV each time: for the records, for the table from types to ids
 * and for the one from ids to records. A new operator is added there, and the tables can't drift
 * apart. Input and output have records of another kind and are written out by hand.
 */
#include "nn/vector/classes.h"

#include <algorithm>
#include <iterator>

#include "nn/graph/openv.h"
#include "nn/vector/axpy.h"
#include "nn/vector/channel_max.h"
#include "nn/vector/clamp.h"
#include "nn/vector/concat.h"
#include "nn/vector/conv.h"
#include "nn/vector/slots.h"

namespace tov::nn::vector {
namespace {

constexpr uint32_t kInputClass = 107, kOutputClass = 108;

}  // namespace
}  // namespace tov::nn::vector

using namespace tov::nn;
using namespace tov::nn::vector;

// The declaration gives the record external linkage, which a constant wouldn't have by itself.
// `constinit` makes sure that it is complete before any code runs.
#define OPENV(id, size, type, outputs, record, function)    \
    extern "C" TOV_API const TovN_OpEnv_Stru_VTable record; \
    constinit const TovN_OpEnv_Stru_VTable record = openvClass<id, size>(function);
#include "nn/vector/classes.def"
#undef OPENV

constinit const BoundaryClass g_TovN_Input_OpEnv_Neon_Stru_VTable =
    boundaryClass<kInputClass>(mf_TovN_Input_OpEnv_Neon_run);
constinit const BoundaryClass g_TovN_Output_OpEnv_Neon_Stru_VTable =
    boundaryClass<kOutputClass>(mf_TovN_Output_OpEnv_Neon_run);

namespace tov::nn::vector {
namespace {

// What a class can write. kFloat only turns bytes away; other types aren't checked.
enum Outputs { kFloat, kBoth };

struct Service {
    uint32_t type;
    Outputs outputs;
    uint32_t id;
};

#define OPENV(id, size, type, outputs, record, function) {type, outputs, id},
// Type 0, the output, is missing because classFor answers it before searching. If a type occurs
// twice, the first entry wins.
constexpr Service kServices[] = {
    {1, kBoth, kInputClass},
#include "nn/vector/classes.def"
};
#undef OPENV

#define OPENV(id, size, type, outputs, record, function) {id, &record},
// The ids must ascend, so entries in classes.def have to be in order and above 108.
constexpr ListedClass kClasses[] = {
    {kInputClass, &g_TovN_Input_OpEnv_Neon_Stru_VTable},
    {kOutputClass, &g_TovN_Output_OpEnv_Neon_Stru_VTable},
#include "nn/vector/classes.def"
};
#undef OPENV

}  // namespace

void setStorage(TovN_Blob_Stru& blob) {
    constexpr uint32_t kPlanesOf4[] = {1, 4, 1, 1, 1}, kRowsOf8[] = {1, 1, 1, 8, 1};
    // Whatever isn't bytes gets the 4 in second place, not only floats.
    std::copy_n(holds<uint8_t>(&blob) ? kRowsOf8 : kPlanesOf4, 5, blob.device_dims);
}

ClassList classes() { return {kClasses, static_cast<int>(std::size(kClasses))}; }

NetStatus classFor(TovN_Net_Stru* net, const TovN_Op_Stru& op, uint32_t type, uint32_t* id) {
    constexpr uint32_t kOutput = 0;
    if (type == kOutput) {
        // An output operator has no tensor of its own to set up, so its input is adjusted, and
        // only if it holds bytes.
        if (holds<uint8_t>(bottom(net, op))) setStorage(*bottom(net, op));
        *id = kOutputClass;
        return NetStatus::ok;
    }
    const auto* const service = std::find_if(std::begin(kServices), std::end(kServices),
                                             [&](const Service& s) { return s.type == type; });
    NetStatus status = kNoClass;
    for (uint32_t i = 0; i < op.tops.count; ++i) {
        TovN_Blob_Stru* const blob = top(net, op, i);
        if (!blob) continue;
        // Set before the search counts, so outputs get their storage even if no class is found.
        setStorage(*blob);
        if (service == std::end(kServices) || (holds<uint8_t>(blob) && service->outputs != kBoth)) continue;
        *id = service->id;
        // One suitable output is enough. With none, or no outputs at all, `id` keeps its old
        // value.
        status = NetStatus::ok;
    }
    return status;
}

}  // namespace tov::nn::vector
