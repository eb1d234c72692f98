// Catalogues of photos keep keywords a second time, with the albums above them: "Places|Garden". For this layer.
#pragma once
#include <set>

#include "Codexa/Metadata.h"

// Finds what the photo's own list told before and doesn't tell now, and leaves it out of such a copy, which becomes nil
// when nothing else is in it. Whatever else it is given comes back as it is.
class LXRemovedKeywords {
 public:
  LXRemovedKeywords(const Ref<LXImageMetadata>& before, const Ref<LXImageMetadata>& now);
  Ref<LXImageMetadataTag> leftOutOf(const Ref<LXImageMetadataTag>&) const;

 private:
  Ref<LXImageMetadata> before_;
  std::set<std::string> keywords_;
};
