"""Counts the marked faces that the built library finds in photographs of groups, turned by several angles.

    cmake --build build/release --target tovalin_zorvane_image
    python3 tools/faces/score.py
"""
import ctypes
import os
import xml.etree.ElementTree as ET

import cv2

from files import INPUTS, ROOT

MOST = 40
FACE_IN_BOX = 0.7                                  # boxes show what surrounds a face, too
BGR888, ALL_DIRECTIONS = 0x201, 8
DIRECTION = {0: 1, 90: 2, 180: 4, -90: 3}          # where a head points after so many degrees to the left
FOLDED = (0, 1, 2, 3, 4, 1, 2, 2, 4, 4, 3, 3, 1)


class Image(ctypes.Structure):
    _fields_ = [("format", ctypes.c_uint32), ("width", ctypes.c_int32), ("height", ctypes.c_int32),
                ("planes", ctypes.c_void_p * 4), ("pitches", ctypes.c_int32 * 4)]


class Faces(ctypes.Structure):
    _fields_ = [("rects", ctypes.c_void_p), ("count", ctypes.c_int32), ("codes", ctypes.c_void_p)]


class Detector:
    def __init__(self):
        self.library = ctypes.CDLL(os.path.join(ROOT, "build/release/lib/libtovalin_zorvane_image.so"))
        self.handle = ctypes.c_void_p()
        assert self.library.KFD_InitialFaceEngine(None, ctypes.byref(self.handle), ALL_DIRECTIONS, 16, MOST) == 0

    def __call__(self, img):
        """Rows (left, top, right, bottom, direction)."""
        image = Image(BGR888, img.shape[1], img.shape[0], (img.ctypes.data,), (img.strides[0],))
        rects, codes = (ctypes.c_int32 * 4 * MOST)(), (ctypes.c_int32 * MOST)()
        faces = Faces(ctypes.addressof(rects), 0, ctypes.addressof(codes))
        status = self.library.KFD_StillImageFaceDetection(None, self.handle, ctypes.byref(image), ctypes.byref(faces), None, None)
        assert status == 0, status
        return [(*rects[i], FOLDED[codes[i]]) for i in range(faces.count)]


def labelled():
    for name in ("training.xml", "testing.xml"):
        for image in ET.parse(os.path.join(INPUTS, "faces", name)).getroot().iter("image"):
            yield os.path.join(INPUTS, "faces", image.get("file")), [
                tuple(int(b.get(k)) for k in ("left", "top", "width", "height")) for b in image.iter("box")]


def turned(img, angle):
    h, w = img.shape[:2]
    m = cv2.getRotationMatrix2D((w / 2, h / 2), angle, 1)
    a, b = abs(m[0, 0]), abs(m[0, 1])
    size = (int(h * b + w * a), int(h * a + w * b))
    m[:, 2] += size[0] / 2 - w / 2, size[1] / 2 - h / 2
    return (cv2.warpAffine(img, m, size, borderValue=(128, 128, 128)) if angle else img), m


if __name__ == "__main__":
    detector = Detector()
    for angle in (0, 15, 30, 45, -30, 90, 180, -90):
        found = total = extra = right = 0
        for path, boxes in labelled():
            img, m = turned(cv2.imread(path), angle)
            free = detector(img)
            for left, top, w, h in boxes:
                cx, cy = m @ [left + w / 2, top + h / 2, 1]
                for f in free:
                    size = FACE_IN_BOX * (f[2] - f[0] + 1) / w
                    if abs((f[0] + f[2]) / 2 - cx) < w / 2 and abs((f[1] + f[3]) / 2 - cy) < w / 2 and 0.5 < size < 2:
                        free.remove(f)
                        found += 1
                        right += f[4] == DIRECTION.get(angle, 1)
                        break
            total, extra = total + len(boxes), extra + len(free)
        print(f"turned by {angle:4d}: {found} of {total} found, {right} with the right direction, {extra} other boxes")
