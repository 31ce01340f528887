#include "engine/solver/bilateral_solver.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <new>
#include <numeric>

#include "base/numeric.h"
#include "base/vec.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kBands = 8;  // sums are formed band by band, so that they don't depend on the pool
constexpr int kMaxSteps = 150;
constexpr float kTolerance = 1e-4f;   // of the residual's length, relative to the right side's
constexpr float kExact = 1.0f / 256;  // what an even map may lose on the way, and must not show as speckles
constexpr float kLambdaUnit = 16384;  // the weight of a pixel that the matcher is sure of

/// Below this a launch costs more than it saves.
constexpr int kWorthSharing = 4000;

/// n of a vertex's neighbours times their value.
float neighbourSum(const BilateralGrid::Links& links, const float* value) {
    float sum = 0;
    for (const int32_t to : links.to) sum += value[to];
    return sum;
}

/// sum of a[i] b[i] over [first, end).
float dot(const float* a, const float* b, int first, int end) {
    f32x8 lanes{};
    int i = first;
    for (; i + 8 <= end; i += 8) lanes += load<f32x8>(a + i) * load<f32x8>(b + i);
    float sum = 0;
    for (int k = 0; k < 8; ++k) sum += lanes[k];
    for (; i < end; ++i) sum += a[i] * b[i];
    return sum;
}

/// Evens out the links: after it, a vertex's sum over itself and its neighbours is close to its pixel count.
/// One step of the iteration is enough for that.
void bistochastizeGrid(BilateralSolver& solver) {
    const BilateralGrid& grid = solver.grid;
    const int n = grid.vertexCount;
    float* const scale = solver.scale.data();
    for (int64_t i = 0; i < grid.vertexOfPixel.size(); ++i) scale[grid.vertexOfPixel[i]] += 1;

    constexpr float kSelf = 10, kTiny = 1e-5f;  // a vertex weighs as much as ten neighbours
    for (int v = 0; v < n; ++v) {
        const auto& to = grid.links[v].to;
        const auto linked = std::count_if(std::begin(to), std::end(to), [&](int w) { return w != n; });
        scale[v] = std::sqrt((scale[v] + kTiny) / (kSelf + static_cast<float>(linked) + kTiny));
    }
    for (int v = 0; v < n; ++v) solver.degree[v] = scale[v] * neighbourSum(grid.links[v], scale);
}

/// The system A x = b of one solve, with A = diag(weight sums) + lambda L, and its solution by conjugate
/// gradients. L is never stored: (L x)_v = degree_v x_v - n_v sum over neighbours of n_w x_w.
class System {
  public:
    System(QcvParallelPool* pool, const BilateralSolver& solver)
        : pool_(solver.grid.vertexCount < kWorthSharing ? nullptr : pool),
          solver_(solver),
          count_(solver.grid.vertexCount),
          lambda_(solver.lambda * kLambdaUnit),
          memory_(Buf<float>::zeroed(int64_t{kVectors} * stride())) {}

    explicit operator bool() const { return static_cast<bool>(memory_); }

    /// Adds up weights and weighted values. Rows of cells share no vertex.
    void gather(QcvParallelPool* pool, Plane<const uint32_t> weights, Plane<const uint8_t> map) {
        const BilateralGrid& grid = solver_.grid;
        forBands(pool, grid.cellRows(), bands(kBands), [&](int first, int end, int) {
            const int bottom = std::min(end * grid.cellSize, grid.height);
            for (int y = first * grid.cellSize; y < bottom; ++y) {
                const int32_t* const vertex = grid.vertexOfPixel.data() + int64_t{y} * grid.width;
                const uint32_t* const w = weights.row(y);
                const uint8_t* const t = map.row(y);
                for (int x = 0; x < grid.width; ++x) {
                    const auto weight = static_cast<float>(w[x]);
                    diagonal()[vertex[x]] += weight;
                    right()[vertex[x]] += weight * t[x];
                }
            }
        });
    }

    /// Returns x, one value for each vertex.
    const float* solve() {
        // From the weighted means on.
        const double size = sum([&](int first, int end) {
            for (int v = first; v < end; ++v) {
                x()[v] = right()[v] / diagonal()[v];
                scaled()[v] = solver_.scale[v] * x()[v];
                diagonal()[v] += lambda_ * solver_.degree[v];
            }
            return dot(right(), right(), first, end);
        });
        if (size == 0) return x();
        const double enough = kTolerance * kTolerance * size;

        double residual = sum([&](int first, int end) {
            for (int v = first; v < end; ++v) r()[v] = right()[v] - applied(v, x()[v]);
            return dot(r(), r(), first, end);
        });
        float* const z = right();  // no longer needed
        double slope = sum([&](int first, int end) {
            for (int v = first; v < end; ++v) p()[v] = r()[v] / diagonal()[v];
            return dot(r(), p(), first, end);
        });
        for (int step = 0; step < kMaxSteps && residual >= enough; ++step) {
            forVertices([&](int first, int end) {
                for (int v = first; v < end; ++v) scaled()[v] = solver_.scale[v] * p()[v];
            });
            const double curvature = sum([&](int first, int end) {
                for (int v = first; v < end; ++v) ap()[v] = applied(v, p()[v]);
                return dot(p(), ap(), first, end);
            });
            if (!(curvature > 0)) break;  // exact, or too small for the number format
            const auto alpha = static_cast<float>(slope / curvature);
            residual = sum([&](int first, int end) {
                for (int v = first; v < end; ++v) {
                    x()[v] += alpha * p()[v];
                    r()[v] -= alpha * ap()[v];
                    z[v] = r()[v] / diagonal()[v];
                }
                return dot(r(), r(), first, end);
            });
            const double next = sum([&](int first, int end) { return dot(r(), z, first, end); });
            const auto beta = static_cast<float>(next / slope);
            slope = next;
            forVertices([&](int first, int end) {
                for (int v = first; v < end; ++v) p()[v] = z[v] + beta * p()[v];
            });
        }
        return x();
    }

  private:
    static constexpr int kVectors = 7;
    int64_t stride() const { return count_ + 1; }  // with the missing neighbour, which stays 0
    float* vector(int i) const { return memory_.data() + i * stride(); }
    float* diagonal() const { return vector(0); }
    float* right() const { return vector(1); }
    float* x() const { return vector(2); }
    float* r() const { return vector(3); }
    float* p() const { return vector(4); }
    float* ap() const { return vector(5); }
    float* scaled() const { return vector(6); }  // n times the vector that A is applied to

    /// (A u)_v, given u_v and, in `scaled`, all n_w u_w.
    float applied(int v, float u) const {
        return diagonal()[v] * u - lambda_ * solver_.scale[v] * neighbourSum(solver_.grid.links[v], scaled());
    }

    template <class Body>
    void forVertices(Body body) {
        forBands(pool_, count_, bands(kBands), [&](int first, int end, int) { body(first, end); });
    }
    template <class Body>
    double sum(Body body) {
        double parts[kBands] = {};
        forBands(pool_, count_, bands(kBands),
                 [&](int first, int end, int band) { parts[band] = body(first, end); });
        return std::accumulate(std::begin(parts), std::end(parts), 0.0);
    }

    QcvParallelPool* pool_;
    const BilateralSolver& solver_;
    int count_;
    float lambda_;
    Buf<float> memory_;
};

}  // namespace

BilateralSolver* createBilateralSolver(QcvParallelPool* pool, Plane<const uint8_t> luma,
                                       Plane<const ChromaPair> chroma, const GridSigmas& sigmas,
                                       float lambda) {
    BilateralSolver* const solver = new (std::nothrow) BilateralSolver;
    if (!solver) return nullptr;
    solver->lambda = lambda;
    if (buildBilateralGrid(pool, luma, chroma, sigmas, solver->grid) == Status::ok) {
        solver->scale = Buf<float>::zeroed(solver->grid.vertexCount + 1);
        solver->degree = Buf<float>::zeroed(solver->grid.vertexCount + 1);
        if (solver->scale && solver->degree) {
            bistochastizeGrid(*solver);
            return solver;
        }
    }
    delete solver;
    return nullptr;
}

void destroyBilateralSolver(BilateralSolver* solver) { delete solver; }

Status bilateralSolve(QcvParallelPool* pool, const BilateralSolver& solver, Plane<const uint32_t> weights,
                      Plane<uint8_t> map) {
    const BilateralGrid& grid = solver.grid;
    if (map.width != grid.width || map.height != grid.height || weights.width != grid.width ||
        weights.height != grid.height)
        return Status::invalid;
    System system(pool, solver);
    if (!system) return Status::noMemory;

    system.gather(pool, weights, map);
    const float* const x = system.solve();
    forBands(pool, grid.height, bands(kBands), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const int32_t* const vertex = grid.vertexOfPixel.data() + int64_t{y} * grid.width;
            uint8_t* const out = map.row(y);
            for (int col = 0; col < grid.width; ++col)
                out[col] = clampU8(truncSat<int>(x[vertex[col]] + kExact));
        }
    });
    return Status::ok;
}

void replaceZeroLabels(Plane<uint32_t> weights) {
    for (int y = 0; y < weights.height; ++y) {
        uint32_t* const row = weights.row(y);
        for (int x = 0; x < weights.width; ++x) row[x] += row[x] == 0;
    }
}

}  // namespace tov
