// The driver is opened by name. On phones it has to come through the system's loader for vendor libraries.
#include <dlfcn.h>

#include <initializer_list>
#include <new>
#include <type_traits>

#include "nn/opencl/cl.h"

namespace {

constexpr int kFlags = RTLD_NOW | RTLD_GLOBAL;

struct Driver {
#define ENTRY(result, name, parameters, arguments) decltype(&name##Brio) name;
    TOV_OPENCL_FUNCTIONS(ENTRY)
#undef ENTRY
    void* (*load)(const char*, int);
    int (*unload)(void*);
    void *loader, *library;

    bool open();
    void close();
};

Driver* driver = nullptr;

/// Ends with the error cleared: nobody else should find it.
bool failed() {
    (void)dlerror();
    return false;
}

bool Driver::open() {
    loader = dlopen("libvndksupport.so", kFlags);
    if (loader) {
        load = reinterpret_cast<decltype(load)>(dlsym(loader, "android_load_sphal_library"));
        unload = reinterpret_cast<decltype(unload)>(dlsym(loader, "android_unload_sphal_library"));
        if (!load || !unload) return failed();
        library = load("libOpenCL.so", kFlags);
    } else {
        // Without its development package a desktop system has the second name only.
        for (const char* const name : {"libOpenCL.so", "libOpenCL.so.1"}) {
            if (!library) library = dlopen(name, kFlags);
        }
    }
    if (!library) return failed();
#define ENTRY(result, name, parameters, arguments) \
    name = reinterpret_cast<decltype(name)>(dlsym(library, #name));
    TOV_OPENCL_FUNCTIONS(ENTRY)
#undef ENTRY
    return true;
}

void Driver::close() {
    if (library && (loader ? unload(library) : dlclose(library)) != 0) (void)dlerror();
    if (loader && dlclose(loader) != 0) (void)dlerror();
}

template <class Result>
Result unavailable() {
    if constexpr (std::is_same_v<Result, cl_int>) return tov::nn::opencl::CL_INVALID_VALUE;
    if constexpr (std::is_pointer_v<Result>) return nullptr;
}

}  // namespace

int LoadOpenCLLibraryBrio(void) {
    if (driver) return 1;
    driver = new (std::nothrow) Driver{};
    return driver && driver->open();
}

int UnloadOpenCLLibraryBrio(void) {
    if (driver) driver->close();
    delete driver;
    driver = nullptr;
    return 1;
}

#define FORWARD(result, name, parameters, arguments)                                    \
    result name##Brio parameters {                                                      \
        return driver && driver->name ? driver->name arguments : unavailable<result>(); \
    }
TOV_OPENCL_FUNCTIONS(FORWARD)
#undef FORWARD
