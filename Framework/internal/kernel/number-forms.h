// Kernels that guard against what is no number and would show through whatever hides it, and what gives the same in
// less time where there is none.
#pragma once
#include "kernel/kernel.h"

namespace VL {

struct NumberForm {
  const Kernel* of;
  const Kernel* form;  // for images that hold nothing but numbers from 0 to 1
  uint32_t images;     // a bit for each argument that must be one
};

std::span<const NumberForm> number_forms();

// For generated code, as with VL_LIST_KERNEL.
#define VL_LIST_NUMBER_FORM(name, form, images)                                                                  \
  __attribute__((section("vl_number_forms"), used, retain)) static const NumberForm name##_form = {&name, &form, \
                                                                                                   images};

}  // namespace VL
