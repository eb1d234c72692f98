// Small model files, written field by field as protocol buffers.
#pragma once
#include <string>
#include <vector>

namespace onnx_file {

// Seven bits go into a byte, lowest first, and the top bit is set on each byte but the last. 300
// becomes the bytes 172 and 2: the low byte of 300 | 128, then 300 >> 7.
inline std::string varint(uint64_t value) {
  return value < 128 ? std::string(1, char(value)) : char(value | 128) + varint(value >> 7);
}
// The low three bits of the key are 0 here, for a varint, so field(1, 7) gives the bytes 8 and 7.
// A string literal can't convert to an integer and takes the overload below.
inline std::string field(int number, uint64_t value) { return varint(number << 3) + varint(value); }
// Nested messages use this too: the inner fields are joined first, as their total length has to
// precede them.
inline std::string field(int number, const std::string& bytes) {
  return varint(number << 3 | 2) + varint(bytes.size()) + bytes;
}

using Shape = std::vector<int>;  // 0 for a free size
inline constexpr int kFloats = 1;

inline std::string feature(const std::string& name, const Shape& shape, bool isImage) {
  std::string sizes;
  // Each size is a message of its own, so the order of the dimensions is kept. As 0 selects the
  // named size, a dimension of zero length can't be written.
  for (const int size : shape) sizes += field(1, size ? field(1, size) : field(2, "free"));
  return field(1, name) + field(2, field(1, field(1, kFloats) + field(2, sizes)) + (isImage ? field(6, "IMAGE") : ""));
}

// The parts of a graph.
inline std::string input(const std::string& name, const Shape& shape, bool isImage = false) {
  return field(11, feature(name, shape, isImage));
}
inline std::string output(const std::string& name, const Shape& shape, bool isImage = false) {
  return field(12, feature(name, shape, isImage));
}
inline std::string weights(const std::string& name, const Shape& shape, const std::vector<float>& values) {
  std::string tensor = field(2, kFloats) + field(8, name);
  for (const int size : shape) tensor += field(1, size);
  // The floats are copied as they lie in memory, which matches the format's raw data on
  // little-endian machines only. The number of values isn't compared with the shape.
  return field(5, tensor + field(9, std::string(reinterpret_cast<const char*>(values.data()), 4 * values.size())));
}
// A constant of 64-bit integers, which is how nodes take sizes.
inline std::string sizes(const std::string& name, const std::vector<int64_t>& values) {
  const std::string bytes(reinterpret_cast<const char*>(values.data()), 8 * values.size());
  return field(5, field(1, values.size()) + field(2, 7) + field(8, name) + field(9, bytes));
}
// The result belongs in the `attributes` of `node`. Several attributes can simply be joined.
inline std::string numbers(const std::string& name, const std::vector<int>& values) {
  std::string attribute = field(1, name) + field(20, 7);
  for (const int value : values) attribute += field(8, value);
  return field(5, attribute);
}
inline std::string text(const std::string& name, const std::string& value) {
  return field(5, field(1, name) + field(20, 3) + field(4, value));
}
inline std::string node(const std::string& type, const std::vector<std::string>& from, const std::string& to,
                        const std::string& attributes = "") {
  std::string fields = field(2, to) + field(4, type) + attributes;
  // Operators tell their inputs apart by position, so the order of `from` matters.
  for (const std::string& name : from) fields += field(1, name);
  return field(1, fields);
}

// Each output channel is a weighted sum of the input's.
inline std::string mixing(const std::string& from, const std::string& to, int inputs,
                          const std::vector<float>& matrix) {
  // The matrix has one row per output channel: six values for three inputs give the shape {2, 3,
  // 1, 1}. Its size must be a multiple of `inputs`. The weights are named after `to`, which
  // therefore has to be unique in the graph.
  return weights(to + "-weights", {int(matrix.size()) / inputs, inputs, 1, 1}, matrix) +
         node("Conv", {from, to + "-weights"}, to, numbers("kernel_shape", {1, 1}));
}

// `graph` is the joined results of the functions above. The outermost message has no length
// prefix, which is why more fields can be appended afterwards.
inline std::string model(const std::string& graph, int operators = 13) {
  return field(1, 7) + field(7, field(2, "test") + graph) + field(8, field(2, operators));
}
// Returns an entry of the model's metadata. Append it to the result of `model`.
inline std::string metadata(const std::string& key, const std::string& value) {
  return field(14, field(1, key) + field(2, value));
}

}  // namespace onnx_file
