#include "engine/solver/bilateral_solver.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <new>
#include <numeric>
#include <utility>

#include "base/numeric.h"
#include "base/vec.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kBands = 8;             // sums are formed band by band, so that they don't depend on the pool
constexpr float kExact = 1.0f / 256;  // what an even map may lose on the way, and must not show as speckles
constexpr float kLambdaUnit = 16384;  // the weight of a pixel that the matcher is sure of

/// When the iteration ends.
struct Patience {
    int steps;
    float tolerance;  // of the residual's length, relative to the right side's
};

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
    const float* solveConjugateGradient(const Patience& patience) {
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
        const double enough = patience.tolerance * patience.tolerance * size;

        double residual = sum([&](int first, int end) {
            for (int v = first; v < end; ++v) r()[v] = right()[v] - applied(v, x()[v]);
            return dot(r(), r(), first, end);
        });
        float* const z = right();  // no longer needed
        double slope = sum([&](int first, int end) {
            for (int v = first; v < end; ++v) p()[v] = r()[v] / diagonal()[v];
            return dot(r(), p(), first, end);
        });
        for (int step = 0; step < patience.steps && residual >= enough; ++step) {
            const double curvature = parallelSparseMatVec();
            lastStep_ = 0;
            if (!(curvature > 0)) break;  // exact, or too small for the number format
            const auto alpha = static_cast<float>(slope / curvature);
            lastStep_ = alpha;
            residual = sum([&](int first, int end) {
                for (int v = first; v < end; ++v) {
                    x()[v] += alpha * p()[v];
                    r()[v] -= alpha * ap()[v];
                    z[v] = r()[v] / diagonal()[v];
                }
                return dot(r(), r(), first, end);
            });
            if (residual < enough || step + 1 == patience.steps) break;  // p stays, for markUnsettled
            const double next = sum([&](int first, int end) { return dot(r(), z, first, end); });
            const auto beta = static_cast<float>(next / slope);
            slope = next;
            forVertices([&](int first, int end) {
                for (int v = first; v < end; ++v) p()[v] = z[v] + beta * p()[v];
            });
        }
        return x();
    }

    /// Sets `mark` for the vertices that moved or erred most in the last step, in ten classes from the worst
    /// on: whole classes, until half a percent of the vertices is marked. Steps below a level don't count.
    void markUnsettled(uint8_t* mark) {
        const auto largest = [&](const float* v) {
            float most = 0;
            for (int i = 0; i < count_; ++i) most = std::max(most, std::abs(v[i]));
            return most;
        };
        const float scale = std::abs(lastStep_);
        const float step = scale * largest(p()), error = largest(r());
        if (!(step >= 1)) return;

        constexpr int kClasses = 10;
        constexpr float kStill = 0.8f;
        const auto classOf = [&](int v) {
            const float moved = scale * std::abs(p()[v]), off = std::abs(r()[v]);
            if (moved < kStill) return -1;
            int k = kClasses - 1;
            while (k > 0 && moved < static_cast<float>(k) * step / kClasses &&
                   off < static_cast<float>(k) * error / kClasses)
                --k;
            return k;
        };
        int sizes[kClasses] = {};
        for (int v = 0; v < count_; ++v)
            if (const int k = classOf(v); k >= 0) ++sizes[k];
        const int enough = static_cast<int>(static_cast<float>(count_) * 0.005f);
        int lowest = kClasses;
        for (int marked = 0; lowest > 0 && marked < enough;) marked += sizes[--lowest];
        for (int v = 0; v < count_; ++v)
            if (classOf(v) >= lowest) mark[v] = 255;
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

    /// ap = A p. Returns p ap.
    double parallelSparseMatVec() {
        forVertices([&](int first, int end) {
            for (int v = first; v < end; ++v) scaled()[v] = solver_.scale[v] * p()[v];
        });
        return sum([&](int first, int end) {
            for (int v = first; v < end; ++v) ap()[v] = applied(v, p()[v]);
            return dot(p(), ap(), first, end);
        });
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
    float lastStep_ = 0;  // how far x went along p
    Buf<float> memory_;
};

/// One byte of a vertex for each of its pixels.
template <class Value>
void slice(QcvParallelPool* pool, const BilateralGrid& grid, Plane<uint8_t> out, Value value) {
    forBands(pool, grid.height, bands(kBands), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const int32_t* const vertex = grid.vertexOfPixel.data() + int64_t{y} * grid.width;
            uint8_t* const row = out.row(y);
            for (int x = 0; x < grid.width; ++x) row[x] = value(vertex[x]);
        }
    });
}

Status solveMap(QcvParallelPool* pool, const BilateralSolver& solver, const Patience& patience,
                Plane<const uint32_t> weights, Plane<uint8_t> map, Plane<uint8_t> unsettled) {
    const BilateralGrid& grid = solver.grid;
    const auto fits = [&](const auto& plane) {
        return plane.width == grid.width && plane.height == grid.height;
    };
    if (!fits(map) || !fits(weights) || (unsettled && !fits(unsettled))) return Status::invalid;
    System system(pool, solver);
    if (!system) return Status::noMemory;
    Buf<uint8_t> mark;
    if (unsettled && !(mark = Buf<uint8_t>::zeroed(grid.vertexCount))) return Status::noMemory;

    system.gather(pool, weights, map);
    const float* const x = system.solveConjugateGradient(patience);
    slice(pool, grid, map, [x](int v) { return clampU8(truncSat<int>(x[v] + kExact)); });
    if (mark) {
        system.markUnsettled(mark.data());
        slice(pool, grid, unsettled, [&](int v) { return mark[v]; });
    }
    return Status::ok;
}

}  // namespace

Status initBilateralSolverFromGrid(BilateralGrid&& grid, float lambda, BilateralSolver& solver) {
    solver.grid = std::move(grid);
    solver.lambda = lambda;
    solver.scale = Buf<float>::zeroed(int64_t{solver.grid.vertexCount} + 1);
    solver.degree = Buf<float>::zeroed(int64_t{solver.grid.vertexCount} + 1);
    if (!solver.scale || !solver.degree) return Status::noMemory;
    bistochastizeGrid(solver);
    return Status::ok;
}

BilateralSolver* createBilateralSolver(QcvParallelPool* pool, Plane<const uint8_t> luma,
                                       Plane<const ChromaPair> chroma, const GridSigmas& sigmas,
                                       float lambda) {
    BilateralGrid grid;
    if (buildBilateralGrid(pool, luma, chroma, sigmas, grid) != Status::ok) return nullptr;
    BilateralSolver* const solver = new (std::nothrow) BilateralSolver;
    if (solver && initBilateralSolverFromGrid(std::move(grid), lambda, *solver) == Status::ok) return solver;
    delete solver;
    return nullptr;
}

void destroyBilateralSolver(BilateralSolver* solver) { delete solver; }

Status bilateralSolve(QcvParallelPool* pool, const BilateralSolver& solver, Plane<const uint32_t> weights,
                      Plane<uint8_t> map, Plane<uint8_t> unsettled) {
    return solveMap(pool, solver, {150, 1e-4f}, weights, map, unsettled);
}

Status bilateralSolveLibraryCg(QcvParallelPool* pool, const BilateralSolver& solver,
                               Plane<const uint32_t> weights, Plane<uint8_t> map) {
    return solveMap(pool, solver, {250, 1e-5f}, weights, map, {});
}

void replaceZeroLabels(Plane<uint32_t> weights) {
    for (int y = 0; y < weights.height; ++y) {
        uint32_t* const row = weights.row(y);
        for (int x = 0; x < weights.width; ++x) row[x] += row[x] == 0;
    }
}

}  // namespace tov
