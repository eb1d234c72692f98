// Samples that are numbers before they are colours: heights, densities, labels.
#pragma once
#include "Layout.h"
#include "Runs.h"

void makeFloat(const Run&, const Layout&, const Target&);
// Once all pixels are there.
void scalePhotograph(const Layout&, const Target&);
void scaleAlpha(const Layout&, const Target&);
