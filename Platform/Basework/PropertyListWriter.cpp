#include <algorithm>
#include <charconv>
#include <cmath>

#include "Basework/Array.h"
#include "Basework/Base64.h"
#include "Basework/PropertyList.h"

namespace {

// The length of the well-formed UTF-8 character that XML can hold at the start of the text; 0 when there is none.
size_t characterLength(std::string_view s) {
  const auto at = [&](size_t i) { return i < s.size() ? static_cast<uint8_t>(s[i]) : 0u; };
  const uint32_t first = at(0);
  if (first < 0x80) return first >= 0x20 || first == '\t' || first == '\n' || first == '\r' ? 1 : 0;
  const size_t length = first >= 0xf0 ? 4 : first >= 0xe0 ? 3 : 2;
  uint32_t code = first & (0xff >> (length + 1));
  for (size_t i = 1; i < length; i++) {
    if ((at(i) & 0xc0) != 0x80) return 0;
    code = code << 6 | (at(i) & 0x3f);
  }
  static constexpr uint32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
  const bool valid = first >= 0xc0 && first < 0xf8 && code >= smallest[length] && code < 0x110000 &&
                     (code < 0xd800 || code > 0xdfff) && (code & ~1u) != 0xfffe;
  return valid ? length : 0;
}

class Writer {
 public:
  std::string out = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\">\n";
  std::string fault;

  void write(const Ref<BWObject>& value, int depth) {
    if (depth > kBWPropertyListDepth) return fail("nested too deeply");
    if (auto d = as<BWDictionary>(value)) return writeDictionary(*d, depth);
    if (auto a = as<BWArray>(value)) {
      line(depth, "<array>");
      for (auto& item : *a) write(item, depth + 1);
      return line(depth, "</array>");
    }
    if (auto s = as<BWString>(value)) return text(depth, "string", *s);
    if (auto n = as<BWNumber>(value)) return writeNumber(*n, depth);
    if (auto data = as<BWData>(value)) return text(depth, "data", bwBase64(*data));
    fail(bwFormat("%s has no place in a property list", value ? value->isa().name : "nil"));
  }

 private:
  void fail(std::string why) {
    if (fault.empty()) fault = std::move(why);
  }
  void line(int depth, std::string_view content) {
    out.append(depth, '\t');
    out += content;
    out += '\n';
  }
  void text(int depth, std::string_view element, std::string_view content) {
    out.append(depth, '\t');
    out += bwFormat("<%s>", element);
    while (!content.empty()) {
      const size_t length = characterLength(content);
      if (!length) return fail("a text holds a character that XML can't");
      switch (content[0]) {
        case '&':
          out += "&amp;";
          break;
        case '<':
          out += "&lt;";
          break;
        case '>':
          out += "&gt;";
          break;
        case '\r':
          out += "&#13;";
          break;
        default:
          out += content.substr(0, length);
      }
      content.remove_prefix(length);
    }
    out += bwFormat("</%s>\n", element);
  }
  void writeNumber(const BWNumber& n, int depth) {
    if (n.kind() == BWNumber::Bool) return line(depth, n.boolValue() ? "<true/>" : "<false/>");
    if (!n.isFloating()) return text(depth, "integer", n.description());
    char digits[40];  // the shortest that read back as the same double
    text(depth, "real", {digits, std::to_chars(digits, digits + sizeof digits, n.doubleValue()).ptr});
  }
  void writeDictionary(const BWDictionary& d, int depth) {
    std::vector<std::pair<std::string_view, const Ref<BWObject>*>> entries;
    for (auto& [key, value] : d) entries.emplace_back(key, &value);
    std::sort(entries.begin(), entries.end());
    line(depth, "<dict>");
    for (auto& [key, value] : entries) {
      text(depth + 1, "key", key);
      write(*value, depth + 1);
    }
    line(depth, "</dict>");
  }
};

}  // namespace

Ref<BWData> bwDataFromPropertyList(const Ref<BWObject>& tree, Ref<BWError>* error) {
  Writer writer;
  writer.write(tree, 0);
  if (!writer.fault.empty()) {
    BWError::set(error, kBWPropertyListErrorDomain, 2, writer.fault);
    return nullptr;
  }
  writer.out += "</plist>\n";
  return BWData::withBytes(writer.out.data(), writer.out.size());
}
