// Parts of a picture that its XMP marks, such as faces and the focus. Internal to Codexa.
#pragma once
#include <functional>

#include "Codexa/Metadata.h"

// Returns the "Regions" of ImageProperties.h; nil if no region has a complete area.
Ref<BWDictionary> LXRegionsOfMetadata(const Ref<LXImageMetadata>&);

// Converts regions, in the form of any standard, for an image to which this orientation was applied. `aspect` is its
// width divided by its height before that.
Ref<LXImageMetadataTag> LXRegionsMadeUpright(const Ref<LXImageMetadataTag>&, int orientation, double aspect);
// Converts regions in pixels to relative coordinates, so that they fit after scaling. The size is that of the
// image in which they were marked.
Ref<LXImageMetadataTag> LXRegionsInShares(const Ref<LXImageMetadataTag>&, size_t width, size_t height);
// Updates the image size in a list of regions, after the orientation was applied and the image then scaled by `across`
// and `down`. A size that differs from the one in `before` was set since, and stays.
Ref<LXImageMetadataTag> LXRegionsOfPicture(const Ref<LXImageMetadataTag>&, const Ref<LXImageMetadataTag>& before,
                                           int orientation, double across, double down);
// Replaces the regions whose areas are also in `before` by what the function returns; nil removes them.
Ref<LXImageMetadataTag> LXRegionsWithOldOnes(
    const Ref<LXImageMetadataTag>&, const Ref<LXImageMetadataTag>& before,
    const std::function<Ref<LXImageMetadataTag>(const Ref<LXImageMetadataTag>&)>&);
