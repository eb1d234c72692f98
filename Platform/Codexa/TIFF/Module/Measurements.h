// Samples that are numbers before they are colours: heights, densities, labels.
#pragma once
#include "Layout.h"
#include "Runs.h"

void makeFloat(const Run&, const Layout&, const Target&);
// Whole numbers without a sign can be a photograph's, whose white is the largest that there is. Labels stay far below
// it, and as they are.
bool isPhotograph(float largestSample, const Layout&);
// Once all pixels are there.
void scalePhotograph(const Layout&, const Target&);
void scaleAlpha(const Layout&, const Target&);
