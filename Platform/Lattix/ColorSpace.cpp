/*
 * Creates colour spaces, compares them, and turns them into ICC profiles and property lists and
 * back. A space is a thin object around a Definition, which is filled in before the object exists
 * and is const from then on; the ICC profile alone may be added later, on the first request. The
 * creators check the numbers they are given and return null for unusable ones. A stored name or a
 * matching profile leads back to the shared object of a named space, which matters because
 * isEqual() knows named spaces by identity. The getters at the end accept null.
 */
#include "Lattix/ColorSpace.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "Basework/Array.h"
#include "Basework/Log.h"
#include "Lattix/Color/NamedSpaces.h"
#include "Lattix/Color/Profile.h"
#include "Lattix/Color/ToneCurve.h"

BW_CLASS_IMPLEMENT(LXColorSpace, BWObject)

using Space = const Ref<LXColorSpace>&;
using Definition = LXColorSpaceDefinition;

// Even a space made without arguments has a definition, so definition_ isn't null here.
LXColorSpace::LXColorSpace() : definition_(std::make_unique<const Definition>()) {}
LXColorSpace::LXColorSpace(std::unique_ptr<const Definition> d) : definition_(std::move(d)) {}
LXColorSpace::~LXColorSpace() = default;

// NaN fails the comparison and is refused along with infinity and anything from a million up.
static bool finite(std::span<const double> values) {
  return std::all_of(values.begin(), values.end(), [](double v) { return std::fabs(v) < 1e6; });
}
static bool usableWhite(const std::array<double, 3>& white) {
  return finite(white) && white[0] > 0 && white[1] > 0 && white[2] > 0;
}

template <class Change>
static Ref<LXColorSpace> makeSpace(LXColorSpaceType type, LXColorSpaceModel model, size_t components, Change change) {
  // The definition can be changed only until it is handed over, so `change` has to set everything
  // that differs from the defaults.
  auto d = std::make_unique<Definition>();
  d->type = type;
  d->model = model;
  d->components = components;
  change(*d);
  return make<LXColorSpace>(std::move(d));
}

// Device spaces are shared objects, and are displayed like sRGB.
static Ref<LXColorSpace> makeDevice(LXColorSpaceType type, LXColorSpaceModel model, size_t components) {
  return makeSpace(type, model, components, [&](Definition& d) {
    // CMYK gets no curves or matrix from sRGB, as these describe one or three components of light.
    if (model == kLXColorSpaceModelCMYK) return;
    const Definition& srgb = LXColorSpaceCreateWithName(kLXColorSpaceSRGB)->definition();
    d.decode = srgb.decode;
    d.toXYZ = srgb.toXYZ;
    d.luminance = srgb.luminance;
  });
}

Ref<LXColorSpace> LXColorSpaceCreateDeviceGray() {
  // The reference is allocated and never freed, so the space outlives static destruction at exit.
  // The initialization runs once, even if several threads come here first.
  static const auto& space =
      *new Ref<LXColorSpace>(makeDevice(LXColorSpaceType::DeviceGray, kLXColorSpaceModelMonochrome, 1));
  return space;
}
Ref<LXColorSpace> LXColorSpaceCreateDeviceRGB() {
  static const auto& space = *new Ref<LXColorSpace>(makeDevice(LXColorSpaceType::DeviceRGB, kLXColorSpaceModelRGB, 3));
  return space;
}
Ref<LXColorSpace> LXColorSpaceCreateDeviceCMYK() {
  static const auto& space =
      *new Ref<LXColorSpace>(makeDevice(LXColorSpaceType::DeviceCMYK, kLXColorSpaceModelCMYK, 4));
  return space;
}

Ref<LXColorSpace> LXColorSpaceCreateCalibratedGray(const LXCalibratedGrayData& data) {
  // The gamma is tested for being inside the range and the result negated, because NaN would pass
  // a test for being outside.
  if (!usableWhite(data.whitePoint) || !finite(data.blackPoint) || !(data.gamma > 0.01 && data.gamma < 100))
    return nullptr;
  return makeSpace(LXColorSpaceType::CalibratedGray, kLXColorSpaceModelMonochrome, 1, [&](Definition& d) {
    d.numbers = data;
    d.decode.fill(lxPowerCurve(data.gamma));
    // The white and black points are kept in `numbers` but don't enter the matrix, which is that
    // of linear gray.
    d.toXYZ = LXColorSpaceCreateWithName(kLXColorSpaceLinearGray)->definition().toXYZ;
  });
}

Ref<LXColorSpace> LXColorSpaceCreateCalibratedRGB(const LXCalibratedRGBData& data) {
  const auto& m = data.matrix;
  // The data lists X, Y and Z of red, then of green, then of blue. Here each of these triples
  // becomes a column, so the first row is m[0], m[3], m[6].
  const LXMatrix3 columns{m[0], m[3], m[6], m[1], m[4], m[7], m[2], m[5], m[8]};
  LXMatrix3 inverse;
  // The inverse is computed just as a test: it fails for primaries that lie on one line, and has
  // huge values if they nearly do.
  if (!usableWhite(data.whitePoint) || !finite(data.blackPoint) || !finite(m) || !LXMatrix3Invert(columns, inverse) ||
      !finite(inverse))
    return nullptr;
  for (double gamma : data.gamma)
    if (!(gamma > 0.01 && gamma < 100)) return nullptr;
  return makeSpace(LXColorSpaceType::CalibratedRGB, kLXColorSpaceModelRGB, 3, [&](Definition& d) {
    d.numbers = data;
    // Channels with the gamma of red share its curve object. Gammas of 2.2, 2.2 and 1.8 make two
    // curves: one for red and green, and one for blue.
    for (int i = 0; i < 3; i++)
      d.decode[i] = i && data.gamma[i] == data.gamma[0] ? d.decode[0] : lxPowerCurve(data.gamma[i]);
    d.toXYZ = LXMatrix3Multiply(LXAdaptationToD50(data.whitePoint), columns);
    LXMatrix3Whiten(d.toXYZ);
    // These are the Y values of the primaries as given, before the adaptation to D50.
    d.luminance = {m[1], m[4], m[7]};
  });
}

Ref<LXColorSpace> LXColorSpaceCreateLab(const LXLabData& data) {
  if (!usableWhite(data.whitePoint) || !finite(data.blackPoint) || !finite(data.range)) return nullptr;
  // The range holds minimum and maximum of a, then of b; neither may be empty or reversed.
  if (!(data.range[0] < data.range[1] && data.range[2] < data.range[3])) return nullptr;
  return makeSpace(LXColorSpaceType::Lab, kLXColorSpaceModelLab, 3, [&](Definition& d) { d.numbers = data; });
}

Ref<LXColorSpace> LXColorSpaceCreateIndexed(Space base, size_t last, std::span<const uint8_t> table) {
  // `last` is the highest index, so the table needs last + 1 entries: 255 with an RGB base takes
  // 768 bytes. It is limited before 1 is added, so the sum can't overflow. An indexed base is
  // refused, which keeps the nesting at one level.
  if (!base || base->definition().type == LXColorSpaceType::Indexed || last > 255 ||
      table.size() < (last + 1) * base->definition().components)
    return nullptr;
  return makeSpace(LXColorSpaceType::Indexed, kLXColorSpaceModelIndexed, 1, [&](Definition& d) {
    d.base = base;
    // Copies what the indexes can reach and leaves out surplus bytes at the end of the table.
    d.colorTable.assign(table.begin(), table.begin() + (last + 1) * base->definition().components);
  });
}

// Caches the colour spaces of ICC profiles, since frames and files come with the same few profiles, and reading one
// takes longer than rendering many images.
namespace {
class RecentProfiles {
 public:
  Ref<LXColorSpace> find(const BWData& profile) {
    const std::lock_guard guard(lock_);
    // Compares whole profiles one after the other, which is acceptable because add() keeps the
    // list short.
    const auto found = std::ranges::find_if(spaces_, [&](const Entry& e) { return e.profile->isEqual(profile); });
    if (found == spaces_.end()) return nullptr;
    // Moves the entry found to the front and those before it back by one: a hit at position 3 goes
    // to 0, and 0 to 2 become 1 to 3.
    std::rotate(spaces_.begin(), found, found + 1);
    return spaces_.front().space;
  }
  void add(Ref<BWData> profile, Ref<LXColorSpace> space) {
    constexpr size_t kMost = 32;
    // Declared before the guard and therefore destroyed after it, so that the evicted profile and
    // space are released without holding the lock.
    Entry oldest;
    const std::lock_guard guard(lock_);
    // The last entry is the one unused for longest, since find() and add() both put theirs in
    // front. With profiles of up to 64 KiB, 32 entries keep at most 2 MiB of copied profile data.
    if (spaces_.size() == kMost) oldest = std::move(spaces_.back()), spaces_.pop_back();
    spaces_.insert(spaces_.begin(), {std::move(profile), std::move(space)});
  }

 private:
  struct Entry {
    Ref<BWData> profile;
    Ref<LXColorSpace> space;
  };
  std::mutex lock_;
  std::vector<Entry> spaces_;  // most recently used first
};
}  // namespace

static Ref<LXColorSpace> spaceOfProfile(const Ref<BWData>& profile) {
  auto d = lxDefinitionFromProfile(profile);
  if (!d) return nullptr;
  // A profile that was written from a named space becomes that space again. PQ and HLG profiles of older versions
  // differ, so those are compared by their codes.
  for (auto& named : lxNamedSpaces()) {
    if (d->description != named.description) continue;
    auto space = LXColorSpaceCreateWithName(named.name);
    const bool sameSignal = d->transfer != LXTransfer::Curve && d->code == space->definition().code;
    // Without a matching signal the bytes must be identical. A profile that merely has the
    // description of a named space remains a space of its own.
    if (sameSignal || bwEqual(LXColorSpaceCopyICCData(space).get(), profile.get())) return space;
  }
  return make<LXColorSpace>(std::move(d));
}

// Works in three tiers by size: a profile over 8 MiB is refused, one over 64 KiB is read anew on
// each call, and a smaller one is looked up in the cache first.
Ref<LXColorSpace> LXColorSpaceCreateWithICCData(const Ref<BWData>& profile) {
  // Each file that is written in the space contains the profile, and a small PNG file can have one of many megabytes.
  constexpr size_t kLargest = 8 << 20;
  constexpr size_t kLargestKept = 64 << 10;  // larger ones are profiles of printers with big tables
  static auto& recent = *new RecentProfiles;
  if (profile->length() > kLargest) {
    BWLog("org.velorin", "color")
        .log(BWLog::Error, "An ICC profile of %zu bytes is too large, and isn't used.", profile->length());
    return nullptr;
  }
  if (!profile || profile->length() > kLargestKept) return spaceOfProfile(profile);
  if (auto known = recent.find(*profile)) return known;
  // A copy, so that the cache doesn't keep a whole file in memory.
  const auto own = BWData::withBytes(profile->bytes(), profile->length());
  // Reading happens outside the cache's lock, so other threads aren't held up. Two threads that
  // miss the same profile at once may both add it; find() then returns the entry nearer the front.
  auto space = spaceOfProfile(own);
  // Failures aren't remembered, so an unreadable profile is read again the next time.
  if (space) recent.add(own, space);
  return space;
}

Ref<LXColorSpace> LXColorSpaceCreateExtendedLinearized(Space space) {
  // Needs a curve to replace and a matrix to keep, so spaces without decode curves, such as device
  // CMYK, give null.
  if (!space || !space->definition().decode[0] || space->definition().hasTables[false]) return nullptr;
  const Definition& from = space->definition();
  for (auto& named : lxNamedSpaces()) {
    // Looks for a ready-made space first: extended, of the same model, and with lxLinearCurve as
    // its curve, which is compared as a function pointer.
    if (!named.extended || named.curve != lxLinearCurve || named.model != from.model) continue;
    auto linear = LXColorSpaceCreateWithName(named.name);
    // Any gray space matches the linear gray one. For the others the matrices must be exactly
    // equal, without a tolerance.
    if (from.isGray() || linear->definition().toXYZ == from.toXYZ) return linear;
  }
  // No named space has these primaries, so one is made with the source's matrix and luminance and
  // with linear curves. Its profile is written when LXColorSpaceCopyICCData() first needs it.
  return makeSpace(LXColorSpaceType::ICC, from.model, from.components, [&](Definition& d) {
    d.description = "Extended linear " + from.description;
    d.extended = true;
    d.decode.fill(lxLinearCurve());
    d.toXYZ = from.toXYZ;
    d.luminance = from.luminance;
  });
}

Ref<LXColorSpace> LXColorSpaceCreateWithCurveOf(Space space, LXColorSpaceModel model) {
  // The second curve represents the whole space, which is green for RGB. Gray spaces made here
  // fill all three entries, so it exists for them too.
  if (!space || !space->definition().decode[1]) return nullptr;
  const bool isGray = model == kLXColorSpaceModelMonochrome;
  const auto usual = LXColorSpaceCreateWithName(isGray ? kLXColorSpaceLinearGray : kLXColorSpaceSRGB);
  const auto made = makeSpace(LXColorSpaceType::ICC, model, isGray ? 1 : 3, [&](Definition& d) {
    // The description has to be carried over, because spaceOfProfile() compares it before anything
    // else when it looks for a named space.
    d.description = LXColorSpaceCopyICCProfileDescription(space);
    d.decode.fill(space->definition().decode[1]);
    d.toXYZ = usual->definition().toXYZ;
    d.luminance = usual->definition().luminance;
  });
  return LXColorSpaceCreateWithICCData(LXColorSpaceCopyICCData(made));  // this may return a named space
}

// The parameters as one list, for storing and comparing.
static std::vector<double> numbersOf(const Definition& d) {
  // The order of the numbers is the stored format, and fromList() reads them by position: 7 for
  // calibrated gray, 18 for calibrated RGB and 10 for Lab. A change here must be made there as
  // well.
  std::vector<double> all;
  const auto add = [&](std::span<const double> v) { all.insert(all.end(), v.begin(), v.end()); };
  if (auto* g = std::get_if<LXCalibratedGrayData>(&d.numbers))
    add(g->whitePoint), add(g->blackPoint), all.push_back(g->gamma);
  if (auto* c = std::get_if<LXCalibratedRGBData>(&d.numbers))
    add(c->whitePoint), add(c->blackPoint), add(c->gamma), add(c->matrix);
  if (auto* l = std::get_if<LXLabData>(&d.numbers)) add(l->whitePoint), add(l->blackPoint), add(l->range);
  return all;
}

Ref<BWObject> LXColorSpaceCopyPropertyList(Space space) {
  if (!space) return nullptr;
  const Definition& d = space->definition();
  // The name comes before the profile, so that reading the list gives the shared object again and
  // no profile has to be written.
  if (!d.name.empty()) return BWString::box(d.name);
  if (auto profile = LXColorSpaceCopyICCData(space)) return profile;
  // The type is stored as its number, so the values of LXColorSpaceType can't be renumbered
  // without misreading stored lists. A device space consists of this number alone.
  auto list = BWArray::of(static_cast<int>(d.type));
  for (double v : numbersOf(d)) list->push_back(v);
  if (d.type == LXColorSpaceType::Indexed) {
    // The base is stored in any of the forms this function returns: a name, a profile or a list.
    // It is item 1 and the table item 2, where fromList() expects them.
    list->push_back(LXColorSpaceCopyPropertyList(d.base));
    list->push_back(BWData::withBytes(d.colorTable.data(), d.colorTable.size()));
  }
  return list;
}

static Ref<LXColorSpace> fromList(const BWArray& list) {
  std::vector<double> v;
  // Item 0 is the type, so the numbers start at 1. Reading stops at 18, the most that a type
  // needs.
  for (size_t i = 1; i < list.count() && v.size() < 18; i++) v.push_back(list[i]->doubleValue());
  // Copies without checking bounds, so each case compares v.size() with its exact count first.
  const auto take = [&]<size_t n>(std::array<double, n>& to, size_t from) { std::copy_n(&v[from], n, to.begin()); };
  const auto type = static_cast<LXColorSpaceType>(list[0]->intValue());
  switch (type) {
    case LXColorSpaceType::DeviceGray: return LXColorSpaceCreateDeviceGray();
    case LXColorSpaceType::DeviceRGB: return LXColorSpaceCreateDeviceRGB();
    case LXColorSpaceType::DeviceCMYK: return LXColorSpaceCreateDeviceCMYK();
    case LXColorSpaceType::CalibratedGray: {
      if (v.size() != 7) return nullptr;
      LXCalibratedGrayData g;
      take(g.whitePoint, 0), take(g.blackPoint, 3), g.gamma = v[6];
      // The numbers come from outside, and go through the public creators so that their limits
      // apply here too.
      return LXColorSpaceCreateCalibratedGray(g);
    }
    case LXColorSpaceType::CalibratedRGB: {
      if (v.size() != 18) return nullptr;
      LXCalibratedRGBData c;
      take(c.whitePoint, 0), take(c.blackPoint, 3), take(c.gamma, 6), take(c.matrix, 9);
      return LXColorSpaceCreateCalibratedRGB(c);
    }
    case LXColorSpaceType::Lab: {
      if (v.size() != 10) return nullptr;
      LXLabData l;
      take(l.whitePoint, 0), take(l.blackPoint, 3), take(l.range, 6);
      return LXColorSpaceCreateLab(l);
    }
    case LXColorSpaceType::Indexed: {
      const auto table = as<BWData>(list[2]);
      // An indexed base would be refused anyway. Checking it here prevents deep recursion by a hostile list.
      const auto* base = bwCast<BWArray>(list[1].get());
      if (!table || (base && (*base)[0]->intValue() == static_cast<int>(type))) return nullptr;
      const auto space = LXColorSpaceCreateWithPropertyList(list[1]);
      const size_t components = space ? space->definition().components : 0;
      // An incomplete last entry is dropped: 10 bytes with an RGB base make 3 entries, and the
      // last index is 2. A count of 0 gives null, and one above 256 is refused by
      // LXColorSpaceCreateIndexed().
      const size_t count = components ? table->length() / components : 0;
      return count ? LXColorSpaceCreateIndexed(space, count - 1, *table) : nullptr;
    }
    default: return nullptr;
  }
}

// Accepts the three forms that LXColorSpaceCopyPropertyList() writes, told apart by their class.
// An empty array or another class gives null.
Ref<LXColorSpace> LXColorSpaceCreateWithPropertyList(const Ref<BWObject>& list) {
  if (auto name = as<BWString>(list)) return LXColorSpaceCreateWithName(name->str());
  if (auto profile = as<BWData>(list)) return LXColorSpaceCreateWithICCData(profile);
  if (auto array = as<BWArray>(list); array && array->count()) return fromList(*array);
  return nullptr;
}

LXColorSpaceType LXColorSpaceGetType(Space s) { return s ? s->definition().type : static_cast<LXColorSpaceType>(-1); }
LXColorSpaceModel LXColorSpaceGetModel(Space s) { return s ? s->definition().model : kLXColorSpaceModelUnknown; }
size_t LXColorSpaceGetNumberOfComponents(Space s) { return s ? s->definition().components : 0; }
std::string_view LXColorSpaceGetName(Space s) { return s ? s->definition().name : std::string_view(); }

Ref<BWData> LXColorSpaceCopyICCData(Space s) {
  if (!s || s->definition().type != LXColorSpaceType::ICC) return nullptr;
  const Definition& d = s->definition();
  // The profile is written at most once, and threads that ask meanwhile wait for it. If writing
  // fails, null is the lasting answer, as the block doesn't run again. A space that already has
  // its profile keeps those bytes.
  std::call_once(d.profileOnce, [&] {
    if (!d.profile) d.profile = lxProfileFromDefinition(d);
  });
  return d.profile;
}

Ref<BWData> LXColorSpaceCopyEquivalentICCData(Space s) {
  const LXColorSpaceType type = LXColorSpaceGetType(s);
  const bool calibrated = type == LXColorSpaceType::CalibratedGray || type == LXColorSpaceType::CalibratedRGB;
  // The profile of a calibrated space is made anew on each call and isn't stored in the space,
  // which keeps its own type and numbers. A null space has the type -1 and so takes the second
  // branch, which returns null.
  return calibrated ? lxProfileFromDefinition(s->definition()) : LXColorSpaceCopyICCData(s);
}

std::string LXColorSpaceCopyICCProfileDescription(Space s) { return s ? s->definition().description : std::string(); }

template <class T>
static const T* numbersAs(Space s) {
  // The pointer leads into the space's definition, so it is valid only as long as the space. It is
  // null if the space holds numbers of another kind.
  return s ? std::get_if<T>(&s->definition().numbers) : nullptr;
}
const LXCalibratedGrayData* LXColorSpaceGetCalibratedGrayData(Space s) { return numbersAs<LXCalibratedGrayData>(s); }
const LXCalibratedRGBData* LXColorSpaceGetCalibratedRGBData(Space s) { return numbersAs<LXCalibratedRGBData>(s); }
const LXLabData* LXColorSpaceGetLabData(Space s) { return numbersAs<LXLabData>(s); }

Ref<LXColorSpace> LXColorSpaceGetBaseColorSpace(Space s) { return s ? s->definition().base : nullptr; }
std::span<const uint8_t> LXColorSpaceGetColorTable(Space s) {
  // A view of the space's own table, which the caller must not use after the space is gone.
  return s ? std::span<const uint8_t>(s->definition().colorTable) : std::span<const uint8_t>();
}

bool LXColorSpaceEqualToColorSpace(Space a, Space b) { return bwEqual(a.get(), b.get()); }

bool LXColorSpace::isEqual(const BWObject& other) const {
  if (this == &other) return true;
  const auto* space = bwCast<LXColorSpace>(&other);
  if (!space) return false;
  const Definition &a = definition(), &b = space->definition();
  // Named and device spaces are shared objects, so two different ones can't be equal.
  if (a.type != b.type || !a.name.empty() || !b.name.empty() || a.extended != b.extended) return false;
  if (a.type == LXColorSpaceType::ICC) {
    // The copying function takes a Ref to a space that isn't const, hence the casts. Comparing may
    // write both profiles, if nobody has asked for them before.
    const Ref<LXColorSpace> self(const_cast<LXColorSpace*>(this)), them(const_cast<LXColorSpace*>(space));
    return bwEqual(LXColorSpaceCopyICCData(self).get(), LXColorSpaceCopyICCData(them).get());
  }
  // Numbers are compared exactly. The base may lead to another call of isEqual(), but no deeper,
  // since an indexed space can't be a base.
  return numbersOf(a) == numbersOf(b) && bwEqual(a.base.get(), b.base.get()) && a.colorTable == b.colorTable;
}

uint64_t LXColorSpace::hash() const {
  const Definition& d = definition();
  // Uses what is at hand and doesn't write a profile. Calibrated spaces get no description of
  // their own here, so those of one type share a hash, and isEqual() has to tell them apart.
  return std::hash<std::string_view>{}(d.description) * 31 + static_cast<uint64_t>(d.type);
}

std::string LXColorSpace::description() const {
  const Definition& d = definition();
  return bwFormat("<LXColorSpace %p (%s)>", this, d.name.empty() ? std::string_view(d.description) : d.name);
}

bool LXColorSpaceSupportsOutput(Space s) { return s && s->definition().isWritable(); }
bool LXColorSpaceIsPQBased(Space s) { return s && s->definition().transfer == LXTransfer::PQ; }
bool LXColorSpaceIsHLGBased(Space s) { return s && s->definition().transfer == LXTransfer::HLG; }
// Goes by the transfer alone. An extended space with an ordinary curve gives false here, although
// LXColorSpaceUsesExtendedRange() gives true for it.
bool LXColorSpaceIsHDR(Space s) { return s && s->definition().transfer != LXTransfer::Curve; }
bool LXColorSpaceUsesExtendedRange(Space s) { return s && s->definition().extended; }
bool LXColorSpaceContainsFlexGTCInfo(Space) { return false; }
