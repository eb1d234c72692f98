// Inputs that hold a transform, in any of the forms that clients give.
#pragma once
#include <optional>

#include "Basework/AffineTransform.h"
#include "Lattix/Geometry.h"
#include "Velorin/VLFilter.h"

// The identity for nil. Nothing, and a message in the log, for an object that is no transform.
std::optional<LXAffineTransform> transformOf(const VLFilter&, const Ref<BWObject>&);
// Attributes of "inputTransform" whose default is a reduction on the desktop only.
Ref<BWDictionary> identityOffTheDesktop();
