"""Makes a LUT-Haar table accept less:   python3 stricter.py roll30 0.02

Raises the thresholds from stage 6 on by a share of the most that a stage can give. Run mirror.py afterwards.
"""
import sys

import numpy as np

from files import table
from tables import read_haar, write_haar

FIRST = 6                                   # the stages before it reject little, and cost faces soon

if __name__ == "__main__":
    path, share = table("haar", sys.argv[1]), float(sys.argv[2])
    stages = read_haar(open(path, "rb").read())
    for stage in stages[FIRST:]:
        stage["threshold"] += int(share * np.abs(stage["luts"].astype(int)).max(axis=1).sum())
    open(path, "wb").write(write_haar(stages))
