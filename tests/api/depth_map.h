// The depth plane of stored depth.
#pragma once

#include "api/session.h"

namespace tov::test {

class DepthMap {
  public:
    explicit DepthMap(const std::vector<uint8_t>& stored) {
        int32_t size;
        int64_t owned;
        EXPECT_EQ(TOV_ZVKP_DecodeDepthmap(stored.data(), static_cast<int32_t>(stored.size()), &blob_, &size,
                                          &owned),
                  TOV_OK);
        EXPECT_GE(TOV_ZVKP_GetDepthmapPXFR(blob_, size, &image), 0);
        // The destructor may free the block only if the decoder handed it over; otherwise the
        // pointer is dropped here, and freeing null does nothing. Without this, memory that
        // belongs to someone else would be freed.
        if (!owned) blob_ = nullptr;
    }
    ~DepthMap() { std::free(blob_); }
    DepthMap(const DepthMap&) = delete;
    DepthMap& operator=(const DepthMap&) = delete;

    Image image{};

  private:
    uint8_t* blob_ = nullptr;
};

}  // namespace tov::test
