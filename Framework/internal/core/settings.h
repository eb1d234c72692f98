// The process-wide settings. Each is a function of the setting's name. It reads the environment variable, else the
// user's defaults for the library, else takes the built-in default. The value is cached for the life of the process.
#pragma once
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

#include "core/settings-table.h"

namespace VL::setting {
using Bool = bool;
using Int = int32_t;
using ULong = uint64_t;
using Double = double;
using YesNo = char;        // 'Y', 'N' or 0 when unset
using Text = const char*;  // null when unset
using EnvInt = Int;        // EnvInt and EnvText are only read from the environment
using EnvText = Text;
}  // namespace VL::setting

#define VL_SETTING(kind, name, standard, purpose) VL::setting::kind name();
VL_SETTINGS(VL_SETTING)
#undef VL_SETTING

uint32_t VL_PLEXA_WRAPPING(uint32_t callersFlag);  // the caller's flag, unless the setting turns it off
int32_t VL_EDIT_RED_EYE_VERSION();
bool VL_CACHE_PROGRAM_GRAPH();  // whether render graphs are cached by digest; off while timings are dumped
int32_t VL_WORKING_FORMAT();    // a pixel-format code that overrides a context's working format, or 0
const char* VL_TEMP_DIR();      // for dumps and log files

// Stream for debugging prints: standard error, standard output, the system log ("oslog"), or a file of that name in the
// temporary folder.
FILE* VL_LOG_FILE();

// "VL_PRINT_TREE" is a number, then words: "7 dump-inputs frame-3 pdf context==name". The numbers add up from 1 for the
// initial graph, 2 for the optimised one and 4 for programs.
int32_t VL_PRINT_TREE();
int32_t VL_PRINT_TREE_frame();
const char* VL_PRINT_TREE_graphviz();  // "pdf", "png", "dot" or null
bool VL_PRINT_TREE_dump_rois();
bool VL_PRINT_TREE_dump_inputs();
bool VL_PRINT_TREE_dump_outputs();
bool VL_PRINT_TREE_dump_intermediates();
bool VL_PRINT_TREE_dump_raw_intermediates();
bool VL_PRINT_TREE_dump_bqrn_intermediates();
bool VL_PRINT_TREE_dump_timing();
int32_t VL_PRINT_TIME();     // depth to which timings are printed
int32_t VL_PRINT_PROGRAM();  // not 0: print the compiled programs; 4: also the source that OpenCL gets
// Whether a context is selected by the setting's "context==" or "context!=", with a name or an index.
bool VL_PRINT_TREE_context(int32_t index, const char* name);
bool VL_PRINT_TIME_context(int32_t index, const char* name);
bool VL_PRINT_PROGRAM_context(int32_t index, const char* name);

// Values in the user's defaults of another domain, which are read at each call.
int32_t getHXPreferenceNumber(std::string_view key, std::string_view domain, int32_t standard);
float getHXPreferenceFloat(std::string_view key, std::string_view domain, float standard);

namespace VL {

// For tests: as long as it exists, the setting reads as if the environment variable had this text. Null: it isn't set.
class SettingOverride {
 public:
  SettingOverride(const char* name, const char* text);
  ~SettingOverride();
  SettingOverride(const SettingOverride&) = delete;
  SettingOverride& operator=(const SettingOverride&) = delete;

 private:
  const char* name_;
};

}  // namespace VL
