// Turns lists of operators into graphs for the network engine, during the library's build:
//
//     make_model weights.bin folder list.txt...
//
// writes folder/list_host.graph, folder/list_neon.graph and folder/list_opencl.graph for each list, for the
// three back ends; folder/weights.weights, which the first two share; and folder/weights_opencl.weights. With
// --vulkan as its first argument it writes folder/list_vulkan.graph and folder/list_vulkan.weights instead:
// vulkan_ops.h says what differs there.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "tools/make_model/op_list.h"

using namespace tov::nn;

namespace {

/// Graphs and weights that belong together have one number.
constexpr uint64_t kModelId = 0x706f727472616974;

/// What operators ask for while they run; what doesn't fit would come from the heap at each run.
constexpr uint32_t kScratch = 2u << 20;

void write(const std::filesystem::path& path, const std::vector<uint8_t>& bytes) {
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    if (file.flush()) return;
    std::fprintf(stderr, "%s: can't be written\n", path.c_str());
    std::exit(1);
}

void writeForVulkan(const std::filesystem::path& folder, const std::filesystem::path& list,
                    const std::vector<uint8_t>& floats) {
    GraphWriter writer(kVulkan, kModelId);
    readList(writer, list, floats);
    const Model model = writer.finish();
    write(folder / (list.stem().string() + "_vulkan.graph"), model.graph);
    write(folder / (list.stem().string() + "_vulkan.weights"), model.weights);
}

}  // namespace

int main(int argc, char** argv) {
    const bool vulkan = argc > 1 && std::strcmp(argv[1], "--vulkan") == 0;
    if (vulkan) --argc, ++argv;
    if (argc < 4) {
        std::fputs("make_model [--vulkan] weights.bin folder list.txt...\n", stderr);
        return 2;
    }
    const std::filesystem::path weightPath = argv[1], folder = argv[2];
    std::ifstream file(weightPath, std::ios::binary);
    const std::vector<uint8_t> floats{std::istreambuf_iterator<char>(file), {}};
    if (vulkan) {
        for (int i = 3; i < argc; ++i) writeForVulkan(folder, argv[i], floats);
        return 0;
    }
    // Where the device plans its memory, the engine tells all about it.
    if (!std::freopen("/dev/null", "w", stdout)) return 1;
    std::vector<uint8_t> shared, converted;
    for (int i = 3; i < argc; ++i) {
        const std::filesystem::path list = argv[i];
        const auto make = [&](uint32_t device, const char* suffix, const std::vector<uint8_t>& weights) {
            GraphWriter writer(device, kModelId, weights);
            readList(writer, list, floats);
            Model model = writer.finish(kScratch);
            write(folder / (list.stem().string() + suffix), model.graph);
            return std::move(model.weights);
        };
        shared = make(kHost, "_host.graph", shared);
        shared = make(kNeon, "_neon.graph", shared);
        const std::vector<uint8_t> own = make(kOpenCl, "_opencl.graph", {});
        if (!converted.empty() && converted != own) {
            std::fputs("the lists have different constants\n", stderr);
            return 1;
        }
        converted = own;
    }
    write(folder / (weightPath.stem().string() + ".weights"), shared);
    write(folder / (weightPath.stem().string() + "_opencl.weights"), converted);
    return 0;
}
