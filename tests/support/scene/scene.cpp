#include "support/scene/scene.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <utility>

#include "support/scene/embedded.h"
#include "support/scene/row_pairs.h"

namespace tov::scene {
namespace {

constexpr double kPi = 3.14159265358979323846;
constexpr float kNothing = std::numeric_limits<float>::max();
constexpr Vec3 kPerson{0, 120, 1100};
constexpr double kPersonSize = 620;

Vec3 operator+(Vec3 a, Vec3 b) { return {a[0] + b[0], a[1] + b[1], a[2] + b[2]}; }
Vec3 operator-(Vec3 a, Vec3 b) { return {a[0] - b[0], a[1] - b[1], a[2] - b[2]}; }
Vec3 operator*(Vec3 a, double s) { return {a[0] * s, a[1] * s, a[2] * s}; }
double dot(Vec3 a, Vec3 b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
Vec3 cross(Vec3 a, Vec3 b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

using Rotation = std::array<Vec3, 3>;  // rows

Vec3 rotate(const Rotation& r, Vec3 v) { return {dot(r[0], v), dot(r[1], v), dot(r[2], v)}; }
Vec3 rotateBack(const Rotation& r, Vec3 v) { return r[0] * v[0] + r[1] * v[1] + r[2] * v[2]; }

Rotation rotationOf(Vec3 degrees) {
    const auto [a, b, c] = degrees * (kPi / 180);
    const double sa = std::sin(a), ca = std::cos(a), sb = std::sin(b), cb = std::cos(b), sc = std::sin(c),
                 cc = std::cos(c);
    return {{{cb * cc, ca * sc + sa * sb * cc, sa * sc - ca * sb * cc},
             {-cb * sc, ca * cc - sa * sb * sc, ca * sb * sc + sa * cc},
             {sb, -sa * cb, ca * cb}}};
}

/// Undoes a lens's distortion: the factor from a distorted radius to the true one.
class Undistortion {
  public:
    explicit Undistortion(const Camera& c) {
        const double corner =
            std::hypot(std::max(c.cx, c.width - c.cx), std::max(c.cy, c.height - c.cy)) / c.focal;
        step_ = corner * 1.01 / (kEntries - 1);
        for (int i = 0; i < kEntries; ++i) {
            const double distorted = i * step_;
            double r = distorted;
            for (int k = 0; k < 20; ++k) r = distorted / factor(c, r);
            factors_[static_cast<size_t>(i)] = static_cast<float>(i == 0 ? 1 : r / distorted);
        }
    }
    float operator()(double distorted) const {
        const double at = std::min(distorted / step_, kEntries - 1.001);
        const size_t i = static_cast<size_t>(at);
        const float part = static_cast<float>(at - static_cast<double>(i));
        return factors_[i] + (factors_[i + 1] - factors_[i]) * part;
    }
    static double factor(const Camera& c, double r) {
        const double q = r * r;
        return 1 + q * (c.k1 + q * (c.k2 + q * c.k3));
    }

  private:
    static constexpr int kEntries = 2048;
    double step_;
    std::array<float, kEntries> factors_{};
};

float latticeNoise(int x, int y, uint32_t seed) {
    uint32_t h =
        static_cast<uint32_t>(x) * 0x8da6b343u ^ static_cast<uint32_t>(y) * 0xd8163841u ^ seed * 0xcb1ab31fu;
    h = (h ^ h >> 15) * 0x2c1b3c6du;
    h = (h ^ h >> 12) * 0x297a2d39u;
    return static_cast<float>((h ^ h >> 15) >> 8) * (1.0f / 16777216);
}

/// Smooth noise from 0 to 1 with a wavelength of 1.
float noise(float x, float y, uint32_t seed) {
    const float fx = std::floor(x), fy = std::floor(y);
    const int ix = static_cast<int>(fx), iy = static_cast<int>(fy);
    float u = x - fx, v = y - fy;
    u = u * u * (3 - 2 * u);
    v = v * v * (3 - 2 * v);
    const float top = latticeNoise(ix, iy, seed) * (1 - u) + latticeNoise(ix + 1, iy, seed) * u;
    const float bottom = latticeNoise(ix, iy + 1, seed) * (1 - u) + latticeNoise(ix + 1, iy + 1, seed) * u;
    return top * (1 - v) + bottom * v;
}

struct Rgb {
    float r, g, b;
};

/// A panel seen from one camera: a ray d from the camera's centre meets it at distance t = height / (n d),
/// at (u, v) along its edges.
struct Surface {
    const Panel* panel;
    uint32_t seed;
    std::array<float, 3> normal, right, down;
    float height, rightAt, downAt, width, depth;

    Surface(const Panel& p, uint32_t s, Vec3 eye) : panel(&p), seed(s) {
        const Vec3 n = cross(p.right, p.down);
        const double w = std::sqrt(dot(p.right, p.right)), h = std::sqrt(dot(p.down, p.down));
        const Vec3 u = p.right * (1 / w), v = p.down * (1 / h), from = p.corner - eye;
        for (size_t i = 0; i < 3; ++i) {
            normal[i] = static_cast<float>(n[i]);
            right[i] = static_cast<float>(u[i]);
            down[i] = static_cast<float>(v[i]);
        }
        height = static_cast<float>(dot(n, from));
        rightAt = static_cast<float>(dot(u, from));
        downAt = static_cast<float>(dot(v, from));
        width = static_cast<float>(w);
        depth = static_cast<float>(h);
    }

    /// Whether there is anything at this place.
    bool solid(float u, float v) const {
        if (!panel->photo) return true;
        const auto [x, y] = pixelAt(u, v);
        return panel->photo->solid[(y * panel->photo->size + x) / 8] >> (x % 8) & 1;
    }

    Rgb colour(float u, float v) const {
        if (panel->photo) return photoColour(u, v);
        // Every octave shows detail at another distance or picture size.
        float x = u / panel->grain, y = v / panel->grain, sum = 0;
        for (uint32_t octave = 0; octave < 5; ++octave) {
            sum += noise(x, y, seed * 8 + octave);
            x *= 0.31f;
            y *= 0.31f;
        }
        const float light =
            1 - 0.7f * panel->contrast * (1 - std::clamp((sum / 5 - 0.22f) * 1.9f, 0.0f, 1.0f));
        const float tint = panel->contrast * (noise(x * 3, y * 3, seed * 8 + 7) - 0.5f);
        return {panel->colour[0] * light * (1 + 0.4f * tint), panel->colour[1] * light,
                panel->colour[2] * light * (1 - 0.4f * tint)};
    }

    std::pair<int, int> pixelAt(float u, float v) const {
        const int size = panel->photo->size;
        const auto at = [size](float place, float length) {
            return std::clamp(static_cast<int>(place / length * static_cast<float>(size)), 0, size - 1);
        };
        return {at(u, width), at(v, depth)};
    }

    /// Luma between the pixels, chroma of the nearest.
    Rgb photoColour(float u, float v) const {
        const Photo& p = *panel->photo;
        const auto [px, py] = pixelAt(u, v);
        const float x = std::clamp(u / width * static_cast<float>(p.size) - 0.5f, 0.0f,
                                   static_cast<float>(p.size - 2)),
                    y = std::clamp(v / depth * static_cast<float>(p.size) - 0.5f, 0.0f,
                                   static_cast<float>(p.size - 2));
        const int ix = static_cast<int>(x), iy = static_cast<int>(y);
        const float fx = x - static_cast<float>(ix), fy = y - static_cast<float>(iy);
        const uint8_t* const l = p.luma + iy * p.size + ix;
        const float luma =
            ((l[0] * (1 - fx) + l[1] * fx) * (1 - fy) + (l[p.size] * (1 - fx) + l[p.size + 1] * fx) * fy) /
            255;
        const uint8_t* const pair = p.vu + (py / 2 * (p.size / 2) + px / 2) * 2;
        const float cv = static_cast<float>(pair[0] - 128) / 255,
                    cu = static_cast<float>(pair[1] - 128) / 255;
        const auto [r, g, b] = panel->colour;
        return {r * (luma + 1.402f * cv), g * (luma - 0.344f * cu - 0.714f * cv), b * (luma + 1.772f * cu)};
    }
};

/// One camera in the room.
class View {
  public:
    View(const World& world, const Camera& camera, const Rotation& rotation, Vec3 eye)
        : camera_(camera), rotation_(rotation), eye_(eye), undistort_(camera), lights_(world.lights) {
        uint32_t seed = 1;
        for (const Panel& p : world.panels) surfaces_.emplace_back(p, seed++, eye);
    }

    struct Hit {
        Rgb colour;
        float distance;  // along the ray, which has length 1 along the camera's axis
        Vec3 ray;        // in the room
    };

    Hit look(int column, int row) const {
        const double x = (column - camera_.cx) / camera_.focal, y = (row - camera_.cy) / camera_.focal;
        const double f = undistort_(std::sqrt(x * x + y * y));
        const Vec3 ray = rotateBack(rotation_, {x * f, y * f, 1});
        Hit hit{{0.1f, 0.1f, 0.1f}, kNothing, ray};
        for (const Light& light : lights_) {
            const Vec3 from = light.centre - eye_;
            const double t = from[2] / ray[2];
            const Vec3 away = ray * t - from;
            if (t < hit.distance && dot(away, away) < light.radius * light.radius) {
                hit.distance = static_cast<float>(t);
                hit.colour = {light.colour[0], light.colour[1], light.colour[2]};
            }
        }
        const float d[3] = {static_cast<float>(ray[0]), static_cast<float>(ray[1]),
                            static_cast<float>(ray[2])};
        const Surface* nearest = nullptr;
        float u = 0, v = 0;
        for (const Surface& s : surfaces_) {
            const float t = s.height / (s.normal[0] * d[0] + s.normal[1] * d[1] + s.normal[2] * d[2]);
            if (!(t > 1 && t < hit.distance)) continue;
            const float su = t * (s.right[0] * d[0] + s.right[1] * d[1] + s.right[2] * d[2]) - s.rightAt;
            const float sv = t * (s.down[0] * d[0] + s.down[1] * d[1] + s.down[2] * d[2]) - s.downAt;
            if (su < 0 || su > s.width || sv < 0 || sv > s.depth || !s.solid(su, sv)) continue;
            hit.distance = t;
            nearest = &s;
            u = su;
            v = sv;
        }
        if (nearest) hit.colour = nearest->colour(u, v);
        return hit;
    }

    /// Whether the camera has an unhindered view of a point.
    bool sees(Vec3 point) const {
        const Vec3 local = rotate(rotation_, point - eye_);
        if (local[2] <= 0) return false;
        const double x = local[0] / local[2], y = local[1] / local[2];
        const double f = Undistortion::factor(camera_, std::sqrt(x * x + y * y)) * camera_.focal;
        const int column = static_cast<int>(std::lround(camera_.cx + x * f)),
                  row = static_cast<int>(std::lround(camera_.cy + y * f));
        if (column < 0 || row < 0 || column >= camera_.width || row >= camera_.height) return false;
        const Vec3 ray = (point - eye_) * (1 / local[2]);
        const float d[3] = {static_cast<float>(ray[0]), static_cast<float>(ray[1]),
                            static_cast<float>(ray[2])};
        for (const Surface& s : surfaces_) {
            const float t = s.height / (s.normal[0] * d[0] + s.normal[1] * d[1] + s.normal[2] * d[2]);
            if (!(t > 1 && t < local[2] * 0.995)) continue;
            const float su = t * (s.right[0] * d[0] + s.right[1] * d[1] + s.right[2] * d[2]) - s.rightAt;
            const float sv = t * (s.down[0] * d[0] + s.down[1] * d[1] + s.down[2] * d[2]) - s.downAt;
            if (su >= 0 && su <= s.width && sv >= 0 && sv <= s.depth && s.solid(su, sv)) return false;
        }
        return true;
    }

    Vec3 eye() const { return eye_; }

  private:
    Camera camera_;
    Rotation rotation_;
    Vec3 eye_;
    Undistortion undistort_;
    std::vector<Light> lights_;
    std::vector<Surface> surfaces_;
};

Frame blankFrame(const Camera& c, uint32_t format) {
    Frame f;
    const size_t luma = static_cast<size_t>(c.width) * static_cast<size_t>(c.height);
    f.pixels.resize(luma * 3 / 2);
    f.image = {format, c.width, c.height, {f.pixels.data(), f.pixels.data() + luma}, {c.width, c.width}};
    return f;
}

uint8_t toByte(float x) { return static_cast<uint8_t>(std::clamp(x, 1.0f, 254.0f) + 0.5f); }

/// Writes two rows of luma and one of chroma; `each` receives every pixel's hit.
template <class Each>
void paintRowPair(const View& view, const Frame& frame, int y, Each each) {
    const __tag_PXFR_OFFSCREEN& image = frame.image;
    uint8_t* const chroma = image.planes[1] + static_cast<ptrdiff_t>(y / 2) * image.pitches[1];
    const int vFirst = image.format == TOV_NV21 ? 0 : 1;
    for (int x = 0; x < image.width; x += 2) {
        Rgb mean{0, 0, 0};
        for (int i = 0; i < 4; ++i) {
            const int column = x + i % 2, row = y + i / 2;
            const View::Hit hit = view.look(column, row);
            const auto [r, g, b] = hit.colour;
            image.planes[0][static_cast<ptrdiff_t>(row) * image.pitches[0] + column] =
                toByte(255 * (0.299f * r + 0.587f * g + 0.114f * b));
            mean = {mean.r + r / 4, mean.g + g / 4, mean.b + b / 4};
            each(column, row, hit);
        }
        chroma[x + vFirst] = toByte(128 + 255 * (0.5f * mean.r - 0.4187f * mean.g - 0.0813f * mean.b));
        chroma[x + 1 - vFirst] = toByte(128 + 255 * (-0.1687f * mean.r - 0.3313f * mean.g + 0.5f * mean.b));
    }
}

}  // namespace

Rig phoneRig(int width, int height) {
    const double s = width / 4000.0;
    Rig rig;
    rig.main = {width, height, 3000 * s, std::round(2010 * s), std::round(1492 * s), 0.02, -0.015, 0.004};
    rig.aux = {width, height, 2940 * s, std::round(1988 * s), std::round(1509 * s), -0.012, 0.01, 0};
    rig.angles = {0.25, -0.35, 0.4};
    rig.translation = {-20, 0.5, 0.3};
    rig.drift = {0.01, 0, 0};
    return rig;
}

void World::addBox(Vec3 front, Vec3 size, double degrees, std::array<float, 3> colour) {
    const double a = degrees * kPi / 180;
    const Vec3 right{size[0] * std::cos(a), 0, size[0] * std::sin(a)};
    const Vec3 back{-size[2] * std::sin(a), 0, size[2] * std::cos(a)};
    const Vec3 down{0, size[1], 0};
    const Vec3 corner = front - right * 0.5 - down * 0.5;
    const float grain = static_cast<float>(front[2] / 700);
    const auto shade = [&](float s) {
        return std::array<float, 3>{colour[0] * s, colour[1] * s, colour[2] * s};
    };
    panels.push_back({corner, right, down, colour, grain});
    panels.push_back({corner, back, down, shade(0.75f), grain});
    panels.push_back({corner + right, back, down, shade(0.75f), grain});
    panels.push_back({corner, right, back, shade(0.95f), grain});
    panels.push_back({corner + down, right, back, shade(0.6f), grain});
}

void World::addPhoto(const Photo& photo, Vec3 centre, double size) {
    panels.push_back(
        {centre - Vec3{size / 2, size / 2, 0}, {size, 0, 0}, {0, size, 0}, {1, 1, 1}, 1, &photo});
}

void World::addPerson(double distance, const Relief& relief) {
    // Parts behind go on under those in front, so that the second camera sees no gap between them.
    static const Photo body = astronaut().part([](int, int y) { return y > 130; }),
                       chest = body.part([](int x, int) { return x > 100 && x < 310; }),
                       head = astronaut().part([](int x, int y) {
                           return y < 90 || std::hypot((x - 199) / 63.0, (y - 107) / 74.0) < 1;
                       });
    const struct {
        const Photo& photo;
        double behind;
    } parts[] = {{body, relief.shoulders}, {chest, relief.chest}, {head, 0}};
    for (const auto& [photo, behind] : parts) {
        const double scale = (distance + behind) / kPerson[2];
        addPhoto(photo, kPerson * scale, kPersonSize * scale);
    }
}

void World::turn(int quarters) {
    const auto turned = [](Vec3& v) { v = {-v[1], v[0], v[2]}; };
    for (; quarters > 0; --quarters) {
        for (Panel& p : panels)
            for (Vec3* const v : {&p.corner, &p.right, &p.down}) turned(*v);
        for (Light& l : lights) turned(l.centre);
    }
}

const Photo& astronaut() {
    static const Photo photo = [] {
        constexpr int kSize = 448;
        const uint8_t* const data = embedded::person.data();
        const uint8_t* const solid = data + kSize * kSize * 3 / 2;
        return Photo{kSize, data, data + kSize * kSize, {solid, solid + kSize * kSize / 8}};
    }();
    return photo;
}

Photo Photo::part(const std::function<bool(int, int)>& shows) const {
    Photo part = *this;
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x)
            if (!shows(x, y))
                part.solid[static_cast<size_t>(y * size + x) / 8] &= static_cast<uint8_t>(~(1 << x % 8));
    return part;
}

World portraitRoom(int people) {
    World w;
    w.panels.push_back({{-8000, -6000, 5500}, {16000, 0, 0}, {0, 12000, 0}, {0.62f, 0.7f, 0.8f}, 8});
    w.panels.push_back({{-8000, 900, 500}, {16000, 0, 0}, {0, 0, 6000}, {0.8f, 0.66f, 0.5f}, 5});
    w.addBox({-1300, 0, 3600}, {700, 1800, 400}, 20, {0.45f, 0.75f, 0.5f});
    w.addBox({1500, -200, 4200}, {800, 2200, 500}, -15, {0.85f, 0.6f, 0.35f});
    w.addBox({-200, 500, 4600}, {1500, 800, 500}, 5, {0.55f, 0.5f, 0.75f});
    for (int i = 0; i < 14; ++i)
        w.lights.push_back({{-2600 + 400.0 * i, -2300 + 260.0 * (i * 5 % 7), 5300},
                            26.0 + 8 * (i % 3),
                            {1.0f, 0.94f, 0.8f}});
    if (people > 1) w.addPhoto(astronaut(), {850, 130, 2200}, 900);
    if (people > 0) w.addPhoto(astronaut(), kPerson - Vec3{people > 1 ? 170.0 : 0.0, 0, 0}, kPersonSize);
    return w;
}

World livingRoom() {
    constexpr double floor = 600;
    World w;
    w.panels.push_back({{-8000, -6000, 6500}, {16000, 0, 0}, {0, 12000, 0}, {0.6f, 0.66f, 0.85f}, 9});
    w.panels.push_back({{-8000, floor, 500}, {16000, 0, 0}, {0, 0, 7000}, {0.85f, 0.68f, 0.5f}, 5});
    const auto stand = [&](double x, double z, Vec3 size, double degrees, std::array<float, 3> colour) {
        w.addBox({x, floor - size[1] / 2, z}, size, degrees, colour);
    };
    stand(-220, 1100, {360, 760, 220}, 12, {1.0f, 0.55f, 0.42f});
    w.addBox({-220, -270, 1130}, {170, 210, 170}, -8, {1.0f, 0.82f, 0.66f});
    stand(480, 1900, {450, 700, 400}, -20, {0.4f, 0.85f, 0.5f});
    stand(-1250, 3000, {800, 1200, 500}, 25, {0.95f, 0.8f, 0.3f});
    stand(1450, 4200, {900, 1500, 700}, 10, {0.8f, 0.45f, 0.75f});
    w.addBox({150, 0, 1500}, {28, 2400, 28}, 0, {0.9f, 0.9f, 0.85f});
    for (int i = 0; i < 22; ++i) {
        const Vec3 at{-3100 + 290.0 * i, -2500 + 330.0 * (i * 5 % 9), 6300};
        w.lights.push_back({at, 22.0 + 8 * (i % 3), {1.0f, i % 2 ? 0.98f : 0.86f, i % 3 ? 0.8f : 0.98f}});
    }
    return w;
}

Shot photograph(const World& world, const Rig& rig, uint32_t format) {
    const Rotation calibrated = rotationOf(rig.angles), drift = rotationOf(rig.drift);
    Rotation actual;  // the drift turns what the calibration describes
    for (size_t i = 0; i < 3; ++i) {
        actual[i] = calibrated[0] * drift[i][0] + calibrated[1] * drift[i][1] + calibrated[2] * drift[i][2];
    }
    const Vec3 auxEye = rotateBack(calibrated, rig.translation) * -1;
    const View main(world, rig.main, rotationOf({}), {}), aux(world, rig.aux, actual, auxEye);

    Shot shot{blankFrame(rig.main, format), blankFrame(rig.aux, format), {}, {}};
    const size_t pixels = static_cast<size_t>(rig.main.width) * static_cast<size_t>(rig.main.height);
    shot.depth.resize(pixels);
    shot.visible.resize(pixels);
    forRowPairs(rig.main.height, [&](int y) {
        paintRowPair(main, shot.main, y, [&](int column, int row, const View::Hit& hit) {
            const size_t at =
                static_cast<size_t>(row) * static_cast<size_t>(rig.main.width) + static_cast<size_t>(column);
            shot.depth[at] = hit.distance;
            shot.visible[at] = hit.distance != kNothing && aux.sees(hit.ray * hit.distance);
        });
    });
    forRowPairs(rig.aux.height,
                [&](int y) { paintRowPair(aux, shot.aux, y, [](int, int, const View::Hit&) {}); });
    return shot;
}

Vec3 rotationVector(const Rig& rig) {
    const Rotation r = rotationOf(rig.angles);
    const Vec3 axis = Vec3{r[2][1] - r[1][2], r[0][2] - r[2][0], r[1][0] - r[0][1]} * 0.5;
    const double sine = std::sqrt(dot(axis, axis));
    return sine > 0 ? axis * (std::asin(sine) / sine) : axis;
}

std::vector<uint8_t> moduleCalibration(const Rig& rig) {
    std::vector<uint8_t> record(512);
    const auto put = [&](size_t offset, auto value) { std::memcpy(&record[offset], &value, sizeof value); };
    const auto real = [&](size_t offset, double value) { put(offset, static_cast<float>(value)); };
    const auto whole = [&](size_t offset, double value) {
        put(offset, static_cast<int16_t>(std::lround(value)));
    };
    const struct {
        const Camera& camera;
        size_t focal, centre, size, distortion;
    } blocks[] = {{rig.main, 12, 16, 184, 216}, {rig.aux, 40, 44, 188, 228}};
    for (const auto& b : blocks) {
        real(b.focal, b.camera.focal);
        whole(b.centre, b.camera.cx);
        whole(b.centre + 2, b.camera.cy);
        whole(b.size, b.camera.height);
        whole(b.size + 2, b.camera.width);
        real(b.distortion, b.camera.k1);
        real(b.distortion + 4, b.camera.k2);
        real(b.distortion + 8, b.camera.k3);
    }
    for (size_t i = 0; i < 3; ++i) {
        real(160 + 4 * i, rig.angles[i] * kPi / 180);
        real(172 + 4 * i, rig.translation[i]);
    }
    return record;
}

}  // namespace tov::scene
