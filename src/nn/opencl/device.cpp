// Which programs suit a device.
#include <array>
#include <string_view>

#include "nn/opencl/context.h"

namespace tov::nn::opencl {
namespace {

bool has(const std::string& text, std::string_view part) { return text.find(part) != std::string::npos; }

/// The letter of Android releases that drivers were compiled for.
const char* releasePart(const std::string& release) {
    struct Entry {
        std::string_view release;
        const char* part;
    };
    constexpr Entry kReleases[] = {{"13", "_tos"},    {"12", "_sos"}, {"11", "_ros"},
                                   {"10", "_qos"},    {"9", "_pos"},  {"8", "_oos"},
                                   {"8.1.0", "_oos"}, {"7", "_nos"},  {"6", "_mos"}};
    for (const Entry& e : kReleases) {
        if (release == e.release) return e.part;
    }
    return "_unknown";
}

struct Match {
    std::string_view part;
    const char* pack;
};

template <size_t N>
const char* find(const std::string& text, const Match (&matches)[N], const char* otherwise) {
    for (const Match& m : matches) {
        if (has(text, m.part)) return m.pack;
    }
    return otherwise;
}

const char* qualcommPart(const DeviceIdentity& d) {
    // All others run the programs of the 640.
    constexpr Match kOwn[] = {{"Adreno(TM) 540", "_adreno_540"},
                              {"Adreno(TM) 509", "_adreno_509"},
                              {"Adreno(TM) 506", "_adreno_506"},
                              {"Adreno(TM) 505", "_adreno_505"}};
    if (has(d.version, "Adreno(TM) 610") && has(d.board, "plimbo")) return "_adreno_610_plimbo";
    return find(d.version, kOwn, "_adreno_640");
}

const char* armPart(const DeviceIdentity& d) {
    constexpr Match kOwn[] = {
        {"Mali-G78", "_mali_g77"}, {"Mali-G77", "_mali_g77"}, {"Mali-G76", "_mali_g76"},
        {"Mali-G72", "_mali_g72"}, {"Mali-G71", "_mali_g71"}, {"Mali-G57", "_mali_g57"},
        {"Mali-G52", "_mali_g52"}, {"Mali-G31", "_mali_g31"}, {"Mali-TDVX", "_mali_g31"}};
    const std::string_view part = find(d.name, kOwn, "_unknown");
    return part == "_mali_g76" && has(d.board, "VESKA-RM4") ? "_mali_g76_veska_rm4" : part.data();
}

const char* vivantePart(const DeviceIdentity& d) {
    constexpr Match kOwn[] = {{"GC7000L", "_vivante_gc7000l"}, {"GC7000XSVX", "_vivante_gc7000xsvx"}};
    return has(d.name, "Vivante") ? find(d.name, kOwn, "_unknown") : "_unknown";
}

}  // namespace

Vendor vendorOf(const std::string& name) {
    struct Entry {
        std::string_view first, second;
        Vendor vendor;
    };
    constexpr Entry kVendors[] = {{"Intel", "INTEL", Vendor::intel},
                                  {"Nvidia", "NVIDIA", Vendor::nvidia},
                                  {"AMD", "AMD", Vendor::amd},
                                  {"Qualcomm", "QUALCOMM", Vendor::qualcomm},
                                  {"ARM", "ARM", Vendor::arm},
                                  {"Imagination", "IMAGINATION", Vendor::imagination},
                                  {"Vivante", "VIVANTE", Vendor::vivante}};
    for (const Entry& e : kVendors) {
        if (has(name, e.first) || has(name, e.second)) return e.vendor;
    }
    return Vendor::unknown;
}

std::string packSuffixFor(const DeviceIdentity& d) {
    constexpr Match kIntel[] = {{"Intel(R) HD Graphics 4600", "_intel_4600"},
                                {"Intel(R) UHD Graphics 630", "_intel_630"}};
    constexpr Match kImagination[] = {{"PowerVR Rogue GM9446", "_rogue_gm9446"},
                                      {"PowerVR Rogue GE8320", "_rogue_ge8320"}};
    const std::string start = "_arm64";
    switch (d.vendor) {
        case Vendor::intel:
            return start + find(d.name, kIntel, "_unknown");
        case Vendor::qualcomm:
            return start + qualcommPart(d);
        case Vendor::arm:
            return start + armPart(d) + releasePart(d.release);
        case Vendor::imagination:
            return start + find(d.name, kImagination, "_unknown");
        case Vendor::vivante:
            return start + vivantePart(d) + releasePart(d.release);
        default:
            return start + "_unknown";
    }
}

}  // namespace tov::nn::opencl
