"""Writes a network of the body detector: what the layers are, as floats, and their weights.

    python3 network.py head256.npz detect        -> detect.proto.f32, detect.param.bin

The portrait network (tflite.py) comes first, then its mask at half the size, then the trained boxes. Layers that
the engine doesn't have are put together from those it has:
    hard swish, x clip(x + 3, 0, 6) / 6          batch norm, clipping, scale, product
    bilinear doubling                            up-sampling, then a blur [1 2 1] with repeated edges: the same
    one factor for each channel                  a product with a map of one pixel, which the engine stretches
"""
import struct
import sys

import numpy as np

import tflite

BN, CONV, ELTWISE, POOL, RELU, DECONV, INPUT, CONCAT, SCALE, SIGMOID, UP = (
    0x5500, 0x5501, 0x5503, 0x5506, 0x5507, 0x5509, 0x550A, 0x550B, 0x550C, 0x550E, 0x5510)
WRITES, READS, NET_INPUT, NET_OUTPUT = 0x77, 0x88, 8, 7
LARGER = 1.15               # boxes are also used to crop pictures, so they had better be too large


def counted(values):
    values = np.ascontiguousarray(values, "<f4")
    return struct.pack("<i", values.size) + values.tobytes()


FLOATS = struct.pack("<i", 0)                                  # in front of kernels: how they are stored


class Network:
    """Maps are numbered from 1; every method adds a layer and returns the map that it writes."""

    def __init__(self):
        self.layers, self.weights, self.shapes = [], b"", []

    def map(self, channels, rows, columns):
        self.shapes.append((channels, rows, columns))
        return len(self.shapes)

    def shape(self, x):
        return self.shapes[x - 1]

    def put(self, code, values, reads, writes, weights=b"", behind=()):
        maps = [v for use, xs in ((READS, reads), (WRITES, [writes])) for x in xs for v in ((x, use), 3, *self.shape(x))]
        self.layers.append([code, *values, *maps, *behind])
        self.weights += weights
        return writes

    def conv(self, x, kernel, bias, stride=1, pads=(0, 0, 0, 0), groups=1, repeat_edges=0):
        outputs, _, kh, kw = np.shape(kernel)
        _, h, w = self.shape(x)
        top, bottom, left, right = pads
        y = self.map(outputs, (h + top + bottom - kh) // stride + 1, (w + left + right - kw) // stride + 1)
        values = [kh, kw, stride, stride, 1, 1, 1, groups, *pads, repeat_edges, int(any(pads)), 0, 0]
        return self.put(CONV, values, [x], y, FLOATS + counted(kernel) + counted(bias))

    def relu(self, x, clip=False):                             # here and below, in place
        return self.put(RELU, [3 if clip else 0, 1], [x], x, struct.pack("<f", 0))

    def scale(self, x, factor):
        return self.put(SCALE, [0], [x], x, counted(np.full(self.shape(x)[0], factor)))

    def sigmoid(self, x):
        return self.put(SIGMOID, [], [x], x)

    def plus(self, x, term):
        ones = np.ones(self.shape(x)[0])
        return self.put(BN, [], [x], self.map(*self.shape(x)), counted(ones) + counted(term * ones))

    def product(self, a, b):
        return self.put(ELTWISE, [0, 2], [a, b], self.map(*self.shape(a)))

    def sum(self, a, b):
        return self.put(ELTWISE, [1, 2], [a, b], self.map(*self.shape(a)), counted([]))

    def hard_swish(self, x):
        return self.product(x, self.scale(self.relu(self.plus(x, 3), clip=True), 1 / 6))

    def mean(self, x, side=0):                                 # 0: of the whole map
        c, h, w = self.shape(x)
        y = self.map(c, h // side, w // side) if side else self.map(c, 1, 1)
        return self.put(POOL, [side or 1] * 4 + [int(not side)] + [0] * 6 + [1], [x], y)

    def double(self, x, smooth=True):
        c, h, w = self.shape(x)
        y = self.put(UP, [2, c], [x], self.map(c, 2 * h, 2 * w), counted(np.ones(c)))
        blur = np.outer([1, 2, 1], [1, 2, 1]) / 16
        return self.conv(y, np.broadcast_to(blur, (c, 1, 3, 3)), np.zeros(c), 1, (1, 1, 1, 1), c, 1) if smooth else y

    def deconv(self, x, kernel, bias):                         # inputs, outputs, 2, 2
        _, h, w = self.shape(x)
        y = self.map(np.shape(kernel)[1], 2 * h, 2 * w)
        return self.put(DECONV, [2, 2, 2, 2, 1, 1, 1, 1, 0, 0, 0, 0, 0], [x], y, FLOATS + counted(kernel) + counted(bias))

    def join(self, *xs):
        y = self.map(sum(self.shape(x)[0] for x in xs), *self.shape(xs[0])[1:])
        return self.put(CONCAT, [len(xs)], xs, y, behind=[0x300])

    def write(self, path, inputs, outputs):
        """Names of the network's inputs and outputs, with their maps."""
        marks = {x: NET_OUTPUT for x in outputs.values()}
        first = set(inputs.values())

        def word(v):
            if not isinstance(v, tuple):
                return v
            x, use = v
            return x | use << 12 | (NET_INPUT if x in first and use == WRITES else marks.get(x, 0)) << 20
        values = [170, 1, 0, 0, 0, 3, len(self.layers)] + [word(v) for layer in self.layers for v in layer] + [0xAAAA]
        for names in (inputs, outputs):
            values.append(len(names))
            for name, x in names.items():
                values += [word((x, WRITES)), *struct.unpack("<10H", name.encode().ljust(20, b"\0"))]
        floats = np.array(values, "<f4")
        assert np.array_equal(floats.astype(int), values), "every value has to be exact as a float"
        floats.tofile(path + ".proto.f32")
        open(path + ".param.bin", "wb").write(self.weights)


def pads(size, kernel, stride):
    """Around one side, so that the output has size / stride pixels."""
    total = max((-(-size // stride) - 1) * stride + kernel - size, 0)
    return total // 2, total - total // 2


def portrait(net, side, path="selfie_segmentation.tflite"):
    """Adds the portrait network; returns its input and the logits of its mask."""
    ops, constants, first = tflite.read(path)
    x = net.map(3, side, side)
    net.put(INPUT, [], [], x)
    maps = {first: x}
    for op in ops[:-1]:                                        # the last one is the sigmoid
        a, weights = maps[op.inputs[0]], [constants[i] for i in op.inputs if i in constants]
        if op.name in ("CONV", "DEPTHWISE"):
            deep = op.name == "DEPTHWISE"
            kernel = weights[0].transpose((3, 0, 1, 2) if deep else (0, 3, 1, 2))
            around = [p for k in kernel.shape[2:] for p in pads(net.shape(a)[1], k, op.stride)]
            y = net.conv(a, kernel, weights[1], op.stride, around, len(kernel) if deep else 1)
        elif op.name == "DECONV":
            y = net.deconv(a, weights[0].transpose(3, 0, 1, 2), weights[1])
        elif op.name in ("ADD", "MUL"):
            y = (net.sum if op.name == "ADD" else net.product)(a, maps[op.inputs[1]])
        else:
            y = {"RELU": net.relu, "HARD_SWISH": net.hard_swish, "SIGMOID": net.sigmoid, "POOL": net.mean,
                 "RESIZE": net.double}[op.name](a)
        maps[op.outputs[0]] = y
    return x, y


def build(head):
    """The whole network from the file that train.py wrote; returns it with its input and its two outputs."""
    side, net = int(head["side"]), Network()
    x, logits = portrait(net, side)

    def conv(y, name, stride=1):
        return net.relu(net.conv(y, head[name + ".weight"], head[name + ".bias"], stride, (1, 1, 1, 1)))

    def boxes(y, name):
        bias = head[name + ".bias"].copy()
        for plane in (2, 3):                                   # width and height of each anchor
            bias[plane::6] += np.log(LARGER)
        return net.conv(y, head[name + ".weight"], bias)
    a = net.mean(net.sigmoid(logits), 2)
    for name, stride in (("a.0.0", 2), ("a.1.0", 2), ("a.2.0", 2), ("a.3.0", 1)):
        a = conv(a, name, stride)
    b = a
    for name, stride in (("b.0.0", 2), ("b.1.0", 1), ("b.2.0", 1), ("b.3.0", 1)):
        b = conv(b, name, stride)
    coarse = boxes(b, "out32")
    return net, x, coarse, boxes(conv(net.join(a, net.double(b, smooth=False)), "c.0"), "out16")


if __name__ == "__main__":
    net, x, coarse, fine = build(np.load(sys.argv[1]))
    net.write(sys.argv[2], {"data": x}, {"layer50-conv": coarse, "layer62-conv": fine})
