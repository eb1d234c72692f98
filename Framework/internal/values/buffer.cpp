/*
 * Copies the bytes of a data argument out for a kernel, and describes them for logs.
 */
#include "values/buffer.h"

#include <cstring>

#include "core/hash.h"
#include "core/print.h"

namespace VL {

// The destination needs room for the whole length. Nil or empty data leaves it untouched.
void Buffer::copy_to(void* destination) const {
  if (data && data->length()) std::memcpy(destination, data->bytes(), data->length());
}

std::string Buffer::description() const {
  return bwFormat("<VL::Buffer %p>[%zu bytes]", static_cast<const void*>(data.get()), data->length());
}

void Buffer::print(FILE* stream, int) const {
  std::string text;
  // The bytes 01 AB 00 print as 0x01AB00; the digest keeps longer data to one short line.
  if (data->length() <= 32) {
    text = "0x";
    for (size_t i = 0; i < data->length(); i++) text += bwFormat("%02X", data->bytes()[i]);
  } else {
    XXHashHelper hash(XXHashHelper::Kind::Lasting);
    hash.add(data->bytes(), data->length());
    text = bwFormat("[len:%zu digest:%016llX]", data->length(), hash.digest());
  }
  fprintf(stream, "%s", text);
}

}  // namespace VL
