/*
 * Drives the tracker's steps one by one on hand-made windows. The fixture opens a detector for up
 * to three faces and creates its lists. Candidates flow from the hit list through grouping into
 * groups[0], from there by track() into the handle's track list, and at last into the result with
 * its direction codes; pairs and leftovers take shorter ways to the track list. Rectangles include
 * their last pixel, so one of width 40 at 200 ends at 239.
 */
#include <gtest/gtest.h>

#include <vector>

#include "face/engine.h"
#include "face/memory.h"
#include "face/portrait.h"

namespace tov {
namespace {

/// A detector in the middle of a call, with its lists empty.
class Tracking : public ::testing::Test {
  protected:
    static constexpr int kMost = 3;

    void SetUp() override {
        ASSERT_EQ(KFD_InitialFaceEngine(nullptr, &handle, KFD_ALL_DIRECTIONS, 16, kMost), TOV_OK);
        engine = handle->engine;
        engine->storage = fpkf_kfCreateMemStorage(0, nullptr);
        ASSERT_TRUE(createLists(*engine, nullptr));
        engine->workWidth = 320;
        engine->workHeight = 240;
    }
    void TearDown() override {
        fpkf_kfReleaseMemStorage(&engine->storage, nullptr);
        KFD_UninitialFaceEngine(nullptr, handle);
    }

    // The height is set to the width, so the 0 at its place in the callers' lists doesn't matter.
    // A failed assertion only leaves this helper, not the test.
    void add(KfdSeq* list, KfdFaceCandidate c) {
        c.height = c.width;
        ASSERT_TRUE(push(*engine, list, c, nullptr));
    }
    static std::vector<KfdFaceCandidate> all(const KfdSeq* list) {
        return {Candidates(list).begin(), Candidates(list).end()};
    }
    void track() {
        FDTrackFaceSeq(handle->tracks, engine, engine->groups[0], engine->scratch, nullptr, handle->result,
                       nullptr, nullptr);
    }

    KfdFaceHandle* handle = nullptr;
    KfdFaceEngine* engine = nullptr;
};

TEST_F(Tracking, WindowsAreAlikeUpToAQuarterAndHalf) {
    // Widths may differ by a factor below 1.5: against 30, both 20 and 45 reach it, while 21 and
    // 44 do not. The centres may be apart by about a quarter of the larger width, 30 / 4 = 7.5, so
    // 7 passes and 8 fails.
    const struct {
        int width, shift;
        bool alike;
    } cases[] = {{20, 0, false}, {21, 0, true}, {21, 7, true}, {21, 8, false}, {44, 0, true}, {45, 0, false}};
    const KfdFaceCandidate one{0, 16, 100, 100, 30, 30, 1};
    for (const auto& c : cases) {
        const KfdFaceCandidate other{0,       16, 115 - c.width / 2 + c.shift, 115 - c.width / 2, c.width,
                                     c.width, 1};
        EXPECT_EQ(FDIsSimilarRect(&one, &other, nullptr), c.alike) << c.width << ", " << c.shift;
        EXPECT_EQ(FDIsSimilarRect(&other, &one, nullptr), c.alike);
    }
}

TEST_F(Tracking, AgreeingWindowsBecomeTheirMean) {
    KfdSeq* const hits = engine->candidates;
    add(hits, {50, 18, 100, 60, 30, 0, 1});  // turned head
    add(hits, {70, 16, 103, 61, 32, 0, 1});  // straight
    add(hits, {40, 32, 101, 60, 30, 0, 1});  // the same place, another direction
    add(hits, {90, 16, 200, 60, 30, 0, 1});  // alone
    FDGroupFaceCandidates(nullptr, hits, engine->groups[0], engine);
    const auto groups = all(engine->groups[0]), rest = all(hits);
    ASSERT_EQ(groups.size(), 1u);
    EXPECT_EQ(groups[0].neighbours, 2);
    // The group keeps the best score, while place and size are means with halves rounded up: 101.5
    // becomes 102, 60.5 becomes 61, and (30 + 32) / 2 is 31.
    EXPECT_EQ(groups[0].score, 70);
    EXPECT_EQ(groups[0].view, frontalView(1));
    EXPECT_EQ(groups[0].x, 102);
    EXPECT_EQ(groups[0].y, 61);
    EXPECT_EQ(groups[0].width, 31);
    ASSERT_EQ(rest.size(), 2u);
    // The rest comes back in reverse order, so nothing may rely on the order of hits after
    // grouping.
    EXPECT_EQ(rest[0].x, 200);
    EXPECT_EQ(rest[1].view, 32);
}

TEST_F(Tracking, GroupsBecomeFacesOnceAndInOrder) {
    KfdSeq* const groups = engine->groups[0];
    engine->skinMask->width = 160;
    engine->skinMask->height = 120;
    std::fill_n(engine->skinMask->pixels, engine->skinMask->rowBytes * 120, uint8_t{1});
    add(groups, {50, 15, 20, 20, 40, 0, 2});
    // Five neighbours put this group first, although two others have higher scores.
    add(groups, {60, 15, 200, 100, 40, 0, 5});
    add(groups, {70, 15, 204, 102, 40, 0, 3});  // the face before, seen again
    add(groups, {80, 15, 210, 110, 15, 0, 3});  // its nose
    track();
    const KfdTrackList& t = *handle->tracks;
    ASSERT_EQ(t.count, 2);
    EXPECT_EQ(t.rects[0].left, 200);
    EXPECT_EQ(t.rects[0].right, 239);
    EXPECT_EQ(t.verified[0], 1);  // five windows need no confirmation
    EXPECT_EQ(t.verified[1], 0);
    // The mask has half the working size: (110, 60) is (220, 120) there, the middle of the
    // confirmed face. (20, 20) is the middle of the unconfirmed one, which stays open to the scan.
    EXPECT_EQ(planeOf(*engine->skinMask).at(110, 60), 0);
    EXPECT_EQ(planeOf(*engine->skinMask).at(20, 20), 1);

    // A better look at the unconfirmed face moves it; one at the confirmed face changes nothing.
    add(groups, {50, 15, 24, 22, 42, 0, 3});
    add(groups, {50, 15, 190, 90, 44, 0, 3});
    track();
    EXPECT_EQ(t.count, 2);
    EXPECT_EQ(t.rects[0].left, 200);
    EXPECT_EQ(t.rects[1].left, 24);

    // Two tracks are taken, so one of these three separate groups fits and two stay in the list.
    // That count also shows that the earlier rounds left nothing behind.
    for (const int x : {80, 120, 280}) add(groups, {50, 15, x, 190, 30, 0, 2});
    track();
    EXPECT_EQ(t.count, kMost);
    EXPECT_EQ(groups->elemCount, 2);  // no room
}

/// Behind the chin of a face that has just been seen again lies its neck; beyond its hair, somebody else may
/// be.
TEST_F(Tracking, ANeckIsNoFace) {
    // The face covers 130 to 189 by 90 to 149. In direction 1 the chin is below: a window 20 wide
    // around (160, 160) starts at 150, right behind it, and one around (160, 80) ends at 89, just
    // above the hair. Direction 2 has its chin to the right.
    const struct {
        int direction;
        KfdPoint neck, other;
    } cases[] = {{1, {160, 160}, {160, 80}}, {2, {200, 120}, {120, 120}}};
    KfdTrackList& t = *handle->tracks;
    for (const auto& c : cases) {
        engine->direction = c.direction;
        for (const bool neck : {true, false}) {
            t.count = t.present[0] = 1;
            t.verified[0] = 0;
            t.rects[0] = {130, 90, 189, 149};
            const KfdPoint at = neck ? c.neck : c.other;
            add(engine->groups[0], {50, frontalView(c.direction), 130, 90, 60, 0, 2});
            add(engine->groups[0], {50, frontalView(c.direction), at.x - 10, at.y - 10, 20, 0, 2});
            track();
            EXPECT_EQ(t.count, neck ? 1 : 2) << c.direction;
        }
    }
}

TEST_F(Tracking, GapsAreClosed) {
    KfdTrackList& t = *handle->tracks;
    t.count = 6;
    for (int i = 0; i < 6; ++i) {
        t.present[i] = i == 1 || i == 3 || i == 5;
        t.views[i] = i;
    }
    // Gaps are filled from the end, which changes the order: slot 0 takes 5, slot 2 takes 3, and
    // slot 1 stays.
    MoveTrackHist(&t, engine);
    ASSERT_EQ(t.count, 3);
    EXPECT_EQ(t.views[0], 5);
    EXPECT_EQ(t.views[1], 1);
    EXPECT_EQ(t.views[2], 3);
    EXPECT_EQ(t.present[3] + t.present[4] + t.present[5], 0);
}

TEST_F(Tracking, TwoHitsMakeAPair) {
    KfdSeq* const hits = engine->candidates;
    KfdFaceCandidate pair{};
    const auto next = [&](int x) {
        const KfdFaceCandidate hit{x, 16, x, 50, 29, 0, 1};
        push(*engine, hits, hit, nullptr);
        return FDGroupSeqElement(nullptr, hits, engine, &pair);
    };
    EXPECT_EQ(next(100), 0);
    EXPECT_EQ(next(130), 0);
    // 102 pairs with 100, not with 130; the pair gets the mean place 101 and the higher score 102.
    EXPECT_EQ(next(102), 1);
    EXPECT_EQ(pair.x, 101);
    EXPECT_EQ(pair.score, 102);
    EXPECT_EQ(next(103), 0);  // its partner is taken
    // Removes the paired hits and also 103, which lies where they were, and gives the remaining
    // hit its width as height.
    FDPurifyFaceSeqEle(nullptr, hits, engine->scratch);
    ASSERT_EQ(hits->elemCount, 1);
    EXPECT_EQ(all(hits)[0].x, 130);
    EXPECT_EQ(all(hits)[0].height, 29);

    add(engine->auxiliary[2], {1, 16, 7, 7, 20, 0, 1});
    CollectRemainRect(nullptr, engine);
    EXPECT_EQ(hits->elemCount, 2);
}

TEST_F(Tracking, APairBecomesAFaceAtOnce) {
    KfdSeq* const hits = engine->candidates;
    for (const int x : {100, 102}) {
        const KfdFaceCandidate hit{40, 16, x, 50, 30, 0, 1};
        push(*engine, hits, hit, nullptr);
        // The first hit only waits; the second completes a pair, whose mean 101 becomes a track
        // without a separate grouping step.
        FDGroupSeqEleandDataAssociation(nullptr, hits, engine->groups[0], engine->scratch, engine,
                                        handle->tracks, handle->result, nullptr, nullptr);
    }
    ASSERT_EQ(handle->tracks->count, 1);
    EXPECT_EQ(handle->tracks->rects[0].left, 101);
    EXPECT_EQ(handle->tracks->views[0], frontalView(1));
}

/// The scan doesn't look again where a face is, but it does beside it.
TEST_F(Tracking, APairHidesItsSkin) {
    // A face from 100 to 129 takes mask pixels 50 to 64, and 4 more are closed on both sides: from
    // 46 up to but not including 69. At the picture's edges the range is cut to 0 and 160.
    const struct {
        int x, from, to;  ///< in the mask, which has half the size
    } cases[] = {{100, 46, 69}, {0, 0, 19}, {300, 146, 160}};
    engine->skinMask->width = engine->workWidth / 2;
    engine->skinMask->height = engine->workHeight / 2;
    const Plane<uint8_t> skin = planeOf(*engine->skinMask);
    for (const auto& c : cases) {
        for (int y = 0; y < skin.height; ++y) std::fill_n(skin.row(y), skin.width, uint8_t{1});
        fpkf_kfClearSeq(engine->candidates);
        handle->tracks->count = 0;
        for (int i = 0; i < 2; ++i) {
            push(*engine, engine->candidates, {40, 16, c.x, 50, 30, 0, 1}, nullptr);
            FDGroupSeqEleandDataAssociation(nullptr, engine->candidates, engine->groups[0], engine->scratch,
                                            engine, handle->tracks, handle->result, nullptr, nullptr);
        }
        for (int x = 0; x < skin.width; ++x)
            EXPECT_EQ(skin.row(30)[x], x < c.from || x >= c.to) << c.x << ' ' << x;
    }
}

/// Two groups of windows, one of them on bare wall.
TEST_F(Tracking, WhatIsNoFaceAtASecondLookIsLetGo) {
    const test::Encoded picture(test::portrait(), TOV_GRAY8);
    const Plane<uint8_t> work = planeOf(*engine->workGray);
    for (int y = 0; y < 240; ++y)
        for (int x = 0; x < 320; ++x)
            work.at(x, y) = x < 100 && y < 100 ? picture.image.planes[0][y * 100 + x]
                                               : static_cast<uint8_t>(140 + (x * 7 + y * 5) % 11);
    KfdTrackList& t = *handle->tracks;
    t.count = 2;
    t.rects[0] = {200, 100, 243, 143};
    // This rectangle is centred on 50.5, close to the face at 51, while the one before lies on the
    // wall.
    t.rects[1] = {29, 29, 72, 72};
    for (int i = 0; i < 2; ++i) {
        t.views[i] = frontalView(1);
        t.present[i] = 1;
        t.verified[i] = 0;
    }
    FDVerifyNewTracks(nullptr, &t, engine);
    EXPECT_EQ(t.present[0], 0);
    EXPECT_EQ(t.rects[0].right, 0);
    EXPECT_EQ(t.present[1], 1);
    EXPECT_NEAR((t.rects[1].left + t.rects[1].right) / 2, test::kFaceCentre, 8);
}

TEST_F(Tracking, ASingleWindowHasToBeSure) {
    // The score has to exceed 100; reaching it is not enough.
    for (const int score : {100, 101}) {
        handle->tracks->count = 0;
        fpkf_kfClearSeq(engine->candidates);
        add(engine->candidates, {score, 16, 100, 60, 30, 0, 1});
        selectRemaining(*handle->tracks, *engine, nullptr);
        EXPECT_EQ(handle->tracks->count, score == 101) << score;
    }
}

/// With room for one face; the surest window of all shows only a part of the largest.
TEST_F(Tracking, HostsSayWhichFacesComeFirst) {
    engine->maxFaceNum = 1;
    // The window with score 180 lies inside the one at 230, so it is not the answer: by score, 150
    // at x = 20 wins. By place, the window around (160, 160) is nearest to the middle (160, 120),
    // and by size the one 60 wide wins.
    for (const auto& [priority, left] :
         {std::pair{KFD_BEST_FIRST, 20}, {KFD_CENTRE_FIRST, 140}, {KFD_LARGEST_FIRST, 230}}) {
        handle->tracks->count = handle->tracks->present[0] = 0;
        fpkf_kfClearSeq(engine->candidates);
        add(engine->candidates, {110, 16, 230, 100, 60, 0, 1});
        add(engine->candidates, {180, 16, 250, 120, 20, 0, 1});
        add(engine->candidates, {150, 16, 20, 30, 30, 0, 1});
        add(engine->candidates, {120, 16, 140, 140, 40, 0, 1});
        ASSERT_EQ(KFD_SetFaceOutPriority(handle, priority), TOV_OK);
        selectRemaining(*handle->tracks, *engine, nullptr);
        ASSERT_EQ(handle->tracks->count, 1);
        EXPECT_EQ(handle->tracks->rects[0].left, left);
    }
}

TEST_F(Tracking, OverlapsAreTold) {
    EXPECT_EQ(isOverlappedRect({0, 0}, {9, 9}, {20, 0}, {29, 9}), 0);
    EXPECT_EQ(isOverlappedRect({0, 0}, {9, 9}, {4, 0}, {13, 9}), 2);
    EXPECT_EQ(isOverlappedRect({0, 0}, {29, 29}, {4, 4}, {9, 9}), 3);
    // These two share no pixel and yet give 1, so a result other than 0 does not mean that they
    // touch.
    EXPECT_EQ(isOverlappedRect({0, 0}, {29, 29}, {40, 4}, {45, 9}), 1);
}

TEST_F(Tracking, ViewsBecomeDirections) {
    KfdTrackList& t = *handle->tracks;
    // Views advance by 16 from one direction to the next: 15, 31, 47 and 63 give codes 1 to 4.
    // Views that fit no direction give 0.
    const int32_t views[][2] = {{15, 1}, {18, 1}, {19, 5},  {20, 12}, {31, 2}, {35, 7},
                                {36, 6}, {47, 3}, {51, 11}, {52, 10}, {63, 4}, {67, 9},
                                {68, 8}, {72, 9}, {71, 8},  {25, 0},  {14, 0}, {90, 0}};
    for (const auto& [view, code] : views) {
        t.count = 1;
        t.rects[0] = {10, 20, 30, 60};
        t.views[0] = view;
        const KfdFaceResult& out = *fpkf_kfFDExpSmooth(handle->result, &t, engine);
        EXPECT_EQ(out.codes[0], code) << view;
        EXPECT_EQ(out.rects[0].bottom, code > 4 ? 60 : 50);  // faces of the four directions are square
    }
}

}  // namespace
}  // namespace tov
