#pragma once

namespace VL::Enhance {

// The domain of the user's defaults in which straightening and cropping are tuned for all programs.
inline constexpr const char* kPhotoPreferences = "org.velorin.photos";

}  // namespace VL::Enhance
