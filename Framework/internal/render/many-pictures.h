#pragma once
#include "graph/node.h"

namespace VL {

// A program takes in as many pictures as it can, each with its edits. Where a sheet shows hundreds that were edited in
// different ways, no two programs would be alike, and the compiler would take longer than all else. So small pictures
// are edited by programs of their own, one for each kind of edits, and those that put the results together are alike.
// Without this, the first render of 300 edited photos takes 10 s for 2.8.
void edit_pictures_apart(Node* root);

}  // namespace VL
