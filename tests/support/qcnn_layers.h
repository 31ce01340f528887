// A small network for each kind of layer: the inputs, the layer, and what comes out.
#pragma once

#include <cstdio>
#include <string>
#include <vector>

#include "support/qcnn_writer.h"

namespace tov::test {

// One input of a layer. The values run by channel, row and column and must number channels * rows
// * columns. The map's ID stays 0, as QcnnCall has the writer give out a new one; so {1, 1, 2, 0,
// 1} is two columns with `dim` 1.
struct QcnnSource {
    QcnnMap map;
    std::vector<float> data;
};

// One case of the table below, in the order in which its parts reach the writer: code, parameters,
// input maps, output map, then the words behind it. The weights go into a separate stream of
// bytes. QcnnCall turns a case into a record and a request, and `wanted` is what the output should
// then hold.
struct QcnnLayer {
    const char* what;
    // Besides being the first word of the layer, the code decides how QcnnWriter::layer() frames
    // the weights.
    int code;
    // Written straight after the code without a count, so the length has to be the one that the
    // layer kind expects.
    std::vector<float> values;
    // At least one is needed: the first also serves as the output map when `out` has no channels.
    std::vector<QcnnSource> in;
    QcnnMap out;  ///< without channels: in the place of the input
    // Each inner list becomes an array of its own, in this order. An empty one still counts: {{2},
    // {}, {}} for the prior boxes writes two lengths of 0 after the first array.
    std::vector<std::vector<float>> weights;
    // Words that follow the output map in the prototype, such as the 0x300 of the softmax.
    std::vector<float> behind;
    // One value for each element of the output. In the plain convolution, inputs 1 and 2 with
    // weights 1, 2, 3, 4 and bias 0, 10 give 1 + 4 + 0 = 5 and 3 + 8 + 10 = 21.
    std::vector<float> wanted;
};

/// Neighbouring values differ where one could stand in the place of the other.
inline const QcnnLayer kQcnnLayers[] = {
    {"batch norm", 0x5500, {}, {{{2, 1, 1}, {1, 2}}}, {}, {{2, 3}, {10, 20}}, {}, {12, 26}},
    {"convolution",
     0x5501,
     {1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0},
     {{{2, 1, 1}, {1, 2}}},
     {2, 1, 1},
     {{1, 2, 3, 4}, {0, 10}},
     {},
     {5, 21}},
    {"convolution by groups",
     0x5501,
     {1, 1, 1, 1, 1, 1, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0},
     {{{4, 1, 1}, {1, 2, 3, 4}}},
     {2, 1, 1},
     {{1, 2, 3, 4}},
     {},
     {5, 25}},
    {"uneven convolution",
     0x5501,
     {3, 2, 2, 1, 2, 1, 0, 1, 1, 0, 2, 0, 0, 1, 5, 0},
     {{{1, 7, 3}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 1, 3, 5, 2, 4, 6, 9, 7, 5, 8, 6, 4}}},
     {1, 2, 4},
     {{1, 0, 0, 2, 3, 1}},
     {},
     {35, 29, 21, 31, 35, 31, 44, 41}},
    // One of its values is the mark that the names stand behind.
    {"whole convolution",
     0x5501,
     {1, 2, 1, 1, 1, 1, 1, 2, 0, 0, 0, 0, 0, 0, 0xAAAA, 1},
     {{{2, 1, 2}, {1, 2, 3, 4}}},
     {1, 1, 2, 0, 1},
     {{1, 2, 3, 4}, {0, 10}},
     {},
     {5, 35}},
    {"drop-out", 0x5502, {0.5f}, {{{2, 1, 1}, {2, 4}}}, {}, {}, {}, {1, 2}},
    {"maximum",
     0x5503,
     {2, 2},
     {{{1, 1, 3}, {1, 5, 3}}, {{1, 1, 3}, {4, 2, 6}}},
     {1, 1, 3},
     {},
     {},
     {4, 5, 6}},
    {"weighted sum",
     0x5503,
     {1, 2},
     {{{1, 1, 2}, {1, 2}}, {{1, 1, 2}, {3, 4}}},
     {1, 1, 2},
     {{10, 1}},
     {},
     {13, 24}},
    {"factor a channel", 0x5503, {3, 1}, {{{2, 1, 1}, {1, 2}}}, {2, 1, 1}, {{5, 7}}, {}, {5, 14}},
    {"full connection",
     0x5504,
     {1},
     {{{1, 1, 2, 0, 1}, {1, 2}}},
     {1, 1, 2, 0, 1},
     {{1, 2, 3, 4}, {10, 20}},
     {},
     {15, 31}},
    {"connection without bias",
     0x5504,
     {0},
     {{{1, 1, 2, 0, 1}, {1, 2}}},
     {1, 1, 2, 0, 1},
     {{1, 2, 3, 4}},
     {},
     {5, 11}},
    {"response norm", 0x5505, {1, 3, 0.5f, 0}, {{{2, 1, 1}, {1, 4}}}, {}, {}, {}, {0.5f, 4 / 7.0f}},
    {"pooling",
     0x5506,
     {1, 2, 2, 3, 0, 1, 0, 2, 0, 0, 1, 0},
     {{{1, 4, 3}, {1, 7, 2, 4, 3, 6, 5, 9, 1, 8, 2, 3}}},
     {1, 2, 4},
     {},
     {},
     {0, 4, 7, 7, 0, 8, 9, 9}},
    {"whole pooling",
     0x5506,
     {1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 1},
     {{{1, 2, 2}, {1, 4, 2, 3}}},
     {1, 1, 1},
     {},
     {},
     {2.5f}},
    {"slopes", 0x5507, {1, 2}, {{{2, 1, 1}, {-2, -4}}}, {}, {{0.5f, 0.25f}}, {}, {-1, -1}},
    {"clipping", 0x5507, {3, 1}, {{{1, 1, 3, 0, 1}, {-2, 4, 9}}}, {}, {{0}}, {}, {0, 4, 6}},
    {"softmax", 0x5508, {}, {{{2, 1, 1}, {3, 3}}}, {}, {}, {0x300}, {0.5f, 0.5f}},
    // Stored by input first, used by output first.
    {"deconvolution",
     0x5509,
     {2, 2, 2, 2, 1, 1, 1, 1, 0, 0, 0, 0, 0},
     {{{2, 1, 1}, {1, 2}}},
     {2, 2, 2},
     {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}, {0, 100}},
     {},
     {19, 22, 25, 28, 131, 134, 137, 140}},
    {"deconvolution by groups",
     0x5509,
     {1, 1, 1, 1, 1, 1, 0, 2, 0, 0, 0, 0, 0},
     {{{4, 1, 1}, {1, 2, 3, 4}}},
     {6, 1, 1},
     {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}},
     {},
     {9, 12, 15, 61, 68, 75}},
    {"uneven deconvolution",
     0x5509,
     {3, 2, 1, 2, 2, 1, 0, 1, 1, 0, 2, 0, 1},
     {{{1, 2, 3}, {1, 2, 3, 4, 5, 6}}},
     {1, 5, 4},
     {{1, 2, 3, 4, 5, 6}},
     {},
     {5, 10, 6, 12, 6, 8, 9, 12, 15, 20, 18, 24, 10, 12, 15, 18, 25, 30, 30, 36}},
    {"joined vectors",
     0x550B,
     {2},
     {{{1, 1, 1, 0, 1}, {1}}, {{1, 1, 2, 0, 1}, {2, 3}}},
     {1, 1, 3, 0, 1},
     {},
     {0x100},
     {1, 2, 3}},
    {"scale", 0x550C, {1}, {{{2, 1, 1}, {1, 2}}}, {}, {{2, 3}, {1, 10}}, {}, {3, 16}},
    {"region pooling",
     0x550D,
     {0, 0.5f, 2},
     {{{1, 1, 4}, {1, 2, 3, 4}}, {{1, 1, 4}, {0, 0, 2, 0}}},
     {1, 1, 1},
     {},
     {},
     {2}},
    {"sigmoid", 0x550E, {}, {{{1, 1, 1}, {0}}}, {}, {}, {}, {0.5f}},
    {"up-sampling by 3",
     0x5510,
     {3, 1},
     {{{1, 1, 1}, {2}}},
     {1, 3, 3},
     {{2}},
     {},
     {4, 4, 4, 4, 4, 4, 4, 4, 4}},
    {"norm", 0x5512, {0, 1, 1, 0}, {{{2, 1, 1}, {3, 4}}}, {2, 1, 1}, {{10}}, {}, {6, 8}},
    {"norm by channel", 0x5512, {0, 1, 0, 0}, {{{2, 1, 1}, {3, 4}}}, {2, 1, 1}, {{10, 20}}, {}, {6, 16}},
    {"flat", 0x5513, {0, 2}, {{{2, 1, 2}, {1, 2, 3, 4}}}, {1, 1, 4, 0, 1}, {}, {}, {1, 2, 3, 4}},
    {"detections",
     0x5514,
     // The surest box of each class, and of those the two surest.
     {4, 0, 0.5f, 1, 2, 0.3f, 3},
     {{{1, 1, 8}, {0, 0, 0, 0, 0, 0, 0, 0}},
      {{1, 2, 4}, {0.9f, 0.9f, 0, 0.4f, 0.9f, 0.8f, 0.5f, 0}},
      {{1, 2, 8}, {0, 0, 0.25f, 0.25f, 0.5f, 0.5f, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}}},
     {1, 3, 6},
     {},
     {},
     {1, 0.9f, 0, 0, 0.25f, 0.25f, 2, 0.5f, 0.5f, 0.5f, 1, 1, 0, 0, 0, 0, 0, 0}},
    {"reshape", 0x5515, {}, {{{1, 2, 2}, {1, 2, 3, 4}}}, {1, 1, 4}, {}, {}, {1, 2, 3, 4}},
    {"prior boxes",
     0x5517,
     {1, 0, 0, 0, 1, 1, 2, 3, 4, 8, 4, 2, 1, 0.5f, 2},
     {{{1, 1, 1}, {0}}, {{1, 2, 2}, {0, 0, 0, 0}}},
     {1, 2, 4},
     {{2}, {}, {}},
     {},
     {0, 0, 0.375f, 0.25f, 1, 2, 3, 4}},
    {"shuffled channels", 0x5518, {2}, {{{4, 1, 1}, {1, 2, 3, 4}}}, {4, 1, 1}, {}, {}, {1, 3, 2, 4}},
    {"unpooling",
     0x5519,
     {2, 2, 0, 0, 0, 0, 3, 2, 2, 1, 1, 2, 0, 0, 1, 0, 0},
     {{{1, 2, 4}, {10, 20, 30, 40, 50, 60, 70, 80}}, {{1, 4, 3}, {1, 7, 2, 4, 3, 6, 5, 9, 1, 8, 2, 3}}},
     {1, 4, 3},
     {},
     {},
     {0, 40, 0, 20, 0, 0, 0, 80, 0, 60, 0, 0}},
    {"permuted axes", 0x551A, {3}, {{{2, 1, 3}, {1, 2, 3, 4, 5, 6}}}, {1, 3, 2}, {}, {}, {1, 4, 2, 5, 3, 6}},
    {"resize",
     0x551B,
     {1},
     {{{1, 2, 2}, {0, 1, 2, 3}}},
     {1, 3, 3},
     {},
     {},
     {0, 0.5f, 1, 1, 1.5f, 2, 2, 2.5f, 3}},
    {"proposals",
     0x551C,
     {8, 16, 9, 1, 0.7f, 1, 1, 1, 3},
     {{{2, 1, 2}, {0, 0, 0.1f, 0.9f}}, {{4, 1, 2}, {0, 0, 0, 0, 0, 0, 0, 0}}, {{1, 1, 3}, {100, 90, 1}}},
     {1, 1, 4},
     {{1}, {2}},
     {},
     {0, 0, 32, 24}},
};

/// A request with all inputs of a layer.
struct QcnnCall {
    // Must live as long as the record is used, which points at the writer's parameter bytes.
    QcnnWriter writer;
    // Kept as a member because the record holds its address. Record and request both point into
    // this object, so a copy of the whole would still lead to the vectors of the original.
    std::vector<float> proto;
    QCNNSUPERNETINF record;
    // Copies of the inputs, since an image takes a pointer to floats that are not const while the
    // layers of the table are const.
    std::vector<std::vector<float>> data;
    QCNNNETINFERINF request{};
    std::vector<float> out;

    explicit QcnnCall(const QcnnLayer& layer) {
        std::vector<QcnnMap> maps;
        for (const QcnnSource& s : layer.in) {
            // Numbered by the maps made so far: in0, in1 and so on. The loop over the record below
            // has to build the same names, as they link the images to the inputs in the prototype.
            const std::string name = "in" + std::to_string(maps.size());
            maps.push_back(writer.input(name, s.map.channels, s.map.rows, s.map.columns, s.map.dim));
            data.push_back(s.data);
        }
        // Without an output shape the first input map is passed on together with its ID. The
        // writer keeps an ID that is not 0, so input and output become the same map. A shape from
        // the table has ID 0 and gets a new one.
        const QcnnMap to = layer.out.channels ? layer.out : maps[0];
        // The returned map is the one to go on with: only it carries the ID that name() needs.
        const QcnnMap result = writer.layer(layer.code, layer.values, maps, to, layer.weights, layer.behind);
        writer.name(result, "out");
        // Only after the output has its name, because finished() works the names into the words.
        proto = writer.finished();
        // Taken once nothing more is written, since the record keeps bare pointers that a growing
        // vector would leave behind.
        record = qcnnRecord(proto, writer.param);
        // qcnnRecord() sets up a single input, so the count is put right here for both structures.
        request.iInpImgNum = record.iInpImgNum = static_cast<int32_t>(maps.size());
        for (size_t i = 0; i < maps.size(); ++i) {
            // Copies the first entry for its pixel format, which qcnnRecord() sets there alone.
            // The name that comes along is replaced by the next line.
            record.astInpImg[i] = record.astInpImg[0];
            std::snprintf(record.astInpImg[i].acImgName, QCNN_NAME_LENGTH, "in%d", static_cast<int>(i));
            request.astInpImg[i] = qcnnImage(record.astInpImg[i].acImgName, maps[i].channels, maps[i].rows,
                                             maps[i].columns, data[i].data());
        }
        // Sized from the map the writer returned, which also covers layers that work in place.
        // Three rows of six columns, as for the detections, give 18 floats, all 0 before the run.
        out.resize(static_cast<size_t>(result.channels * result.rows * result.columns));
        request.iOutImgNum = 1;
        request.astOutImg[0] = qcnnImage("out", result.channels, result.rows, result.columns, out.data());
    }
};

}  // namespace tov::test
