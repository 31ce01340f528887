// Requests with a face: wherever the network runs, and whatever goes wrong meanwhile.
#include "engine/person_stages.h"

#include "room_fixture.h"
#include "support/fail.h"

namespace tov {
namespace {

// The rig and the photograph are made once for the suite and only read by the tests, while each
// context comes new from fresh(). A test then calls measure() for a request and blobOf() for its
// result.
class PersonStagesInRequests : public testing::Test {
  protected:
    static constexpr int kWidth = 800, kHeight = 600;

    static void SetUpTestSuite() {
        rig_ = new scene::Rig(scene::phoneRig(kWidth, kHeight));
        shot_ = new scene::Shot(photograph(scene::portraitRoom(), *rig_));
    }
    static void TearDownTestSuite() {
        delete shot_;
        delete rig_;
    }

    struct Free {
        void operator()(TovZvkContext* c) const { TOVZVK_Uninit(&c); }
    };
    using Context = std::unique_ptr<TovZvkContext, Free>;

    // Makes a context ready for requests with faces: the rig's calibration is encoded, decoded
    // into a record and set, then segmentation is started in the wanted mode. The checks are
    // EXPECT because gtest's ASSERT works only in functions that return void.
    static Context fresh(uint32_t mode) {
        TovZvkContext* c = nullptr;
        EXPECT_EQ(TOVZVK_Init(&c, 1), 0);
        const std::vector<uint8_t> module = scene::moduleCalibration(*rig_);
        uint8_t container[2048];
        CalibRecordF24 record;
        EXPECT_EQ(TOV_GEOMKIT_Encode4QZ(module.data(), 512, 1, container, 2048), 0);
        EXPECT_EQ(TOV_GEOMKIT_DecodeF(container, 2048, &record), 0);
        EXPECT_EQ(TOVZVK_SetCaliData(c, &record, sizeof record), 0);
        EXPECT_EQ(TOVZVK_InitDeepPortraitSegmentationEngine(c, 60), 0);
        EXPECT_EQ(TOVZVK_SetPortraitSegmentationParallelMode(c, mode), 0);
        return Context(c);
    }

    // Multiplied before dividing, as 43 / 100 alone would be 0 in integers; the face spans columns
    // 344 to 424 and rows 240 to 312.
    static constexpr __tag_rect kFace = {kWidth * 43 / 100, kHeight * 40 / 100, kWidth * 53 / 100,
                                         kHeight * 52 / 100};

    static int32_t measure(TovZvkContext* c, int degree = 0) {
        __tag_rect face = kFace;
        int32_t up = 1;
        DisparityInputInfo info;
        TOVZVK_GetDefaultParam(&info);
        info.imageDegree = degree;
        info.faces = {&face, &up, 1, 0};
        return TOVZVK_CalcDisparityMap(c, &shot_->main.image, &shot_->aux.image, &info);
    }

    static std::vector<uint8_t> blobOf(TovZvkContext* c) {
        uint32_t size = 0;
        EXPECT_EQ(TOVZVK_GetDispMapSize(c, &size), 0);
        std::vector<uint8_t> blob(size);
        EXPECT_EQ(TOVZVK_GetDisparityMap(c, blob.data()), 0);
        return blob;
    }

    static inline scene::Rig* rig_;
    static inline scene::Shot* shot_;
};

TEST_F(PersonStagesInRequests, GiveTheSameDepthWhereverTheNetworkRuns) {
    std::vector<uint8_t> first;
    for (const uint32_t mode : {0u, 1u, 2u}) {
        const Context c = fresh(mode);
        ASSERT_EQ(measure(c.get()), 0) << mode;
        const std::vector<uint8_t> blob = blobOf(c.get());
        // Without this, three results that all ignored the face would agree as well.
        EXPECT_GT(c->depth.segMaskRect.right, 0);
        if (first.empty()) first = blob;
        EXPECT_TRUE(blob == first) << mode;
    }
}

/// However the images are turned for the search.
TEST_F(PersonStagesInRequests, TellWherePeopleAreInTheFrame) {
    for (const int degree : {0, 90, 180, 270}) {
        SCOPED_TRACE(degree);
        const Context c = fresh(0);
        ASSERT_EQ(measure(c.get(), degree), 0);
        const Depth& found = c->depth;
        ASSERT_EQ(found.faces.faceCount, 1);
        const __tag_rect &face = found.faces.face[0].rect, &part = found.segMaskRect;
        EXPECT_NEAR(face.left, kFace.left, 2);
        EXPECT_NEAR(face.top, kFace.top, 2);
        EXPECT_NEAR(face.right, kFace.right, 2);
        EXPECT_NEAR(face.bottom, kFace.bottom, 2);

        const ImageMat &net = found.segNetMask, &map = found.auxResultMap;
        ASSERT_EQ(map.cols, kWidth);
        int person = 0, wrong = 0;
        // The loops stop at the frame's right and bottom borders so that the map is not read
        // outside, while the scale below still uses the whole rectangle.
        for (int y = part.top; y < std::min(part.bottom, kHeight); ++y)
            for (int x = part.left; x < std::min(part.right, kWidth); ++x) {
                // Nearest lookup in the network's mask: with 100 rows for a part 300 high, a pixel
                // 150 below its top reads row 50.
                const int seen =
                    net.row((y - part.top) * net.rows /
                            (part.bottom - part.top))[(x - part.left) * net.cols / (part.right - part.left)];
                person += seen > 128;
                wrong += (seen > 128) != (map.row(y)[x] > 128);
            }
        // More than 24000 pixels have to be person, so that the tenth allowed for errors is
        // measured on a figure of some size.
        EXPECT_GT(person, kWidth * kHeight / 20);
        EXPECT_LT(wrong, person / 10);
        EXPECT_GT(map.row((face.top + face.bottom) / 2)[(face.left + face.right) / 2], 200);
    }
}

// Every task must have ended and every event have been answered, or these would hang or crash.
TEST_F(PersonStagesInRequests, EndCleanlyWhenMemoryOrTimeRunsOut) {
    for (const uint32_t mode : {0u, 1u, 2u}) {
        SCOPED_TRACE(mode);
        const Context c = fresh(mode);
        ASSERT_EQ(measure(c.get()), 0);
        // The result from before the failures, compared again at the end to show that they left
        // nothing behind in the context.
        const std::vector<uint8_t> sound = blobOf(c.get());
        int failures = 0;
        // The steps widen, 1, 2, 4, 7, 11, 17, which gets past the last allocation in few
        // requests.
        for (int n = 1;; n += 1 + n / 2) {
            test::FailAllocation fail(n);
            const int32_t status = measure(c.get());
            // Nothing failed, so n lies past the request's last allocation and the search ends.
            if (!fail.happened()) break;
            // A failed allocation need not spoil the request, so TOV_OK is accepted; any status
            // besides these two is not.
            EXPECT_TRUE(status == TOV_NO_MEMORY || status == TOV_OK) << n << ": " << status;
            failures += status == TOV_NO_MEMORY;
        }
        EXPECT_GT(failures, 5);
        for (const int milliseconds : {0, 15, 40}) {
            ASSERT_EQ(TOVZVK_SetCheckTimePara(c.get(), 1, milliseconds), 0);
            const int32_t status = measure(c.get());
            // A limit of 0 ms has to run out, whereas 15 and 40 may suffice on a fast machine.
            EXPECT_TRUE(status == TOV_OVER_TIME || (milliseconds > 0 && status == TOV_OK)) << status;
        }
        // The limit would otherwise still hold for the last request, which has to succeed.
        ASSERT_EQ(TOVZVK_SetCheckTimePara(c.get(), 0, 0), 0);
        ASSERT_EQ(measure(c.get()), 0);
        EXPECT_TRUE(blobOf(c.get()) == sound);
    }
}

}  // namespace
}  // namespace tov
