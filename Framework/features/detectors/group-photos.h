#pragma once

// VLDetectorMinFeatureSize for features that need every face of a group.
inline constexpr double kSmallFaces = 0.01;
