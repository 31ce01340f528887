"""Trains the small network that turns the portrait network's mask into boxes of bodies.

    python3 train.py 256 head256.npz mistakes256.npz               for whole frames; 192 for the surroundings of a body
    python3 train.py 192 better.npz mistakes192.npz head192.npz    goes on from earlier weights, with half of the steps

People are drawings (figures.py), the rest are mistakes in photographs (mistakes.py). It takes some four minutes on
a core or two. Needs OpenCV and PyTorch.
"""
import sys

import numpy as np
import torch
from torch import nn

from figures import scene

# As in src/bodies/body_net.cpp: three anchors on the coarse grid, three on the fine one.
ANCHORS = {256: [(175, 210), (91, 189), (91, 100), (49, 146), (21, 46), (44, 74)],
           192: [(115, 128), (81, 104), (51, 102), (31, 92), (52, 51), (98, 47)]}

EARLIER = 0.15              # how much of the weights that it goes on from stays in them


class Head(nn.Module):
    def __init__(self):
        super().__init__()

        def conv(inputs, outputs, stride=1):
            return nn.Sequential(nn.Conv2d(inputs, outputs, 3, stride, 1), nn.ReLU())
        self.a = nn.Sequential(conv(1, 8, 2), conv(8, 16, 2), conv(16, 32, 2), conv(32, 32))     # side / 16
        self.b = nn.Sequential(conv(32, 64, 2), conv(64, 64), conv(64, 64), conv(64, 64))        # side / 32
        self.c = conv(96, 48)
        self.out32, self.out16 = nn.Conv2d(64, 18, 1), nn.Conv2d(48, 18, 1)

    def forward(self, mask):
        a = self.a(mask)
        b = self.b(a)
        up = nn.functional.interpolate(b, scale_factor=2)
        return self.out32(b), self.out16(self.c(torch.cat([a, up], 1)))


def targets(side, scenes):
    """For both grids: where a body is, how much an error there counts, and its box at the anchor that fits best."""
    anchors = np.array(ANCHORS[side]) / side
    out = []
    for cells in (side // 32, side // 16):
        shape = (len(scenes), 3, cells, cells)
        out.append((np.zeros(shape, np.float32), np.ones(shape, np.float32),
                    np.zeros((len(scenes), 3, 4, cells, cells), np.float32)))
    for i, boxes in enumerate(scenes):
        for x0, y0, x1, y1 in boxes:
            w, h, cx, cy = x1 - x0, y1 - y0, (x0 + x1) / 2, (y0 + y1) / 2
            shared = np.minimum(anchors[:, 0], w) * np.minimum(anchors[:, 1], h)
            overlap = shared / (w * h + anchors.prod(1) - shared)
            best = int(np.argmax(overlap))
            for k in range(6):
                there, weight, box = out[k // 3]
                cells = there.shape[-1]
                c, r = min(int(cx * cells), cells - 1), min(int(cy * cells), cells - 1)
                if k == best:
                    there[i, k % 3, r, c] = weight[i, k % 3, r, c] = 1
                    box[i, k % 3, :, r, c] = cx * cells - c, cy * cells - r, np.log(w / anchors[k, 0]), np.log(h / anchors[k, 1])
                elif overlap[k] > 0.5:
                    weight[i, k % 3, r, c] = 0
    return [tuple(torch.from_numpy(v) for v in grid) for grid in out]


def loss_of(raw, there, weight, box):
    n, _, cells, _ = raw.shape
    raw = raw.reshape(n, 3, 6, cells, cells)
    sure = nn.functional.binary_cross_entropy_with_logits(raw[:, :, 4], there, weight, reduction="none")
    off = (torch.sigmoid(raw[:, :, :2]) - box[:, :, :2]) ** 2 + (raw[:, :, 2:4] - box[:, :, 2:]) ** 2
    return (sure * (1 + 4 * there)).sum() / n + (4 * off * there[:, :, None]).sum() / n


def train(side, path, mistakes, start=None, batch=32):
    torch.manual_seed(1)
    torch.set_num_threads(2)
    net, seen = Head(), []
    wrong, earlier = np.load(mistakes)["masks"], np.load(start) if start else None
    steps, rate = (3000, 5e-4) if start else (6000, 4e-3)
    if start:
        net.load_state_dict({k: torch.from_numpy(earlier[k]) for k in net.state_dict()})
    optimizer = torch.optim.Adam(net.parameters(), rate)
    plan = torch.optim.lr_scheduler.OneCycleLR(optimizer, rate, total_steps=steps)
    for step in range(1, steps + 1):
        masks, boxes = zip(*(scene(side, wrong) for _ in range(batch)))
        heads = net(torch.from_numpy(np.stack(masks).astype(np.float32))[:, None])
        loss = sum(loss_of(raw, *wanted) for raw, wanted in zip(heads, targets(side, boxes)))
        optimizer.zero_grad()
        loss.backward()
        optimizer.step()
        plan.step()
        seen.append(float(loss.detach()))
        if step % 250 == 0:
            print(step, round(float(np.mean(seen[-250:])), 3), flush=True)
    weights = {k: v.numpy() for k, v in net.state_dict().items()}
    if start:                                                  # all the way would cost it people in groups
        weights = {k: EARLIER * earlier[k] + (1 - EARLIER) * v for k, v in weights.items()}
    np.savez(path, side=side, **weights)


if __name__ == "__main__":
    train(int(sys.argv[1]), *sys.argv[2:])
