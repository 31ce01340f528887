"""Makes the three inputs of the trainer from the fetched packages:   python3 prepare.py

vec.npy       16,520 face crops of 24 x 24 (Debian source package opencv, data/vec_files, BSD-3-Clause)
accepted.npy  in how many of 15 placements the published frontal cascade takes each crop
mesh.npz      the face mesh of @mediapipe/face_mesh (Apache-2.0), for the side views
and the converted LUT-Haar tables of straight heads and of heads turned to the left.
"""
import os
import struct

import cv2
import numpy as np

import convert_haar
from files import CASCADES, INPUTS, table
from tables import pack_haar, run_haar_crops, write_haar

MESH = (3737848, 3757224)                   # geometry_pipeline_metadata_landmarks.binarypb inside the packed file


def crops():
    data = open(os.path.join(INPUTS, "trainingfaces_24-24.vec"), "rb").read()
    count, size = struct.unpack_from("<2i", data)
    return np.frombuffer(data, np.uint8, count * (1 + 2 * size), 12).reshape(count, -1)[:, 1::2].reshape(count, 24, 24).copy()


def accepted(faces, pack):
    total = np.zeros(len(faces), int)
    for size in (22, 23.2, 24.5):
        for dx, dy in ((0, 0), (-0.7, 0), (0.7, 0), (0, -0.7), (0, 0.7)):
            k = size / 20
            m = np.array([[k, 0, 11.5 - 9.5 * k + dx], [0, k, 11.5 - 9.5 * k + dy]])
            windows = np.stack([cv2.warpAffine(f, m, (20, 20), flags=cv2.INTER_LINEAR | cv2.WARP_INVERSE_MAP,
                                               borderMode=cv2.BORDER_REPLICATE) for f in faces])
            total += run_haar_crops(windows, *pack)[:, 0] == 1
    return total


def fields(data):
    """Protobuf fields: (number, value); lengths, varints and floats are all this file uses."""
    at = 0

    def varint():
        nonlocal at
        value = shift = 0
        while True:
            byte = data[at]
            at += 1
            value |= (byte & 127) << shift
            shift += 7
            if byte < 128:
                return value
    while at < len(data):
        key = varint()
        if key & 7 == 0:
            yield key >> 3, varint()
        else:
            size = varint() if key & 7 == 2 else 4
            yield key >> 3, data[at:at + size]
            at += size


def mesh():
    whole = open(os.path.join(INPUTS, "face_mesh.data"), "rb").read()[slice(*MESH)]
    inner = list(fields(next(v for k, v in fields(whole) if k == 1)))
    points = np.array([struct.unpack("<f", v)[0] for k, v in inner if k == 3]).reshape(-1, 5)[:, :3]
    return points, np.array([v for k, v in inner if k == 4]).reshape(-1, 3)


if __name__ == "__main__":
    for name, target in (("frontalface_alt", "frontal"), ("profileface", "yaw60")):
        stages = convert_haar.convert(f"{CASCADES}/haarcascade_{name}.xml")
        open(table("haar", target), "wb").write(write_haar(stages))
        if target == "frontal":
            faces = crops()
            np.save(os.path.join(INPUTS, "vec.npy"), faces)
            np.save(os.path.join(INPUTS, "accepted.npy"), accepted(faces, pack_haar(stages)))
    points, triangles = mesh()
    np.savez(os.path.join(INPUTS, "mesh.npz"), vertices=points, triangles=triangles)
    print(len(faces), "crops,", len(points), "mesh points,", len(triangles), "triangles")
