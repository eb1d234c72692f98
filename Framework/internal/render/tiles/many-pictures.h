#pragma once
#include "graph/node.h"

namespace VL {

// Stores small edited images in intermediates. Fusion puts as many images as possible into a program, each with its
// edits. On a sheet of hundreds of images with different edits no two programs would be alike, and compiling them would
// take longer than everything else. With intermediates there is one program for each kind of edit, and the programs
// that composite the results are alike. Without this, the first render of 300 edited photos takes 10 s instead of 2.8.
void edit_pictures_apart(Node* root);

}  // namespace VL
