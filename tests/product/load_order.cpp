// Loads its arguments one after the other, as applications load libraries, and lets host_casts.cpp among them
// cast the library's objects. Each library looks for names in those first that it was linked to, so which one
// came first decides whose types it knows.
#include <dlfcn.h>

#include <cstdio>

int main(int count, char** paths) {
    int (*casts)() = nullptr;
    for (int i = 1; i < count; ++i) {
        void* const library = dlopen(paths[i], RTLD_NOW);
        if (!library) {
            std::puts(dlerror());
            return 1;
        }
        if (void* const found = dlsym(library, "hostCasts")) casts = reinterpret_cast<int (*)()>(found);
    }
    if (casts && casts()) return 0;
    std::puts("dynamic_cast doesn't know the library's types");
    return 1;
}
