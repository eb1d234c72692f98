#include "Quarn/Library.h"

#include <algorithm>
#include <cstring>

#include "Basework/Data.h"
#include "Basework/URL.h"
#include "Quarn/CompilerModule.h"
#include "Quarn/Graphs.h"
#include "Quarn/LibraryFile.h"
#include "Quarn/Pipeline.h"
#include "Quarn/Program.h"

using namespace quarn;

BW_CLASS_IMPLEMENT(QRNFunctionConstantValues, BWObject)
BW_CLASS_IMPLEMENT(QRNFunction, BWObject)
BW_CLASS_IMPLEMENT(QRNLibrary, BWObject)

QRNFunctionConstantValues::QRNFunctionConstantValues() = default;
QRNFunctionConstantValues::~QRNFunctionConstantValues() = default;

namespace {

struct Shape {
  uint32_t elements, size;  // size of one element
};
Shape shapeOf(QRNDataType t) {
  if (t >= QRNDataTypeFloat2x2 && t <= QRNDataTypeFloat4x4)
    return {((t - QRNDataTypeFloat2x2) / 3 + 2) * ((t - QRNDataTypeFloat2x2) % 3 + 2), 4};
  if (t >= QRNDataTypeHalf2x2 && t <= QRNDataTypeHalf4x4)
    return {((t - QRNDataTypeHalf2x2) / 3 + 2) * ((t - QRNDataTypeHalf2x2) % 3 + 2), 2};
  constexpr struct {
    QRNDataType first;
    uint32_t size;
  } kVectors[] = {{QRNDataTypeFloat, 4}, {QRNDataTypeHalf, 2},  {QRNDataTypeInt, 4},
                  {QRNDataTypeUInt, 4},  {QRNDataTypeShort, 2}, {QRNDataTypeUShort, 2},
                  {QRNDataTypeChar, 1},  {QRNDataTypeUChar, 1}, {QRNDataTypeBool, 1}};
  for (auto& v : kVectors)
    if (t >= v.first && t < v.first + 4) return {t - v.first + 1, v.size};
  return {0, 0};
}

const char* nameOf(QRNDataType t) {
  switch (t) {
#define QRN_TYPE(number, name) \
  case number: return #name;
    QRN_DATA_TYPES(QRN_TYPE)
#undef QRN_TYPE
  }
  return "Unknown";
}

std::vector<std::string> names(const std::shared_ptr<const LibraryCode>& code, bool externOnly) {
  std::vector<std::string> list;
  if (code)
    for (auto& f : code->functions)
      if (!externOnly || f->type == QRNFunctionTypeExtern) list.push_back(f->name);
  return list;
}

// The constants of a function, or of all the functions that a program calls.
void collectConstants(const FunctionCode& f, std::vector<QRNFunctionConstant>& all) {
  if (f.graph)
    for (auto& part : f.graph->functions) collectConstants(*part.code, all);
  for (auto& use : f.constants)
    if (std::none_of(all.begin(), all.end(), [&](auto& c) { return c.name == use.constant.name; }))
      all.push_back(use.constant);
}

}  // namespace

void QRNFunctionConstantValues::setConstantValue(const void* value, QRNDataType type, std::string_view name) {
  const Shape shape = shapeOf(type);
  if (isNil() || !shape.elements) return;
  ConstantValue c{std::string(name), type, std::string(static_cast<const char*>(value), shape.elements * shape.size)};
  auto old = std::find_if(values_.begin(), values_.end(), [&](auto& v) { return v.name == name; });
  if (old == values_.end())
    values_.push_back(std::move(c));
  else
    *old = std::move(c);
}

QRNFunction::QRNFunction() = default;
QRNFunction::~QRNFunction() = default;
QRNFunction::QRNFunction(std::shared_ptr<const FunctionCode> code, std::vector<ConstantValue> constants,
                         std::string name)
    : code_(std::move(code)), constants_(std::move(constants)), name_(std::move(name)) {
  const Digest low = digestOf(Part{code_, constants_}), high = digestOf(Part{code_, constants_}, 1);
  std::memcpy(hash_.data(), low.data(), 16);
  std::memcpy(hash_.data() + 16, high.data(), 16);
}
QRNFunctionType QRNFunction::functionType() const { return code_ ? code_->type : QRNFunctionTypeExtern; }
QRNDataType QRNFunction::returnType() const { return code_ ? code_->returnType : QRNDataTypeNone; }
const std::vector<QRNArgument>& QRNFunction::arguments() const {
  static const std::vector<QRNArgument> none;
  return code_ ? code_->arguments : none;
}
uint32_t QRNFunction::referredBytes(size_t argument) const {
  if (argument >= arguments().size() || arguments()[argument].dataType != QRNDataTypePointer) return 0;
  for (const Parameter& p : code_->parameters) {
    // Functions that are linked by name list the members of structures as arguments.
    const size_t listed = functionType() == QRNFunctionTypeExtern ? std::max<size_t>(p.members.size(), 1) : 1;
    if (argument < listed) return p.address || !p.members.empty() ? 0 : p.size;
    argument -= listed;
  }
  return 0;
}
std::vector<QRNFunctionConstant> QRNFunction::functionConstants() const {
  std::vector<QRNFunctionConstant> all;
  if (code_) collectConstants(*code_, all);
  return all;
}
std::vector<std::string> QRNFunction::namedConstants() const {
  std::vector<std::string> list;
  for (auto& used : functionConstants())
    for (auto& c : constants_) {
      if (c.name != used.name) continue;
      list.push_back(bwFormat("%s : %s = 0x", c.name, nameOf(c.type)));
      for (unsigned char b : c.bytes) list.back() += bwFormat("%02x", b);
    }
  return list;
}
Ref<QRNFunction> QRNFunction::withName(std::string name) const {
  return make<QRNFunction>(code_, constants_, std::move(name));
}

QRNLibrary::QRNLibrary() = default;
QRNLibrary::QRNLibrary(std::shared_ptr<const LibraryCode> code) : code_(std::move(code)) {}
QRNLibrary::~QRNLibrary() = default;
std::vector<std::string> QRNLibrary::functionNames() const { return names(code_, false); }
std::vector<std::string> QRNLibrary::externFunctionNames() const { return names(code_, true); }

Ref<QRNFunction> QRNLibrary::newFunctionWithName(std::string_view name) const {
  Ref<BWError> ignored;
  return newFunctionWithName(name, nullptr, &ignored);
}
Ref<QRNFunction> QRNLibrary::newFunctionWithName(std::string_view name, const Ref<QRNFunctionConstantValues>& constants,
                                                 Ref<BWError>* error) const {
  return newFunctionWithDescriptor({.name = std::string(name), .constantValues = constants}, error);
}

Ref<QRNFunction> QRNLibrary::newFunctionWithDescriptor(const QRNFunctionDescriptor& d, Ref<BWError>* error) const {
  if (code_)
    for (auto& code : code_->functions) {
      if (code->name != d.name) continue;
      std::vector<ConstantValue> constants;
      if (d.constantValues) constants = d.constantValues->values();
      auto f = make<QRNFunction>(code, std::move(constants), d.specializedName.empty() ? d.name : d.specializedName);
      if (d.options & QRNOptionFailOnBinaryArchiveMiss &&
          !findInArchives(digestOf(Part{code, f->constants()}), d.binaryArchives)) {
        BWError::set(error, kQRNErrorDomain, 1,
                     bwFormat("No compiled code for '%s' in the given binary archives.", d.name));
        return nullptr;
      }
      return f;
    }
  BWError::set(error, kQRNErrorDomain, 1, bwFormat("Function '%s' does not exist in the library.", d.name));
  return nullptr;
}

bool QRNLibrary::serializeToURL(const Ref<BWURL>& url, Ref<BWError>* error) const {
  const std::string file = writeLibrary(code_ ? *code_ : LibraryCode());
  const auto data = isNil() ? nullptr : BWData::withBytesNoCopy(file.data(), file.size());
  return data->writeToFile(url->path(), error);
}

namespace {
Ref<QRNLibrary> fail(Ref<BWError>* error, std::string_view message) {
  BWError::set(error, kQRNErrorDomain, 1, message);
  return nullptr;
}
}  // namespace

Ref<QRNLibrary> QRNDevice::newLibraryWithSource(std::string_view source, const QRNCompileOptions& options,
                                                Ref<BWError>* error) {
  auto code = std::make_shared<LibraryCode>();
  std::string messages;
  if (isNil() || !compileSource(options.headerFile ? Header{options.header, options.headerFile} : Header(), source,
                                options.additionalCompilerArguments, *code, messages))
    return fail(error, messages);
  return make<QRNLibrary>(std::move(code));
}

Ref<QRNLibrary> QRNDevice::newLibraryWithData(const Ref<BWData>& data, Ref<BWError>* error) {
  auto code = std::make_shared<LibraryCode>();
  switch (readLibrary(data->text(), *code)) {
    case FileState::Damaged: return fail(error, "The library file is damaged.");
    case FileState::OtherVersion: return fail(error, "The library was built for another version.");
    case FileState::Good: break;
  }
  return isNil() ? nullptr : make<QRNLibrary>(std::move(code));
}

Ref<QRNLibrary> QRNDevice::newLibraryWithURL(const Ref<BWURL>& url, Ref<BWError>* error) {
  auto data = BWData::withContentsOfFile(url->path(), BWData::Reading::Mapped, error);
  return data ? newLibraryWithData(data, error) : nullptr;
}
