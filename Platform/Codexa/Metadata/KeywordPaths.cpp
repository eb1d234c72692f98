/*
 * Takes keywords removed from a photo out of the catalogue tags that repeat them as paths. The
 * constructor compares the subject lists of both metadata and keeps only the keywords that
 * disappeared; leftOutOf then filters one tag at a time by that set. The old metadata are held as
 * well, because a tag is filtered only while it still reads as it did there.
 */
#include "Codexa/Metadata/KeywordPaths.h"

#include <algorithm>

namespace {

using Tag = LXImageMetadataTag;

// Namespaces are compared exactly, so one that is written with and without its last slash needs
// entries for both.
constexpr struct {
  std::string_view space, name;
  char separator;
} kPaths[] = {{"http://ns.adobe.com/lightroom/1.0/", "hierarchicalSubject", '|'},
              {"http://www.digikam.org/ns/1.0/", "TagsList", '/'},
              {"http://ns.microsoft.com/photo/1.0/", "LastKeywordXMP", '/'},
              {"http://ns.microsoft.com/photo/1.0/", "LastKeywordIPTC", '/'},
              {"http://ns.microsoft.com/photo/1.0", "LastKeywordXMP", '/'},
              {"http://ns.microsoft.com/photo/1.0", "LastKeywordIPTC", '/'},
              {"http://ns.iview-multimedia.com/mediapro/1.0/", "CatalogSets", '|'}};

Ref<Tag> tagOf(const Ref<LXImageMetadata>& xmp, std::string_view space, std::string_view name) {
  for (const auto& tag : xmp->tags())
    if (tag->space() == space && tag->name() == name) return tag;
  return nullptr;
}

std::set<std::string> keywordsOf(const Ref<LXImageMetadata>& xmp) {
  const auto list = tagOf(xmp, "http://purl.org/dc/elements/1.1/", "subject");
  std::set<std::string> keywords;
  if (list && !list->isArray()) keywords.insert(list->text());
  if (list)
    for (const auto& keyword : list->children()) keywords.insert(keyword->text());
  return keywords;
}

}  // namespace

LXRemovedKeywords::LXRemovedKeywords(const Ref<LXImageMetadata>& before, const Ref<LXImageMetadata>& now)
    : before_(before), keywords_(keywordsOf(before)) {
  for (const std::string& left : keywordsOf(now)) keywords_.erase(left);
}

Ref<Tag> LXRemovedKeywords::leftOutOf(const Ref<Tag>& tag) const {
  const auto paths =
      std::ranges::find_if(kPaths, [&](auto& p) { return p.space == tag->space() && p.name == tag->name(); });
  if (keywords_.empty() || paths == std::end(kPaths)) return tag;
  // Who gives it another list says there what is in it.
  const auto first = tagOf(before_, tag->space(), tag->name());
  if (!first || first->description() != tag->description()) return tag;
  auto kept = tag->children();
  // Only the whole text and its last part count: without "Garden", "Places|Garden" goes, but
  // without "Places" it stays. If there is no separator, npos + 1 is 0, and the whole text is
  // compared.
  std::erase_if(kept, [&](const Ref<Tag>& path) {
    const std::string& text = path->text();
    return keywords_.contains(text) || keywords_.contains(text.substr(text.rfind(paths->separator) + 1));
  });
  if (kept.empty()) return nullptr;
  return make<Tag>(Tag::Content{tag->space(), tag->prefix(), tag->name(), tag->kind(), "", std::move(kept), ""});
}
