"""Counts boxes in photographs without people, and marked faces that lie in a box.

    python3 score.py head256.npz faces photographs/*.jpg

`faces` is the folder examples/faces of dlib's source package.
"""
import os
import sys
import xml.etree.ElementTree as xml

import cv2
import numpy as np
import torch

from mistakes import Portrait, framed
from train import ANCHORS, Head

CONFIDENCE, OVERLAP = {256: 0.5, 192: 0.4}, {256: 0.3, 192: 0.4}     # as in src/bodies/body_net.cpp
LARGER = 1.15                                                        # as in network.py


def shared(a, b):
    w, h = (max(min(a[k + 2], b[k + 2]) - max(a[k], b[k]), 0) for k in (0, 1))
    return w * h


def area(a):
    return (a[2] - a[0]) * (a[3] - a[1])


def boxes(heads, side):
    """(confidence, left, top, right, bottom) in pixels of the network's input."""
    found = []
    for i, raw in enumerate(heads):
        cells = raw.shape[-1]
        for k, (w, h) in enumerate(ANCHORS[side][3 * i:3 * i + 3]):
            x, y, bw, bh, sure = raw[6 * k:6 * k + 5]
            for r, c in zip(*np.nonzero(1 / (1 + np.exp(-sure)) > CONFIDENCE[side])):
                cx, cy = ((v[r, c] * -1, p) for v, p in ((x, c), (y, r)))
                cx, cy = ((p + 1 / (1 + np.exp(v))) * side / cells for v, p in (cx, cy))
                hw, hh = (np.exp(v[r, c]) * s * LARGER / 2 for v, s in ((bw, w), (bh, h)))
                found.append((1 / (1 + np.exp(-sure[r, c])), cx - hw, cy - hh, cx + hw, cy + hh))
    kept = []
    for f in sorted(found, reverse=True):
        if all(shared(f[1:], k[1:]) <= OVERLAP[side] * (area(f[1:]) + area(k[1:]) - shared(f[1:], k[1:])) for k in kept):
            kept.append(f)
    return kept


def main(weights, marked, photographs):
    data = np.load(weights)
    side, head, portrait = int(data["side"]), Head(), Portrait()
    head.load_state_dict({k: torch.from_numpy(v) for k, v in data.items() if k != "side"})

    def find(path):
        picture, place = framed(cv2.imread(path)[..., ::-1], side)
        mask = portrait(picture[None].astype(np.float32) / 255)
        return boxes([h[0].numpy() for h in head(torch.from_numpy(mask)[:, None])], side), place

    with torch.no_grad():
        inside = faces = 0
        files = (os.path.join(marked, name) for name in ("training.xml", "testing.xml"))
        for image in (i for path in files for i in xml.parse(path).getroot().iter("image")):
            found, (f, left, top) = find(os.path.join(marked, image.get("file")))
            for b in image.iter("box"):
                x, y, w, h = (float(b.get(k)) * f for k in ("left", "top", "width", "height"))
                face = (x + left, y + top, x + left + w, y + top + h)
                faces += 1
                inside += any(shared(face, b[1:]) >= 0.81 * area(face) for b in found)
        wrong = {os.path.join(*p.split("/")[-3:]): [round(float(b[0]), 2) for b in find(p)[0]] for p in photographs}
    for name, sure in wrong.items():
        if sure:
            print(f"{name}: {sure}")
    print(f"{inside} of {faces} faces in a box; {sum(map(len, wrong.values()))} boxes in {len(wrong)} photographs without people")


if __name__ == "__main__":
    main(sys.argv[1], sys.argv[2], sys.argv[3:])
