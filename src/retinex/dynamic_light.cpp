// The entry points of the dynamic-light enhancer: settings, measuring, copying, enhancing.
#include <algorithm>

#include "retinex/enhance.h"

namespace tov {
namespace {

/// Returns the wanted strength.
double readSettings(const _tag_KDL_PARAM* param, _tag_KDLSCENEINFO& scene) {
    // Without settings the scene keeps its defaults, and the strength equals that of
    // lightIntensity 20.
    if (!param) return 1;
    // Clamps in 64 bits before narrowing, so that a huge value ends at the limit instead of
    // wrapping.
    const auto within = [](int64_t v, int64_t low, int64_t high) {
        return static_cast<int>(std::clamp(v, low, high));
    };
    scene.pyramidPercent = within(param->pyramidPercent, 10, 90);
    scene.saturation = within(param->saturation, 16, 48);
    // Moves -64 to 64 into 64 to 192, where 128 means no change.
    scene.contrastSlope = within(param->sceneContrast, -64, 64) + 128;
    scene.borderReduceRate = within(param->borderReduceRate, 0, 100);
    scene.targetBrightness = within(param->targetBrightness, 0, 255);
    scene.darkRegionMethod = within(param->darkRegionMethod, 0, 2);
    scene.faceCount = within(param->faceCount, 0, 3);
    std::copy_n(param->faceRects, 3, scene.faceRects.begin());
    return within(param->lightIntensity, 0, 200) / 20.0;
}

LightResult kdlDynamiclightProcess(QcvParallelPool* pool, const _tag_KDL_OFFSCREEN* source,
                                   const _tag_KDL_PARAM* param, const _tag_KDL_OFFSCREEN* result,
                                   SceneMeasure how, const LightProgress& progress) {
    if (!source) return refuseLight(Status::invalid, "there is no source");
    LightImage src, dst;
    TOV_TRY(describe(*source, src));
    // Without a result the source describes both, and the picture is changed in place.
    TOV_TRY(describe(result ? *result : *source, dst));
    if (src.width != dst.width || src.height != dst.height || src.format != dst.format)
        return refuseLight(Status::invalid, "source and result differ in size or layout");

    _tag_KDLSCENEINFO scene;
    double strength = readSettings(param, scene);
    // The settings have to be in the scene before this call. It also yields strengthPercent, which
    // scales the wanted strength: 50 halves it.
    TOV_TRY(kdlGetSceneLuminance(src, how, scene));
    strength *= static_cast<double>(static_cast<float>(scene.strengthPercent) / 100.0f);

    // enhance works on dst alone, so the picture has to be there first. Copying before the early
    // ending below also leaves a full result when there is nothing to do. Planes that are shared
    // are skipped.
    for (size_t i = 0; i < src.planes.size(); ++i)
        if (src.planes[i].data != dst.planes[i].data) copyPlane(src.planes[i], dst.planes[i]);
    // All three are neutral: no gain, chroma times 32 / 32, and an unchanged slope.
    if (strength == 0 && scene.saturation == 32 && scene.contrastSlope == 128) {
        if (progress.stops(100)) return LightResult::stopped();
        return LightResult::nothingToDo();
    }
    const LightGains gains(strength);
    if (!gains) return Status::noMemory;
    if (progress.stops(10)) return LightResult::stopped();
    const LightResult ending = enhance(pool, dst, scene, gains, progress);
    // The report of 100 is made only after success. A host that stops there gets the stopped
    // ending, although the picture is finished.
    return ending == Status::ok && progress.stops(100) ? LightResult::stopped() : ending;
}

int32_t run(PlatMemHandle memory, QcvParallelPool* pool, const _tag_KDL_OFFSCREEN* src,
            const _tag_KDL_PARAM* param, const _tag_KDL_OFFSCREEN* dst, SceneMeasure how,
            const LightProgress& progress) {
    const WorkMemory callers(memory);
    const LightResult ending = kdlDynamiclightProcess(pool, src, param, dst, how, progress);
    // enhance can find a layout unsupported after the planes were copied, so the result may then
    // hold a plain copy.
    if (ending == Status::unsupported)
        return code(refuseLight(Status::unsupported, "this layout is measured only"));
    if (ending == Status::noMemory) return code(refuseLight(Status::noMemory, kNoMemory));
    return ending.number();
}

}  // namespace
}  // namespace tov

// Differs from the Ex variant only in how the scene is measured: by luma here, by colours there.
int32_t KDL_ImageDynamiclight(PlatMemHandle memory, QcvParallelPool* pool, const _tag_KDL_OFFSCREEN* src,
                              const _tag_KDL_PARAM* param, const _tag_KDL_OFFSCREEN* dst,
                              KdlProgress progress, void* user) {
    return tov::run(memory, pool, src, param, dst, tov::SceneMeasure::luma, {progress, user});
}

int32_t KDL_ImageDynamiclightEx(PlatMemHandle memory, QcvParallelPool* pool, const _tag_KDL_OFFSCREEN* src,
                                const _tag_KDL_PARAM* param, const _tag_KDL_OFFSCREEN* dst,
                                KdlProgress progress, void* user) {
    return tov::run(memory, pool, src, param, dst, tov::SceneMeasure::colours, {progress, user});
}
