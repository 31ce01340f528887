// The motion between two frames of one scene.
#pragma once

#include <algorithm>
#include <cmath>

#include "hdr/frames/two_frame_run.h"

namespace tov {

/// Maps (x, y) of the bright frame to the place that shows the same in the dark one:
/// ((a x + b y + tx) / w, (c x + d y + ty) / w) with w = 1 - g x - h y.
struct Perspective {
    double a = 1, b = 0, c = 0, d = 1;
    double tx = 0, ty = 0;
    double g = 0, h = 0;

    /// As the functions of tovalin/toolkit/hdr_alignment.h pass it.
    static Perspective from(const double* linear, const double* translation, const double* projective) {
        return {linear[0],      linear[1],      linear[2],     linear[3],
                translation[0], translation[1], projective[0], projective[1]};
    }
    void store(double* linear, double* translation, double* projective) const {
        const double values[] = {a, b, c, d};
        std::copy_n(values, 4, linear);
        translation[0] = tx;
        translation[1] = ty;
        if (!projective) return;
        projective[0] = g;
        projective[1] = h;
    }

    double denominator(double x, double y) const { return 1 - g * x - h * y; }

    struct Place {
        double x, y;
    };
    /// For a denominator that isn't 0.
    Place project(double x, double y) const {
        const double w = denominator(x, y);
        return {(tx + (a * x + b * y)) / w, (ty + (c * x + d * y)) / w};
    }
    /// For any point; on the horizon, far away.
    Place operator()(double x, double y) const {
        const double w = denominator(x, y), safe = std::fabs(w) < 1e-10 ? 1e-10 : w;
        return {(tx + (a * x + b * y)) / safe, (ty + (c * x + d * y)) / safe};
    }

    /// The same motion in a frame `factor` times as large.
    Perspective enlarged(double factor) const {
        return {a, b, c, d, tx * factor, ty * factor, g / factor, h / factor};
    }
};

/// Samples the model for the input's pixels, half a cell beyond the frame on the left and above: node
/// (i, j) stands at ((i - 0.5) * kHdrWarpCell, (j - 0.5) * kHdrWarpCell).
Status KME_Perspective_Grid(const Perspective& model, int width, int height, HdrWarpGrid& grid);

}  // namespace tov
