/*
 * Expands the list in classes.def three times: into declarations of conversions, into a table from
 * operator type to class id and conversion, and into a table from class id to record. Input and
 * Output are appended by hand to both tables. classFor() and conversionOf() search the first
 * table, classes() hands out the second.
 */
#include "nn/vulkan/classes.h"

namespace tov::nn::vulkan {

#define OPENV(id, type, name, record) extern const Conversion conversionOf##name;
#include "nn/vulkan/classes.def"
#undef OPENV
extern const Conversion conversionOfInput, conversionOfOutput;

namespace {

#define OPENV(id, type, name, record) {id, type, &conversionOf##name},
constexpr Service kServices[] = {
#include "nn/vulkan/classes.def"
    {0x25c, 1, &conversionOfInput}, {0x260, 0, &conversionOfOutput}};
#undef OPENV

#define OPENV(id, type, name, record) {id, &record},
constexpr ListedClass kClasses[] = {
#include "nn/vulkan/classes.def"
    {0x25c, &g_TovN_Input_OpEnv_Vulkan_Stru_VTable}, {0x260, &g_TovN_Output_OpEnv_Vulkan_Stru_VTable}};
#undef OPENV

}  // namespace

ClassList classes() { return {kClasses, static_cast<int>(std::size(kClasses))}; }

NetStatus classFor(TovN_Net_Stru*, const TovN_Op_Stru&, uint32_t type, uint32_t* id) {
    const Service* const s = find(kServices, &Service::type, type);
    // *id keeps its old value when the type isn't listed.
    if (!s) return kNoClass;
    *id = s->id;
    return NetStatus::ok;
}

const Conversion* conversionOf(uint32_t id) {
    const Service* const s = find(kServices, &Service::id, id);
    return s ? s->conversion : nullptr;
}

}  // namespace tov::nn::vulkan
