/*
 * Prints a program for a reader: first its calls, in the way its form lists them, then the named
 * constants of its functions, each text once and in the order first met.
 */
#include "gpu/dag-descriptor.h"

#include <algorithm>

#include "core/print.h"

namespace VL {

void ConcatenatedDAGDescriptor::print(FILE* f) const {
  print_calls(f);
  std::vector<std::string> constants;
  for (const Ref<QRNFunction>& function : functions_)
    for (std::string& text : function->namedConstants())
      if (std::find(constants.begin(), constants.end(), text) == constants.end()) constants.push_back(std::move(text));
  if (!constants.empty()) fprintf(f, "\n// Function Constants\n");
  for (const std::string& text : constants) fprintf(f, "%s\n", text);
  fprintf(f, "\n");
}

}  // namespace VL
