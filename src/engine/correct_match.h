// The "SDRF" stage: corrects levels and weights where matching is known to err, around people above all.
#pragma once

#include "engine/match_stage.h"
#include "engine/person_stages.h"
#include "engine/subject/face_list.h"
#include "engine/subject/region_analysis.h"

namespace tov {

struct MatchCorrections {
    RegionFlags found;
    ImageMat subjectLabels;  ///< SubjectLabel of each pixel
};

/// `people` are turned as the images are. Waits for the person's mask.
Status correctMatch(TovZvkContext& context, const SubjectLists& people, PersonStages& person, int degree,
                    MatchingStageOutput& matched, MatchCorrections& corrections);

}  // namespace tov
