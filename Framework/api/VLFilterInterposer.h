#pragma once
#include "Velorin/VLFilter.h"

// Lets a debugging tool change what filters of a class make, wherever they are used. Off unless the environment has
// VL_ENABLE_FILTER_INTERPOSING=1, and then the calls answer nil and change nothing.
//
// Each answers the settings of the filter that was put in, which may be changed later. The same class may have several
// filters before and after it; they run in the order in which they were added. At most 90 classes can be changed.
class VLFilterInterposer {
 public:
  using Settings = Ref<BWDictionary>;
  static Settings filterNameAppend(std::string_view className, std::string_view appended,
                                   const Ref<BWDictionary>& arguments = nullptr);
  // Runs on one of the filter's images, whose place the result takes for that output.
  static Settings filterNamePrepend(std::string_view className, std::string_view prepended, std::string_view imageName,
                                    const Ref<BWDictionary>& arguments = nullptr);
  // Gets the filter's inputs, what it made as "inputOutputImage", and the filter itself as "originalObject". Other keys
  // that it lacks are read from and written to that filter.
  static Settings filterNameReplacement(std::string_view className, std::string_view replacement,
                                        const Ref<BWDictionary>& arguments = nullptr);
  static void addFilterToSkip(std::string_view className);  // its output is its "inputImage"

  static Ref<VLImage> outputOf(VLFilter&);  // for VLFilter::outputImage
};

// Returns a copy of the replacement that stands in for the interposed filter, as filterNameReplacement() uses it.
Ref<VLFilter> metaFilterForFilter(const Ref<VLFilter>& replacement, const Ref<VLFilter>& interposed);
