#pragma once
#include "Velorin/VLFilter.h"

// Lets a debugging tool change the output of all filters of a class. Only with VL_ENABLE_FILTER_INTERPOSING=1 in the
// environment; otherwise these functions do nothing and return nil.
//
// Each function returns the settings of the inserted filter, which can still be changed. A class can have several
// filters before and after it; they run in the order in which they were added. At most 90 classes can be changed.
class VLFilterInterposer {
 public:
  using Settings = Ref<BWDictionary>;
  static Settings filterNameAppend(std::string_view className, std::string_view appended,
                                   const Ref<BWDictionary>& arguments = nullptr);
  // The inserted filter runs first, on one of the filter's input images, and its result replaces that image.
  static Settings filterNamePrepend(std::string_view className, std::string_view prepended, std::string_view imageName,
                                    const Ref<BWDictionary>& arguments = nullptr);
  // The replacement gets the filter's inputs, the filter's result as "inputOutputImage", and the filter itself as
  // "originalObject". Other keys that it lacks are read from and written to that filter.
  static Settings filterNameReplacement(std::string_view className, std::string_view replacement,
                                        const Ref<BWDictionary>& arguments = nullptr);
  static void addFilterToSkip(std::string_view className);  // the filter then returns its "inputImage"

  static Ref<VLImage> outputOf(VLFilter&);  // used by VLFilter::outputImage
};

// Returns a copy of the replacement that stands in for the interposed filter, as filterNameReplacement() uses it.
Ref<VLFilter> metaFilterForFilter(const Ref<VLFilter>& replacement, const Ref<VLFilter>& interposed);
