"""Where the scripts find their inputs (fetched by get.sh) and the library its tables."""
import os

ROOT = os.path.abspath(os.path.join(os.path.dirname(__file__), "../.."))
INPUTS = os.path.join(ROOT, "out/faces")
TABLES = os.path.join(ROOT, "src/face/models")
CASCADES = "/usr/share/opencv4/haarcascades"


def table(family, view):
    return os.path.join(TABLES, f"{family}_{view}.bin")
