/*
 * Turns XML into a tree of objects in one pass, driven by Expat's callbacks. Opening tags push
 * containers onto a stack or mark the start of a leaf, character data gathers in one shared
 * buffer, and closing tags convert that buffer or pop the finished container. Each finished value
 * goes into the container now on top, or becomes the result if the stack is empty. The first fault
 * stops the parser and becomes the error's text. A reader serves for one document.
 */
#include <expat.h>

#include <charconv>
#include <cmath>
#include <memory>

#include "Basework/Array.h"
#include "Basework/Formats/Base64.h"
#include "Basework/PropertyList.h"

namespace {

// The number must fill the whole text and fit T, so "12x", an empty text and an overflow all give
// nil.
template <class T>
Ref<BWNumber> whole(std::string_view text) {
  T value = 0;
  const auto r = std::from_chars(text.data(), text.data() + text.size(), value);
  return r.ec == std::errc() && r.ptr == text.data() + text.size() ? BWNumber::box(value) : nullptr;
}

// Builds the tree from the parser's events.
class Reader {
 public:
  Reader() : parser_(XML_ParserCreate("UTF-8"), &XML_ParserFree) {
    XML_SetUserData(parser_.get(), this);
    XML_SetElementHandler(
        parser_.get(), [](void* self, const char* name, const char**) { static_cast<Reader*>(self)->start(name); },
        [](void* self, const char* name) { static_cast<Reader*>(self)->end(name); });
    // Expat may deliver one text in several pieces, so they are appended.
    XML_SetCharacterDataHandler(parser_.get(), [](void* self, const char* text, int length) {
      static_cast<Reader*>(self)->text_.append(text, length);
    });
    // Property lists need no entities or default attributes, with which a small file could expand to a huge one.
    XML_SetStartDoctypeDeclHandler(parser_.get(), [](void* self, const char*, const char*, const char*, int hasMore) {
      if (hasMore) static_cast<Reader*>(self)->fail("declarations in the document type");
    });
  }

  Ref<BWObject> read(std::span<const uint8_t> xml, Ref<BWError>* error) {
    text_.reserve(xml.size());  // no text is longer; otherwise that of a large image would be copied each time it grows
    size_t done = 0;
    bool good = true;
    while (good) {
      // XML_Parse() takes an int as length, so the input goes in pieces of 1 MiB: 2.5 MiB take
      // three calls. Empty input still gets one call, marked as the last, which lets Expat report
      // the lack of an element.
      const size_t count = std::min<size_t>(xml.size() - done, 1 << 20);
      const bool last = done + count == xml.size();
      good = XML_Parse(parser_.get(), reinterpret_cast<const char*>(xml.data()) + done, static_cast<int>(count),
                       last) != XML_STATUS_ERROR;
      done += count;
      if (last) break;
    }
    if (good && result_) return result_;
    // The reader's own fault comes first, because Expat would merely report that parsing was
    // aborted.
    const std::string why = !fault_.empty() ? fault_
                            : good          ? "nothing in it"
                                            : XML_ErrorString(XML_GetErrorCode(parser_.get()));
    BWError::set(error, kBWPropertyListErrorDomain, 1,
                 bwFormat("Damaged property list, line %d: %s", XML_GetCurrentLineNumber(parser_.get()), why));
    return nullptr;
  }

 private:
  // A container whose end tag hasn't come yet. In a dictionary, `key` waits for its value while
  // `hasKey` is true.
  struct Level {
    Ref<BWObject> container;
    std::string key;
    bool hasKey = false;
  };

  void fail(std::string why) {
    if (fault_.empty()) fault_ = std::move(why);
    XML_StopParser(parser_.get(), XML_FALSE);
  }

  void start(std::string_view name) {
    // Drops the white space between elements, too.
    text_.clear();
    if (inLeaf_) return fail("an element inside a text");
    if (name == "plist" && levels_.empty() && !result_) return;
    if (name == "dict" || name == "array") {
      if (levels_.size() == kBWPropertyListDepth) return fail("nested too deeply");
      levels_.push_back({name == "dict" ? Ref<BWObject>(make<BWDictionary>()) : Ref<BWObject>(make<BWArray>())});
    } else {
      inLeaf_ = true;
    }
  }

  void end(std::string_view name) {
    // Expat may still report the end of an empty element after a stop. If start() refused that
    // element, it pushed no level, and going on would pop the parent instead.
    if (!fault_.empty() || name == "plist") return;
    if (name == "dict" || name == "array") {
      Level level = std::move(levels_.back());
      levels_.pop_back();
      if (level.hasKey) return fail("a key without a value");
      return add(std::move(level.container));
    }
    inLeaf_ = false;
    if (name == "key") {
      if (levels_.empty() || !levels_.back().container->isKindOf<BWDictionary>() || levels_.back().hasKey)
        return fail("a key out of place");
      levels_.back().key = text_;
      levels_.back().hasKey = true;
      return;
    }
    Ref<BWObject> leaf = leafFromText(name);
    if (!leaf) return fail(bwFormat("no value of type \"%s\": \"%.40s\"", name, text_));
    add(std::move(leaf));
  }

  Ref<BWObject> leafFromText(std::string_view name) const {
    if (name == "string" || name == "date") return BWString::box(text_);
    if (name == "true") return BWNumber::yes();
    if (name == "false") return BWNumber::no();
    if (name == "data") return bwDataFromBase64(text_);
    // For " 42\n", `first` is 1 and the length is 2 + 1 - 1 = 2. If there is nothing but white
    // space, `first` is the text's size and the result is empty.
    const size_t first = std::min(text_.find_first_not_of(" \t\r\n"), text_.size());
    const std::string_view number =
        std::string_view(text_).substr(first, text_.find_last_not_of(" \t\r\n") + 1 - first);
    if (name == "integer") return bwIntegerFromText(number);
    if (name == "real" && !number.empty()) return BWNumber::box(bwDoubleFromText(number));
    // Unknown elements end up here, and end() turns nil into a fault.
    return nullptr;
  }

  void add(Ref<BWObject> value) {
    if (levels_.empty()) {
      if (result_) return fail("more than one value");
      result_ = std::move(value);
      return;
    }
    Level& level = levels_.back();
    if (auto array = as<BWArray>(level.container)) return array->push_back(std::move(value));
    if (!level.hasKey) return fail("a value without a key");
    // The value uses up the key, so the next one needs a key of its own.
    as<BWDictionary>(level.container)->set(level.key, std::move(value));
    level.hasKey = false;
  }

  std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser_;
  std::vector<Level> levels_;
  std::string text_, fault_;
  bool inLeaf_ = false;
  Ref<BWObject> result_;
};

}  // namespace

Ref<BWNumber> bwIntegerFromText(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  // from_chars() accepts no plus sign, hence the removal above. Signed comes first;
  // 18446744073709551615 overflows there and is then read as unsigned.
  auto number = whole<int64_t>(text);
  return number ? number : whole<uint64_t>(text);
}

Ref<BWObject> bwPropertyListFromData(std::span<const uint8_t> xml, Ref<BWError>* error) {
  return Reader().read(xml, error);
}
