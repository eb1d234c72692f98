// Loops over rows are compiled twice, for any CPU and for those with AVX2 and F16C, and the form is chosen at run time.
// Both give the same bits.
#pragma once
#include <utility>

namespace VL {

#if defined(__x86_64__)
#define VL_WIDE __attribute__((target("avx2,f16c")))
inline bool processor_is_wide() { return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("f16c"); }
#else
#define VL_WIDE
inline bool processor_is_wide() { return false; }
#endif
// Tests turn this off to run the other form.
inline bool& use_wide_rows() {
  static bool wide = processor_is_wide();
  return wide;
}

// Tells the compiler that the iterations of the next loop are independent, so that it may vectorise the loop.
#if defined(__clang__)
#define VL_ROW_LOOP _Pragma("clang loop vectorize(assume_safety)")
#else
#define VL_ROW_LOOP _Pragma("GCC ivdep")
#endif

// Calls a VL_INLINE function in the best form for this CPU.
template <auto Function, class... A>
VL_WIDE decltype(auto) in_wide_form(A&&... arguments) {
  return Function(std::forward<A>(arguments)...);
}
template <auto Function, class... A>
decltype(auto) in_best_form(A&&... arguments) {
  return use_wide_rows() ? in_wide_form<Function>(std::forward<A>(arguments)...)
                         : Function(std::forward<A>(arguments)...);
}

}  // namespace VL
