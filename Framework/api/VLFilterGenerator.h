#pragma once
#include <filesystem>
#include <map>
#include <optional>

#include "Velorin/VLFilter.h"

// Keys in a saved generator: each exported input or output has a dictionary with these keys.
inline constexpr const char* kVLFilterGeneratorExportedKey = "VLFilterGeneratorExportedKey";
inline constexpr const char* kVLFilterGeneratorExportedKeyTargetObject = "VLFilterGeneratorExportedKeyTargetObject";
inline constexpr const char* kVLFilterGeneratorExportedKeyName = "VLFilterGeneratorExportedKeyName";

// Passes the value of a key of one object to a key of another.
class VLFilterGeneratorConnection : public BWObject {
  BW_CLASS(VLFilterGeneratorConnection)
  VLFilterGeneratorConnection() = default;
  VLFilterGeneratorConnection(Ref<BWObject> source, std::string_view sourceKey, Ref<BWObject> target,
                              std::string_view targetKey, Ref<BWObject> userInfo)
      : source_(std::move(source)),
        target_(std::move(target)),
        sourceKey_(sourceKey),
        targetKey_(targetKey),
        userInfo_(std::move(userInfo)) {}
  const Ref<BWObject>& sourceObject() const { return source_; }
  const std::string& sourceKey() const { return sourceKey_; }  // if empty, the source object itself is passed
  const Ref<BWObject>& targetObject() const { return target_; }
  const std::string& targetKey() const { return targetKey_; }
  // For your own use.
  int32_t type() const { return type_; }
  void setType(int32_t type) {
    if (!isNil()) type_ = type;
  }
  const Ref<BWObject>& userInfo() const { return userInfo_; }
  void setUserInfo(Ref<BWObject> info) {
    if (!isNil()) userInfo_ = std::move(info);
  }
  std::string description() const override;

 private:
  Ref<BWObject> source_, target_;
  std::string sourceKey_, targetKey_;
  Ref<BWObject> userInfo_;
  int32_t type_ = 0;
};

// Builds a filter from others, without code: a graph of filters and plain values, some of whose keys are exported as
// those of the whole. A generator can be changed, saved, and registered under a name. filter() makes a filter of its
// current state.
//
// If a path or a URL flows through a connection, it is replaced with the image in that file, if there is one. A
// generator that was read from a file only finds images beside that file and in the folders below, also by relative
// paths; the log tells which others it was asked for. A generator from an archive opens no files; nor are paths opened
// that an archive sets as inputs of other generators.
class VLFilterGenerator : public BWObject {
  BW_CLASS(VLFilterGenerator)
  VLFilterGenerator() = default;
  // Never nil: if the file can't be read, the generator is empty, and the log says why. Throws a BWException if the
  // file has another version or names an unknown filter.
  static Ref<VLFilterGenerator> filterGeneratorWithContentsOfURL(const Ref<BWURL>&);
  // Filters that were made by other generators are saved by their registered names. Returns false if one has no such
  // name, and for more than 10,000 parts, which could not be read again.
  bool writeToURL(const Ref<BWURL>&) const;

  using Connection = VLFilterGeneratorConnection;
  // Either object may be nil, but not both.
  Ref<Connection> connectObject(const Any& source, std::string_view sourceKey, const Any& target,
                                std::string_view targetKey, const Any& userInfo = nullptr);
  void disconnectObject(const Any& source, std::string_view sourceKey, const Any& target, std::string_view targetKey);
  // Also removes the exported keys of objects that have no connections left.
  void removeConnection(Ref<Connection>);
  const std::vector<Ref<Connection>>& connections() const { return connections_; }
  std::vector<Ref<Connection>> connectionsForObject(const BWObject*) const;

  // An exported key: an input that can be set, or the "outputImage" of the last filter in the graph, without which
  // there is no result. One name can stand for keys of several objects; it reads as the first one.
  struct ExportedKey {
    Ref<BWObject> object;
    std::string key;
  };
  using ExportedKeys = std::vector<std::pair<std::string, std::vector<ExportedKey>>>;
  void exportKey(std::string_view key, const Any& object, std::string_view name = "");  // `name` defaults to `key`
  void removeExportedKey(std::string_view name);
  const ExportedKeys& exportedKeys() const { return exported_; }

  void setAttributesForExportedKey(const Ref<BWDictionary>&, std::string_view name);
  const Ref<BWDictionary>& customAttributes() const { return customAttributes_; }
  const Ref<BWDictionary>& classAttributes() const { return classAttributes_; }
  void setClassAttributes(Ref<BWDictionary> attributes) {
    if (!isNil()) classAttributes_ = std::move(attributes);
  }
  const Ref<BWObject>& userInfo() const { return userInfo_; }
  void setUserInfo(Ref<BWObject> info) {
    if (!isNil()) userInfo_ = std::move(info);
  }

  // Returns the path of the file that a text in the generator refers to. Empty if the generator may not open it.
  std::string _fileNamed(const std::string&) const;

  Ref<VLFilter> filter() const;
  void registerFilterName(std::string_view name);

  // Copies the objects too. The connections are then in the order in which values flow.
  Ref<BWObject> copy() const override;
  std::string description() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  // Returns the objects of the graph, and sets `numbers` to the index of each. Equal values share one.
  std::vector<Ref<BWObject>> objects(std::map<const BWObject*, size_t>& numbers) const;
  void sortConnections();
  void dropExportsOf(const BWObject*);
  // Nil, with the reason in `obstacle`, if the generator can't be saved.
  Ref<BWDictionary> archive(const char*& obstacle) const;
  void read(const BWDictionary& archive);

  std::vector<Ref<Connection>> connections_;
  ExportedKeys exported_;
  Ref<BWDictionary> customAttributes_ = make<BWDictionary>();
  Ref<BWDictionary> classAttributes_;
  Ref<BWObject> userInfo_;
  // The folder in which files may be opened. An empty path allows all files, no value allows none.
  std::optional<std::filesystem::path> folder_{std::in_place};
};
