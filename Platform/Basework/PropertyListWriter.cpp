/*
 * Writes a tree as indented XML by recursion, appending to a single string. A fault doesn't
 * interrupt the recursion: the first reason is kept, and the caller checks it at the end and
 * discards the text. On success the string itself becomes the storage of the returned data,
 * without a copy.
 */
#include <algorithm>
#include <charconv>
#include <cmath>
#include <memory>

#include "Basework/Array.h"
#include "Basework/Formats/Base64.h"
#include "Basework/Formats/XML.h"
#include "Basework/PropertyList.h"

namespace {

class Writer {
 public:
  std::string out = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\">\n";
  std::string fault;

  // The root has depth 0, and each container writes its contents one deeper. The limit bounds the
  // recursion. An empty reference matches none of the casts and is reported as "nil".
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
    if (auto data = as<BWData>(value)) return writeData(*data, depth);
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
  // Both tags stay on the content's line, since added line breaks would become part of a string
  // when it is read back.
  void text(int depth, std::string_view element, std::string_view content) {
    out.append(depth, '\t');
    out += bwFormat("<%s>", element);
    if (!bwAppendXMLText(out, content)) return fail("a text holds a character that XML can't");
    out += bwFormat("</%s>\n", element);
  }
  // Images give very long texts. So their characters aren't checked, and memory is reserved for what follows, so that
  // they are seldom copied.
  void writeData(const BWData& data, int depth) {
    // Base64 turns 3 bytes into 4 characters, so half as much again leaves room to spare:
    // 3,000,000 bytes need 4,000,000 characters, and 4,500,000 are reserved.
    out.reserve(out.size() + data.length() / 2 * 3);
    out.append(depth, '\t');
    out += "<data>";
    bwAppendBase64(out, data);
    out += "</data>\n";
  }
  void writeNumber(const BWNumber& n, int depth) {
    // Comes first, so that booleans aren't written as numbers.
    if (n.kind() == BWNumber::Truth) return line(depth, n.boolValue() ? "<true/>" : "<false/>");
    if (!n.isFloating()) return text(depth, "integer", n.description());
    char digits[40];  // the shortest digits that read back as the same double
    text(depth, "real", {digits, std::to_chars(digits, digits + sizeof digits, n.doubleValue()).ptr});
  }
  void writeDictionary(const BWDictionary& d, int depth) {
    // Views and pointers into the dictionary, so sorting copies no keys and counts no references.
    // The order is by bytes: "Z" precedes "a", and "a10" precedes "a9".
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
  // The string moves to its final place before its address is taken, because a short string's
  // characters lie inside the object. The empty block below holds the shared pointer, which keeps
  // the bytes alive.
  const auto text = std::make_shared<const std::string>(std::move(writer.out));
  return BWData::withBytesNoCopy(text->data(), text->size(), [text] {});
}
