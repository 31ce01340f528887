"""Reads a TensorFlow Lite file with numpy alone, as far as the portrait network needs it.

    ops, constants, first = read(path)

An op has a name, the numbers of its inputs and outputs, and its stride; `first` is the number of the graph's input.
"""
import struct
from collections import namedtuple

import numpy as np

Op = namedtuple("Op", "name inputs outputs stride")

DTYPES = {0: np.float32, 1: np.float16, 2: np.int32}
NAMES = {0: "ADD", 1: "POOL", 3: "CONV", 4: "DEPTHWISE", 6: "DEQUANTIZE", 14: "SIGMOID", 18: "MUL", 19: "RELU",
         23: "RESIZE", 32: "DECONV", 117: "HARD_SWISH"}


class Table:
    """A record of the file: fields are found through a list of offsets."""

    def __init__(self, data, at):
        self.data, self.at = data, at
        self.fields = at - struct.unpack_from("<i", data, at)[0]

    def place(self, index):
        end = struct.unpack_from("<H", self.data, self.fields)[0]
        offset = struct.unpack_from("<H", self.data, self.fields + 4 + 2 * index)[0] if 4 + 2 * index < end else 0
        return offset and self.at + offset

    def value(self, index, form, default=0):
        place = self.place(index)
        return struct.unpack_from("<" + form, self.data, place)[0] if place else default

    def target(self, index):
        place = self.place(index)
        return place and place + struct.unpack_from("<I", self.data, place)[0]

    def array(self, index, dtype):
        at = self.target(index)
        return np.frombuffer(self.data, dtype, struct.unpack_from("<I", self.data, at)[0], at + 4) if at else np.empty(0, dtype)

    def tables(self, index):
        at = self.target(index)
        slots = range(at + 4, at + 4 + 4 * struct.unpack_from("<I", self.data, at)[0], 4)
        return [Table(self.data, s + struct.unpack_from("<I", self.data, s)[0]) for s in slots]


def read(path):
    data = open(path, "rb").read()
    root = Table(data, struct.unpack_from("<I", data)[0])
    codes = [max(c.value(0, "b"), c.value(3, "i")) for c in root.tables(1)]
    buffers, graph = root.tables(4), root.tables(2)[0]
    constants = {}
    for i, tensor in enumerate(graph.tables(0)):
        raw = buffers[tensor.value(2, "I")].array(0, np.uint8)
        if raw.size:
            constants[i] = raw.view(DTYPES[tensor.value(1, "b")]).reshape(tensor.array(0, np.int32))
    ops = []
    for op in graph.tables(3):
        name, at = NAMES[codes[op.value(0, "I")]], op.target(4)
        stride = Table(data, at).value(2, "i", 1) if at and name in ("CONV", "DEPTHWISE") else 1
        inputs, outputs = (op.array(k, np.int32).tolist() for k in (1, 2))
        if name == "DEQUANTIZE":
            constants[outputs[0]] = constants[inputs[0]]
        else:
            ops.append(Op(name, inputs, outputs, stride))
    return ops, constants, int(graph.array(1, np.int32)[0])
