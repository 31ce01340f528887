"""Runs a written network layer by layer with numpy: what the engine has to compute.

    python3 interpreter.py detect picture.png        the picture has the network's size
"""
import struct
import sys

import numpy as np

from network import BN, CONCAT, CONV, DECONV, ELTWISE, INPUT, POOL, RELU, SCALE, SIGMOID, UP

PARAMETERS = {BN: 0, CONV: 16, ELTWISE: 2, POOL: 12, RELU: 2, DECONV: 13, INPUT: 0, CONCAT: 1, SCALE: 1, SIGMOID: 0, UP: 2}
INPUTS = {ELTWISE: lambda q: q[1], CONCAT: lambda q: q[0], INPUT: lambda q: 0}


class Weights:
    def __init__(self, data):
        self.data, self.at = data, 0

    def next(self, n, kind="<f4"):
        self.at += 4 * n
        return np.frombuffer(self.data, kind, n, self.at - 4 * n)

    def counted(self):
        return self.next(self.next(1, "<i4")[0])

    def per_channel(self):
        return self.counted()[:, None, None]


def conv(x, q, outputs, w):
    kh, kw, stride, _, _, _, _, groups, top, bottom, left, right, repeat_edges = q[:13]
    w.next(1)
    kernel, bias = w.counted().reshape(outputs, -1, kh, kw), w.per_channel()
    x = np.pad(x, ((0, 0), (top, bottom), (left, right)), mode="edge" if repeat_edges else "constant")
    windows = np.lib.stride_tricks.sliding_window_view(x, (kh, kw), (1, 2))[:, ::stride, ::stride]
    if groups > 1:                                             # one channel each
        return np.einsum("cyxij,cij->cyx", windows, kernel[:, 0], optimize=True) + bias
    return np.tensordot(kernel, windows, ((1, 2, 3), (0, 3, 4))) + bias


def layer(code, q, xs, shape, w):
    x = xs[0]
    if code == CONV:
        return conv(x, q, shape[0], w)
    if code == RELU:
        w.next(q[1])
        return np.clip(x, 0, 6 if q[0] == 3 else None)
    if code == BN:
        return x * w.per_channel() + w.per_channel()
    if code in (SCALE, UP):
        x = x if code == SCALE else x.repeat(2, 1).repeat(2, 2)
        return x * w.per_channel()
    if code == SIGMOID:
        return 1 / (1 + np.exp(-np.clip(x, -80, 80)))
    if code == ELTWISE:
        return x * xs[1] if q[0] == 0 else x + xs[1] + w.counted().sum()
    if code == POOL:
        c, h, v = shape
        return x.reshape(c, h, x.shape[1] // h, v, x.shape[2] // v).mean((2, 4))
    if code == DECONV:
        w.next(1)
        kernel = w.counted().reshape(len(x), shape[0], 2, 2)
        return np.einsum("cyx,coij->oyixj", x, kernel, optimize=True).reshape(shape) + w.per_channel()
    return np.concatenate(xs)


def run(proto, weights, planes):
    """{name: planes} of the outputs."""
    v, w, maps, at = [int(f) for f in proto], Weights(weights), {}, 7
    for _ in range(v[6]):
        code = v[at]
        q = v[at + 1:at + 1 + PARAMETERS[code]]
        at += 1 + len(q)
        many = INPUTS.get(code, lambda _: 1)(q) + 1
        *reads, writes = (v[at + 5 * k:at + 5 * k + 5] for k in range(many))
        at += 5 * many + (code == CONCAT)
        xs = [maps[d[0] & 0xFFF] for d in reads]
        maps[writes[0] & 0xFFF] = np.float32(layer(code, q, xs, tuple(writes[2:]), w) if xs else planes)
    assert v[at] == 0xAAAA and w.at == len(weights)
    at += 2 + 11 * v[at + 1]
    names = (v[at + 1 + 11 * k:at + 12 + 11 * k] for k in range(v[at]))
    return {struct.pack("<10H", *n[1:]).rstrip(b"\0").decode(): maps[n[0] & 0xFFF] for n in names}


def read(path):
    return np.fromfile(path + ".proto.f32", "<f4"), open(path + ".param.bin", "rb").read()


if __name__ == "__main__":
    import cv2
    picture = cv2.imread(sys.argv[2])[..., ::-1]
    for name, out in run(*read(sys.argv[1]), picture.transpose(2, 0, 1) / np.float32(255)).items():
        print(name, out.shape, "surest", round(float(out[4::6].max()), 2))
        for row, column in ((out.shape[1] // 2, out.shape[2] // 2), (0, out.shape[2] - 1)):
            print("    {" + ", ".join(f"{v:.4f}f" for v in out[:, row, column]) + "},")
