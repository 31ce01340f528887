"""Writes the portrait networks as lists of operators, and the weights that they share.

    ../bodies/fetch.sh
    python3 export.py ../../src/nn/models        writes portrait448.txt, portrait320.txt, portrait.bin

A line has an operator, the name of its output, those of its inputs, the fields of its record that differ from
their defaults, and the places and shapes of its weights. Kernels are stored as [outputs][inputs][rows][columns],
that of the deconvolution as [inputs][outputs][rows][columns].

What differs from the published network: pictures come as B, G, R; a ReLU belongs to the convolution before it;
the last sigmoid is left out and a constant 0 stands before its input, so that a softmax gives the same
probability. Whatever the picture's size, the network works at 320 x 320, where its masks are best.
"""
import os
import sys

import numpy as np

HERE = os.path.dirname(os.path.abspath(__file__))
sys.path.insert(0, HERE + "/../bodies")
from tflite import read                                                         # noqa: E402

MODEL = HERE + "/../bodies/selfie_segmentation.tflite"
INNER = 320


class Weights:
    def __init__(self):
        self.data = b""

    def add(self, values):
        values = np.ascontiguousarray(values, np.float32)
        place, self.data = len(self.data), self.data + values.tobytes()
        return f"@{place}:" + "x".join(map(str, values.shape))


def operators(ops, constants, first, weights):
    """[operator, output, inputs, fields, constants] from the resized picture to the logits."""
    lines, makers = [], {}
    name, side = {first: "small"}, {first: INNER}

    def add(op, out, inputs, consts=(), **fields):
        makers[out] = [op, f"t{out}", [name[i] for i in inputs], fields, [weights.add(c) for c in consts]]
        lines.append(makers[out])
        name[out] = f"t{out}"

    for op in ops[:-1]:                                                         # without the last sigmoid
        ins, out, s = op.inputs, op.outputs[0], side[op.inputs[0]]
        if op.name == "RELU":
            makers[ins[0]][3]["activation"] = 1
            name[out], makers[out] = name[ins[0]], makers[ins[0]]
        elif op.name in ("CONV", "DEPTHWISE"):
            depthwise = op.name == "DEPTHWISE"
            kernel = constants[ins[1]].transpose(3, 0, 1, 2) if depthwise else constants[ins[1]].transpose(0, 3, 1, 2)
            if ins[0] == first:
                kernel = kernel[:, ::-1]                                        # B, G, R
            n, size = len(kernel), kernel.shape[2]
            add("Conv", out, ins[:1], [kernel, constants[ins[2]]], num_output=n, kernel_h=size, kernel_w=size,
                stride_h=op.stride, stride_w=op.stride, group=n if depthwise else 1, pad_type=1 if size > 1 else 2, bias_term=1)
            s //= op.stride
        elif op.name == "POOL":
            add("Pooling", out, ins, global_pooling=1, pool_method=1)
            s = 1
        elif op.name in ("ADD", "MUL"):
            add("Eltwise", out, ins, operation=1 if op.name == "ADD" else 0)
            s = max(side[i] for i in ins)
        elif op.name in ("HARD_SWISH", "SIGMOID"):
            add({"H": "HardSwish", "S": "Sigmoid"}[op.name[0]], out, ins)
        elif op.name == "RESIZE":
            s *= 2
            add("ResizeBilinear", out, ins[:1], half_pixel_centers=1, out_h=s, out_w=s)
        else:                                                                   # 2 x 2 pixels from each one
            kernel = constants[ins[1]].transpose(3, 0, 1, 2)
            add("DeConv", out, ins[:1], [np.concatenate([kernel * 0, kernel], 1), np.append(0, constants[ins[2]])],
                num_output=2, kernel_h=2, kernel_w=2, stride_h=2, stride_w=2, pad_type=2, bias_term=1)
        side[out] = s
    return lines


def write(path, lines):
    with open(path, "w") as f:
        for op, out, inputs, fields, constants in lines:
            values = [f"{k}={v}" for k, v in fields.items()]
            print(op, out, ",".join(inputs) or "-", *values, *constants, file=f)


def main(folder):
    weights = Weights()
    inner = operators(*read(MODEL), weights)
    open(folder + "/portrait.bin", "wb").write(weights.data)
    for size in (448, INNER):
        lines = [["Input", "picture", [], dict(dims=f"1x3x{size}x{size}"), []], *inner]
        if size == INNER:
            lines[1] = [*inner[0][:2], ["picture"], *inner[0][3:]]
        else:
            resize = dict(half_pixel_centers=1)
            lines.insert(1, ["ResizeBilinear", "small", ["picture"], dict(resize, out_h=INNER, out_w=INNER), []])
            lines.append(["ResizeBilinear", "logits", [inner[-1][1]], dict(resize, out_h=size, out_w=size), []])
        write(f"{folder}/portrait{size}.txt", lines + [["Output", "-", [lines[-1][1]], {}, []]])


if __name__ == "__main__":
    main(sys.argv[1])
