// Most programs turn gray HEIF pictures into RGB and then have no use for a gray profile, or refuse the file. So these
// have one for RGB in which equal components look the same. For this layer.
#pragma once
#include "Basework/Data.h"

// Nil for profiles of another kind, and for those that are more than a curve.
Ref<BWData> LXProfileForRGB(const Ref<BWData>& ofGray);
Ref<BWData> LXProfileForGray(const Ref<BWData>& ofRGB);
