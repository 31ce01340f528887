"""Trains one cascade (sparse granules or LUT-Haar) from face crops and face-free photos.

    python3 train.py sparse frontal sparse_frontal.bin
    python3 train.py sparse roll    sparse_roll30.bin
    python3 train.py haar   roll    haar_roll30.bin

Every stage: boost 48-bin look-up tables over randomly drawn features until enough non-faces are rejected at the
wanted detection rate, then refill the non-faces with windows that still pass. All values are computed with the
detector's integer arithmetic.
"""
import argparse
import os
import time
from concurrent.futures import ThreadPoolExecutor

import cv2
import numpy as np
from numba import njit, prange

import photos
import turn
from files import INPUTS
from tables import (WINDOW, integrals, inv_norm, levels_of, lut_bin, pack_haar, pack_sparse, placed,
                    read_haar, read_sparse, run_haar_crops, run_sparse_crops, sparse_window, haar_window, write_haar,
                    write_sparse)

rng = np.random.default_rng(7)

# ---------------------------------------------------------------- pictures


def faces(kind):
    """(training crops, test crops) before augmentation; neighbours in the file are often the same person.

    accepted.npy counts in how many of 15 placements the published frontal cascade takes a crop: a few per cent
    of the file are masked, half-lit or badly cut, and would drag every threshold down.
    """
    crops = np.load(os.path.join(INPUTS, "vec.npy"))
    good = np.load(os.path.join(INPUTS, "accepted.npy")) >= 6
    block = np.arange(len(crops)) // 40 % 10 == 9
    return crops[good & ~block], crops[good & block]


def side_views(crops, copies, backgrounds):
    """Heads turned 40 to 72 degrees to the picture's left, framed where the published profile cascade likes them."""
    if not TURNS:
        shape = turn.head()
        for _ in range(500):
            yaw = rng.uniform(40, 72)
            TURNS.append(turn.look_up(-yaw, rng.normal(0, 6), rng.normal(0, 5), 1.13 * np.exp(rng.normal(0, 0.05)),
                                      (yaw - 40) / 20 + rng.normal(0, 0.35), -0.7 + rng.normal(0, 0.35), *shape))
    out = np.zeros((len(crops) * copies, WINDOW, WINDOW), np.uint8)
    for i in range(len(out)):
        face = crops[i // copies]
        face = face[:, ::-1] if rng.random() < 0.5 else face
        out[i] = turn.render(np.ascontiguousarray(face), TURNS[rng.integers(len(TURNS))], backgrounds[rng.integers(len(backgrounds))])
    return out


TURNS = []


def positives(crops, kind, copies, backgrounds):
    """20 x 20 windows with small shifts, sizes and tilts; outside the crop lies a random background."""
    if kind == "yaw":
        return side_views(crops, copies, backgrounds)
    out = np.zeros((len(crops) * copies, WINDOW, WINDOW), np.uint8)
    centre_angle = 30 if kind == "roll" else 0
    for i in range(len(out)):
        face = crops[i // copies]
        if rng.random() < 0.5:
            face = face[:, ::-1]
        angle = np.deg2rad(centre_angle + rng.normal(0, 6 if kind == "roll" else 5))
        zoom = 24 / WINDOW * np.exp(rng.normal(0, 0.05))
        c, s = zoom * np.cos(angle), zoom * np.sin(angle)
        dx, dy = rng.normal(0, 0.5, 2)
        # window pixel -> crop pixel; a positive angle tilts the head to the left
        m = np.array([[c, -s, 0.0], [s, c, 0.0]])
        m[:, 2] = 11.5 - m[:, :2] @ [9.5 + dx, 9.5 + dy]
        win = cv2.warpAffine(face, m, (WINDOW, WINDOW), flags=cv2.INTER_LINEAR | cv2.WARP_INVERSE_MAP,
                             borderMode=cv2.BORDER_REPLICATE)
        inside = cv2.warpAffine(np.full((24, 24), 255, np.uint8), m, (WINDOW, WINDOW),
                                flags=cv2.INTER_LINEAR | cv2.WARP_INVERSE_MAP, borderMode=cv2.BORDER_CONSTANT)
        if rng.random() < 0.7 and inside.min() < 250:
            back = backgrounds[rng.integers(len(backgrounds))]
            win = (win * (inside / 255.0) + back * (1 - inside / 255.0)).astype(np.uint8)
        if rng.random() < 0.2:
            win = np.clip(win.astype(np.float32) + rng.normal(0, rng.uniform(1, 4), win.shape), 0, 255).astype(np.uint8)
        out[i] = win
    return out


class Negatives:
    """Windows of face-free photos, in all quarter turns and mirrored, that a cascade still accepts."""

    def __init__(self, images, crops, kind):
        self.images, self.crops, self.kind = images, crops, kind
        self.tried = self.passed = 0

    def level(self, rng):
        img = self.images[rng.integers(len(self.images))]
        img = np.rot90(img, rng.integers(4))
        img = img[:, ::-1] if rng.random() < 0.5 else img
        short = min(img.shape)
        size = np.exp(rng.uniform(np.log(24), np.log(short)))
        f = size / short
        img = cv2.resize(np.ascontiguousarray(img), None, fx=f, fy=f, interpolation=cv2.INTER_AREA)
        if rng.random() < 0.3:
            img = (255 * (img / 255.0) ** np.exp(rng.normal(0, 0.4))).astype(np.uint8)
        return np.ascontiguousarray(img)

    def misplaced(self, count, backgrounds):
        """Turned faces and pieces of faces, also off centre and of other sizes: hits there would tell a wrong
        orientation or place."""
        out = np.empty((count, WINDOW, WINDOW), np.uint8)
        for i in range(count):
            face = self.crops[rng.integers(len(self.crops))]
            choice = rng.random()
            if choice < 0.5:
                angle = (90, 180, 180, 270)[rng.integers(4)] + (30 if self.kind == "roll" else 0) + rng.normal(0, 8)
                zoom, spread = 24 / WINDOW * np.exp(rng.uniform(-0.45, 0.35)), 3.0
            elif choice < 0.8:                                                  # upright, but small in the window
                angle, zoom, spread = rng.normal(0, 15), rng.uniform(1.9 if self.kind == "frontal" else 1.6, 2.6), 3.0
            else:                                                               # an eye, a mouth, half a face
                angle, zoom, spread = rng.normal(0, 15), rng.uniform(0.4, 0.65), 5.0
            c, s = zoom * np.cos(np.deg2rad(angle)), zoom * np.sin(np.deg2rad(angle))
            m = np.array([[c, -s, 0.0], [s, c, 0.0]])
            m[:, 2] = 11.5 - m[:, :2] @ (9.5 + rng.uniform(-spread, spread, 2))
            flags = cv2.INTER_LINEAR | cv2.WARP_INVERSE_MAP
            win = cv2.warpAffine(face, m, (WINDOW, WINDOW), flags=flags, borderMode=cv2.BORDER_REPLICATE)
            inside = cv2.warpAffine(np.ones((24, 24), np.float32), m, (WINDOW, WINDOW), flags=flags)
            back = backgrounds[rng.integers(len(backgrounds))]
            out[i] = win if rng.random() < 0.4 else win * inside + back * (1 - inside)
        return out

    def gather(self, count, accept, seconds=90):
        """accept(image, rng) -> positions (y, x) that pass. One picture per thread; the scans release the lock."""
        found, start, count = [], time.time(), max(count, 200)
        self.tried = self.passed = 0
        most = max(20, count // 40)

        def one(seed):
            local = np.random.default_rng(seed)
            img = self.level(local)
            hits = accept(img, local)
            chosen = hits if len(hits) <= most else hits[local.choice(len(hits), most, replace=False)]
            return img.shape, len(hits), [img[y:y + WINDOW, x:x + WINDOW].copy() for y, x in chosen]
        with ThreadPoolExecutor(os.cpu_count()) as pool:
            while len(found) < count and time.time() - start < seconds:
                for (h, w), passed, windows in pool.map(one, rng.integers(0, 2 ** 62, 64)):
                    self.tried += (h - WINDOW + 1) * (w - WINDOW + 1)
                    self.passed += passed
                    found += windows
        return found


# ---------------------------------------------------------------- feature values

GRANULES = np.array([(x, y, level) for level in range(4) for y in range(WINDOW - (1 << level) + 1)
                     for x in range(WINDOW - (1 << level) + 1)], np.int32)


def neighbours():
    """For every granule 40 others close to it in place and size."""
    centre = GRANULES[:, :2] + (1 << GRANULES[:, 2:]) / 2
    size = GRANULES[:, 2:] * 1.5
    f = np.hstack([centre, size])
    d = ((f[:, None] - f[None]) ** 2).sum(-1)
    return np.argsort(d, axis=1)[:, 1:41].astype(np.int32)


NEAR = neighbours()


@njit(parallel=True, cache=True)
def granule_table(crops, granules):
    """(granules x samples) bytes and the normalisation factor of every sample."""
    table = np.zeros((len(granules), len(crops)), np.uint8)
    inv = np.zeros(len(crops), np.int64)
    for n in prange(len(crops)):
        levels, s, q = levels_of(crops[n])
        inv[n] = inv_norm(s, q, 0, 0, 1, 18)
        for g in range(len(granules)):
            table[g, n] = levels[granules[g, 2], granules[g, 1], granules[g, 0]]
    return table, inv


@njit(parallel=True, cache=True)
def integral_table(crops):
    table = np.zeros((WINDOW + 1, WINDOW + 1, len(crops)), np.int32)
    inv = np.zeros(len(crops), np.int64)
    for n in prange(len(crops)):
        s, q = integrals(crops[n])
        inv[n] = inv_norm(s, q, 0, 0, 1, 18)
        table[:, :, n] = s
    return table, inv


@njit(cache=True)
def sparse_values(table, feature, size, out):
    half = size >> 1
    out[:] = 0
    for j in range(size):
        row = table[feature[j]]
        if j < half:
            for n in range(len(out)):
                out[n] += row[n]
        else:
            for n in range(len(out)):
                out[n] -= row[n]


@njit(cache=True)
def haar_values(table, rects, out):
    out[:] = 0
    for j in range(3):
        wt = rects[j, 4]
        if wt:
            x0, y0, x1, y1 = rects[j, 0], rects[j, 1], rects[j, 0] + rects[j, 2], rects[j, 1] + rects[j, 3]
            a, b, c, d = table[y0, x0], table[y0, x1], table[y1, x0], table[y1, x1]
            for n in range(len(out)):
                out[n] += wt * (a[n] - b[n] - c[n] + d[n])


@njit(cache=True)
def terms_for(values, inv):
    """Offset and scale that spread the values, mean plus and minus 2.6 deviations, over the 48 bins."""
    step = max(1, len(values) // 3000)
    a = b = 0.0
    count = 0
    for n in range(0, len(values), step):
        t = values[n] * inv[n] / 16384.0
        a += t
        b += t * t
        count += 1
    mean = a / count
    dev = max(np.sqrt(max(b / count - mean * mean, 0.0)), 2.0)
    return np.int64(-(mean - 2.6 * dev) * 16384), np.int64(47 * 2097152 / (5.2 * dev))


@njit(cache=True)
def histogram(values, inv, weights, positive, offset, scale):
    h = np.zeros((2, 48))
    for n in range(len(values)):
        h[positive[n], lut_bin(values[n], inv[n], offset, scale)] += weights[n]
    smooth = np.empty_like(h)
    for k in range(48):
        a, b = max(k - 1, 0), min(k + 1, 47)
        smooth[:, k] = 0.25 * h[:, a] + 0.5 * h[:, k] + 0.25 * h[:, b]
    return smooth


@njit(cache=True)
def loss(h):
    z = 0.0
    for k in range(48):
        z += np.sqrt(h[0, k] * h[1, k])
    return 2 * z


@njit(parallel=True, cache=True)
def rate_sparse(table, inv, weights, positive, features, sizes):
    z = np.empty(len(features))
    for f in prange(len(features)):
        v = np.empty(table.shape[1], np.int64)
        sparse_values(table, features[f], sizes[f], v)
        offset, scale = terms_for(v, inv)
        z[f] = loss(histogram(v, inv, weights, positive, offset, scale))
    return z


@njit(parallel=True, cache=True)
def rate_haar(table, inv, weights, positive, rects):
    z = np.empty(len(rects))
    for f in prange(len(rects)):
        v = np.empty(table.shape[2], np.int64)
        haar_values(table, rects[f], v)
        offset, scale = terms_for(v, inv)
        z[f] = loss(histogram(v, inv, weights, positive, offset, scale))
    return z


# ---------------------------------------------------------------- the two feature families

class Sparse:
    read = staticmethod(read_sparse)
    pack, write, run = staticmethod(pack_sparse), staticmethod(write_sparse), staticmethod(run_sparse_crops)

    def prepare(self, crops):
        return granule_table(crops, GRANULES)

    def best(self, data, inv, weights, positive, draws=3000):
        """Best pair of granules, refined by small moves, then pairs added while they help: 4, 6 and 8 points."""
        def rate(f, n):
            return rate_sparse(data, inv, weights, positive, f, np.full(len(f), n, np.int32))

        def refine(top, zt, n):
            moved = np.repeat(top, 50, axis=0)
            which = rng.integers(0, n, len(moved))
            moved[np.arange(len(moved)), which] = NEAR[moved[np.arange(len(moved)), which], rng.integers(0, NEAR.shape[1], len(moved))]
            z = np.r_[zt, rate(moved, n)]
            order = np.argsort(z)[:8]
            return np.concatenate([top, moved])[order], z[order]

        feats = np.zeros((draws, 8), np.int32)
        feats[:, :2] = rng.integers(0, len(GRANULES), (draws, 2))
        z = rate(feats, 2)
        top, zt = refine(*refine(feats[np.argsort(z)[:8]], np.sort(z)[:8], 2), 2)
        finals, zr = [f[:2] for f in top[:4]], zt[0]
        for points in (4, 6, 8):
            half = points // 2
            more = np.repeat(top, 100, axis=0)
            plus, minus = more[:, :half - 1].copy(), more[:, half - 1:points - 2].copy()
            more[:, :half - 1], more[:, half:points - 1] = plus, minus
            more[:, half - 1] = rng.integers(0, len(GRANULES), len(more))
            more[:, points - 1] = rng.integers(0, len(GRANULES), len(more))
            z = rate(more, points)
            top, zt = refine(more[np.argsort(z)[:8]], np.sort(z)[:8], points)
            if zt[0] > zr * 0.985:
                break
            finals, zr = finals[:4] + [f[:points] for f in top[:6]], zt[0]
        return finals

    def rate(self, finals, data, inv, weights, positive):
        table = np.zeros((len(finals), 8), np.int32)
        for row, f in zip(table, finals):
            row[:len(f)] = f
        return rate_sparse(data, inv, weights, positive, table, np.array([len(f) for f in finals], np.int32))

    def values(self, data, feature, out):
        sparse_values(data, feature, len(feature), out)

    def stored(self, feature):
        return [tuple(int(v) for v in GRANULES[g]) for g in feature]

    order = staticmethod(lambda feature: len(feature))

    @staticmethod
    def accept(pack):
        return lambda img, _: scan_sparse(img, *pack)


class Haar:
    read = staticmethod(read_haar)
    pack, write, run = staticmethod(pack_haar), staticmethod(write_haar), staticmethod(run_haar_crops)

    def __init__(self):
        none = (0, 0, 0, 0)
        pool = []
        for x in range(WINDOW):
            for y in range(WINDOW):
                for w in range(1, WINDOW - x + 1):
                    for h in range(1, WINDOW - y + 1):
                        if w * h < 8:
                            continue
                        a = (x, y, w, h)
                        if w % 2 == 0:
                            pool.append((1, a, (x, y, w // 2, h), none))
                        if h % 2 == 0:
                            pool.append((2, a, (x, y, w, h // 2), none))
                        if w % 3 == 0:
                            pool.append((3, a, (x + w // 3, y, w // 3, h), none))
                        if h % 3 == 0:
                            pool.append((4, a, (x, y + h // 3, w, h // 3), none))
                        if w % 2 == 0 and h % 2 == 0:
                            pool.append((5, a, (x, y, w // 2, h // 2), (x + w // 2, y + h // 2, w // 2, h // 2)))
        self.pool = pool

    def prepare(self, crops):
        return integral_table(crops)

    def best(self, data, inv, weights, positive, draws=3000):
        index = rng.integers(0, len(self.pool), draws)
        z = self.rate([self.pool[f] for f in index], data, inv, weights, positive)
        return [self.pool[index[k]] for k in np.argsort(z)[:10]]

    def rate(self, finals, data, inv, weights, positive):
        rects = np.zeros((len(finals), 3, 5), np.int32)
        for i, f in enumerate(finals):
            rows = placed(f)
            rects[i, :len(rows)] = rows
        return rate_haar(data, inv, weights, positive, rects)

    def values(self, data, feature, out):
        rects = np.zeros((3, 5), np.int32)
        rows = placed(feature)
        rects[:len(rows)] = rows
        haar_values(data, rects, out)

    def stored(self, feature):
        return feature

    order = staticmethod(lambda feature: feature[0])

    @staticmethod
    def accept(pack):
        return lambda img, _: scan_haar(img, *pack)


@njit(nogil=True, cache=True)
def scan_sparse(img, points, sizes, terms, luts, ends, thresholds):
    levels, s, q = levels_of(img)
    rows, cols = img.shape[0] - WINDOW + 1, img.shape[1] - WINDOW + 1
    hit = np.zeros((rows, cols), np.bool_)
    for y in range(rows):
        for x in range(cols):
            inv = inv_norm(s, q, x, y, 1, 18)
            if inv:
                hit[y, x] = sparse_window(levels, x, y, inv, points, sizes, terms, luts, ends, thresholds)[0] == 1
    return np.argwhere(hit)


@njit(nogil=True, cache=True)
def scan_haar(img, rects, terms, luts, ends, thresholds):
    s, q = integrals(img)
    rows, cols = img.shape[0] - WINDOW + 1, img.shape[1] - WINDOW + 1
    hit = np.zeros((rows, cols), np.bool_)
    for y in range(rows):
        for x in range(cols):
            hit[y, x] = haar_window(s, q, x, y, 1, 18, rects, terms, luts, ends, thresholds)[0] == 1
    return np.argwhere(hit)


# ---------------------------------------------------------------- boosting

def train_stage(family, pos, val, neg, keep, false_rate, most):
    """One stage: features, terms, tables (floats) and the threshold that keeps `keep` of the validation faces."""
    crops = np.concatenate([neg, pos])
    positive = np.r_[np.zeros(len(neg), np.int64), np.ones(len(pos), np.int64)]
    data, inv = family.prepare(crops)
    vdata, vinv = family.prepare(val)
    weights = np.r_[np.full(len(neg), 0.5 / len(neg)), np.full(len(pos), 0.5 / len(pos))]
    score, vscore = np.zeros(len(crops)), np.zeros(len(val))
    v, vv = np.empty(len(crops), np.int64), np.empty(len(val), np.int64)
    items = []
    while True:
        # rate candidates on a sample drawn by weight: quick, and the same in expectation
        pick = rng.choice(len(weights), 10000, p=weights / weights.sum())
        finals = family.best(np.ascontiguousarray(data[..., pick]), inv[pick], np.full(10000, 1e-4), positive[pick])
        feature = finals[int(np.argmin(family.rate(finals, data, inv, weights, positive)))]
        family.values(data, feature, v)
        offset, scale = terms_for(v, inv)
        h = histogram(v, inv, weights, positive, offset, scale) + 0.5 / len(crops)
        table = np.clip(0.5 * np.log(h[1] / h[0]), -1.5, 1.5)
        add_scores(v, inv, offset, scale, table, score)
        family.values(vdata, feature, vv)
        add_scores(vv, vinv, offset, scale, table, vscore)
        items.append((feature, (int(offset), int(scale)), table))
        weights = np.exp(np.where(positive == 1, -score, score))
        weights[positive == 0] *= 0.5 / weights[positive == 0].sum()
        weights[positive == 1] *= 0.5 / weights[positive == 1].sum()
        cut = np.quantile(vscore, 1 - keep)
        rate = np.mean(score[positive == 0] >= cut)
        if rate <= false_rate or len(items) >= most:
            break
    items.sort(key=lambda i: family.order(i[0]))
    gain = 32767 / max(np.abs(t).max() for _, _, t in items)
    stage = dict(features=[family.stored(f) for f, _, _ in items], terms=[t for _, t, _ in items],
                 luts=np.array([np.round(t * gain) for _, _, t in items], np.int16),
                 threshold=int(np.floor(cut * gain)) - len(items))
    return stage, rate


@njit(cache=True)
def add_scores(values, inv, offset, scale, table, score):
    for n in range(len(values)):
        score[n] += table[lut_bin(values[n], inv[n], offset, scale)]


# stage plan: wanted share of passing non-faces, most features, share of faces kept
PLAN = [(0.50, 4, 0.998), (0.40, 8, 0.997), (0.35, 14, 0.996), (0.30, 22, 0.994), (0.25, 30, 0.992)] + \
       [(0.25, 50, 0.985)] * 2 + [(0.20, 80, 0.980)] * 3 + [(0.20, 120, 0.975)] * 6


def main():
    p = argparse.ArgumentParser()
    p.add_argument("family", choices=["sparse", "haar"]), p.add_argument("kind", choices=["frontal", "roll", "yaw"])
    p.add_argument("out"), p.add_argument("--negatives", type=int, default=40000)
    p.add_argument("--keep", type=int, default=0, help="go on from the first KEEP stages of the table in OUT")
    p.add_argument("--more", type=int, default=5, help="with --keep: stages to add")
    args = p.parse_args()
    family = Sparse() if args.family == "sparse" else Haar()
    train_photos = photos.load()
    crops, held = faces(args.kind)
    source = Negatives(train_photos, crops, args.kind)
    everything = lambda img, r: np.stack([r.integers(0, img.shape[0] - 19, 60), r.integers(0, img.shape[1] - 19, 60)], 1)
    backgrounds = np.array(source.gather(args.negatives, everything))
    val = positives(held, args.kind, 4, backgrounds)
    stages, plan, start = [], PLAN, time.time()
    if args.keep:
        stages = family.read(open(args.out, "rb").read())[:args.keep]
        plan = [(0.10, 100, 0.970)] * args.more

    def survivors():
        """Fresh faces that still pass, and new windows that wrongly do."""
        pos = positives(crops, args.kind, 1, backgrounds)
        if not stages:
            return pos, val, backgrounds
        pack = family.pack(stages)
        wrong = source.misplaced(args.negatives * 8, backgrounds)
        wrong = wrong[family.run(wrong, *pack)[:, 0] == 1]
        share = len(wrong) / (args.negatives * 8)
        wrong = wrong[:args.negatives // 4]
        fresh = source.gather(args.negatives - len(wrong) - len(kept), family.accept(pack))
        print(f"stage {len(stages):2d}: {len(stages[-1]['features']):3d} features; held-out faces kept "
              f"{np.mean(family.run(val, *pack)[:, 0] == 1):.4f}, false alarms {source.passed / source.tried:.2e} of "
              f"{source.tried:.1e} windows, misplaced faces {share:.4f}; {time.time() - start:.0f} s", flush=True)
        alive = lambda c: c[family.run(c, *pack)[:, 0] == 1]
        return alive(pos), alive(val), np.array([*kept, *wrong, *fresh])

    kept = []
    pos, passing, neg = survivors()
    for false_rate, most, keep in plan:
        stage, _ = train_stage(family, pos, passing, neg, keep, false_rate, most)
        stages.append(stage)
        open(args.out, "wb").write(family.write(stages))
        kept = neg[family.run(neg, *family.pack(stages))[:, 0] == 1]
        pos, passing, neg = survivors()
        if len(neg) < 1000 or (not args.keep and source.passed / source.tried < 1.5e-6):
            break
    print(args.out, sum(len(s["features"]) for s in stages), "features", os.path.getsize(args.out), "bytes")


if __name__ == "__main__":
    main()
