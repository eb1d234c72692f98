// Parts of a picture that its XMP marks, such as faces and the focus. For this layer.
#pragma once
#include <functional>

#include "Codexa/Metadata.h"

// The "Regions" of ImageProperties.h; nil when there is none with a whole area.
Ref<BWDictionary> LXRegionsOfMetadata(const Ref<LXImageMetadata>&);

// Regions, by any standard, of a picture that lay as the orientation says, and is upright now. It was so many times as
// wide as high.
Ref<LXImageMetadataTag> LXRegionsMadeUpright(const Ref<LXImageMetadataTag>&, int orientation, double aspect);
// Those that are told in pixels of a picture of this size hold for no other until they are shares of it.
Ref<LXImageMetadataTag> LXRegionsInShares(const Ref<LXImageMetadataTag>&, size_t width, size_t height);
// The size of the picture that they lie on, where nobody changed it since the list before: that was turned as the
// orientation says, and then made so many times as wide and high.
Ref<LXImageMetadataTag> LXRegionsOfPicture(const Ref<LXImageMetadataTag>&, const Ref<LXImageMetadataTag>& before,
                                           int orientation, double across, double down);
// Changes those of a list whose places stood in the list before it already, and leaves out what becomes nil.
Ref<LXImageMetadataTag> LXRegionsWithOldOnes(
    const Ref<LXImageMetadataTag>&, const Ref<LXImageMetadataTag>& before,
    const std::function<Ref<LXImageMetadataTag>(const Ref<LXImageMetadataTag>&)>&);
