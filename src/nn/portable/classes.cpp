/*
 * Defines the exported records of the operator classes and finds the class that suits an operator.
 * The list in classes.def is expanded three times, each time with another OPENV: into the records,
 * into the table that classFor searches, and into the list that classes() returns, so one entry
 * feeds all three. Input and output are not looked up in that table: their records, list entries
 * and choice are written out by hand.
 */
#include "nn/portable/classes.h"

#include <iterator>

#include "nn/graph/log.h"
#include "nn/graph/openv.h"
#include "nn/portable/operators.h"
#include "tovalin/export.h"

namespace tov::nn::portable {
namespace {

constexpr uint32_t kInputClass = 10, kOutputClass = 11;

}  // namespace
}  // namespace tov::nn::portable

using namespace tov::nn;
using namespace tov::nn::portable;

// A const object would be private to this source file without the extern declaration ahead of it.
// constinit makes it ready before any code runs, so other initialisers can use it.
#define OPENV(id, size, type, numbers, record, function)    \
    extern "C" TOV_API const TovN_OpEnv_Stru_VTable record; \
    constinit const TovN_OpEnv_Stru_VTable record = openvClass<id, size>(function);
#include "nn/portable/classes.def"
#undef OPENV

extern "C" TOV_API const BoundaryClass g_TovN_Input_OpEnv_Host_Stru_VTable,
    g_TovN_Output_OpEnv_Host_Stru_VTable;
constinit const BoundaryClass g_TovN_Input_OpEnv_Host_Stru_VTable = boundaryClass<kInputClass>(runInput);
constinit const BoundaryClass g_TovN_Output_OpEnv_Host_Stru_VTable = boundaryClass<kOutputClass>(runOutput);

extern "C" TOV_API void mf_TovN_ReLU6_OpEnv_Host_cntor(TovN_Net_Stru* net, void* object) {
    g_TovN_ReLU6_OpEnv_Host_Stru_VTable.ctor(net, object);
}

namespace tov::nn::portable {
namespace {

struct Service {
    uint32_t type;
    Numbers numbers;
    uint32_t id;
};

#define OPENV(id, size, type, numbers, record, function) {type, numbers, id},
constexpr Service kServices[] = {
#include "nn/portable/classes.def"
};
#undef OPENV

// classes() promises ascending ids, so the entries of classes.def have to follow 10 and 11 in that
// order.
#define OPENV(id, size, type, numbers, record, function) {id, &record},
constexpr ListedClass kClasses[] = {
    {kInputClass, &g_TovN_Input_OpEnv_Host_Stru_VTable},
    {kOutputClass, &g_TovN_Output_OpEnv_Host_Stru_VTable},
#include "nn/portable/classes.def"
};
#undef OPENV

}  // namespace

ClassList classes() { return {kClasses, static_cast<int>(std::size(kClasses))}; }

NetStatus classFor(uint32_t type, const TovN_Blob_Stru* in, const TovN_Blob_Stru* out, uint32_t* id) {
    enum : uint32_t { kOutput = 0, kInput = 1, kNv21ToRgb = 38, kRgbToNv21 = 42 };
    // Decided before `out` is tested, so an output operator may come without an output blob.
    if (type == kOutput) {
        *id = kOutputClass;
        return NetStatus::ok;
    }
    if (!out) return NetStatus::invalid;
    Numbers numbers = holdsIntegers(out) ? kIntegers : kFloats;
    if (type == kNv21ToRgb || type == kRgbToNv21) {
        // The output alone doesn't settle it: RGB floats turned into NV21 write bytes, yet need
        // the float class. Only bytes on both sides choose integers.
        numbers = holds<uint8_t>(out) && holds<uint8_t>(in) ? kIntegers : kFloats;
    } else if (numbers == kFloats && out->data_type != kFloat32 && out->data_type != kNone) {
        logMessage("Unsupported data type:%d in Gen OpEnv stage.\n", static_cast<int>(out->data_type));
        return NetStatus::invalid;
    }
    // Comes after the type check, so an input operator with an unsupported type is refused too.
    if (type == kInput) {
        *id = kInputClass;
        return NetStatus::ok;
    }
    for (const Service& s : kServices) {
        if (s.type == type && s.numbers == numbers) {
            *id = s.id;
            return NetStatus::ok;
        }
    }
    return kNoClass;
}

}  // namespace tov::nn::portable
