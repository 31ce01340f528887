"""What the portrait network takes for people in photographs without any: masks to train against.

    python3 mistakes.py 256 mistakes256.npz photographs/*.jpg

Each photograph gives its whole frame and some crops of it, as far as anything in them was marked.
"""
import sys

import cv2
import numpy as np
import torch
from torch.nn import functional

import tflite
from network import pads


class Portrait:
    def __init__(self, path="selfie_segmentation.tflite"):
        self.ops, constants, self.first = tflite.read(path)
        self.constants = {k: torch.from_numpy(np.array(v, np.float32)) for k, v in constants.items()}

    def __call__(self, pictures):
        """Marks from 0 to 1 at half the size, of pictures n x side x side x 3 from 0 to 1, red first."""
        maps = {self.first: torch.from_numpy(pictures.transpose(0, 3, 1, 2).copy())}
        for op in self.ops:
            a, weights = maps[op.inputs[0]], [self.constants[i] for i in op.inputs if i in self.constants]
            if op.name in ("CONV", "DEPTHWISE"):
                deep = op.name == "DEPTHWISE"
                kernel = weights[0].permute((3, 0, 1, 2) if deep else (0, 3, 1, 2))
                top, bottom = pads(a.shape[2], kernel.shape[2], op.stride)
                left, right = pads(a.shape[3], kernel.shape[3], op.stride)
                y = functional.conv2d(functional.pad(a, (left, right, top, bottom)), kernel, weights[1], op.stride,
                                      groups=len(kernel) if deep else 1)
            elif op.name == "DECONV":
                y = functional.conv_transpose2d(a, weights[0].permute(3, 0, 1, 2), weights[1], 2)
            elif op.name == "RESIZE":
                y = functional.interpolate(a, scale_factor=2, mode="bilinear")
            elif op.name in ("ADD", "MUL"):
                b = maps[op.inputs[1]]
                y = a + b if op.name == "ADD" else a * b
            else:
                y = {"RELU": torch.relu, "HARD_SWISH": functional.hardswish, "SIGMOID": torch.sigmoid,
                     "POOL": lambda x: x.mean((2, 3), keepdim=True)}[op.name](a)
            maps[op.outputs[0]] = y
        return functional.avg_pool2d(y, 2)[:, 0].numpy()


def framed(picture, side):
    """The picture in the middle of a gray square, as the detector gets it; and its scale, left and top there."""
    h, w = picture.shape[:2]
    f = side / max(h, w)
    small = cv2.resize(picture, (max(1, round(w * f)), max(1, round(h * f))), interpolation=cv2.INTER_AREA)
    out = np.full((side, side, 3), 128, np.uint8)
    y, x = (side - small.shape[0]) // 2, (side - small.shape[1]) // 2
    out[y:y + small.shape[0], x:x + small.shape[1]] = small
    return out, (f, x, y)


def views(picture, rng, crops=12):
    yield picture
    h, w = picture.shape[:2]
    for _ in range(crops):
        part = rng.uniform(0.3, 0.9)
        ch, cw = int(h * part), int(w * min(part * rng.uniform(0.7, 1.4), 1))
        y, x = rng.integers(0, h - ch + 1), rng.integers(0, w - cw + 1)
        yield picture[y:y + ch, x:x + cw]


if __name__ == "__main__":
    torch.set_num_threads(2)
    side, portrait, rng, masks = int(sys.argv[1]), Portrait(), np.random.default_rng(5), []
    with torch.no_grad():
        for path in sys.argv[3:]:
            picture = cv2.imread(path)
            if picture is None:
                continue
            f = min(1.0, 1200 / max(picture.shape))
            picture = cv2.resize(picture, None, fx=f, fy=f, interpolation=cv2.INTER_AREA)[..., ::-1]
            found = portrait(np.stack([framed(v, side)[0] for v in views(picture, rng)]).astype(np.float32) / 255)
            masks += [np.round(255 * m).astype(np.uint8) for m in found if m.max() > 0.3]
    print(len(masks), "masks")
    np.savez_compressed(sys.argv[2], masks=np.stack(masks))
