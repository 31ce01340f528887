/* The system's OpenCL driver, opened while the program runs: one function for each of OpenCL's that the
 * library uses, named with Brio behind. Call them between LoadOpenCLLibraryBrio and UnloadOpenCLLibraryBrio.
 *
 * What the driver doesn't have, or everything where there is no driver, returns -30 (CL_INVALID_VALUE) or
 * NULL and writes nothing.
 */
#ifndef TOVALIN_OPENCL_H
#define TOVALIN_OPENCL_H

#include <stddef.h>
#include <stdint.h>

#include "tovalin/export.h"

/* The interface's own types, declared as its headers do, so that both can be included. */
typedef int32_t cl_int;
/* Counts, indices and the names of queried properties have this type, while byte sizes are size_t.
   The two differ in width on 64-bit systems, so `found` has to point to 4 bytes and `sizeOut` to
   8. A typedef may be repeated when both headers name the same type, so changing this one would
   break programs that include both. */
typedef uint32_t cl_uint;
/* Besides 64-bit numbers this is the element of the list that clCreateCommandQueueWithProperties
   takes: pairs of name and value, closed by a single 0. Profiling, for instance, is asked for with
   the three elements 0x1093, 2, 0. Without the closing 0 the driver reads past the end. */
typedef uint64_t cl_ulong;
/* Four bytes wide, unlike the bool of C++, so a property of this type is queried with a size of 4.
   As `blocking`, 1 makes a transfer finish before the call returns. With 0 the host memory must
   stay valid and untouched until the command's event, or clFinish, says that it is done. */
typedef cl_uint cl_bool;
/* Sets of flags joined with |, such as 1 | 32 = 33 for a buffer that is readable and writable and
   starts as a copy of host memory. Device types, queue properties, memory flags and map flags
   share this type, so the compiler doesn't notice when one kind is passed for another. */
typedef cl_ulong cl_bitfield;
/* This and the handles below point to structs that the driver alone defines; they can be compared
   and passed on, but not read. Platforms have no release function. To list them, call
   clGetPlatformIDs with count 0 and no array, then again with an array of the size found. Set the
   count to 0 beforehand, since a call that isn't available leaves it as it was. */
typedef struct _cl_platform_id* cl_platform_id;
/* Devices found by clGetDeviceIDs belong to their platform, and releasing them has no effect;
   clReleaseDevice counts for sub-devices made by partitioning. */
typedef struct _cl_device_id* cl_device_id;
/* Counted by reference: creating one gives the caller a single reference, and the function list
   has no retain calls, so each successful creation is matched by one release. Its properties are
   pairs closed by 0, in elements as wide as a pointer because a platform handle can be a value.
   Test the returned handle as well as `error`, which stays unwritten when the function isn't
   available. */
typedef struct _cl_context* cl_context;
/* Made by either of two functions: clCreateCommandQueue takes its properties as flags,
   clCreateCommandQueueWithProperties, which came with OpenCL 2.0, as a list. An older driver lacks
   the second and so yields NULL there; the first can then be tried. Both kinds go back through
   clReleaseCommandQueue. */
typedef struct _cl_command_queue* cl_command_queue;
/* Buffers, sub-buffers and images all have this type and are released by clReleaseMemObject, so
   the compiler can't tell an image passed where a buffer belongs. A mapped pointer goes back
   through clEnqueueUnmapMemObject before the device uses the memory again. Memory from clSVMAlloc
   is a plain pointer instead, which goes to clSVMFree and is given to kernels by
   clSetKernelArgSVMPointer. */
typedef struct _cl_mem* cl_mem;
/* Whether it comes from source or from a binary, a program has to be built by clBuildProgram
   before clCreateKernel can find anything in it. With a `notify` function the build may return
   before it has finished; with NULL it waits. After a failed build, the compiler's messages are
   read per device through clGetProgramBuildInfo. */
typedef struct _cl_program* cl_program;
/* Arguments stay set from one clEnqueueNDRangeKernel to the next, and each value is copied when it
   is set, so between runs just the changed ones need setting. For the same reason two threads
   shouldn't set arguments of one kernel object at a time; give each its own. Local memory is an
   argument with a size and a null value. */
typedef struct _cl_kernel* cl_kernel;
/* An enqueue function given a place for `event` hands out a reference that the caller releases
   with clReleaseEvent; passing NULL avoids that. `waits` and `waitFor` go together: 0 with NULL,
   or a count with that many events. Times from clGetEventProfilingInfo need a queue created with
   profiling enabled. */
typedef struct _cl_event* cl_event;
/* Named here, outside any function, because in C a struct first named inside a parameter list is a
   new type known to that one declaration, and callers' pointers wouldn't match it. Pointers need
   no definition; code that fills in a format gets the members from OpenCL's own headers. */
struct _cl_image_format;
/* Declared for the same reason as the format. The two go to clCreateImage together: the format
   says what a pixel is, this one the kind, sides and pitches of the image. Without host memory its
   pitches have to be 0. */
struct _cl_image_desc;

/* F(result, name, parameters, arguments) for every function. */
#define TOV_OPENCL_FUNCTIONS(F)                                                                              \
    F(cl_int, clGetPlatformIDs, (cl_uint count, cl_platform_id * platforms, cl_uint * found),                \
      (count, platforms, found))                                                                             \
    F(cl_int, clGetPlatformInfo,                                                                             \
      (cl_platform_id platform, cl_uint name, size_t size, void* value, size_t* sizeOut),                    \
      (platform, name, size, value, sizeOut))                                                                \
    F(cl_int, clGetDeviceIDs,                                                                                \
      (cl_platform_id platform, cl_bitfield type, cl_uint count, cl_device_id * devices, cl_uint * found),   \
      (platform, type, count, devices, found))                                                               \
    F(cl_int, clGetDeviceInfo,                                                                               \
      (cl_device_id device, cl_uint name, size_t size, void* value, size_t* sizeOut),                        \
      (device, name, size, value, sizeOut))                                                                  \
    F(cl_int, clReleaseDevice, (cl_device_id device), (device))                                              \
    F(cl_context, clCreateContext,                                                                           \
      (const intptr_t* properties, cl_uint count, const cl_device_id* devices,                               \
       void (*notify)(const char*, const void*, size_t, void*), void* user, cl_int* error),                  \
      (properties, count, devices, notify, user, error))                                                     \
    F(cl_int, clReleaseContext, (cl_context context), (context))                                             \
    F(cl_command_queue, clCreateCommandQueue,                                                                \
      (cl_context context, cl_device_id device, cl_bitfield properties, cl_int * error),                     \
      (context, device, properties, error))                                                                  \
    F(cl_command_queue, clCreateCommandQueueWithProperties,                                                  \
      (cl_context context, cl_device_id device, const cl_ulong* properties, cl_int* error),                  \
      (context, device, properties, error))                                                                  \
    F(cl_int, clReleaseCommandQueue, (cl_command_queue queue), (queue))                                      \
    F(cl_program, clCreateProgramWithSource,                                                                 \
      (cl_context context, cl_uint count, const char** texts, const size_t* lengths, cl_int* error),         \
      (context, count, texts, lengths, error))                                                               \
    F(cl_program, clCreateProgramWithBinary,                                                                 \
      (cl_context context, cl_uint count, const cl_device_id* devices, const size_t* lengths,                \
       const unsigned char** binaries, cl_int* statuses, cl_int* error),                                     \
      (context, count, devices, lengths, binaries, statuses, error))                                         \
    F(cl_int, clBuildProgram,                                                                                \
      (cl_program program, cl_uint count, const cl_device_id* devices, const char* options,                  \
       void (*notify)(cl_program, void*), void* user),                                                       \
      (program, count, devices, options, notify, user))                                                      \
    F(cl_int, clReleaseProgram, (cl_program program), (program))                                             \
    F(cl_int, clGetProgramInfo,                                                                              \
      (cl_program program, cl_uint name, size_t size, void* value, size_t* sizeOut),                         \
      (program, name, size, value, sizeOut))                                                                 \
    F(cl_int, clGetProgramBuildInfo,                                                                         \
      (cl_program program, cl_device_id device, cl_uint name, size_t size, void* value, size_t* sizeOut),    \
      (program, device, name, size, value, sizeOut))                                                         \
    F(cl_kernel, clCreateKernel, (cl_program program, const char* name, cl_int* error),                      \
      (program, name, error))                                                                                \
    F(cl_int, clSetKernelArg, (cl_kernel kernel, cl_uint index, size_t size, const void* value),             \
      (kernel, index, size, value))                                                                          \
    F(cl_int, clEnqueueNDRangeKernel,                                                                        \
      (cl_command_queue queue, cl_kernel kernel, cl_uint dimensions, const size_t* offset,                   \
       const size_t* global, const size_t* local, cl_uint waits, const cl_event* waitFor, cl_event* event),  \
      (queue, kernel, dimensions, offset, global, local, waits, waitFor, event))                             \
    F(cl_int, clReleaseKernel, (cl_kernel kernel), (kernel))                                                 \
    F(cl_mem, clCreateBuffer,                                                                                \
      (cl_context context, cl_bitfield flags, size_t size, void* host, cl_int* error),                       \
      (context, flags, size, host, error))                                                                   \
    F(cl_mem, clCreateSubBuffer,                                                                             \
      (cl_mem buffer, cl_bitfield flags, cl_uint type, const void* info, cl_int* error),                     \
      (buffer, flags, type, info, error))                                                                    \
    F(cl_mem, clCreateImage,                                                                                 \
      (cl_context context, cl_bitfield flags, const struct _cl_image_format* format,                         \
       const struct _cl_image_desc* description, void* host, cl_int* error),                                 \
      (context, flags, format, description, host, error))                                                    \
    F(cl_int, clReleaseMemObject, (cl_mem memory), (memory))                                                 \
    F(void*, clEnqueueMapBuffer,                                                                             \
      (cl_command_queue queue, cl_mem buffer, cl_bool blocking, cl_bitfield flags, size_t offset,            \
       size_t size, cl_uint waits, const cl_event* waitFor, cl_event* event, cl_int* error),                 \
      (queue, buffer, blocking, flags, offset, size, waits, waitFor, event, error))                          \
    F(void*, clEnqueueMapImage,                                                                              \
      (cl_command_queue queue, cl_mem image, cl_bool blocking, cl_bitfield flags, const size_t* origin,      \
       const size_t* region, size_t* rowPitch, size_t* slicePitch, cl_uint waits, const cl_event* waitFor,   \
       cl_event* event, cl_int* error),                                                                      \
      (queue, image, blocking, flags, origin, region, rowPitch, slicePitch, waits, waitFor, event, error))   \
    F(cl_int, clEnqueueUnmapMemObject,                                                                       \
      (cl_command_queue queue, cl_mem memory, void* mapped, cl_uint waits, const cl_event* waitFor,          \
       cl_event* event),                                                                                     \
      (queue, memory, mapped, waits, waitFor, event))                                                        \
    F(cl_int, clEnqueueWriteBuffer,                                                                          \
      (cl_command_queue queue, cl_mem buffer, cl_bool blocking, size_t offset, size_t size,                  \
       const void* data, cl_uint waits, const cl_event* waitFor, cl_event* event),                           \
      (queue, buffer, blocking, offset, size, data, waits, waitFor, event))                                  \
    F(cl_int, clEnqueueReadBuffer,                                                                           \
      (cl_command_queue queue, cl_mem buffer, cl_bool blocking, size_t offset, size_t size, void* data,      \
       cl_uint waits, const cl_event* waitFor, cl_event* event),                                             \
      (queue, buffer, blocking, offset, size, data, waits, waitFor, event))                                  \
    F(cl_int, clEnqueueWriteBufferRect,                                                                      \
      (cl_command_queue queue, cl_mem buffer, cl_bool blocking, const size_t* bufferOrigin,                  \
       const size_t* hostOrigin, const size_t* region, size_t bufferRow, size_t bufferSlice, size_t hostRow, \
       size_t hostSlice, const void* data, cl_uint waits, const cl_event* waitFor, cl_event* event),         \
      (queue, buffer, blocking, bufferOrigin, hostOrigin, region, bufferRow, bufferSlice, hostRow,           \
       hostSlice, data, waits, waitFor, event))                                                              \
    F(cl_int, clEnqueueReadBufferRect,                                                                       \
      (cl_command_queue queue, cl_mem buffer, cl_bool blocking, const size_t* bufferOrigin,                  \
       const size_t* hostOrigin, const size_t* region, size_t bufferRow, size_t bufferSlice, size_t hostRow, \
       size_t hostSlice, void* data, cl_uint waits, const cl_event* waitFor, cl_event* event),               \
      (queue, buffer, blocking, bufferOrigin, hostOrigin, region, bufferRow, bufferSlice, hostRow,           \
       hostSlice, data, waits, waitFor, event))                                                              \
    F(cl_int, clEnqueueWriteImage,                                                                           \
      (cl_command_queue queue, cl_mem image, cl_bool blocking, const size_t* origin, const size_t* region,   \
       size_t rowPitch, size_t slicePitch, const void* data, cl_uint waits, const cl_event* waitFor,         \
       cl_event* event),                                                                                     \
      (queue, image, blocking, origin, region, rowPitch, slicePitch, data, waits, waitFor, event))           \
    F(cl_int, clEnqueueReadImage,                                                                            \
      (cl_command_queue queue, cl_mem image, cl_bool blocking, const size_t* origin, const size_t* region,   \
       size_t rowPitch, size_t slicePitch, void* data, cl_uint waits, const cl_event* waitFor,               \
       cl_event* event),                                                                                     \
      (queue, image, blocking, origin, region, rowPitch, slicePitch, data, waits, waitFor, event))           \
    F(void*, clSVMAlloc, (cl_context context, cl_bitfield flags, size_t size, cl_uint alignment),            \
      (context, flags, size, alignment))                                                                     \
    F(void, clSVMFree, (cl_context context, void* memory), (context, memory))                                \
    F(cl_int, clSetKernelArgSVMPointer, (cl_kernel kernel, cl_uint index, const void* value),                \
      (kernel, index, value))                                                                                \
    F(cl_int, clWaitForEvents, (cl_uint count, const cl_event* events), (count, events))                     \
    F(cl_int, clReleaseEvent, (cl_event event), (event))                                                     \
    F(cl_int, clGetEventProfilingInfo,                                                                       \
      (cl_event event, cl_uint name, size_t size, void* value, size_t* sizeOut),                             \
      (event, name, size, value, sizeOut))                                                                   \
    F(cl_int, clGetKernelWorkGroupInfo,                                                                      \
      (cl_kernel kernel, cl_device_id device, cl_uint name, size_t size, void* value, size_t* sizeOut),      \
      (kernel, device, name, size, value, sizeOut))                                                          \
    F(cl_int, clFlush, (cl_command_queue queue), (queue))                                                    \
    F(cl_int, clFinish, (cl_command_queue queue), (queue))                                                   \
    F(cl_int, clGetDeviceImageInfoQCOM,                                                                      \
      (cl_device_id device, size_t width, size_t height, const struct _cl_image_format* format,              \
       cl_uint name, size_t size, void* value, size_t* sizeOut),                                             \
      (device, width, height, format, name, size, value, sizeOut))                                           \
    F(cl_mem, clCreateBufferFromImageQCOM, (cl_mem image, cl_bitfield flags, cl_int * error),                \
      (image, flags, error))

/* Keep the answer of the first load: a later one is 1 even where the first found no driver, so it
   can't tell whether the functions below will work. */
TOV_C_BEGIN

/* 1 if there is a driver, or if one was looked for before. */
TOV_API int LoadOpenCLLibraryBrio(void);
/* Always 1. */
TOV_API int UnloadOpenCLLibraryBrio(void);

/* Makes a prototype of one entry. `parameters` brings its own parentheses, which also keep its
   commas from splitting the macro's arguments: the entry for clFlush becomes TOV_API cl_int
   clFlushBrio(cl_command_queue queue); with the semicolon included. `arguments` isn't needed for a
   declaration; it repeats the parameters' names in order, as a forwarding call would need them. */
#define TOV_DECLARE(result, name, parameters, arguments) TOV_API result name##Brio parameters;
/* Declares the whole list, so a new function needs one new entry there and nothing here. The
   suffix keeps these names apart from those in OpenCL's own headers. An entry's types have to
   match the driver's function exactly, since nothing compares them when a function is looked up by
   name at run time. All prototypes expand on this one line, which is where compilers report a
   mistake in an entry. */
TOV_OPENCL_FUNCTIONS(TOV_DECLARE)
#undef TOV_DECLARE

TOV_C_END

#endif
