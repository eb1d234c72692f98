// Names of the kinds of image files.
#pragma once
inline constexpr const char* kLXImageTypePNG = "public.png";
inline constexpr const char* kLXImageTypeJPEG = "public.jpeg";
inline constexpr const char* kLXImageTypeTIFF = "public.tiff";
inline constexpr const char* kLXImageTypeHEIC = "public.heic";
inline constexpr const char* kLXImageTypeOpenEXR = "public.openexr";
