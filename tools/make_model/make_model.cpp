// Turns lists of operators into graphs for the network engine, during the library's build:
//
//     make_model weights.bin folder list.txt...
//
// writes folder/list_host.graph and folder/list_neon.graph for each list, for the two back ends, and
// folder/weights.weights, which all of them share.
#include <cstdio>
#include <cstdlib>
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

}  // namespace

int main(int argc, char** argv) {
    if (argc < 4) {
        std::fputs("make_model weights.bin folder list.txt...\n", stderr);
        return 2;
    }
    const std::filesystem::path weightPath = argv[1], folder = argv[2];
    std::ifstream file(weightPath, std::ios::binary);
    const std::vector<uint8_t> floats{std::istreambuf_iterator<char>(file), {}};
    std::vector<uint8_t> shared;
    for (int i = 3; i < argc; ++i) {
        const std::filesystem::path list = argv[i];
        for (const uint32_t device : {kHost, kNeon}) {
            GraphWriter writer(device, kModelId, shared);
            readList(writer, list, floats);
            const Model model = writer.finish(kScratch);
            shared = model.weights;
            write(folder / (list.stem().string() + (device == kHost ? "_host.graph" : "_neon.graph")),
                  model.graph);
        }
    }
    write(folder / (weightPath.stem().string() + ".weights"), shared);
    return 0;
}
