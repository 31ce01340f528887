// Where shaders find tensors. With IMAGE they are three-dimensional images of four channels each, else buffers of
// such groups, row by row; with HALF in 16 bits a number, which are floats while a shader computes.
//
//     READS(0, src);
//     WRITES(1, dst);
//     STORE(dst, p, size, LOAD(src, p, size))    // p: column, row, group of channels; size: of a plane

layout(local_size_x_id = 233, local_size_y_id = 234, local_size_z_id = 235) in;

#ifdef HALF
#define GROUP uvec2
#define FORMAT rgba16f
vec4 unpack(uvec2 v) { return vec4(unpackHalf2x16(v.x), unpackHalf2x16(v.y)); }
uvec2 pack(vec4 v) { return uvec2(packHalf2x16(v.xy), packHalf2x16(v.zw)); }
#else
#define GROUP vec4
#define FORMAT rgba32f
vec4 unpack(vec4 v) { return v; }
vec4 pack(vec4 v) { return v; }
#endif

#define BUFFER_READS(place, name) \
    layout(binding = place) readonly buffer name##Block { GROUP name[]; }
#define BUFFER_LOAD(name, i) unpack(name[i])

#ifdef IMAGE
#define READS(place, name) layout(binding = place) uniform sampler3D name
#define READS_PLANE(place, name) layout(binding = place) uniform sampler2D name
#define READS_ROW(place, name) layout(binding = place) uniform sampler1D name
#define WRITES(place, name) layout(binding = place, FORMAT) writeonly uniform image3D name
#define LOAD(name, p, size) texelFetch(name, p, 0)
#define LOAD_PLANE(name, x, y, width) texelFetch(name, ivec2(x, y), 0)
#define LOAD_ROW(name, x) texelFetch(name, x, 0)
#define STORE(name, p, size, value) imageStore(name, p, value)
#else
#define READS(place, name) BUFFER_READS(place, name)
#define READS_PLANE(place, name) BUFFER_READS(place, name)
#define READS_ROW(place, name) BUFFER_READS(place, name)
#define WRITES(place, name) layout(binding = place) writeonly buffer name##Block { GROUP name[]; }
int at(ivec3 p, ivec2 size) { return (p.z * size.y + p.y) * size.x + p.x; }
#define LOAD(name, p, size) BUFFER_LOAD(name, at(p, size))
#define LOAD_PLANE(name, x, y, width) BUFFER_LOAD(name, (y) * (width) + (x))
#define LOAD_ROW(name, x) BUFFER_LOAD(name, x)
#define STORE(name, p, size, value) name[at(p, size)] = pack(value)
#endif

/// What push constants say of a tensor.
#define TENSOR(name) int name##Axes, name##W, name##H, name##Groups, name##Plane

vec4 activate(vec4 v, int activation) {
    if (activation == 1) return max(v, 0.0);
    return activation == 2 ? clamp(v, 0.0, 6.0) : v;
}
