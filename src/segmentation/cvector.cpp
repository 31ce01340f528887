// The growing array of the mask routines.
#include <cstdlib>
#include <cstring>

#include "nn/graph/log.h"
#include "tovalin/toolkit/segmentation_tools.h"

namespace {

// Both count elements. A capacity under 1024 is left alone, so shrinking stops at 512 at the
// lowest.
constexpr size_t kFirstCapacity = 256, kShrinksFrom = 1024;

uint8_t* elementAt(const _cvector* v, size_t index) {
    return static_cast<uint8_t*>(v->data) + index * v->elementSize;
}

// realloc may move the data, which ends the life of iterators and element pointers. On failure the
// old block and capacity stay in force.
bool setCapacity(_cvector* v, size_t capacity) {
    void* const data = std::realloc(v->data, capacity * v->elementSize);
    if (!data) return false;
    v->data = data;
    v->capacity = capacity;
    return true;
}

// The end position isn't held, so cvector_insert refuses cvector_end with -1.
bool holds(const _cvector* v, const void* iterator) {
    const auto* const at = static_cast<const uint8_t*>(iterator);
    return at >= v->data && at < elementAt(v, v->length);
}

// False means only that realloc failed. Halving at a quarter full leaves room on both sides:
// capacity 1024 with 256 elements becomes 512, and 256 more fit before it grows.
bool shrink(_cvector* v) {
    return v->capacity < kShrinksFrom || v->length > v->capacity / 4 || setCapacity(v, v->capacity / 2);
}

// `index` goes up to `length`, where memmove moves nothing and the element is appended. `element`
// must lie outside the vector, because growing and moving both shift the data before it is copied.
int32_t insertBefore(_cvector* v, size_t index, const void* element) {
    if (v->length == v->capacity && !setCapacity(v, 2 * v->capacity)) return 3;
    uint8_t* const at = elementAt(v, index);
    std::memmove(at + v->elementSize, at, (v->length - index) * v->elementSize);
    std::memcpy(at, element, v->elementSize);
    ++v->length;
    return 0;
}

}  // namespace

_cvector* cvector_create(size_t elementSize) {
    auto* const v = static_cast<_cvector*>(std::malloc(sizeof(_cvector)));
    void* const data = std::malloc(kFirstCapacity * elementSize);
    if (!v || !data) {
        std::free(v);
        std::free(data);
        return nullptr;
    }
    *v = {data, 0, kFirstCapacity, elementSize};
    return v;
}

void cvector_destroy(_cvector* vector) {
    if (!vector) return;
    std::free(vector->data);
    std::free(vector);
}

size_t cvector_length(const _cvector* vector) { return vector->length; }

int32_t cvector_pushback(_cvector* vector, const void* element) {
    return insertBefore(vector, vector->length, element) == 0 ? 0 : 1;
}

// Copies the element out before shrinking, which may move the data. 2 stands for an empty vector,
// but also for a failed shrink, when the element has already been handed over and removed.
int32_t cvector_popback(_cvector* vector, void* element) {
    if (vector->length == 0) return 2;
    --vector->length;
    std::memcpy(element, elementAt(vector, vector->length), vector->elementSize);
    return shrink(vector) ? 0 : 2;
}

int32_t cvector_insert(_cvector* vector, void* iterator, const void* element) {
    const int64_t index = cvector_iter_at(vector, iterator);
    return index < 0 ? -1 : insertBefore(vector, static_cast<size_t>(index), element);
}

// Past the end it lengthens the vector to index + 1 and doesn't write the elements in between.
int32_t cvector_insert_at(_cvector* vector, size_t index, const void* element) {
    if (index < vector->length) return insertBefore(vector, index, element);
    // Bounds the doubled capacity, in bytes, below SIZE_MAX. The loop keeps one spare place: index
    // 255 takes 256 to 512.
    if (index >= SIZE_MAX / 4 / vector->elementSize) return 3;
    size_t capacity = vector->capacity;
    while (capacity <= index + 1) capacity *= 2;
    if (capacity != vector->capacity && !setCapacity(vector, capacity)) return 3;
    vector->length = index + 1;
    std::memcpy(elementAt(vector, index), element, vector->elementSize);
    return 0;
}

// The length drops first, so length - index counts the elements behind the gap: removing index 1
// of 5 moves 3. A result of 4 means removed, but not shrunk.
int32_t cvector_rm_at(_cvector* vector, size_t index) {
    if (index >= vector->length) return -1;
    uint8_t* const at = elementAt(vector, index);
    --vector->length;
    std::memmove(at, at + vector->elementSize, (vector->length - index) * vector->elementSize);
    return shrink(vector) ? 0 : 4;
}

int32_t cvector_rm(_cvector* vector, void* iterator) {
    const int64_t index = cvector_iter_at(vector, iterator);
    return index < 0 ? -1 : cvector_rm_at(vector, static_cast<size_t>(index));
}

void* cvector_begin(const _cvector* vector) { return vector->data; }
void* cvector_end(const _cvector* vector) { return elementAt(vector, vector->length); }
void* cvector_next(const _cvector* vector, void* iterator) {
    return static_cast<uint8_t*>(iterator) + vector->elementSize;
}

// Reads through the iterator as it is; cvector_iter_val checks it first.
int32_t cvector_val(const _cvector* vector, const void* iterator, void* element) {
    std::memcpy(element, iterator, vector->elementSize);
    return 0;
}

int32_t cvector_iter_val(const _cvector* vector, const void* iterator, void* element) {
    return holds(vector, iterator) ? cvector_val(vector, iterator, element) : -1;
}

// The division rounds down, so a pointer into the middle of an element yields that element's
// index.
int64_t cvector_iter_at(const _cvector* vector, const void* iterator) {
    if (!holds(vector, iterator)) return -1;
    const auto bytes = static_cast<const uint8_t*>(iterator) - static_cast<const uint8_t*>(vector->data);
    return bytes / static_cast<int64_t>(vector->elementSize);
}

int32_t cvector_val_at(const _cvector* vector, size_t index, void* element) {
    if (index < vector->length) return cvector_val(vector, elementAt(vector, index), element);
    tov::nn::logMessage("index out vector range");
    return 1;
}

int32_t cvector_val_change(_cvector* vector, size_t index, const void* element) {
    if (index >= vector->length) {
        tov::nn::logMessage("index out vector range\n");
        return 1;
    }
    std::memcpy(elementAt(vector, index), element, vector->elementSize);
    return 0;
}

void cv_info(const _cvector* vector) {
    tov::nn::logMessage("\n\ntot :%s : %d\n", "cv_info", static_cast<int>(vector->capacity));
    tov::nn::logMessage("len :%s : %d\n", "cv_info", static_cast<int>(vector->length));
    tov::nn::logMessage("size:%s : %d\n\n", "cv_info", static_cast<int>(vector->elementSize));
}

// Shows the first four bytes of each element as an int32_t, so elements must have at least four.
void cv_print(const _cvector* vector) {
    for (size_t i = 0; i < vector->length; ++i) {
        int32_t value = 0;
        std::memcpy(&value, elementAt(vector, i), sizeof value);
        tov::nn::logMessage("var:%d at:%d\n", value, static_cast<int>(i));
    }
}
