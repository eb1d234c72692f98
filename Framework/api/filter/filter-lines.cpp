/*
 * Turns a filter into one line of text and reads such a line back. lineOf picks a notation for
 * each input by the kind of its value, and filterWithString tells the notations apart mostly by
 * their first character. Commas divide the entries and an equals sign divides key from value, so
 * both directions share one table of escapes: a separator left plain inside a value would split
 * it. One value that can't be written gives up the whole line, while an entry with an unknown key
 * is skipped in reading.
 */
#include "Velorin/filter/filter-lines.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "Basework/Formats/XML.h"
#include "Basework/PropertyList.h"
#include "Velorin/VLTypedFilter.h"
#include "Velorin/VLVector.h"
#include "Velorin/filter/filter-attributes.h"
#include "Velorin/filter/system-filters.h"
#include "core/log.h"

// The enabled state is not an input, so it has an entry of its own. It is written for disabled
// filters only; a line without it leaves the state of the new filter alone.
static constexpr std::string_view kEnabled = "__enabled";

bool isSerializable(const BWClass& c) {
  const auto categories = classCategoriesForClass(&c);
  return std::ranges::find(categories, kVLCategoryXMPSerializable) != categories.end();
}

// Texts are in double quotes. Those that contain separators are in single quotes, with the separators escaped.
static constexpr std::pair<char, std::string_view> kEscapes[] = {{'%', "%25"}, {',', "%2C"}, {'=', "%3D"}};

// Each character is looked up once, so the percent sign of an added escape is not escaped again:
// a,b% becomes a%2Cb%25.
static std::string withEscapes(std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    const auto found = std::ranges::find(kEscapes, c, &std::pair<char, std::string_view>::first);
    if (found == std::end(kEscapes))
      escaped += c;
    else
      escaped += found->second;
  }
  return escaped;
}

static std::string quoted(std::string_view text) {
  // The reader accepts double quotes only around at least one character, so an empty text is
  // written as two single quotes. A percent sign alone needs no escape here, because the reader
  // leaves text in double quotes as it is.
  if (!text.empty() && text.find_first_of(",=") == text.npos) return "\"" + std::string(text) + "\"";
  return "'" + withEscapes(text) + "'";
}

static std::string withoutEscapes(std::string_view text) {
  std::string plain;
  while (!text.empty()) {
    // Works from left to right and doesn't look at its own result again, so %252C gives %2C and
    // not a comma. A percent sign that begins none of the three escapes is kept.
    const auto found = std::ranges::find_if(kEscapes, [&](const auto& e) { return text.starts_with(e.second); });
    const bool escaped = found != std::end(kEscapes);
    plain += escaped ? found->first : text.front();
    text.remove_prefix(escaped ? found->second.size() : 1);
  }
  return plain;
}

Ref<BWString> lineOf(const VLFilter& f) {
  std::string text = f.isa().name;
  for (const auto& key : f.inputKeys()) {
    // The image is not part of the line, so a filter that was read back still needs one.
    if (key == kVLInputImageKey) continue;
    const auto value = f.valueForKey(key);
    const auto string = as<BWString>(value);
    // Stays null for values that aren't lists and for lists that can't be converted; the latter
    // end in the error branch below.
    const auto list = value && value->isKindOf<BWArray>() ? bwDataFromPropertyList(value) : nullptr;
    text += "," + std::string(shortInputKey(key)) + "=";
    if (!value) {
      text += "nil";
    } else if (value->isKindOf<BWNumber>() || value->isKindOf<VLVector>()) {
      text += value->description();
    } else if (BWAffineTransform::Struct m;
               key == kVLInputTransformKey && BWAffineTransform::fromObject(value.get(), m)) {
      // The order of these six numbers is part of the format. The reader turns a vector back into
      // a transform for this key only.
      text += VLVector::vectorWithValues({m.m11, m.m12, m.m21, m.m22, m.tX, m.tY})->description();
    } else if (string && !bwIsXMLText(*string)) {
      vl_logger_api().log(
          BWLog::Error, "VLFilter %{public}@ cannot be serialized because %{public}@ holds a character that XML can't.",
          f.name(), key);
      return nullptr;
    } else if (string) {
      text += quoted(string->str());
    } else if (list) {
      // Lists have no quotes. The reader knows them by the "<" with which their text begins, and
      // undoes the escapes before parsing.
      text += withEscapes(list->text());
    } else {
      vl_logger_api().log(BWLog::Error,
                          "VLFilter %{public}@ cannot be serialized because %{public}@ value is a %{public}@. Only "
                          "BWString, BWNumber and VLVector is supported at this time.",
                          f.name(), key, value->isa().name);
      return nullptr;
    }
  }
  // The version is written under its full key, because the reader compares it without shortening.
  if (const auto version = as<BWNumber>(f.valueForUndefinedKey(kVLInputVersionKey)))
    text += "," + std::string(kVLInputVersionKey) + "=" + version->description();
  if (!f.isEnabled()) text += "," + std::string(kEnabled) + "=0";
  return BWString::box(text);
}

Ref<BWString> VLFilter::_serializedXMPString() const {
  return !isNil() && isSerializable(isa()) ? lineOf(*this) : nullptr;
}

static std::string_view upTo(std::string_view& text, char separator) {
  // Cuts off the part before the separator and drops both from the text: EV=0.5 cut at "=" returns
  // EV and leaves 0.5. Without a separator the part is the whole text, and the minimum keeps the
  // removal from running past the end.
  const auto part = text.substr(0, text.find(separator));
  text.remove_prefix(std::min(part.size() + 1, text.size()));
  return part;
}

static Ref<BWArray> listOf(const std::string& propertyList) {
  // The result is null if the property list holds something other than an array.
  return as<BWArray>(
      bwPropertyListFromData({reinterpret_cast<const uint8_t*>(propertyList.data()), propertyList.size()}));
}

// Kernels take floats. Numbers beyond their range would make infinite pixels or NaN.
static bool isHeldByFloats(double v) { return std::fabs(v) <= std::numeric_limits<float>::max(); }
// One number out of range refuses the whole vector. NaN is refused too, since it compares false
// with everything.
static bool isHeldByFloats(const VLVector& v) {
  for (size_t i = 0; i < v.count(); i++)
    if (!isHeldByFloats(v.valueAtIndex(i))) return false;
  return true;
}

// The text comes from a file, so it may only make filters that are meant to be stored like this.
Ref<VLFilter> VLFilter::filterWithString(std::string_view text) {
  const std::string_view name = upTo(text, ',');
  // The name is checked before filterWithName is called. Names in kReadFirst pass even if their
  // class lacks the category.
  const BWClass* c = filterClassNamed(name);
  if (!c || (!isSerializable(*c) && std::ranges::find(kReadFirst, name) == std::end(kReadFirst))) return nullptr;
  auto filter = filterWithName(name);
  while (!text.empty()) {
    std::string_view value = upTo(text, ',');
    const auto& keys = filter->inputKeys();
    const std::string_view given = upTo(value, '=');
    if (const auto version = bwIntegerFromText(value); version && given == kVLInputVersionKey)
      filter->setValue(version, kVLInputVersionKey);
    if (given == kEnabled) filter->setEnabled(value != "0");
    // Keys are compared without their "input", so EV finds inputEV. A value with a further "=" is
    // skipped, because the writer would have escaped it.
    const auto found = std::ranges::find(keys, given, shortInputKey);
    if (value.empty() || value.find('=') != value.npos || found == keys.end()) continue;
    const std::string& key = *found;
    const auto vector = value.size() > 2 && value.front() == '[' ? VLVector::vectorWithString(value) : nullptr;
    if (!isHeldByFloats(*vector)) continue;
    if (value == "nil")
      filter->setValue(nullptr, key);
    else if (vector && key == kVLInputTransformKey)
      filter->setValue(VLObjectFromTransform(vector->LXAffineTransformValue()), key);
    else if (vector)
      filter->setValue(vector, key);
    else if (value.size() > 2 && value.front() == '"')
      filter->setValue(value.substr(1, value.size() - 2), key);
    else if (value.size() > 1 && value.front() == '\'')
      filter->setValue(withoutEscapes(value.substr(1, value.size() - 2)), key);
    else if (value.front() == '<')
      filter->setValue(listOf(withoutEscapes(value)), key);
    else if (const auto integer = bwIntegerFromText(value))
      filter->setValue(integer, key);
    else if (const double number = bwDoubleFromText(value); isHeldByFloats(number))
      filter->setValue(number, key);
  }
  // Inputs that the line doesn't name, or whose entries were skipped, keep what filterWithName
  // gave them.
  return filter;
}
