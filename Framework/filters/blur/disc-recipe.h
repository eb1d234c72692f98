// How to convolve with a disc in a few passes. A square box comes first; copies of it and of smaller boxes, at last
// single pixels, are then added or taken away around it until the sum is the disc, pixel for pixel.
#pragma once
#include <optional>
#include <vector>

#include "Lattix/Geometry.h"

struct DiscRecipe {
  // A position with its three rotations by 90° about the middle and, if there are eight, their mirror images. Positions
  // between pixels sample the pixels around them.
  struct Group {
    LXPoint place;
    int count;      // the number of positions, 4 or 8
    double weight;  // the weight of each position
  };
  // The sum so far times `kept`, plus one or two groups read from a box. Each sum is a mean: its weights add up to 1.
  struct Addition {
    int level;  // the box is 3^level pixels wide
    double kept;
    Group first;
    std::optional<Group> second;  // a second group, always of eight positions
  };

  int halvings = 0;            // how often the picture is halved before all else; the result is enlarged again
  std::vector<double> matrix;  // the 3 × 3, 5 × 5 or 7 × 7 weights of a small disc, which needs nothing else
  int boxLevel = 0;            // the level of the box with which the sum begins
  std::vector<Addition> additions;
};

// The radius is above 0. Beyond `ringThreshold` times the radius the disc is brighter by `ringAmount`, which is not
// negative. Each pixel is sampled at 5 × 5 points, which `softness` spreads: over the pixel itself for 1.
DiscRecipe makeRecipe(float radius, float ringAmount, float ringThreshold, float softness);
