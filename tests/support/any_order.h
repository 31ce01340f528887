// Plays calls in any order on one object, and compares every result with that of a new object, which has been
// told the same but has no other past:
//
//     AnyOrder<Handle> order([] { return std::shared_ptr<Handle>(make(), free); });
//     for (int i = 0; i < 60 && order.play(randomCall()); ++i) {}
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace tov::test {

struct Result {
    int32_t status = 0;
    std::vector<uint8_t> bytes;
    bool operator==(const Result&) const = default;
};

enum class Kind {
    setting,
    reset,    ///< forgets the depth
    depth,    ///< replaces the depth
    map,      ///< only its map
    loader,   ///< reads, and brings a depth with it if there is none; not when it fails
    step,     ///< goes on with the depth, for all that follow until another one replaces it
    picture,  ///< only reads
    nothing,  ///< changes no result
};

template <class Object>
class AnyOrder {
  public:
    struct Call {
        Kind kind;
        std::string name;
        std::function<Result(Object*)> run;
    };

    explicit AnyOrder(std::function<std::shared_ptr<Object>()> make)
        : make_(std::move(make)), used_(make_()) {}

    /// False once a result has shown a trace of the past.
    bool play(const Call& call) {
        const Result result = call.run(used_.get());
        story_ += call.name + (result.status ? " (" + std::to_string(result.status) + "), " : ", ");
        if (call.kind == Kind::nothing) return true;
        if (call.kind != Kind::setting && !isWhatANewOneGives(call, result)) return false;
        std::erase_if(past_, [&](const Call& c) { return replaces(call.kind, c.kind); });
        const auto isLoader = [](const Call& c) { return c.kind == Kind::loader; };
        const bool loadsNothing =
            isLoader(call) && (result.status != 0 || std::any_of(past_.begin(), past_.end(), isLoader));
        if (call.kind != Kind::picture && !loadsNothing) past_.push_back(call);
        return true;
    }

    /// Calls whose names begin so that have succeeded.
    int succeeded(const std::string& name) const {
        return static_cast<int>(std::count_if(successes_.begin(), successes_.end(),
                                              [&](const std::string& s) { return s.starts_with(name); }));
    }
    const std::string& story() const { return story_; }

  private:
    static bool replaces(Kind newer, Kind older) {
        const bool isDepth =
            older == Kind::depth || older == Kind::map || older == Kind::loader || older == Kind::step;
        if (newer == Kind::map) return older == Kind::map;
        return (newer == Kind::depth || newer == Kind::reset) && isDepth;
    }

    bool isWhatANewOneGives(const Call& call, const Result& result) {
        const std::shared_ptr<Object> fresh = make_();
        for (const Call& c : past_)
            if (c.kind == Kind::setting || (call.kind != Kind::depth && call.kind != Kind::reset))
                c.run(fresh.get());
        const Result expected = call.run(fresh.get());
        EXPECT_EQ(result.status, expected.status) << story_;
        EXPECT_TRUE(result.bytes == expected.bytes) << story_;
        if (result.status == 0) successes_.push_back(call.name);
        return result == expected;
    }

    std::function<std::shared_ptr<Object>()> make_;
    std::shared_ptr<Object> used_;
    std::vector<Call> past_;  ///< what still counts
    std::vector<std::string> successes_;
    std::string story_;
};

}  // namespace tov::test
