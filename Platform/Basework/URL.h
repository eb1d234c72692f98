#pragma once
#include "Basework/String.h"

// A URL, most often of a file. path() is plain text; in the URL itself, special characters are escaped.
class BWURL : public BWObject {
  BW_CLASS(BWURL)
  BWURL() = default;
  static Ref<BWURL> fileURLWithPath(std::string_view path);  // nil for paths that no file can have
  static Ref<BWURL> URLWithString(std::string_view text);    // nil without a scheme

  const std::string& absoluteString() const { return text_; }
  bool isFileURL() const { return text_.starts_with("file:"); }
  std::string scheme() const;
  std::string path() const;  // unescaped, without host, query and fragment
  std::string lastPathComponent() const;
  std::string pathExtension() const;  // without the dot
  Ref<BWURL> URLByAppendingPathComponent(std::string_view name) const;
  Ref<BWURL> URLByDeletingLastPathComponent() const;
  bool isEqual(const BWObject& other) const override;
  uint64_t hash() const override { return std::hash<std::string>{}(text_); }
  std::string description() const override { return text_; }
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  Ref<BWURL> withPath(std::string_view path) const;
  std::string text_;
};
