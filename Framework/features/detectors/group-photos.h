#pragma once

// VLDetectorMinFeatureSize, for features to which every face of a group counts.
inline constexpr double kSmallFaces = 0.01;
