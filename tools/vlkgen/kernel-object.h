// The constant kernel object of a kernel, and what it refers to.
#pragma once
#include <string>
#include <vector>

#include "Quill/Tree.h"

class KernelObject {
 public:
  KernelObject(const quill::Program&, const quill::Function& kernel);

  const quill::Diagnostics& diagnostics() const { return diagnostics_; }
  std::string declaration() const;  // for the header
  std::string adapter() const;      // the C++ text that names the adapter of the kernel's signature
  std::string adapterName() const;
  std::string definition() const;
  bool writes() const { return writes_; }  // its destination itself

 private:
  std::string flags() const;
  void setBlend(const std::string& words);
  uint32_t imagesNamed(const std::vector<std::string>& names, const char* otherwise);  // a bit for each
  void refuse(const char* what) { diagnostics_.push_back({quill::Severity::Error, kernel_.at, what}); }

  const quill::Program& program_;
  const quill::Function& kernel_;
  quill::Diagnostics diagnostics_;
  const char* class_ = "ColorKernel";
  bool writes_ = false;  // writes its destination itself
  uint32_t guides_ = 0;  // a bit for each parameter that gives no colours
  std::string codes_, letters_, types_, names_, parameters_, arguments_, blend_;
};
