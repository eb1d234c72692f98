/*
 * Reads the processor's name from the system's CPU list, and describes a CPU context as a
 * dictionary.
 */
#include "software/cpu-facts.h"

#include <fstream>

#include "device/context.h"

namespace VL {

const std::string& processor_name() {
  // Made at the first call and never freed, so the returned reference stays valid. Without a
  // "model name" line or a readable file, the name is "processor".
  static const std::string& name = *new std::string([] {
    std::ifstream info("/proc/cpuinfo");
    for (std::string line; std::getline(info, line);)
      if (const size_t colon = line.find(": "); line.starts_with("model name") && colon != line.npos)
        return line.substr(colon + 2);
    return std::string("processor");
  }());
  return name;
}

Ref<BWDictionary> cpu_switch_dictionary(const Context& context) {
  const auto info = make<BWDictionary>();
  info->set("kContextInfoSupportsQKB", false);
  info->set("kContextInfoIsQuarn", false);
  info->set("kContextInfoIsSoftware", true);
  info->set("kContextInfoWorkingFormat", context.workingFormat);
  if (const auto space = context.workingColorSpace()) info->set("kContextInfoWorkingSpace", space);
  return info;
}

}  // namespace VL
