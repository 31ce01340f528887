"""Draws what the portrait network makes of a picture: soft masks of people whose boxes are known, and of other
things that it takes for people."""
import cv2
import numpy as np

rng = np.random.default_rng(3)


def line(img, a, b, thickness):
    cv2.line(img, a, b, 255, max(1, int(thickness)), cv2.LINE_8, 4)


def figure(side):
    """One person and nothing else, on side x side; may reach beyond the frame."""
    height = side * np.exp(rng.uniform(np.log(0.18), np.log(2.6)))
    img = np.zeros((side, side), np.uint8)
    fits = height < side * 0.9
    top = rng.uniform(-0.05 * height, max(side - 0.35 * height, 0.02 * side)) if fits else \
        rng.uniform(-0.04 * height, 0.35 * side)
    middle, lean, width = rng.uniform(0.05, 0.95) * side, rng.normal(0, 0.08), rng.uniform(0.85, 1.45)

    def at(x, y):                                              # from parts of the height to sixteenths of a pixel
        return (int(16 * (middle + height * (x * np.cos(lean) - y * np.sin(lean)))),
                int(16 * (top + height * (y * np.cos(lean) + x * np.sin(lean)))))

    def limb(a, b, thickness):
        line(img, at(*a), at(*b), height * thickness * width)

    head = 16 * height * 0.06 * rng.uniform(0.9, 1.25)
    cv2.ellipse(img, at(0, 0.065), (int(head * 0.82), int(head * 1.05)), np.rad2deg(lean), 0, 360, 255, -1, cv2.LINE_8, 4)
    limb((0, 0.08), (0, 0.19), 0.055)
    shoulder, hip = 0.105 * width * rng.uniform(0.75, 1.05), 0.085 * width
    waist = 0.5 if rng.random() < 0.3 else rng.uniform(0.44, 0.54)
    torso = [at(-shoulder, 0.18), at(shoulder, 0.18), at(hip, waist), at(-hip, waist)]
    cv2.fillPoly(img, [np.array(torso)], 255, cv2.LINE_8, 4)
    for s in (-1, 1):
        a, b = rng.normal(0.25, 0.45), rng.normal(0.1, 0.8)
        elbow = (s * shoulder + s * 0.17 * np.sin(a), 0.2 + 0.17 * np.cos(a))
        limb((s * shoulder, 0.2), elbow, 0.055)
        limb(elbow, (elbow[0] + s * 0.16 * np.sin(b), elbow[1] + 0.16 * np.cos(b)), 0.042)
        a = abs(rng.normal(0.08, 0.2))
        drop = rng.uniform(0.25, 1) if rng.random() < 0.25 else 1          # thighs of somebody who sits
        knee = (s * hip * 0.6 + s * 0.25 * np.sin(a), waist + 0.25 * np.cos(a) * drop)
        limb((s * hip * 0.6, waist - 0.02), knee, 0.08)
        limb(knee, (knee[0] + rng.normal(0, 0.05), min(knee[1] + 0.24, 1.0)), 0.055)
    return img


def cloud(side, cells):
    """Smooth noise from 0 to 1."""
    return np.clip(cv2.resize(rng.uniform(0, 1, (cells, cells)).astype(np.float32), (side, side),
                              interpolation=cv2.INTER_CUBIC), 0, 1)


def mistakes(side):
    """Specks, half-certain clouds, and round things such as fruit, cushions and lamps."""
    soft = np.zeros((side, side), np.float32)
    kind = rng.integers(0, 4)
    if kind in (0, 3):
        x, y = rng.uniform(0.1, 0.9, 2) * side
        for _ in range(rng.integers(2, 25)):
            centre = (int(x + rng.normal(0, side / 9)), int(y + rng.normal(0, side / 9)))
            cv2.circle(soft, centre, int(rng.integers(0, 3)), float(rng.uniform(0.2, 1)), -1)
    if kind in (1, 3):
        part = cloud(side, int(rng.integers(3, 9))) > rng.uniform(0.45, 0.75)
        where = np.zeros_like(soft)
        a, b = (tuple(int(v) for v in rng.integers(0, side, 2)) for _ in range(2))
        cv2.rectangle(where, a, b, 1.0, -1)
        soft = np.maximum(soft, part * where * rng.uniform(0.15, 0.65) * (0.6 + 0.4 * cloud(side, 12)))
    if kind == 2:
        for _ in range(rng.integers(1, 4)):
            centre = tuple(int(v) for v in rng.integers(0, side, 2))
            a = rng.uniform(0.04, 0.45) * side
            axes = (int(a), int(a * rng.uniform(0.55, 1)))
            cv2.ellipse(soft, centre, axes, rng.uniform(0, 180), 0, 360, float(rng.uniform(0.5, 1)), -1)
    return soft


def seen_mistake(side, masks):
    """One that the portrait network made in a photograph (mistakes.py), mirrored, moved and of another size."""
    mask = masks[rng.integers(len(masks))].astype(np.float32) / 255
    zoom, turn = side / len(mask) * np.exp(rng.uniform(-0.5, 0.5)), np.deg2rad(rng.normal(0, 8))
    c, s = zoom * np.cos(turn), zoom * np.sin(turn)
    flip = rng.choice([-1, 1])
    middle, to = len(mask) / 2, side / 2 + rng.normal(0, side / 10, 2)
    m = np.float32([[flip * c, -s, to[0] - flip * c * middle + s * middle], [flip * s, c, to[1] - flip * s * middle - c * middle]])
    return cv2.warpAffine(mask, m, (side, side))


def scene(side, masks=()):
    """A mask of half the network's side, and the boxes of the people in it as parts of the frame. `masks` are
    mistakes from photographs."""
    n = side // 2
    mask, boxes = np.zeros((n, n), np.uint8), []
    frame = rng.choice([1.0, 0.75, 0.5625, 0.667])             # the rest is the gray beside the picture
    y0 = int(n * (1 - frame) / 2) if rng.random() < 0.5 else 0
    x0 = int(n * (1 - frame) / 2) if y0 == 0 else 0
    inside = np.zeros_like(mask)
    inside[y0:n - y0, x0:n - x0] = 255
    people = [figure(n) & inside for _ in range(rng.choice([0, 1, 1, 1, 2, 3, 4]))]
    for f in sorted(people, key=lambda f: -f.sum(dtype=np.int64)):          # large ones hide small ones
        ys, xs = np.flatnonzero(f.any(1)), np.flatnonzero(f.any(0))
        if len(ys) < 5 or f.mean() < 1 or np.mean(mask[f > 0] > 0) > 0.15:
            continue
        mask |= f
        boxes.append((xs[0] / n, ys[0] / n, (xs[-1] + 1) / n, (ys[-1] + 1) / n))
    soft = mask.astype(np.float32) / 255
    if not boxes or rng.random() < 0.15:
        wrong = seen_mistake(n, masks) if len(masks) and rng.random() < 0.6 else mistakes(n)
        soft = np.maximum(soft, wrong if not boxes else wrong * (cv2.dilate(mask, np.ones((9, 9))) == 0))
    if rng.random() < 0.6:                                     # lumps, holes and bags
        for _ in range(rng.integers(1, 4)):
            centre = tuple(int(v) for v in rng.integers(0, n, 2))
            axes = tuple(int(v) for v in rng.integers(1, max(2, n // 14), 2))
            cv2.ellipse(soft, centre, axes, 0, 0, 360, float(rng.choice([0.0, 0.4, 1.0])), -1)
    soft = cv2.GaussianBlur(soft, (0, 0), rng.uniform(0.3, 1.5)) * (inside > 0)
    if rng.random() < 0.4:
        soft *= np.clip((0.3 + 0.7 * cloud(n, 6)) * 1.5, 0, 1)
    if rng.random() < 0.3:                                     # a camera held upright, or somebody who lies
        for _ in range(rng.integers(1, 4)):
            soft, boxes = np.rot90(soft), [(top, 1 - right, bottom, 1 - left) for left, top, right, bottom in boxes]
    return np.clip(soft, 0, 1), boxes
