/*
 * Translates between repair dictionaries and the short text fields in which they are stored. Two
 * tables, one for each form, list which keys make up a field and in what order; writing and
 * reading both walk the same table, so they can't disagree about the layout. A field's numbers are
 * joined by spaces into one text. The corners of a hull vary in number and are therefore handled
 * apart from the table, and when reading only after it. A field that is absent reads as zeros, one
 * that is too short makes the whole repair unreadable.
 */
#include "redeye/corrections/stored-fields.h"

#include <ranges>
#include <span>

#include "Basework/Array.h"
#include "redeye/bitmap/complaint.h"
#include "redeye/bitmap/rounding.h"

namespace VL::RedEye {
namespace {

struct Key {
  std::string name;
  size_t arrayOf = 0;  // the length of an array; 0 for a single number
  bool isInteger = false;

  // Not explicit, so that the tables can list single numbers as plain names.
  Key(const char* number) : name(number) {}
  Key(std::string array, size_t count, bool whole = false) : name(std::move(array)), arrayOf(count), isInteger(whole) {}
};
Key integer(const char* name) { return {name, 0, true}; }

// For "left" the keys are leftPoly0 to leftPoly7, each a point of two numbers, so the field holds
// 16.
std::vector<Key> polygon(const std::string& side) {
  std::vector<Key> keys;
  for (int i = 0; i < 8; i++) keys.emplace_back(side + "Poly" + std::to_string(i), 2);
  return keys;
}

// The order of the keys is the order of the numbers in the stored text. Moving a key would give
// existing files another meaning.
struct Field {
  const char* name;
  const char* within;  // the nested dictionary that has the keys; null for the repair itself
  std::vector<Key> keys;
  // Leaves the field out when its value is 0. Reading restores the 0, as absent fields count as
  // zeros.
  bool omitsZero = false;
};
using Fields = std::vector<Field>;

// There is one more field, "hb": x and y of each point of "hullBody".
const Fields& hullFields() {
  // Built at the first call and deliberately not destroyed, so it stays usable while the program
  // exits.
  static const Fields& fields = *new Fields{
      {"cfr", "context", {Key("faceRect", 4)}},
      {"cle", "context", {Key("leftEye", 2)}},
      {"clp", "context", polygon("left")},
      {"clr", "context", {Key("leftRect", 4)}},
      {"clm", "context", {Key("leftDistMatrix", 4)}},
      {"cre", "context", {Key("rightEye", 2)}},
      {"crp", "context", polygon("right")},
      {"crr", "context", {Key("rightRect", 4)}},
      {"crm", "context", {Key("rightDistMatrix", 4)}},
      {"hin", "convexHull", {"counterClockwise", "maxPoints", "nPoints"}},
      {"g", nullptr, {"px", "py", integer("ioffx"), integer("ioffy"), "xf", "yf"}},
      {"ec", nullptr, {"xPosition", "hue", "saturation", "luminance"}},
      {"sk",
       nullptr,
       {"skinval", "avgLuminance", "minLuminance", "maxLuminance", "darkPercent", "clipPercent", "variance",
        integer("nNonZero")}},
      {"sg", "settings", {"IOD", integer("faceIndex"), integer("side"), "scale", integer("height")}},
      {"sp",
       "settings",
       {"alignmentTolerance", "capture", "connectThreshold", "downsampleOversizeX", "downsampleOversizeY",
        integer("downsampleType"), integer("gradientChannel"), integer("edgeFindingChannel"), "minMagnitude",
        "regressionRadius"}},
      {"st", "settings", {Key("transform", 6)}},
  };
  return fields;
}

const Fields& pointFields() {
  static const Fields& fields = *new Fields{
      {"p", nullptr, {"pointX", "pointY", "size"}},
      {"ps", nullptr, {"pupilShadeLow", "pupilShadeMedium", "pupilShadeHigh", "pupilShadeAverage"}},
      {"iod", nullptr, {"interocularDistance"}},
      {"s", nullptr, {Key("snappedX"), Key("snappedY")}},
      {"b", nullptr, {"bitmaskX", "bitmaskY", "bitmaskThreshold"}},
      {"cr", nullptr, {"cornealReflectionX", "cornealReflectionY", "cornealReflectionThreshold"}},
      {"ep", nullptr, {"existingPupilLow", "existingPupilMedium", "existingPupilHigh", "existingPupilAverage"}},
      {"asl", nullptr, {"averageSkinLuminance"}},
      {"sr",
       nullptr,
       {"searchRectangleMinimumY", "searchRectangleMaximumY", "searchRectangleMinimumX", "searchRectangleMaximumX"}},
      {"rr",
       nullptr,
       {"repairRectangleMinimumY", "repairRectangleMaximumY", "repairRectangleMinimumX", "repairRectangleMaximumX"}},
      {"fc", nullptr, {"forceCase"}, true},
      {"psa", nullptr, {"pupilShadeAlignment"}, true},
      {"fec", nullptr, {"finalEyeCase"}, true},
  };
  return fields;
}

const Fields& fieldsOfForm(RepairForm form) { return form == RepairForm::Hull ? hullFields() : pointFields(); }

// Null if the repair doesn't have the nested dictionary yet, which readField uses to tell when to
// make it.
Ref<BWDictionary> ownerOf(const Field& field, const Ref<BWDictionary>& repair) {
  return field.within ? as<BWDictionary>((*repair)[field.within]) : repair;
}

// Functions that write fields.

void append(std::string& text, const Ref<BWObject>& number) {
  if (!text.empty()) text += ' ';
  // A missing number still takes its place as 0; otherwise all numbers after it would move to the
  // wrong keys.
  text += number ? number->description() : "0";
}

void append(std::string& text, const Ref<BWObject>& array, size_t count) {
  for (size_t i = 0; i < count; i++) append(text, (*as<BWArray>(array))[i]);
}

std::string textOfHull(const BWDictionary& hull) {
  const Ref<BWArray> body = as<BWArray>(hull["hullBody"]);
  std::string text;
  // The count is "nPoints", not the length of the array. Two points (1, 2) and (3, 4) become "1 2
  // 3 4".
  for (int i = 0; i < hull["nPoints"]->intValue(); i++) append(text, (*body)[size_t(i)], 2);
  return text;
}

// Functions that read fields.

// A field of one value comes as a number, one of several as a text.
std::vector<double> numbersOf(const Ref<BWObject>& field) {
  const Ref<BWString> text = as<BWString>(field);
  if (!text) return {field->doubleValue()};
  std::vector<double> numbers;
  // Splits at each single space, just as append joins.
  for (const auto piece : std::views::split(text->str(), ' '))
    numbers.push_back(bwDoubleFromText(std::string_view(piece.begin(), piece.end())));
  return numbers;
}

Ref<BWArray> floatsOf(std::span<const double> numbers) {
  const auto array = make<BWArray>();
  for (const double number : numbers) array->push_back(float(number));
  return array;
}

bool readField(const Field& field, const Ref<BWObject>& stored, const Ref<BWDictionary>& repair) {
  size_t count = 0;
  // A single number has an arrayOf of 0 but takes one place, hence the maximum. The field "sg" has
  // five single numbers and needs 5, "cfr" has one array and needs 4.
  for (const Key& key : field.keys) count += std::max<size_t>(key.arrayOf, 1);
  const std::vector<double> numbers = stored ? numbersOf(stored) : std::vector<double>(count);
  // Too few numbers are refused before anything is read through the pointer below. Surplus ones
  // are ignored.
  if (numbers.size() < count) return false;

  // Several fields share a nested dictionary, such as "context", so it is made for the first of
  // them and filled further by the rest.
  if (!ownerOf(field, repair)) repair->set(field.within, make<BWDictionary>());
  const Ref<BWDictionary> owner = ownerOf(field, repair);
  const double* next = numbers.data();
  for (const Key& key : field.keys) {
    if (key.arrayOf)
      owner->set(key.name, floatsOf({next, key.arrayOf}));
    else
      owner->set(key.name, key.isInteger ? Any(truncateToInt(*next)) : Any(float(*next)));
    next += std::max<size_t>(key.arrayOf, 1);
  }
  return true;
}

bool readHull(const Ref<BWObject>& stored, const Ref<BWDictionary>& repair) {
  const std::vector<double> numbers = numbersOf(stored);
  // An odd count would leave the last point without its y.
  if (numbers.size() % 2) return false;
  const auto body = make<BWArray>();
  for (size_t i = 0; i < numbers.size(); i += 2) body->push_back(floatsOf({&numbers[i], 2}));
  // Relies on the table having been read before, since its field "hin" creates "convexHull".
  as<BWDictionary>((*repair)["convexHull"])->set("hullBody", body);
  // The centre is repeated under the names of the point form, which is why formOfRepair must look
  // for the hull first.
  repair->set("pointX", (*repair)["px"]);
  repair->set("pointY", (*repair)["py"]);
  return true;
}

}  // namespace

Ref<BWDictionary> fieldsOfRepair(RepairForm form, const Ref<BWDictionary>& repair, const Ref<BWDictionary>& complete) {
  const auto fields = make<BWDictionary>();
  for (const Field& field : fieldsOfForm(form)) {
    std::string text;
    for (const Key& key : field.keys) {
      // The repair's own value is preferred; the engine's completed version only fills gaps.
      Ref<BWObject> value = (*ownerOf(field, repair))[key.name];
      if (!value) value = (*ownerOf(field, complete))[key.name];
      key.arrayOf ? append(text, value, key.arrayOf) : append(text, value);
    }
    if (!field.omitsZero || bwDoubleFromText(text) != 0) fields->set(field.name, text);
  }
  // The points come from the repair as it was given, not from the completed one.
  if (form == RepairForm::Hull) fields->set("hb", textOfHull(*as<BWDictionary>((*repair)["convexHull"])));
  return fields;
}

Ref<BWDictionary> repairOfFields(const BWDictionary& fields) {
  const Ref<BWObject> hull = fields["hb"];
  // The points of a hull mark the hull form and "p" the point form. With neither, the form can't
  // be told, and the structure is refused with a log entry.
  if (!hull && !fields["p"]) {
    complain("red-eye repair dictionary is of unknown type");
    return nullptr;
  }
  const auto repair = make<BWDictionary>();
  for (const Field& field : fieldsOfForm(hull ? RepairForm::Hull : RepairForm::Point))
    if (!readField(field, fields[field.name], repair)) return nullptr;
  // The hull comes last because it adds to what the table has produced. If it can't be read, the
  // repair is dropped as a whole.
  return !hull || readHull(hull, repair) ? repair : nullptr;
}

}  // namespace VL::RedEye
