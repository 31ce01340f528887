// Writes small networks for the second network engine: prototype and weights, layer by layer.
//
//     QcnnWriter w;
//     const QcnnMap in = w.input("data", 3, 8, 8);
//     const QcnnMap out = w.layer(0x550E, {}, {in}, {in.channels, in.rows, in.columns});
//     w.name(out, "result");
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "tovalin/toolkit/qcnn.h"

namespace tov::test {

// Shape and number of a map. An ID of 0 means that it has none yet, and layer() then gives it the
// next one.
struct QcnnMap {
    int channels, rows, columns;
    int id = 0;
    int dim = 3;
};

// Each call adds one layer to `proto` and its arrays to `param`, so the order of calls is the
// order in the network. Maps returned by one call are passed to later ones. Names may come at any
// time before finished(), which works on a copy and leaves the writer usable.
class QcnnWriter {
  public:
    // The last of these words counts the layers; layer() and slice() raise it.
    std::vector<float> proto{170, 1, 0, 0, 0, 3, 0};
    std::vector<uint8_t> param;

    QcnnMap input(const std::string& name, int channels, int rows, int columns, int dim = 3) {
        // An input is itself a layer, one without input maps, so it adds to the layer count and
        // uses up an ID.
        const QcnnMap map = layer(0x550A, {}, {}, {channels, rows, columns, 0, dim});
        inputs_.emplace_back(name, map.id);
        return map;
    }

    /// `values` are the layer's parameters, `weights` its arrays.
    QcnnMap layer(int code, const std::vector<float>& values, const std::vector<QcnnMap>& in, QcnnMap out,
                  const std::vector<std::vector<float>>& weights = {},
                  const std::vector<float>& behind = {}) {
        if (!out.id) out.id = ++maps_;
        proto.push_back(static_cast<float>(code));
        proto.insert(proto.end(), values.begin(), values.end());
        for (const QcnnMap& map : in) describe(map, 0x88);
        describe(out, 0x77);
        proto.insert(proto.end(), behind.begin(), behind.end());
        ++proto[6];
        // Three kinds have a zero word before their arrays, even when there are none. All but
        // 0x5507 put the length before each array. A full connection with 4 weights and 2 biases
        // thus takes 4 + (4 + 16) + (4 + 8) = 36 bytes.
        const bool flagged = code == 0x5501 || code == 0x5504 || code == 0x5509, counted = code != 0x5507;
        if (flagged) put(int32_t{0});  // floats
        for (const auto& array : weights) {
            if (counted) put(static_cast<int32_t>(array.size()));
            for (const float v : array) put(v);
        }
        return out;
    }
    /// Cuts a map into parts along its channels.
    std::vector<QcnnMap> slice(const QcnnMap& in, std::vector<QcnnMap> parts) {
        // Written by hand because layer() describes a single output. The number of parts stands
        // between the input and the parts; whether their channels add up to those of the input is
        // not checked.
        proto.push_back(0x5511);
        describe(in, 0x88);
        proto.push_back(static_cast<float>(parts.size()));
        for (QcnnMap& part : parts) {
            part.id = ++maps_;
            describe(part, 0x77);
        }
        proto.push_back(0x300);
        ++proto[6];
        return parts;
    }
    /// In the place of its input.
    QcnnMap inPlace(int code, const std::vector<float>& values, const QcnnMap& map,
                    const std::vector<std::vector<float>>& weights = {}) {
        // The map keeps its ID as the output, which is what makes the layer work in place.
        return layer(code, values, {map}, map, weights);
    }
    /// Square kernel, `pad` zeros around. The weights are by output, input, row and column.
    QcnnMap conv(const QcnnMap& in, int outputs, int kernel, int pad, const std::vector<float>& weights,
                 const std::vector<float>& bias) {
        const auto k = static_cast<float>(kernel), p = static_cast<float>(pad);
        // Steps are 1, so 8 rows under a kernel of 3 give 8 + 2 - 3 + 1 = 8 with a pad of 1, and 6
        // without. An empty bias still writes its length of 0.
        return layer(0x5501, {k, k, 1, 1, 1, 1, 1, 1, p, p, p, p, 0, static_cast<float>(pad > 0), 0, 0}, {in},
                     {outputs, in.rows + 2 * pad - kernel + 1, in.columns + 2 * pad - kernel + 1},
                     {weights, bias});
    }

    void name(const QcnnMap& map, const std::string& text) { outputs_.emplace_back(text, map.id); }

    template <class T>
    void put(T value) {
        const auto* const bytes = reinterpret_cast<const uint8_t*>(&value);
        param.insert(param.end(), bytes, bytes + sizeof value);
    }

    /// The prototype with its names and marks.
    std::vector<float> finished() const {
        std::vector<float> all = proto;
        for (const size_t at : ids_) {
            const int id = static_cast<int>(all[at]);
            // The low 12 bits are the ID, so at most 4095 maps can be told apart. Every word with
            // the ID of a named output is marked, also where the map is read: 0x77002 becomes
            // 0x777002. Such values stay below 2^24 and are exact as floats.
            for (const auto& output : outputs_)
                if ((id & 0xFFF) == output.second) all[at] = static_cast<float>(id | 7 << 20);
        }
        all.push_back(0xAAAA);
        for (const auto& [names, mark] : {std::pair(inputs_, 8), std::pair(outputs_, 7)}) {
            all.push_back(static_cast<float>(names.size()));
            for (const auto& [text, id] : names) {
                all.push_back(static_cast<float>(id | 0x77 << 12 | mark << 20));
                std::string padded = text;
                // Names are filled up with spaces or cut to 20 characters, then packed two to a
                // word with the first in the low byte: "in" starts with 0x6E69.
                padded.resize(20, ' ');
                for (size_t i = 0; i < 20; i += 2)
                    all.push_back(static_cast<float>(static_cast<uint8_t>(padded[i]) |
                                                     static_cast<uint8_t>(padded[i + 1]) << 8));
            }
        }
        return all;
    }

  private:
    void describe(const QcnnMap& map, int use) {
        // Notes the position before the word is added, so that finished() can find it again.
        ids_.push_back(proto.size());
        for (const int v : {map.id | use << 12, map.dim, map.channels, map.rows, map.columns})
            proto.push_back(static_cast<float>(v));
    }

    // Raised before use, so the first ID is 1 and 0 stays free for maps without one.
    int maps_ = 0;
    std::vector<size_t> ids_;  ///< where ID words stand
    std::vector<std::pair<std::string, int>> inputs_, outputs_;
};

/// The record that makes a network with one input of planes of floats.
inline QCNNSUPERNETINF qcnnRecord(const std::vector<float>& proto, const std::vector<uint8_t>& param,
                                  const char* input = "data") {
    QCNNSUPERNETINF record{};
    record.iInpImgNum = 1;
    record.pfProto = proto.data();
    record.iProtoLen = static_cast<int32_t>(proto.size());
    record.pvdParam = param.data();
    record.iParamLen = static_cast<int32_t>(param.size());
    // copy() adds no terminating zero; it comes from the cleared record as long as the name is
    // shorter than the field.
    std::string(input).copy(record.astInpImg[0].acImgName, QCNN_NAME_LENGTH);
    record.astInpImg[0].enPixelFmt = QCNN_PIXEL_R_G_B;
    return record;
}

/// An input or output without gaps.
inline QCNNEXTIMG qcnnImage(const char* name, int channels, int rows, int columns, float* data) {
    // Rows follow each other after `columns` floats and planes after rows * columns. The image
    // refers to `data`, which the caller keeps alive.
    QCNNEXTIMG image{0, QCNN_SAMPLE_F32, {}, channels, rows, columns, columns, rows * columns, data};
    std::string(name).copy(image.acImgName, QCNN_NAME_LENGTH);
    return image;
}

}  // namespace tov::test
