// Serialisation of functions. transfer() describes each type once, for reading and writing.
#pragma once
#include <cstring>

#include "Quarn/Code.h"

namespace quarn {

// Appends values to `bytes` as they lie in memory, so the format follows the machine's byte order
// and type sizes. Strings and vectors begin with a 64-bit count, and pointers with a byte that
// tells whether an object follows.
class Writer {
 public:
  static constexpr bool reading = false;
  std::string bytes;
  template <class T>
    requires std::is_arithmetic_v<T> || std::is_enum_v<T>
  void operator()(const T& v) {
    bytes.append(reinterpret_cast<const char*>(&v), sizeof v);
  }
  void operator()(const std::string& s) {
    (*this)(static_cast<uint64_t>(s.size()));
    bytes += s;
  }
  template <class T>
  void operator()(const std::vector<T>& v) {
    (*this)(static_cast<uint64_t>(v.size()));
    for (auto& e : v) (*this)(e);
  }
  template <class T>
  void operator()(const std::shared_ptr<const T>& p) {
    (*this)(static_cast<uint8_t>(p != nullptr));
    if (p) (*this)(*p);
  }
  template <class T>
    requires std::is_class_v<T>
  void operator()(const T& v) {
    // transfer() takes a mutable reference because Reader fills the same fields; with a Writer
    // they are only read.
    transfer(*this, const_cast<T&>(v));
  }
};

// Accepts any bytes: after the first error nothing more is read, and complete() returns false.
class Reader {
 public:
  static constexpr bool reading = true;
  explicit Reader(std::string_view bytes) : left_(bytes) {}
  // Bytes left over count as an error too.
  bool complete() const { return ok_ && left_.empty(); }
  bool failed() const { return !ok_; }

  template <class T>
    requires std::is_arithmetic_v<T> || std::is_enum_v<T>
  void operator()(T& v) {
    if (!take(sizeof v)) return;
    std::memcpy(&v, taken_, sizeof v);
    // A bool may hold only 0 or 1; any other byte makes the input invalid.
    if constexpr (std::is_same_v<T, bool>) ok_ &= *reinterpret_cast<const uint8_t*>(taken_) <= 1;
  }
  void operator()(std::string& s) {
    uint64_t n = 0;
    (*this)(n);
    // take() compares the count with the bytes that are left, so a false huge count fails before
    // any memory is allocated for it.
    if (take(n)) s.assign(taken_, n);
  }
  template <class T>
  void operator()(std::vector<T>& v) {
    uint64_t n = 0;
    (*this)(n);
    // The vector grows with what is actually read instead of reserving `n` elements, so a false
    // count stops when the bytes run out. A partly read element may remain, so callers must check
    // for failure.
    for (uint64_t i = 0; i < n && ok_; i++) (*this)(v.emplace_back());
  }
  template <class T>
  void operator()(std::shared_ptr<const T>& p) {
    uint8_t present = 0;
    (*this)(present);
    if (!ok_ || !present) return;
    // Limits the recursion that input can cause: eight nested pointers are read, a ninth fails.
    // Neighbours don't add up, because the depth falls again after each object.
    if (++depth_ > 8) return fail();
    auto made = std::make_shared<T>();
    (*this)(*made);
    p = std::move(made);
    depth_--;
  }
  template <class T>
    requires std::is_class_v<T>
  void operator()(T& v) {
    transfer(*this, v);
  }

 private:
  void fail() { ok_ = false; }
  bool take(uint64_t n) {
    if (!ok_ || n > left_.size()) return ok_ = false;
    // Points into the input, which must outlive the reading.
    taken_ = left_.data();
    left_.remove_prefix(n);
    return true;
  }
  std::string_view left_;
  const char* taken_ = nullptr;
  int depth_ = 0;
  bool ok_ = true;
};

// The order of the fields in each transfer() is their order in the bytes. Adding, removing or
// moving one changes the format for both directions, and bytes written before no longer match.
template <class S>
void transfer(S& s, QRNFunctionConstant& c) {
  s(c.name), s(c.type), s(c.index);
}
template <class S>
void transfer(S& s, QRNStructMember& m) {
  s(m.name), s(m.dataType);
}
template <class S>
void transfer(S& s, QRNArgument& a) {
  s(a.name), s(a.type), s(a.dataType), s(a.access), s(a.index), s(a.structName), s(a.members);
}
template <class S>
void transfer(S& s, ConstantValue& c) {
  s(c.name), s(c.type), s(c.bytes);
}
template <class S>
void transfer(S& s, Member& m) {
  s(m.type), s(m.offset), s(m.size);
}
template <class S>
void transfer(S& s, Parameter& p) {
  s(p.place), s(p.address), s(p.index), s(p.size), s(p.type), s(p.members);
}
template <class S>
void transfer(S& s, ConstantUse& c) {
  s(c.constant), s(c.symbol);
}
template <class S>
void transfer(S& s, Input& i) {
  s(i.place), s(i.index), s(i.offset);
}
template <class S>
void transfer(S& s, Call& c) {
  s(c.function), s(c.arguments);
}
template <class S>
void transfer(S& s, Part& p) {
  s(p.code), s(p.constants);
}
template <class S>
void transfer(S& s, Graph& g) {
  s(g.functions), s(g.calls), s(g.earlyOut);
}
template <class S>
void transfer(S& s, FunctionCode& f) {
  // Empty fields are written too: a string or vector then takes the eight bytes of its count, and
  // a null pointer one byte.
  s(f.name), s(f.type), s(f.returnType), s(f.returnSize), s(f.together), s(f.arguments), s(f.parameters),
      s(f.constants), s(f.bitcode), s(f.graph);
}
template <class S>
void transfer(S& s, LibraryCode& l) {
  s(l.functions);
}

}  // namespace quarn
