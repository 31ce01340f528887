"""Side views from frontal crops: lays a crop on a face mesh with a simple skull behind it and turns it.

The mesh (468 points, 898 triangles, centimetres) is the canonical face inside @mediapipe/face_mesh (Apache-2.0),
saved as mesh.npz. A set of look-up maps is drawn once; each picture then costs one cv2.remap.
"""
import os

import cv2
import numpy as np

from files import INPUTS

OVER = 3                                    # samples per window pixel and axis


def head():
    """Vertices, triangles and the crop position (in 24 x 24 pixels) that colours each vertex."""
    data = np.load(os.path.join(INPUTS, "mesh.npz"))
    face, tri = data["vertices"].astype(float), data["triangles"]
    # the skull: half an ellipsoid behind the face, coloured like the crop's side borders
    a, b = np.meshgrid(np.linspace(0, np.pi, 25), np.linspace(-np.pi / 2, np.pi / 2, 21))
    skull = np.stack([7.6 * np.cos(a) * np.cos(b), 1.0 + 10.8 * np.sin(b), -1.5 - 11.5 * np.sin(a) * np.cos(b)], -1).reshape(-1, 3)
    i = np.arange(20)[:, None] * 25 + np.arange(24)
    quads = np.concatenate([np.stack([i, i + 1, i + 25], -1), np.stack([i + 1, i + 26, i + 25], -1)]).reshape(-1, 3)
    points = np.concatenate([face, skull])
    # eyes at row 8.3, 8.6 pixels apart; mouth at row 18.3
    u = 11.5 + points[:, 0] * 1.38
    v = 8.3 - (points[:, 1] - 2.6) * 1.55
    return points, np.concatenate([tri, quads + len(face)]), np.stack([u, v], 1)


def look_up(yaw, pitch, roll, zoom, dx, dy, points, tri, uv, side=20):
    """Map from window samples to crop positions; -1 where the head does not reach."""
    c, s = np.cos(np.deg2rad([yaw, pitch, roll])), np.sin(np.deg2rad([yaw, pitch, roll]))
    ry = np.array([[c[0], 0, s[0]], [0, 1, 0], [-s[0], 0, c[0]]])
    rx = np.array([[1, 0, 0], [0, c[1], -s[1]], [0, s[1], c[1]]])
    rz = np.array([[c[2], -s[2], 0], [s[2], c[2], 0], [0, 0, 1]])
    p = points @ (rz @ rx @ ry).T
    n = side * OVER
    k = zoom * OVER
    x, y, z = (p[:, 0] + dx) * k + n / 2, n / 2 - (p[:, 1] + dy) * k, p[:, 2]
    out, depth = np.full((n, n, 2), -1, np.float32), np.full((n, n), -1e9)
    for t in tri:
        tx, ty = x[t], y[t]
        x0, x1 = max(int(np.ceil(tx.min())), 0), min(int(tx.max()), n - 1)
        y0, y1 = max(int(np.ceil(ty.min())), 0), min(int(ty.max()), n - 1)
        area = (tx[1] - tx[0]) * (ty[2] - ty[0]) - (tx[2] - tx[0]) * (ty[1] - ty[0])
        if x1 < x0 or y1 < y0 or abs(area) < 1e-9:
            continue
        gx, gy = np.meshgrid(np.arange(x0, x1 + 1), np.arange(y0, y1 + 1))
        w1 = ((gx - tx[0]) * (ty[2] - ty[0]) - (tx[2] - tx[0]) * (gy - ty[0])) / area
        w2 = ((tx[1] - tx[0]) * (gy - ty[0]) - (gx - tx[0]) * (ty[1] - ty[0])) / area
        w0 = 1 - w1 - w2
        zz = w0 * z[t[0]] + w1 * z[t[1]] + w2 * z[t[2]]
        ok = (w0 >= -1e-6) & (w1 >= -1e-6) & (w2 >= -1e-6) & (zz > depth[gy, gx])
        depth[gy[ok], gx[ok]] = zz[ok]
        out[gy[ok], gx[ok]] = (w0[..., None] * uv[t[0]] + w1[..., None] * uv[t[1]] + w2[..., None] * uv[t[2]])[ok]
    return out


def render(crop, lut, back):
    """One 20 x 20 window; back is a 20 x 20 background."""
    n = lut.shape[0]
    face = cv2.remap(crop, np.clip(lut[..., 0], 0.5, 22.5), np.clip(lut[..., 1], 0, 23), cv2.INTER_LINEAR)
    big = cv2.resize(back, (n, n), interpolation=cv2.INTER_LINEAR)
    return cv2.resize(np.where(lut[..., 0] > -1, face, big), (n // OVER,) * 2, interpolation=cv2.INTER_AREA)
