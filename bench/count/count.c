// Counts the instructions that the library executes on an emulated processor, by function, for each request
// of bench_request. A plugin of qemu's user mode:
//
//     qemu-aarch64 -plugin libcount.so,map=FILE,out=FILE program
//
// `map` is what lld wrote about the program, which is linked statically, so that addresses are those of the
// map. A line of `out` is the request's number, the instructions, the object file and the function, between
// tabs.
#include <inttypes.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

// What is used of qemu's plugin interface; Debian packs no header of it.
#define API __attribute__((visibility("default")))
API int qemu_plugin_version = 1;
typedef uint64_t PluginId;
struct qemu_plugin_tb;
enum { NO_REGISTERS = 0 };
size_t qemu_plugin_tb_n_insns(const struct qemu_plugin_tb* block);
uint64_t qemu_plugin_tb_vaddr(const struct qemu_plugin_tb* block);
void qemu_plugin_register_vcpu_tb_trans_cb(PluginId id, void (*call)(PluginId, struct qemu_plugin_tb*));
void qemu_plugin_register_vcpu_tb_exec_cb(struct qemu_plugin_tb* block, void (*call)(unsigned, void*),
                                          int registers, void* data);

struct Function {
    uint64_t address, count;
    char *file, *name;
};
struct Block {
    struct Function* function;
    uint64_t instructions;
};
static struct Function* functions;
static size_t functionCount;
static FILE* out;

static void add(uint64_t address, char* file, const char* name) {
    if (functionCount % 4096 == 0) {
        functions = realloc(functions, (functionCount + 4096) * sizeof *functions);
        if (!functions) abort();
    }
    functions[functionCount++] = (struct Function){address, 0, file, strdup(name)};
}

/// The map's lines are sorted by address. Those of an object file's part end with "file.o:(section)", or with
/// "library.a(file.o):(section)"; its functions follow.
static int readMap(const char* path) {
    FILE* map = fopen(path, "r");
    if (!map) return 0;
    char* file = "";
    char line[20000];
    while (fgets(line, sizeof line, map)) {
        uint64_t address;
        int end = 0;
        if (sscanf(line, "%" SCNx64 " %*x %*x %*d %n", &address, &end) != 1 || !end) continue;
        if (line[end] == '$') continue;  // marks of where code or data begins
        line[strcspn(line, "\n")] = 0;
        char* section = strstr(line + end, ".o:(");
        if (!section) section = strstr(line + end, ".o):(");
        if (section) *section = 0, file = strdup(line + end);
        add(address, file, section ? "" : line + end);
    }
    fclose(map);
    return functionCount > 0;
}

static struct Function* at(uint64_t address) {
    size_t first = 0, end = functionCount;
    while (end - first > 1) {
        const size_t middle = first + (end - first) / 2;
        if (functions[middle].address <= address)
            first = middle;
        else
            end = middle;
    }
    return &functions[first];
}

/// The requests' own threads run side by side here, too, so qemu's quicker way to count would lose some.
static void run(unsigned processor, void* data) {
    (void)processor;
    const struct Block* const b = data;
    __atomic_fetch_add(&b->function->count, b->instructions, __ATOMIC_RELAXED);
}

static void requestDone(unsigned processor, void* data) {
    (void)processor, (void)data;
    static int request = 0;
    ++request;
    for (struct Function* f = functions; f != functions + functionCount; ++f) {
        if (f->count) fprintf(out, "%d\t%" PRIu64 "\t%s\t%s\n", request, f->count, f->file, f->name);
        f->count = 0;
    }
    fflush(out);
}

static void translated(PluginId id, struct qemu_plugin_tb* block) {
    (void)id;
    struct Function* const f = at(qemu_plugin_tb_vaddr(block));
    if (strcmp(f->name, "requestDone") == 0)
        qemu_plugin_register_vcpu_tb_exec_cb(block, requestDone, NO_REGISTERS, NULL);
    if (strncmp(f->file, "src/", 4) != 0) return;
    struct Block* const b = malloc(sizeof *b);
    if (!b) abort();
    *b = (struct Block){f, qemu_plugin_tb_n_insns(block)};
    qemu_plugin_register_vcpu_tb_exec_cb(block, run, NO_REGISTERS, b);
}

API int qemu_plugin_install(PluginId id, const void* info, int argc, char** argv) {
    (void)info;
    for (int i = 0; i < argc; ++i) {
        if (strncmp(argv[i], "map=", 4) == 0 && !readMap(argv[i] + 4)) return 1;
        if (strncmp(argv[i], "out=", 4) == 0) out = fopen(argv[i] + 4, "w");
    }
    if (!functions || !out) return 1;
    qemu_plugin_register_vcpu_tb_trans_cb(id, translated);
    return 0;
}
