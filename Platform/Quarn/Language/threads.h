// Communication between threads: barriers, atomic operations, and exchange within SIMD groups of 32 threads.
#pragma once
#include "texture.h"

extern "C" {
// Lets the threads of a group wait for each other, share memory through atomic operations and swap
// values within SIMD groups. Each swap goes through simd_shuffle, which uses a 16-byte slot for
// each thread and two barriers, so the threads of a group must make these calls together and in
// the same order. The reductions are built from five such swaps. Atomic operations are relaxed and
// order no other memory access.
void qrn_barrier() __attribute__((convergent, nothrow));
void qrn_ordered() __attribute__((nothrow));  // marks functions whose result depends on the order of groups
quarn::uint qrn_thread_index() __attribute__((nothrow, const));  // index of the thread in its group
quarn::uchar* qrn_exchange() __attribute__((nothrow, const));    // 16 bytes for each thread of the group
}

namespace quarn {
enum class mem_flags { mem_none = 0, mem_device = 1, mem_threadgroup = 2, mem_texture = 4 };
constexpr QRN_INLINE mem_flags operator|(mem_flags a, mem_flags b) { return (mem_flags)((int)a | (int)b); }
// The flags have no effect: both kinds of barrier make the same call.
QRN_INLINE void threadgroup_barrier(mem_flags) { qrn_barrier(); }
QRN_INLINE void simdgroup_barrier(mem_flags) { qrn_barrier(); }

enum memory_order { memory_order_relaxed };
// The atomic types are plain numbers under another name, so only access through the functions
// below is atomic.
typedef int atomic_int;
typedef uint atomic_uint;
typedef float atomic_float;
template <class T>
QRN_INLINE T atomic_load_explicit(const volatile T* p, memory_order) {
  return __atomic_load_n(p, __ATOMIC_RELAXED);
}
template <class T>
QRN_INLINE void atomic_store_explicit(volatile T* p, T v, memory_order) {
  if constexpr (is_same<T, float>::value)
    *p = v;
  else
    __atomic_store_n(p, v, __ATOMIC_RELAXED);
}
template <class T, class U>
QRN_INLINE T atomic_exchange_explicit(volatile T* p, U v, memory_order) {
  return __atomic_exchange_n(p, (T)v, __ATOMIC_RELAXED);
}
// The argument false asks for the strong form, which does not fail without cause. On failure *old
// receives the current value, ready for the next try.
template <class T, class U>
QRN_INLINE bool atomic_compare_exchange_weak_explicit(volatile T* p, T* old, U v, memory_order, memory_order) {
  return __atomic_compare_exchange_n(p, old, (T)v, false, __ATOMIC_RELAXED, __ATOMIC_RELAXED);
}
template <class T, class U>
QRN_INLINE T atomic_fetch_add_explicit(volatile T* p, U v, memory_order) {
  if constexpr (is_same<T, float>::value) {
    // Rounding makes a sum of floats depend on the order of the additions, hence the mark.
    qrn_ordered();
    T old = *p;
    *p = old + (T)v;
    return old;
  } else {
    return __atomic_fetch_add(p, (T)v, __ATOMIC_RELAXED);
  }
}
// Adds the negated value. For uint this relies on wrapping: 5 - 3 becomes 5 + 4294967293, which is
// 2.
template <class T, class U>
QRN_INLINE T atomic_fetch_sub_explicit(volatile T* p, U v, memory_order o) {
  return atomic_fetch_add_explicit(p, (T)0 - (T)v, o);
}
#define QRN_ATOMIC(name)                                                          \
  template <class T, class U>                                                     \
  QRN_INLINE T atomic_fetch_##name##_explicit(volatile T* p, U v, memory_order) { \
    return __atomic_fetch_##name(p, (T)v, __ATOMIC_RELAXED);                      \
  }
QRN_ATOMIC(min)
QRN_ATOMIC(max)
QRN_ATOMIC(and)
QRN_ATOMIC(or)
QRN_ATOMIC(xor)
#undef QRN_ATOMIC

// Every thread stores its value; after a barrier it reads that of another.
template <class T>
QRN_INLINE T simd_shuffle(T v, ushort lane) {
  // A slot has 16 bytes: float4 fits, long4 does not.
  static_assert(sizeof(T) <= 16);
  uint i = qrn_thread_index();
  uchar* e = qrn_exchange();
  __builtin_memcpy(e + i * 16ul, &v, sizeof v);
  qrn_barrier();
  // The first term is the start of the thread's own SIMD group, and the mask keeps the lane inside
  // it. Thread 70 asking for lane 5 reads slot 64 + 5 = 69.
  __builtin_memcpy(&v, e + ((i & ~31u) + (lane & 31u)) * 16ul, sizeof v);
  // Holds the slots until all have read. Without it a fast thread could overwrite its slot in the
  // next exchange.
  qrn_barrier();
  return v;
}
// Reads from the lane d higher; lanes without such a partner keep v. They still call simd_shuffle,
// with lane 0 as a dummy, because the others wait for them at its barriers.
template <class T>
QRN_INLINE T simd_shuffle_down(T v, ushort d) {
  uint l = (qrn_thread_index() & 31) + d;
  T o = simd_shuffle(v, (ushort)(l < 32 ? l : 0));
  return l < 32 ? o : v;
}
template <class T>
QRN_INLINE T simd_shuffle_up(T v, ushort d) {
  // l is unsigned, so it must be compared with d before the subtraction, which would wrap.
  uint l = qrn_thread_index() & 31;
  T o = simd_shuffle(v, (ushort)(l >= d ? l - d : 0));
  return l >= d ? o : v;
}
// Swaps values in pairs: with mask 1, lanes 6 and 7 read each other.
template <class T>
QRN_INLINE T simd_shuffle_xor(T v, ushort mask) {
  return simd_shuffle(v, (ushort)((qrn_thread_index() & 31) ^ mask));
}
// Joins v with the partner at distance 16, 8, 4, 2 and 1. After each round a value covers twice as
// many lanes, so after five rounds every lane holds the result of all 32. The join expression must
// use the names v and o.
#define QRN_SIMD(name, join)              \
  template <class T>                      \
  QRN_INLINE T simd_##name(T v) {         \
    for (ushort d = 16; d > 0; d >>= 1) { \
      T o = simd_shuffle_xor(v, d);       \
      v = join;                           \
    }                                     \
    return v;                             \
  }
QRN_SIMD(sum, v + o) QRN_SIMD(min, min(v, o)) QRN_SIMD(max, max(v, o))
#undef QRN_SIMD
}  // namespace quarn
