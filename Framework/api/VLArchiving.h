// Helpers for classes that archive themselves: geometry as objects, and a reader that allows the usual classes.
#pragma once
#include "Basework/Array.h"
#include "Basework/Value.h"
#include "Lattix/GeometryCoding.h"

Ref<BWValue> valueWithPoint(LXPoint);
Ref<BWValue> valueWithRect(const LXRect&);
// Return zeros if the value holds something else.
LXPoint pointFromValue(const Ref<BWValue>&);
LXRect rectFromValue(const Ref<BWValue>&);

// Return arrays of six and of four numbers, in single precision.
Ref<BWArray> VL_arrayWithAffineTransform(const LXAffineTransform&);
Ref<BWArray> VL_arrayWithRect(const LXRect&);
// Return the identity and the null rectangle for arrays of another length.
LXAffineTransform VL_affineTransform(const Ref<BWArray>&);
LXRect VL_rect(const Ref<BWArray>&);

// As bwUnarchivedObject, but also allows collections, plain values, vectors, images and filters.
Ref<BWObject> unarchiveObjectOfClassAllowCommon(const BWClass&, const Ref<BWData>& archive);
