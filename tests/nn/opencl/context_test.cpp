/*
 * Checks how an OpenCL context is opened, builds its programs and kernels, reports refusals and is
 * closed again, and which programs and classes are chosen. The two tests that go through tables,
 * the first and the last, need no device. The tests that begin with NEED_DEVICE mainly share the
 * global context, which is opened once for the whole process, so a test that closes it has to open
 * it again for the next ones. The case without a driver runs in a child process, and the one about
 * refused hints works on a context of its own.
 */
#include "nn/opencl/context.h"

#include <cstdlib>

#include "device.h"
#include "nn/models/models.h"
#include "nn/opencl/classes.h"
#include "nn/opencl/kernel.h"
#include "support/temp_folder.h"

namespace tov::nn::opencl {
namespace {

TEST(OclDevices, HaveTheirPrograms) {
    struct Case {
        const char *maker, *name, *version, *board, *release, *suffix;
    };
    // Adreno models are found in the version, Mali models in the name. Several models share
    // programs: Adreno 650 and 740 take those of 640, Mali-G78 those of G77. A board is appended
    // in lower case with underscores, as VESKA-RM4 shows, and in the Mali rows the release decides
    // the ending: 10 gives qos, 11 ros, 8.1.0 oos.
    for (const Case& c : {
             Case{"QUALCOMM", "", "OpenCL 2.0 Adreno(TM) 650", "", "11", "_arm64_adreno_640"},
             Case{"QUALCOMM", "", "OpenCL 2.0 Adreno(TM) 610", "plimbo", "11", "_arm64_adreno_610_plimbo"},
             Case{"QUALCOMM", "", "OpenCL 2.0 Adreno(TM) 540", "", "8", "_arm64_adreno_540"},
             Case{"QUALCOMM", "", "OpenCL 3.0 Adreno(TM) 740", "", "13", "_arm64_adreno_640"},
             Case{"ARM", "Mali-G78 r0p1", "", "", "11", "_arm64_mali_g77_ros"},
             Case{"ARM", "Mali-G76", "", "", "10", "_arm64_mali_g76_qos"},
             Case{"ARM", "Mali-G76", "", "VESKA-RM4", "8.1.0", "_arm64_mali_g76_veska_rm4_oos"},
             Case{"ARM", "Mali-G710", "", "", "8.0.0", "_arm64_mali_g71_unknown"},
             Case{"ARM", "Immortalis", "", "", "13", "_arm64_unknown_tos"},
             Case{"Vivante Corporation", "Vivante OpenCL Device GC7000L", "", "", "9",
                  "_arm64_vivante_gc7000l_pos"},
             Case{"Imagination Technologies", "PowerVR Rogue GE8320", "", "", "9", "_arm64_rogue_ge8320"},
             Case{"GenuineIntel", "Intel(R) UHD Graphics 630", "", "", "", "_arm64_intel_630"},
             Case{"AuthenticAMD", "EPYC", "", "", "", "_arm64_unknown"},
         }) {
        EXPECT_EQ(packSuffixFor({vendorOf(c.maker), c.name, c.version, c.board, c.release}), c.suffix)
            << c.name;
    }
    EXPECT_EQ(vendorOf("Somebody"), Vendor::unknown);
}

/// In a process of its own, since a driver stays once it's there.
TEST(OclContextDeathTest, IsMissedByNobodyWithoutADriver) {
    // This style starts the test program anew for the child. A plain fork would inherit a driver
    // that an earlier test has loaded.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    const auto live = [] {
        // The loader looks for drivers in this folder, so it must be set before the first OpenCL
        // call. Each exit code below names the step that failed.
        setenv("OCL_ICD_VENDORS", "/nowhere/", 1);
        // The 7 must survive, which shows that the call fails without writing its result.
        cl_uint count = 7;
        if (clGetPlatformIDsBrio(0, nullptr, &count) != CL_INVALID_VALUE || count != 7) std::exit(1);
        if (clCreateBufferBrio(nullptr, 0, 8, nullptr, nullptr)) std::exit(2);
        clSVMFreeBrio(nullptr, nullptr);
        if (TovN_Ocl_InitContext() || TovN_Ocl_InitContext()) std::exit(3);
        TovN_Ocl_UninitContext();
        TovN_Ocl_UninitContext();

        const std::vector<std::vector<float>> in(1, std::vector<float>(size_t{3} * 320 * 320));
        const auto run = [&](uint32_t device, uint32_t created) {
            const LinkedModel m = linkedModel(35, device);
            test::DeviceNet net({{m.graph, m.graph + m.graphSize}, {m.weights, m.weights + m.weightSize}});
            (void)net.run(in);
            // A net that couldn't be created must also fail to run, and one that was created must
            // succeed.
            return net.created == created && (net.status == 0) == (created == 0);
        };
        if (!run(kOpenCl, 1)) std::exit(4);
        std::exit(run(kNeon, 0) ? 0 : 5);
    };
    EXPECT_EXIT(live(), testing::ExitedWithCode(0), "");
}

TEST(OclContext, BuildsAProgramOnce) {
    NEED_DEVICE;
    OclContext& context = OclContext::Global();
    const ProgramPack* const program = context.GetProgram("relu_buffer");
    ASSERT_NE(program, nullptr);
    EXPECT_EQ(context.GetProgram("relu_buffer"), program);
    EXPECT_EQ(context.GetProgram("relu_nowhere"), nullptr);
}

TEST(OclContext, CompilesASourceOnceForAllNets) {
    NEED_DEVICE;
    // An array, because the test overwrites it below; static, because the pack stays registered
    // after the test.
    static char text[] = "#define OP_sigmoid\n";
    gpu::StringRegistry::Registry().AddStringPack("kept_buffer", text, sizeof text - 1, {{{1, 1, 1, 1, 1}}});
    OclContext& context = OclContext::Global();
    ASSERT_NE(context.GetProgram("kept_buffer"), nullptr);
    TovN_Ocl_UninitContext();
    ASSERT_EQ(context.queue, nullptr);
    // The text now begins with #errore, which doesn't compile. The program can only come back if
    // the first compilation was kept while the context was closed.
    std::memcpy(text, "#error", 6);
    ASSERT_TRUE(TovN_Ocl_InitContext());
    EXPECT_NE(context.GetProgram("kept_buffer"), nullptr);
    KernelSlot slot{};
    TovN_Ocl_CreateKernel(&slot, "kept", kFloat32);
    EXPECT_NE(slot.kernel, nullptr);
    TovN_Ocl_ReleaseKernel(&slot);
}

TEST(OclContext, DoesWithoutHintsThatTheDriverRefuses) {
    NEED_DEVICE;
    OclContext context;
    ASSERT_TRUE(context.GetPlatformID(0) && context.GetDeviceID(0));
    // Set before CreateContext, so that it asks for this vendor's hints whatever the device is.
    context.vendor = Vendor::qualcomm;
    ASSERT_TRUE(context.CreateContext());
    (void)clReleaseContextBrio(context.context);
}

TEST(OclContext, SaysWhyAProgramIsRefused) {
    NEED_DEVICE;
    const tov::test::TempFolder folder;
    const std::filesystem::path before = std::filesystem::current_path();
    // The log is written to the current folder. The old one is restored before the temporary
    // folder goes away.
    std::filesystem::current_path(folder.path());
    constexpr char kText[] = "#error not today\n";
    gpu::StringRegistry::Registry().AddStringPack("broken_buffer", kText, sizeof kText - 1,
                                                  {{{1, 1, 1, 1, 1}}});
    EXPECT_EQ(OclContext::Global().GetProgram("broken_buffer"), nullptr);
    std::filesystem::current_path(before);
    EXPECT_NE(folder.read("build_error.log").find("not today"), std::string::npos);
}

TEST(OclKernels, SayThatTheDeviceRefusesThem) {
    NEED_DEVICE;
    KernelSlot slot{};
    TovN_Ocl_CreateKernel(&slot, "relu", kFloat32);
    ASSERT_EQ(TovN_Ocl_SetWorkSize(&slot, 4, 4, 1, 1, 1), 0);
    EXPECT_EQ(TovN_Ocl_RunKernel(&slot), -1);  // without arguments
    TovN_Ocl_SetArg(&slot, 3, "no");           // which is no memory
    // The refused argument is reported here, by the next call that returns a status.
    EXPECT_EQ(TovN_Ocl_SetWorkSize(&slot, 4, 4, 1, 1, 1), -1);
    TovN_Ocl_ReleaseKernel(&slot);
    // An empty slot is no error when run, though setting its work size would be.
    EXPECT_EQ(TovN_Ocl_RunKernel(&slot), 0);
}

TEST(OclClasses, RunTheOperators) {
    struct Case {
        uint32_t type, inputs, id;  ///< 0 if there is none
    };
    for (const Case& c :
         {Case{0, 1, 0x7d}, Case{1, 0, 0x7c}, Case{2, 1, 0x7b}, Case{2, 2, 0x280}, Case{2, 3, 0x7b},
          Case{24, 1, 0x113}, Case{57, 1, 0x1c0}, Case{87, 1, 0x2bb}, Case{12, 1, 0}, Case{88, 1, 0}}) {
        TovN_Op_Stru op{};
        // The number of inputs takes part in the choice: type 2 has class 0x280 with two inputs,
        // but 0x7b with one or three. Types without a class leave the id at 0.
        op.bottoms.count = c.inputs;
        uint32_t id = 0;
        EXPECT_EQ(classFor(nullptr, op, c.type, &id), c.id ? NetStatus::ok : NetStatus::noMemory) << c.type;
        EXPECT_EQ(id, c.id) << c.type;
    }
}

}  // namespace
}  // namespace tov::nn::opencl
