/*
 * Turns Lensfun's calibration data for a shot's camera and lens into a table of factors by
 * distance from the image's centre. lensCorrection finds the camera, lets findLens choose a lens
 * by name or focal lengths, and then samples Lensfun's modifier from the centre to a corner. The
 * table is empty if there is no match or nothing to correct. One mutex guards the database that
 * all calls share.
 */
#include "Lenses.h"

#include <lensfun.h>

#include <algorithm>
#include <cmath>
#include <mutex>

namespace {

// Takes over one of Lensfun's lists, which end with null.
template <class T>
std::vector<const T*> listOf(const T** found) {
  std::vector<const T*> list;
  for (const T** at = found; at && *at; at++) list.push_back(*at);
  // This frees only the array; what its entries point to still belongs to the database.
  lf_free(found);
  return list;
}

// A wrong lens is worse than none. If only the focal lengths are known, a lens is used if no other has them, or
// no other of the camera's maker.
const lfLens* findLens(const lfDatabase& database, const lfCamera& camera, const LensHints& hints) {
  std::vector<const lfLens*> lenses;
  if (!hints.name.empty()) {
    lenses = listOf(database.FindLenses(&camera, nullptr, hints.name.c_str()));
    return lenses.empty() ? nullptr : lenses[0];
  }
  for (const lfLens* const* at = database.GetLenses(); at && *at; at++) {
    const lfLens& lens = **at;
    bool fits = false;
    for (char** mount = lens.Mounts; mount && *mount; mount++) fits |= std::string_view(*mount) == camera.Mount;
    // A calibration from a smaller sensor wouldn't reach this camera's corners. For a camera
    // factor of 1.5 the limit is 1.56, so 1.53 fits and 1.6 doesn't.
    if (fits && lens.MinFocal == hints.shortest && lens.MaxFocal == hints.longest &&
        lens.CropFactor <= camera.CropFactor * 1.04f)
      lenses.push_back(&lens);
  }
  const auto isOneModel = [&] {
    return std::ranges::all_of(lenses, [&](auto* l) { return std::string_view(l->Model) == lenses[0]->Model; });
  };
  if (!isOneModel()) std::erase_if(lenses, [&](auto* l) { return std::string_view(l->Maker) != camera.Maker; });
  return !lenses.empty() && isOneModel() ? lenses[0] : nullptr;
}

}  // namespace

codexa::RadialTable lensCorrection(const codexa::RAWShot& shot, const LensHints& hints) {
  if (!(shot.focalLength > 0) || shot.crop.width < 2 || shot.crop.height < 2) return {};
  static std::mutex searching;  // Lensfun's search writes scores into the database
  const std::lock_guard guard(searching);
  // Loaded once, under the lock, and never deleted, so pointers into it stay valid.
  static const lfDatabase* const database = [] {
    auto* loaded = new lfDatabase;
    loaded->Load();
    return loaded;
  }();
  const auto cameras = listOf(database->FindCamerasExt(shot.make.c_str(), shot.model.c_str()));
  const lfLens* lens = cameras.empty() ? nullptr : findLens(*database, *cameras[0], hints);
  if (!lens) return {};

  constexpr float kFarAway = 1000;
  const int width = static_cast<int>(shot.crop.width), height = static_cast<int>(shot.crop.height);
  lfModifier modifier(lens, cameras[0]->CropFactor, width, height);
  const int wanted = LF_MODIFY_DISTORTION | LF_MODIFY_TCA | (shot.aperture > 0 ? LF_MODIFY_VIGNETTING : 0);
  if (!modifier.Initialize(lens, LF_PF_F32, static_cast<float>(shot.focalLength), static_cast<float>(shot.aperture),
                           kFarAway, 1, lens->Type, wanted, false))
    return {};

  const float centerX = static_cast<float>(width - 1) / 2, centerY = static_cast<float>(height - 1) / 2;
  codexa::RadialTable table(codexa::kRadialSteps + 1, {1, 1, 1, 1});
  for (size_t step = 1; step < table.size(); step++) {
    const float share = static_cast<float>(step) / codexa::kRadialSteps;
    // A share of 1 ends at the last pixel: for a width of 6000, the centre is 2999.5 and x becomes
    // 5999.
    const float x = centerX * (1 + share), y = centerY * (1 + share);
    alignas(16) float places[8], light[4] = {1, 1, 1, 1};
    // Red, green and blue each get a source position of their own. A ratio of 1.02 means that the
    // colour comes from 2% farther out.
    if (modifier.ApplySubpixelGeometryDistortion(x, y, 1, 1, places))
      for (size_t c = 0; c < 3; c++)
        table[step][c] =
            std::hypot(places[2 * c] - centerX, places[2 * c + 1] - centerY) / std::hypot(x - centerX, y - centerY);
    if (modifier.ApplyColorModification(light, x, y, 1, 1, LF_CR_3(RED, GREEN, BLUE), 0)) table[step][3] = light[1];
  }
  // At the centre both distances are 0 and have no ratio, so the nearest step's values serve
  // there.
  table[0] = table[1];
  return table;
}
