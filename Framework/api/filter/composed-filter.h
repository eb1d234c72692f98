// A filter whose class doesn't say what it is: its inputs and its work come from a generator or from a kernel file. It
// is known and saved by the name under which the registry made it, and can't be saved without one.
#pragma once
#include "Velorin/VLFilter.h"

class VLComposedFilter : public VLFilter {
  VL_FILTER(VLComposedFilter, VLFilter, .about = "What filters made of others or of kernel texts have in common.")
  const std::string& registeredName() const { return registeredName_; }
  void setRegisteredName(std::string_view);
  // Whether the input stands for several, and has never been set. They may differ, so what is stored leaves it out.
  virtual bool isAsMade(std::string_view) const { return false; }
  // From now on no text or address among its inputs is opened.
  virtual void distrustInputs() {}

  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 protected:
  // Takes on what another filter of the same class is made of, with the values of its inputs.
  virtual void become(const VLComposedFilter&) {}
  Ref<BWDictionary> withRegisteredName(Ref<BWDictionary> attributes) const;

 private:
  std::string registeredName_;
};
