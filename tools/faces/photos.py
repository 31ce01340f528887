"""Photographs without faces, in gray, to train against."""
import os

import cv2

from files import INPUTS

# people, faces of animals or dolls, drawings of faces, chessboards
LEFT_OUT = ("hopper", "basketball", "astronaut", "messi", "Suzanne", "baboon", "chicky", "the-mouse", "umang", "ml.png",
            "focal", "2004default", "lena", "face", "left0", "left1", "right0", "right1")


def load(long_side=960):
    photos = []
    for folder, _, names in os.walk(os.path.join(INPUTS, "photos")):
        for name in sorted(names):
            path = os.path.join(folder, name)
            if not name.lower().endswith((".jpg", ".jpeg", ".png")) or any(p in name for p in LEFT_OUT):
                continue
            img = cv2.imread(path, cv2.IMREAD_GRAYSCALE)
            if img is None or min(img.shape) < 200 or img.std() < 4:
                continue
            f = min(1.0, long_side / max(img.shape))
            photos.append(cv2.resize(img, None, fx=f, fy=f, interpolation=cv2.INTER_AREA))
    return photos
