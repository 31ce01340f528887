"""Runs a list of operators (export.py) with numpy alone: what the network engine has to compute.

    python3 interpreter.py ../../src/nn/models/portrait320.txt picture.png     writes the mask beside the picture
    python3 interpreter.py ../../src/nn/models/portrait320.txt --sample        prints what the engine's test expects
"""
import os
import sys

import numpy as np


def load(path):
    """The list's lines, split, and the weights beside it."""
    lines = []
    for line in open(path):
        op, out, inputs, *rest = line.split()
        fields = dict(r.split("=") for r in rest if r[0] != "@")
        constants = [(int(p), [int(n) for n in shape.split("x")]) for p, shape in (r[1:].split(":") for r in rest if r[0] == "@")]
        lines.append((op, out, inputs.split(","), fields, constants))
    return lines, np.fromfile(os.path.dirname(os.path.abspath(path)) + "/portrait.bin", np.float32)


def windows(x, size, stride):
    """What a kernel sees at each place, with as many zeros around as keep the size, the odd one behind."""
    pad = max(size - (x.shape[1] % stride or stride), 0)
    x = np.pad(x, ((0, 0), (pad // 2, pad - pad // 2), (pad // 2, pad - pad // 2)))
    return np.lib.stride_tricks.sliding_window_view(x, (size, size), (1, 2))[:, ::stride, ::stride]


def resized(x, size):
    at = np.float32(x.shape[1] / size) * (np.arange(size, dtype=np.float32) + np.float32(0.5)) - np.float32(0.5)
    low = np.floor(at).astype(int)
    part, a, b = (at - low).astype(np.float32), np.maximum(low, 0), np.minimum(low + 1, x.shape[1] - 1)
    x = x[:, a] + part[:, None] * (x[:, b] - x[:, a])
    return x[:, :, a] + part * (x[:, :, b] - x[:, :, a])


def run(path, picture):
    """picture: B, G, R planes from 0 to 1. Returns two planes of logits. Sums are in double precision."""
    lines, weights = load(path)
    weights = weights.astype(np.float64)
    known = {"-": None}
    for op, out, inputs, f, constants in lines:
        x, *others = (known.get(i) for i in inputs)
        c = [weights[place // 4:][:np.prod(shape)].reshape(shape) for place, shape in constants]
        if op == "Input":
            y = picture.astype(np.float64)
        elif op == "Output":
            return x
        elif op == "Conv":
            seen = windows(x, int(f["kernel_h"]), int(f["stride_h"]))
            form = "cyxij,cij->cyx" if int(f["group"]) > 1 else "cyxij,ocij->oyx"
            y = np.einsum(form, seen, c[0][:, 0] if int(f["group"]) > 1 else c[0], optimize=True) + c[1][:, None, None]
            y = np.maximum(y, 0) if "activation" in f else y
        elif op == "Pooling":
            y = x.mean((1, 2), keepdims=True)
        elif op == "Eltwise":
            y = x + others[0] if f["operation"] == "1" else x * others[0]
        elif op == "HardSwish":
            y = x * np.clip(x + 3, 0, 6) / 6
        elif op == "Sigmoid":
            y = 1 / (1 + np.exp(-x))
        elif op == "ResizeBilinear":
            y = resized(x, int(f["out_h"]))
        elif op == "DeConv":
            h, w = x.shape[1:]
            y = np.einsum("cyx,coij->oyixj", x, c[0], optimize=True).reshape(-1, 2 * h, 2 * w) + c[1][:, None, None]
        known[out] = y


def figure(size):
    """Head and shoulders in front of stripes; the engine's test draws the same."""
    y, x = np.mgrid[:size, :size] * 320 // size
    head = (x - 160) ** 2 * 4 + (y - 110) ** 2 * 3 < 110 ** 2 * 2
    body = (x - 160) ** 2 + (y - 330) ** 2 * 2 < 130 ** 2 * 2
    planes = []
    for skin, cloth, wall in ((120, 90, 150), (150, 60, 170), (200, 50, 160)):
        planes.append(np.where(head, skin, np.where(body, cloth, wall + (x // 8 + y // 16) % 4 * 10)) / 255)
    return np.array(planes, np.float32)


if __name__ == "__main__":
    path, picture = sys.argv[1:]
    size = int(load(path)[0][0][3]["dims"].split("x")[-1])
    if picture == "--sample":
        logits = run(path, figure(size))[1]
        for row in logits[size // 16::size // 8]:
            print(", ".join(f"{v:.4f}f" for v in row[size // 16::size // 8]) + ",")
    else:
        import cv2
        planes = cv2.resize(cv2.imread(picture), (size, size), interpolation=cv2.INTER_AREA).transpose(2, 0, 1) / 255
        probability = 1 / (1 + np.exp(-run(path, planes)[1]))
        cv2.imwrite(picture + ".mask.png", (probability * 255).round().astype(np.uint8))
