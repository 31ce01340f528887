// Where a lens shows ideal points, as a model for the least-squares solver.
#include "calib/camera_model.h"

void undistortPointFunc(double* p, double* values, int32_t, int32_t n, void* data) {
    const _undistPoints& c = *static_cast<const _undistPoints*>(data);
    const tov::CameraModel lens{c.fx, c.fy, c.cx, c.cy, c.k1, c.k2, c.k3, 0, 0, c.o1, c.o2, c.o3, c.skew};
    for (int32_t i = 0; i + 1 < n; i += 2) {
        const double u = (p[i] - c.idealCx) / c.idealFx, v = (p[i + 1] - c.idealCy) / c.idealFy;
        const double g = lens.radial(u * u + v * v);
        values[i] = lens.cx + lens.fx * (u * g + lens.skew * v * g);
        values[i + 1] = lens.cy + lens.fy * v * g;
    }
}
