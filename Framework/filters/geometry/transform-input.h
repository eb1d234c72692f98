// Reads inputs that hold a transform, in any of the forms that applications pass.
#pragma once
#include <optional>

#include "Basework/AffineTransform.h"
#include "Lattix/Geometry.h"
#include "Velorin/VLFilter.h"

// The identity for nil. Nothing, and a message in the log, for an object that is no transform.
std::optional<LXAffineTransform> transformOf(const VLFilter&, const Ref<BWObject>&);
// Attributes for "inputTransform" whose default scales down on the desktop, and is the identity elsewhere.
Ref<BWDictionary> identityOffTheDesktop();
