// A filter whose inputs and work come from a generator or a kernel file, not from its class. It is stored under the
// name by which the registry made it, and can't be stored without one.
#pragma once
#include "Velorin/VLFilter.h"

class VLComposedFilter : public VLFilter {
  VL_FILTER(VLComposedFilter, VLFilter, .about = "What filters made of others or of kernel texts have in common.")
  const std::string& registeredName() const { return registeredName_; }
  void setRegisteredName(std::string_view);
  // Whether the input sets several inputs of the graph and was never set itself. Their values may differ, so it isn't
  // stored.
  virtual bool isAsMade(std::string_view) const { return false; }
  // From now on, no path or URL among the inputs is opened.
  virtual void distrustInputs() {}

  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 protected:
  // Copies the contents and the inputs of another filter of the same class.
  virtual void become(const VLComposedFilter&) {}
  Ref<BWDictionary> withRegisteredName(Ref<BWDictionary> attributes) const;

 private:
  std::string registeredName_;
};
