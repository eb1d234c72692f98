// For classes that archive themselves: geometry as objects, and a reader that lets the usual values in.
#pragma once
#include "Basework/Array.h"
#include "Basework/Value.h"
#include "Lattix/GeometryCoding.h"

Ref<BWValue> valueWithPoint(LXPoint);
Ref<BWValue> valueWithRect(const LXRect&);
// Zero for a value of something else.
LXPoint pointFromValue(const Ref<BWValue>&);
LXRect rectFromValue(const Ref<BWValue>&);

// Six and four numbers, of single precision.
Ref<BWArray> VL_arrayWithAffineTransform(const LXAffineTransform&);
Ref<BWArray> VL_arrayWithRect(const LXRect&);
// The identity and the null rectangle for arrays of another length.
LXAffineTransform VL_affineTransform(const Ref<BWArray>&);
LXRect VL_rect(const Ref<BWArray>&);

// As bwUnarchivedObject, with these allowed beside the class: collections, plain values, vectors, images and filters.
Ref<BWObject> unarchiveObjectOfClassAllowCommon(const BWClass&, const Ref<BWData>& archive);
