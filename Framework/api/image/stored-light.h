// Light that covers nothing, as flames, glows and histograms have it. The curves of colour spaces, which count by what
// colours cover, leave nothing of it, so an edited picture's is stored apart from its other pixels.
#pragma once
#include "Lattix/Image.h"
#include "Velorin/VLImage.h"

// What is left to be stored of the image, which is the image itself where there is no such light. Nil when that can't
// be rendered.
Ref<VLImage> encodeLight(BWCoder&, const Ref<VLImage>&, const LXRect& all);
// The image together with its light, if it has any.
bool hasStoredLight(const BWCoder&);
Ref<VLImage> withStoredLight(BWCoder&, const Ref<VLImage>&, const LXImageDescription&,
                             const Ref<BWDictionary>& options);
