// The filter that a generator makes. Its inputs and outputs are the exported names. Each read first passes values
// through the generator's connections.
#pragma once
#include <set>

#include "Velorin/VLFilterGenerator.h"
#include "Velorin/filter/composed-filter.h"

class VLFilterGeneratorVLFilter final : public VLComposedFilter {
  VL_FILTER(VLFilterGeneratorVLFilter, VLComposedFilter, .about = "What a filter generator makes its filters of.")
  VLFilterGeneratorVLFilter() = default;
  explicit VLFilterGeneratorVLFilter(Ref<VLFilterGenerator> own);

  const std::vector<std::string>& inputKeys() const override { return inputs_; }
  const std::vector<std::string>& outputKeys() const override { return outputs_; }
  Ref<BWDictionary> attributes() const override;
  void setDefaults() override {}  // the generator's filters already have their values
  void setValue(Any value, std::string_view key) override;
  Ref<BWObject> valueForKey(std::string_view key) const override;
  bool isAsMade(std::string_view key) const override;
  void distrustInputs() override;
  Ref<VLImage> output() override;

 private:
  void become(const VLComposedFilter&) override;
  const std::vector<VLFilterGenerator::ExportedKey>* exported(std::string_view name) const;
  void propagateConnections() const;

  Ref<VLFilterGenerator> generator_;  // this filter's own copy
  std::vector<std::string> inputs_, outputs_;
  std::set<std::string, std::less<>> set_;  // keys of the inputs that were set
  bool trustsInputs_ = true;
};
