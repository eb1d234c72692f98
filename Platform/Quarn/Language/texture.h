// Textures and samplers. The device implements the functions named qrn_…, which accept any coordinates.
#pragma once
#include "matrix.h"

// Gives shaders texture and sampler types that hold little themselves and pass their work to the
// device's C functions. A sampler is folded into a word of option bits, and a texture is a pointer
// to a descriptor. The public classes choose the slice and pass on to the shared base, which
// chooses the floating or integer function by the element type and converts the texel. Reads are
// marked pure, so the compiler may merge equal ones or drop unused ones; writes must not carry
// that mark.
#define QRN_READS __attribute__((nothrow, pure))
extern "C" {
quarn::float4 qrn_sample(const qrn_texture*, quarn::uint sampler, quarn::uint slice, float x, float y) QRN_READS;
quarn::float4 qrn_read(const qrn_texture*, quarn::uint slice, quarn::uint x, quarn::uint y) QRN_READS;
void qrn_write(const qrn_texture*, quarn::uint slice, quarn::uint x, quarn::uint y, quarn::float4)
    __attribute__((nothrow));
// Takes the number of rows where the other functions take a slice.
void qrn_write_mean(const qrn_texture*, quarn::uint rows, quarn::uint x, quarn::uint y, quarn::float4)
    __attribute__((nothrow));
quarn::uint4 qrn_read_integers(const qrn_texture*, quarn::uint slice, quarn::uint x, quarn::uint y) QRN_READS;
void qrn_write_integers(const qrn_texture*, quarn::uint slice, quarn::uint x, quarn::uint y, quarn::uint4)
    __attribute__((nothrow));
}

namespace quarn {
// The access mode is only part of the texture's type. The classes below offer the same methods for
// each mode.
enum class access { sample, read, write, read_write };
enum class coord { normalized, pixel };
enum class filter { nearest, linear };
enum class mag_filter { nearest, linear };
enum class min_filter { nearest, linear };
enum class mip_filter { none };
enum class address { clamp_to_edge, clamp_to_zero };
enum class s_address { clamp_to_edge, clamp_to_zero };
enum class t_address { clamp_to_edge, clamp_to_zero };
enum class component { x, y, z, w };

// Options may come in any order, since their bits are combined with or. An option left out adds no
// bit, which means nearest, normalized and clamped to the edge.
struct sampler {
  uint bits;
  // The leading 0u makes the fold valid for a sampler without options, whose bits are 0.
  template <class... A>
  constexpr QRN_INLINE sampler(A... a) : bits((0u | ... | bit(a))) {}

 private:
  static constexpr uint bit(coord c) { return c == coord::pixel ? QRN_PIXELS : 0; }
  static constexpr uint bit(filter f) { return f == filter::linear ? QRN_LINEAR : 0; }
  // The three filter options share one bit. A single linear sets it, and a nearest beside it does
  // not clear it.
  static constexpr uint bit(mag_filter f) { return f == mag_filter::linear ? QRN_LINEAR : 0; }
  static constexpr uint bit(min_filter f) { return f == min_filter::linear ? QRN_LINEAR : 0; }
  static constexpr uint bit(mip_filter) { return 0; }
  static constexpr uint bit(address a) { return a == address::clamp_to_zero ? QRN_CLAMP_TO_ZERO : 0; }
  // Both axes share the bit of `address`, so the choice for one axis holds for the other as well.
  static constexpr uint bit(s_address a) { return a == s_address::clamp_to_zero ? QRN_CLAMP_TO_ZERO : 0; }
  static constexpr uint bit(t_address a) { return a == t_address::clamp_to_zero ? QRN_CLAMP_TO_ZERO : 0; }
};

template <class T>
struct texture_base {
  // Copies of a texture share this descriptor. Writing methods can be const because they change
  // what it describes, not the pointer.
  const qrn_texture* t;
  typedef vec<T, 4> texel;
  // The unnamed argument, here and in the read and write methods, is accepted but has no effect.
  QRN_INLINE uint get_width(uint = 0) const { return t->width; }
  QRN_INLINE uint get_height(uint = 0) const { return t->height; }
  QRN_INLINE uint get_array_size() const { return t->slices; }

 protected:
  QRN_INLINE texel sample_(sampler s, uint slice, float2 p) const {
    return to<texel>(qrn_sample(t, s.bits, slice, p.x, p.y));
  }
  // The four texels around a position, counter-clockwise from the lower left.
  QRN_INLINE texel gather_(sampler s, uint slice, float2 p, component c) const {
    // Brings the position to pixels and finds the lower left of the four texels. With a width of
    // 8, x = 0.5 becomes 4, then 3.5, and floor gives 3, so columns 3 and 4 are read.
    p = floor((s.bits & QRN_PIXELS ? p : p * float2{(float)t->width, (float)t->height}) - 0.5f);
    // Keeps only the rule for the border. The linear bit is dropped because each sample must
    // return one texel, and the pixel bit is set because p is now in pixels.
    const uint nearest = (s.bits & QRN_CLAMP_TO_ZERO) | QRN_PIXELS;
    // Offsets of 0.5 and 1.5 hit the centres of the texels. The enumerators of `component` must
    // stay in the order x, y, z, w, as they index the result.
    const auto at = [&](float x, float y) { return qrn_sample(t, nearest, slice, p.x + x, p.y + y)[(int)c]; };
    return to<texel>(float4{at(0.5f, 1.5f), at(1.5f, 1.5f), at(1.5f, 0.5f), at(0.5f, 0.5f)});
  }
  QRN_INLINE texel read_(uint slice, uint2 p) const {
    // The element type decides at compile time which device function is called. Signed integers
    // travel as uint and are converted back here.
    if constexpr (is_floating<T>::value)
      return to<texel>(qrn_read(t, slice, p.x, p.y));
    else
      return to<texel>(qrn_read_integers(t, slice, p.x, p.y));
  }
  QRN_INLINE void write_(texel v, uint slice, uint2 p) const {
    if constexpr (is_floating<T>::value)
      qrn_write(t, slice, p.x, p.y, to<float4>(v));
    else
      qrn_write_integers(t, slice, p.x, p.y, to<uint4>(v));
  }
};
// Reads outside a texture give zeroes, writes outside are dropped.
template <class T, access A = access::sample>
struct texture2d : texture_base<T> {
  // Repeated here because names from a base that depends on T are not found without qualification.
  // The calls through this-> have the same reason.
  typedef vec<T, 4> texel;
  QRN_INLINE texel sample(sampler s, float2 p) const { return this->sample_(s, 0, p); }
  QRN_INLINE texel gather(sampler s, float2 p, int2 = {0, 0}, component c = component::x) const {
    return this->gather_(s, 0, p, c);
  }
  QRN_INLINE texel read(uint2 p, uint = 0) const { return this->read_(0, p); }
  QRN_INLINE texel read(ushort2 p, ushort = 0) const { return this->read_(0, to<uint2>(p)); }
  QRN_INLINE void write(texel v, uint2 p, uint = 0) const { this->write_(v, 0, p); }
  QRN_INLINE void write(texel v, ushort2 p, ushort = 0) const { this->write_(v, 0, to<uint2>(p)); }
  // Writes the average of v over each block of 2 columns and `rows` rows of threads (1 or 2) to the texel p / (2,
  // rows). p must be the position in the grid, moved by even numbers. Groups must have even sides, textures two
  // channels, and a function only one such call.
  QRN_INLINE void write_mean(texel v, uint2 p, uint rows) const {
    // Passes p undivided; finding the block it belongs to is left to the device function.
    qrn_write_mean(this->t, rows, p.x, p.y, to<float4>(v));
  }
};
template <class T, access A = access::sample>
struct texture2d_array : texture_base<T> {
  typedef vec<T, 4> texel;
  QRN_INLINE texel sample(sampler s, float2 p, uint slice) const { return this->sample_(s, slice, p); }
  QRN_INLINE texel read(uint2 p, uint slice, uint = 0) const { return this->read_(slice, p); }
  QRN_INLINE texel read(ushort2 p, ushort slice, ushort = 0) const { return this->read_(slice, to<uint2>(p)); }
  QRN_INLINE void write(texel v, uint2 p, uint slice, uint = 0) const { this->write_(v, slice, p); }
  QRN_INLINE void write(texel v, ushort2 p, ushort slice, ushort = 0) const { this->write_(v, slice, to<uint2>(p)); }
};
// A null texture still needs a descriptor, since the test reads its base pointer through t. Both
// texture classes match this parameter through their common base.
template <class T>
QRN_INLINE bool is_null_texture(const texture_base<T>& t) {
  return !t.t->base;
}
}  // namespace quarn
