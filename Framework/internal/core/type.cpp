#include "core/type.h"

#include <array>

namespace VL {

static constexpr auto names = [] {
  std::array<const char*, kTypeCount> table;
  table.fill("Unknown");
#define VL_TYPE(value, identifier, name) table[value] = name;
  VL_TYPES(VL_TYPE)
#undef VL_TYPE
  return table;
}();

const char* name_for_type(Type t) {
  const auto value = static_cast<uint32_t>(t);
  return names[value < kTypeCount ? value : static_cast<uint32_t>(Type::Unknown)];
}

bool is_any_TypeImage(Type t) { return t >= Type::AffineImage && t <= Type::TextureImage; }

bool is_any_TypeNode(Type t) { return t >= Type::AffineNode && t <= Type::ProgramNode; }

bool is_raster_TypeImage(Type t) {
  return t == Type::LXImage || t == Type::ProviderImage || t == Type::SurfaceImage || t == Type::TextureImage;
}

bool is_image_type(Type t) {
  return t == Type::LXNode || t == Type::ProviderNode || t == Type::SurfaceNode || t == Type::TextureNode;
}

}  // namespace VL
