"""The two cascade table formats: write, read, mirror, and evaluate with the detector's integer arithmetic.

LUT-Haar features are (type, A, B, D) with types 1 to 5; A, B, D are (x, y, w, h) in the 20 x 20 window.
Sparse features are lists of points (x, y, level); the first half counts plus, the second half minus.
A stage is a dictionary: features, terms (offset, scale) pairs, luts (n x 48, int16), threshold.
The terms are kept as they enter the sum before the shift by 14; the LUT-Haar file stores 8192 minus that.
"""
import struct

import numpy as np
from numba import njit, prange

WINDOW = 20


# ---------------------------------------------------------------- files

def write_haar(stages, base=True):
    out = [struct.pack("<4i", 0, len(stages), WINDOW, WINDOW)]
    for s in stages:
        kinds = [f[0] for f in s["features"]]
        assert kinds == sorted(kinds), "features must be ordered by type"
        counts = [kinds.count(k) for k in range(1, 12)]
        out.append(struct.pack("<13i", len(kinds), *counts, s["threshold"]))
        for (kind, a, b, d), (offset, scale) in zip(s["features"], s["terms"]):
            out.append(bytes(a) + bytes(b) + (bytes(d) if kind == 5 else b"") + struct.pack("<2i", 8192 - offset, scale))
        luts = np.asarray(s["luts"], "<i2")
        own = np.array([k in (1, 5) for k in kinds])
        out.append(luts[own].tobytes())                       # block A: type 1, then type 5
        if base:
            out.append(luts[~own].tobytes())                  # block B: all others in order
    return b"".join(out)


def read_haar(data, base=None):
    count = struct.unpack_from("<4i", data)[1]
    at, stages = 16, []
    for index in range(count):
        head = struct.unpack_from("<13i", data, at)
        at += 52
        features, terms = [], []
        for kind in range(1, 12):
            for _ in range(head[kind]):
                words = 3 if kind == 5 else 2
                rects = [tuple(data[at + 4 * k: at + 4 * k + 4]) for k in range(words)]
                offset, scale = struct.unpack_from("<2i", data, at + 4 * words)
                features.append((kind, *rects, *([(0, 0, 0, 0)] * (3 - words))))
                terms.append((8192 - offset, scale))
                at += 4 * words + 8
        own = np.array([f[0] in (1, 5) for f in features])
        luts = np.zeros((head[0], 48), np.int16)
        for mask, present in ((own, True), (~own, base is None)):
            size = int(mask.sum()) * 96
            if present:
                luts[mask] = np.frombuffer(data, "<i2", size // 2, at).reshape(-1, 48)
                at += size
            else:
                luts[mask] = base[index]["luts"][mask]
        stages.append(dict(features=features, terms=terms, luts=luts, threshold=head[12]))
    assert at == len(data)
    return stages


def write_sparse(stages, base=True):
    out = [struct.pack("<4i", 0, len(stages), WINDOW, WINDOW)]
    for s in stages:
        sizes = [len(f) for f in s["features"]]
        assert sizes == sorted(sizes), "features must be ordered by point count"
        out.append(struct.pack("<6i", len(sizes), s["threshold"], *(sizes.count(k) for k in (2, 4, 6, 8))))
        out.append(b"".join(struct.pack("<H", x | y << 5 | level << 10) for f in s["features"] for x, y, level in f))
        if base:
            out.append(np.asarray(s["terms"], "<i4").tobytes())
            out.append(np.asarray(s["luts"], "<i2").tobytes())
    return b"".join(out)


def read_sparse(data, base=None):
    count = struct.unpack_from("<4i", data)[1]
    at, stages = 16, []
    for index in range(count):
        n, threshold, *classes = struct.unpack_from("<6i", data, at)
        at += 24
        features = []
        for points, many in zip((2, 4, 6, 8), classes):
            for _ in range(many):
                codes = struct.unpack_from(f"<{points}H", data, at)
                features.append([(c & 31, c >> 5 & 31, c >> 10) for c in codes])
                at += 2 * points
        if base is None:
            terms = [tuple(t) for t in np.frombuffer(data, "<i4", 2 * n, at).reshape(-1, 2).tolist()]
            luts = np.frombuffer(data, "<i2", 48 * n, at + 8 * n).reshape(-1, 48).copy()
            at += 104 * n
        else:
            terms, luts = base[index]["terms"], base[index]["luts"]
        stages.append(dict(features=features, terms=terms, luts=luts, threshold=threshold))
    assert at == len(data)
    return stages


# ---------------------------------------------------------------- mirrored tables

def mirror_sparse(stages):
    """Granules move to x' = 20 - x - 2^level; terms and look-up tables stay the base's."""
    flip = lambda f: [(WINDOW - x - (1 << level), y, level) for x, y, level in f]
    return [dict(s, features=[flip(f) for f in s["features"]]) for s in stages]


def mirror_haar(stages):
    """Types 1 and 5 change sign under the mirror: their value v becomes -v, so the table reads backwards.

    The new offset makes bin' = 47 - bin, exactly for converted stumps and to one unit of t otherwise.
    """
    out = []
    for s in stages:
        features, terms, luts = [], [], np.array(s["luts"])
        for i, ((kind, a, b, d), (offset, scale)) in enumerate(zip(s["features"], s["terms"])):
            flip = lambda r: (WINDOW - r[0] - r[2], r[1], r[2], r[3])
            a2 = flip(a)
            if kind == 1:
                b2, d2 = (a2[0], a2[1], b[2], b[3]), d
            elif kind == 5:
                b2, d2 = (a2[0], a2[1], b[2], b[3]), (a2[0] + a2[2] // 2, a2[1] + a2[3] // 2, d[2], d[3])
            else:
                b2, d2 = flip(b), d
            if kind in (1, 5):
                luts[i] = luts[i][::-1]
                offset = (-(-(47 << 21) // scale) << 14) - offset - 1
            features.append((kind, a2, b2, d2))
            terms.append((offset, scale))
        out.append(dict(s, features=features, terms=terms, luts=luts))
    return out


# ---------------------------------------------------------------- geometry

def placed(feature, scale=1.0):
    """The feature's rectangles at a scale in layout 1 as rows (x, y, w, h, weight)."""
    kind, a, b, d = feature
    s10 = int(1024 * scale)
    r = lambda v: (v * s10 + 512) >> 10
    half = lambda v: (r(v) + 1) >> 1
    third = lambda v: (r(v) * 1365 + 2048) >> 12
    if kind == 1:
        u, h = half(a[2]), r(a[3])
        x, y = r(a[0] + b[2]) - u, r(a[1])
        return [(x, y, u, h, 1), (x + u, y, u, h, -1)]
    if kind == 2:
        v, w = half(a[3]), r(b[2])
        x, y = r(a[0]), r(a[1] + b[3]) - v
        return [(x, y, w, v, 1), (x, y + v, w, v, -1)]
    if kind == 3:
        u, h = third(a[2]), r(a[3])
        x, y = r(b[0]) - u, r(b[1])
        return [(x, y, 3 * u, h, -1), (x + u, y, u, h, 3)]
    if kind == 4:
        v, w = third(a[3]), r(b[2])
        x, y = r(b[0]), r(b[1]) - v
        return [(x, y, w, 3 * v, -1), (x, y + v, w, v, 3)]
    u, v = half(a[2]), half(a[3])
    x, y = r(d[0]) - u, r(d[1]) - v
    return [(x, y, 2 * u, 2 * v, -1), (x, y, u, v, 2), (x + u, y + v, u, v, 2)]


def turned(rects, layout, side):
    """Rectangles of layout 1 in layout 2, 3 or 4 (clamped to the window in 2 and 3, as the detector does)."""
    out = []
    for x, y, w, h, weight in rects:
        if layout == 2:
            x, y, w, h = max(y, 0), max(side - x - w, 0), h, w
        elif layout == 3:
            x, y, w, h = max(side - y - h, 0), max(x, 0), h, w
        elif layout == 4:
            x, y = side - x - w, side - y - h
        out.append((x, y, w, h, weight))
    return out


def pack_haar(stages, scale=1.0, layout=1):
    """Flat arrays for the compiled evaluator."""
    side = int(WINDOW * scale + 0.5)
    rects = np.zeros((sum(len(s["features"]) for s in stages), 3, 5), np.int32)
    i = 0
    for s in stages:
        for f in s["features"]:
            rows = turned(placed(f, scale), layout, side)
            rects[i, :len(rows)] = rows
            i += 1
    return (rects, *_common(stages))


def pack_sparse(stages, layout=1):
    """Granule columns, rows and levels per feature, padded to 8 points; halves given by the count."""
    points = np.zeros((sum(len(s["features"]) for s in stages), 8, 3), np.int32)
    sizes = np.zeros(len(points), np.int32)
    i = 0
    for s in stages:
        for f in s["features"]:
            for k, (x, y, level) in enumerate(f):
                n = 1 << level
                points[i, k] = {1: (x, y), 2: (y, WINDOW - x - n), 3: (WINDOW - y - n, x),
                                4: (WINDOW - x - n, WINDOW - y - n)}[layout] + (level,)
            sizes[i] = len(f)
            i += 1
    return (points, sizes, *_common(stages))


def _common(stages):
    ends = np.cumsum([len(s["features"]) for s in stages]).astype(np.int32)
    terms = np.concatenate([np.asarray(s["terms"], np.int64).reshape(-1, 2) for s in stages]).astype(np.int32)
    luts = np.concatenate([np.asarray(s["luts"], np.int16) for s in stages])
    return terms, luts, ends, np.array([s["threshold"] for s in stages], np.int32)


# ---------------------------------------------------------------- evaluation

@njit(cache=True)
def integrals(img):
    h, w = img.shape
    s = np.zeros((h + 1, w + 1), np.int64)
    q = np.zeros((h + 1, w + 1), np.int64)
    for y in range(h):
        a = b = 0
        for x in range(w):
            v = np.int64(img[y, x])
            a += v
            b += v * v
            s[y + 1, x + 1] = s[y, x + 1] + a
            q[y + 1, x + 1] = q[y, x + 1] + b
    return s, q


@njit(cache=True)
def inv_norm(s, q, x, y, o, inner):
    """2^28 / root of the variance term over the inner window; 0 for a flat one."""
    x0, y0, x1, y1 = x + o, y + o, x + o + inner, y + o + inner
    total = s[y0, x0] - s[y0, x1] - s[y1, x0] + s[y1, x1]
    square = q[y0, x0] - q[y0, x1] - q[y1, x0] + q[y1, x1]
    var = square * inner * inner - total * total
    if var < 1:
        return 0
    root = np.int64(np.sqrt(np.float64(var)))
    while root * root > var:
        root -= 1
    while (root + 1) * (root + 1) <= var:
        root += 1
    return (1 << 28) // root


@njit(cache=True)
def lut_bin(value, inv, offset, scale):
    """In 32 bits that wrap; offset is added before the shift by 14."""
    t = np.int64(np.int32(value * inv + offset)) >> 14
    u = np.int64(np.int32(t * scale))
    return min(max((u + (1 << 20)) >> 21, 0), 47)


@njit(cache=True)
def haar_window(s, q, x, y, o, inner, rects, terms, luts, ends, thresholds):
    """(result, confidence) as the LUT-Haar run gives them; result 1 accepted, -k rejected at stage k."""
    inv = inv_norm(s, q, x, y, o, inner)
    if inv == 0:
        return 0, 0
    acc = 0
    i = 0
    for k in range(len(ends)):
        total = 0
        while i < ends[k]:
            value = 0
            for j in range(3):
                wt = rects[i, j, 4]
                if wt:
                    x0, y0 = x + rects[i, j, 0], y + rects[i, j, 1]
                    x1, y1 = x0 + rects[i, j, 2], y0 + rects[i, j, 3]
                    value += wt * (s[y0, x0] - s[y0, x1] - s[y1, x0] + s[y1, x1])
            total += luts[i, lut_bin(value, inv, terms[i, 0], terms[i, 1])]
            i += 1
        diff = total - thresholds[k]
        if diff < 1:
            return -k, 0
        acc += diff >> 10
    return 1, acc // len(ends)


@njit(cache=True)
def levels_of(img):
    """Pyramid levels 0 to 3: level L holds the truncated mean of the block that starts at each pixel."""
    h, w = img.shape
    out = np.zeros((4, h, w), np.uint8)
    out[0] = img
    s, q = integrals(img)
    for level in range(1, 4):
        n = 1 << level
        for y in range(h - n + 1):
            for x in range(w - n + 1):
                out[level, y, x] = (s[y, x] - s[y, x + n] - s[y + n, x] + s[y + n, x + n]) >> (2 * level)
    return out, s, q


@njit(cache=True)
def sparse_window(levels, x, y, inv, points, sizes, terms, luts, ends, thresholds, first=0):
    acc = 0
    i = ends[first - 1] if first else 0
    for k in range(first, len(ends)):
        total = 0
        while i < ends[k]:
            value = 0
            half = sizes[i] >> 1
            for j in range(sizes[i]):
                g = np.int64(levels[points[i, j, 2], y + points[i, j, 1], x + points[i, j, 0]])
                value += g if j < half else -g
            total += luts[i, lut_bin(value, inv, terms[i, 0], terms[i, 1])]
            i += 1
        diff = total - thresholds[k]
        if diff < 1:
            return -k, 0
        acc += diff >> 10
    return 1, acc // (len(ends) - first)


@njit(parallel=True, cache=True)
def run_haar_crops(crops, rects, terms, luts, ends, thresholds):
    out = np.zeros((len(crops), 2), np.int64)
    for n in prange(len(crops)):
        s, q = integrals(crops[n])
        out[n, 0], out[n, 1] = haar_window(s, q, 0, 0, 1, 18, rects, terms, luts, ends, thresholds)
    return out


@njit(parallel=True, cache=True)
def run_sparse_crops(crops, points, sizes, terms, luts, ends, thresholds):
    out = np.zeros((len(crops), 2), np.int64)
    for n in prange(len(crops)):
        levels, s, q = levels_of(crops[n])
        inv = inv_norm(s, q, 0, 0, 1, 18)
        out[n, 0], out[n, 1] = sparse_window(levels, 0, 0, inv, points, sizes, terms, luts, ends, thresholds)
    return out
