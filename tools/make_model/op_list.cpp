#include "tools/make_model/op_list.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <map>
#include <set>
#include <sstream>

#include "tools/make_model/vulkan_ops.h"

namespace tov::nn {
namespace {

struct Field {
    const char* name;
    void (*set)(GraphWriter&, uint32_t op, uint32_t value);
};
#define FIELD(Op, field)                                                                     \
    Field {                                                                                  \
#field, [](GraphWriter & w, uint32_t op, uint32_t v) { w.record<Op>(op).field = v; } \
    }

/// Operators that lists may have, with the fields that they may set.
struct Known {
    const char* name;
    uint32_t type;
    std::vector<Field> fields;
};
const Known kKnown[] = {
    {"Conv",
     2,
     {FIELD(ConvOp, num_output), FIELD(ConvOp, kernel_h), FIELD(ConvOp, kernel_w), FIELD(ConvOp, stride_h),
      FIELD(ConvOp, stride_w), FIELD(ConvOp, group), FIELD(ConvOp, pad_type), FIELD(ConvOp, bias_term),
      FIELD(ConvOp, activation)}},
    {"Pooling", 3, {FIELD(PoolingOp, global_pooling), FIELD(PoolingOp, pool_method)}},
    {"Sigmoid", 11, {}},
    {"Eltwise", 15, {FIELD(EltwiseOp, operation)}},
    {"DeConv",
     21,
     {FIELD(DeConvOp, num_output), FIELD(DeConvOp, kernel_h), FIELD(DeConvOp, kernel_w),
      FIELD(DeConvOp, stride_h), FIELD(DeConvOp, stride_w), FIELD(DeConvOp, pad_type),
      FIELD(DeConvOp, bias_term)}},
    {"ResizeBilinear",
     23,
     {FIELD(ResizeBilinearOp, half_pixel_centers), FIELD(ResizeBilinearOp, out_h),
      FIELD(ResizeBilinearOp, out_w)}},
    {"HardSwish", 52, {}},
};
#undef FIELD

struct Line {
    std::string op, output;
    std::vector<std::string> inputs, rest;
};

class Reader {
  public:
    Reader(GraphWriter& writer, const std::string& path, const std::vector<uint8_t>& weights)
        : writer_(writer), weights_(weights), path_(path) {}

    void read() {
        std::ifstream file(path_);
        if (!file) stop("can't be read");
        for (std::string text; std::getline(file, text);) {
            ++line_;
            std::istringstream words(text);
            Line l;
            std::string inputs;
            words >> l.op >> l.output >> inputs;
            if (inputs != "-") l.inputs = split(inputs, ',');
            l.rest.assign(std::istream_iterator<std::string>(words), {});
            add(l);
        }
    }

  private:
    [[noreturn]] void stop(const std::string& what) const {
        std::fprintf(stderr, "%s:%d: %s\n", path_.c_str(), line_, what.c_str());
        std::exit(1);
    }

    static std::vector<std::string> split(const std::string& text, char at) {
        std::vector<std::string> parts;
        std::istringstream in(text);
        for (std::string part; std::getline(in, part, at);) parts.push_back(part);
        return parts;
    }
    uint32_t number(const std::string& text) const {
        char* end = nullptr;
        const unsigned long v = std::strtoul(text.c_str(), &end, 10);
        if (text.empty() || *end || v > INT32_MAX) stop("not a number: " + text);
        return static_cast<uint32_t>(v);
    }
    Shape shape(const std::string& text) const {
        Shape s{1, 1, 1, 1, 1};
        const std::vector<std::string> parts = split(text, 'x');
        if (parts.size() > s.size()) stop("too many sizes: " + text);
        std::transform(parts.begin(), parts.end(), s.begin(),
                       [&](const std::string& p) { return static_cast<int32_t>(number(p)); });
        return s;
    }

    /// "@place:shape"
    Constant constant(const std::string& text) const {
        const std::vector<std::string> parts = split(text.substr(1), ':');
        if (parts.size() != 2) stop("not a constant: " + text);
        Constant c;
        c.dims = shape(parts[1]);
        size_t bytes = sizeof(float);
        for (const int32_t n : c.dims) bytes *= static_cast<size_t>(n);
        const size_t place = number(parts[0]);
        if (place + bytes > weights_.size()) stop("no such weights: " + text);
        c.bytes.assign(weights_.begin() + static_cast<ptrdiff_t>(place),
                       weights_.begin() + static_cast<ptrdiff_t>(place + bytes));
        return c;
    }

    uint32_t tensor(const std::string& name) const {
        const auto found = tensors_.find(name);
        if (found == tensors_.end()) stop("no such tensor: " + name);
        return found->second;
    }

    void add(const Line& l) {
        if (l.op == "Input") {
            if (l.rest.size() != 1 || l.rest[0].rfind("dims=", 0) != 0) stop("an Input needs dims=");
            const Shape dims = shape(l.rest[0].substr(5));
            const uint32_t in = writer_.input(dims);
            std::copy(dims.begin(), dims.end(), writer_.tensor(in).dims);
            tensors_[l.output] = in;
        } else if (l.op == "Output") {
            if (l.inputs.size() != 1) stop("an Output has one input");
            writer_.output(tensor(l.inputs[0]));
        } else {
            addLayer(l);
        }
    }

    void addLayer(const Line& l) {
        const auto* const known = std::find_if(std::begin(kKnown), std::end(kKnown),
                                               [&](const Known& k) { return l.op == k.name; });
        if (known == std::end(kKnown)) stop("no such operator: " + l.op);
        std::vector<uint32_t> inputs;
        for (const std::string& name : l.inputs) inputs.push_back(tensor(name));
        std::vector<Constant> constants;
        for (const std::string& r : l.rest) {
            if (r[0] == '@') constants.push_back(constant(r));
        }
        const bool vulkan = writer_.net()->device_type == kVulkan;
        if (vulkan) {
            for (const uint32_t in : inputs) {
                if (squares_.count(in))
                    stop("the device has no DeConv, only an Output can take what replaces it");
            }
            if (const uint32_t replaced = replaceForVulkan(writer_, l.op, inputs, constants)) {
                tensors_[l.output] = replaced;
                if (l.op == "DeConv") squares_.insert(replaced);
                return;
            }
        }
        if (l.op == "DeConv") orderKernel(constants.at(0));
        const uint32_t op = writer_.op(known->type, inputs, constants);
        for (const std::string& r : l.rest) {
            if (r[0] != '@') set(*known, op, r);
        }
        if (vulkan) inferShape(writer_, op);
        tensors_[l.output] = writer_.top(op);
    }

    void set(const Known& known, uint32_t op, const std::string& text) {
        const size_t equals = text.find('=');
        const std::string name = text.substr(0, equals);
        for (const Field& f : known.fields) {
            if (name == f.name && equals != std::string::npos) {
                f.set(writer_, op, number(text.substr(equals + 1)));
                return;
            }
        }
        stop("no such field: " + text);
    }

    /// Lists have inputs before outputs. The vector back end wants outputs first.
    void orderKernel(Constant& kernel) const {
        if (writer_.net()->device_type != kNeon) return;
        const auto ins = static_cast<size_t>(kernel.dims[0]), outs = static_cast<size_t>(kernel.dims[1]);
        const size_t bytes = kernel.bytes.size() / (ins * outs);
        std::vector<uint8_t> turned(kernel.bytes.size());
        for (size_t i = 0; i < ins; ++i) {
            for (size_t o = 0; o < outs; ++o) {
                const auto from = kernel.bytes.begin() + static_cast<ptrdiff_t>((i * outs + o) * bytes);
                std::copy_n(from, bytes, turned.begin() + static_cast<ptrdiff_t>((o * ins + i) * bytes));
            }
        }
        kernel.bytes = turned;
        std::swap(kernel.dims[0], kernel.dims[1]);
    }

    GraphWriter& writer_;
    const std::vector<uint8_t>& weights_;
    std::string path_;
    int line_ = 0;
    std::map<std::string, uint32_t> tensors_;
    std::set<uint32_t> squares_;  ///< see replaceForVulkan()
};

}  // namespace

void readList(GraphWriter& writer, const std::string& path, const std::vector<uint8_t>& weights) {
    Reader(writer, path, weights).read();
}

}  // namespace tov::nn
