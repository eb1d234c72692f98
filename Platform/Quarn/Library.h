// Compiled functions of the shading language.
#pragma once
#include <array>
#include <memory>
#include <string>
#include <vector>

#include "Quarn/Device.h"
#include "Quarn/Reflection.h"

namespace quarn {
struct ConstantValue;
struct FunctionCode;
struct LibraryCode;
}  // namespace quarn

struct QRNCompileOptions {
  // "-DNAME", "-DNAME=value" and "-w", separated by blanks. Warnings are never reported.
  std::string additionalCompilerArguments;
  // A text that comes before the source without changing the line numbers of messages, and the file with its
  // precompiled form, beside the compiler's modules.
  std::string_view header;
  const char* headerFile = nullptr;
};

// Values for the function constants of the shading language, by name.
class QRNFunctionConstantValues : public BWObject {
  BW_CLASS(QRNFunctionConstantValues)
  QRNFunctionConstantValues();
  ~QRNFunctionConstantValues() override;
  // Takes as many bytes as the type has. Vectors of three take three elements; matrices are packed.
  void setConstantValue(const void* value, QRNDataType, std::string_view name);
  const std::vector<quarn::ConstantValue>& values() const { return values_; }

 private:
  std::vector<quarn::ConstantValue> values_;
};

class QRNFunction : public BWObject {
  BW_CLASS(QRNFunction)
  QRNFunction();
  QRNFunction(std::shared_ptr<const quarn::FunctionCode>, std::vector<quarn::ConstantValue>, std::string name);
  ~QRNFunction() override;

  const std::string& name() const { return name_; }
  QRNFunctionType functionType() const;
  QRNDataType returnType() const;
  const std::vector<QRNArgument>& arguments() const;
  // The size of the data behind an argument that is taken by reference. 0 for others, also for pointers, which may
  // point to arrays.
  uint32_t referredBytes(size_t argument) const;
  std::vector<QRNFunctionConstant> functionConstants() const;  // constants that its code uses
  std::vector<std::string> namedConstants() const;  // the constants as text for people: "name : type = value"
  // A copy with another name, for graphs that have another function of this name.
  Ref<QRNFunction> withName(std::string name) const;
  // A digest of the code and the constants. Names don't matter.
  const std::array<uint8_t, 32>& bitCodeHash() const { return hash_; }
  const std::string& label() const { return label_; }
  void setLabel(std::string_view label) {
    if (!isNil()) label_ = label;
  }

  const std::shared_ptr<const quarn::FunctionCode>& code() const { return code_; }
  const std::vector<quarn::ConstantValue>& constants() const { return constants_; }

 private:
  std::shared_ptr<const quarn::FunctionCode> code_;
  std::vector<quarn::ConstantValue> constants_;
  std::array<uint8_t, 32> hash_{};
  std::string name_, label_;
};

// Which function to make: its name in the library, another name for stitched graphs, and its constants.
struct QRNFunctionDescriptor {
  std::string name, specializedName;
  Ref<QRNFunctionConstantValues> constantValues;
  std::vector<Ref<QRNBinaryArchive>> binaryArchives;
  uint32_t options = 0;
};

class QRNLibrary : public BWObject {
  BW_CLASS(QRNLibrary)
  QRNLibrary();
  explicit QRNLibrary(std::shared_ptr<const quarn::LibraryCode>);
  ~QRNLibrary() override;

  std::vector<std::string> functionNames() const;
  std::vector<std::string> externFunctionNames() const;  // functions of plain linkage, neither stitchable nor kernels
  Ref<QRNFunction> newFunctionWithName(std::string_view name) const;  // nil when there is none
  Ref<QRNFunction> newFunctionWithName(std::string_view name, const Ref<QRNFunctionConstantValues>&,
                                       Ref<BWError>* = nullptr) const;
  Ref<QRNFunction> newFunctionWithDescriptor(const QRNFunctionDescriptor&, Ref<BWError>* = nullptr) const;
  bool serializeToURL(const Ref<BWURL>&, Ref<BWError>* = nullptr) const;

  const std::string& label() const { return label_; }
  void setLabel(std::string_view label) {
    if (!isNil()) label_ = label;
  }
  const std::shared_ptr<const quarn::LibraryCode>& code() const { return code_; }

 private:
  std::shared_ptr<const quarn::LibraryCode> code_;
  std::string label_;
};
