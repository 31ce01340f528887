/*
 * Maps operators to the classes that run them with OpenCL. The inclusions of classes.def each give
 * OPENV another meaning: two declare records and conversions, two fill the tables, so an entry
 * added there reaches all of them. Input and output are added by hand at each place. A class is
 * chosen by operator type, and its conversion is then found by class id.
 */
#include "nn/opencl/classes.h"

#include "nn/opencl/op.h"

using namespace tov::nn;
using namespace tov::nn::opencl;

#define OPENV(id, type, name, record) extern "C" TOV_API const TovN_OpEnv_Stru_VTable record;
#include "nn/opencl/classes.def"
#undef OPENV
extern "C" TOV_API const BoundaryClass g_TovN_Input_OpEnv_Ocl_Stru_VTable,
    g_TovN_Output_OpEnv_Ocl_Stru_VTable;

namespace tov::nn::opencl {

#define OPENV(id, type, name, record) extern const Conversion conversionOf##name;
#include "nn/opencl/classes.def"
#undef OPENV
extern const Conversion conversionOfInput, conversionOfOutput;

namespace {

#define OPENV(id, type, name, record) {id, type, &conversionOf##name},
constexpr Service kServices[] = {
#include "nn/opencl/classes.def"
    {0x7c, 1, &conversionOfInput}, {0x7d, 0, &conversionOfOutput}};
#undef OPENV

#define OPENV(id, type, name, record) {id, &record},
constexpr ListedClass kClasses[] = {
#include "nn/opencl/classes.def"
    {0x7c, &g_TovN_Input_OpEnv_Ocl_Stru_VTable}, {0x7d, &g_TovN_Output_OpEnv_Ocl_Stru_VTable}};
#undef OPENV

}  // namespace

ClassList classes() { return {kClasses, static_cast<int>(std::size(kClasses))}; }

NetStatus classFor(TovN_Net_Stru*, const TovN_Op_Stru& op, uint32_t type, uint32_t* id) {
    // This 2 is an operator type, while kConv in replaces() is a class id. With two bottoms the
    // second one brings the weights, so 0x280 takes the place of the table's id.
    constexpr uint32_t kConv = 2, kConvWeightInput = 0x280;
    const Service* const s = find(kServices, &Service::type, type);
    if (!s) return kNoClass;
    *id = type == kConv && op.bottoms.count == 2 ? kConvWeightInput : s->id;
    return NetStatus::ok;
}

// Works one way only: (0x138, 0x7b) is true, but (0x7b, 0x138) and equal ids are false.
bool replaces(uint32_t id, uint32_t usual) {
    constexpr uint32_t kConv = 0x7b, kConvWinograd = 0x138, kConv3d = 0x1c0, kConv3dWinograd = 0x1c5;
    return (id == kConvWinograd && usual == kConv) || (id == kConv3dWinograd && usual == kConv3d);
}

const Conversion* conversionOf(uint32_t id) {
    const Service* const s = find(kServices, &Service::id, id);
    return s ? s->conversion : nullptr;
}

}  // namespace tov::nn::opencl
