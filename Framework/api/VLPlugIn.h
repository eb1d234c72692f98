#pragma once
#include "Basework/Bundle.h"
#include "Basework/URL.h"

// Loads filters of other makers: bundles "*.plugin" whose resource "Description.plist" lists filters. Each is a class
// in the bundle's code, or a kernel file with its inputs. Nothing is loaded before you call one of these functions, and
// no bundle twice. Not thread-safe.
class VLPlugIn {
 public:
  // Loads the plug-ins in the folders "Graphics/Filtlets" of the user's and the machine's data, and in "Filtlets"
  // beside the library's modules.
  static void loadAllPlugIns();
  static void loadNonExecutablePlugIns();  // loads only filters that are kernel files
  static void loadPlugInAllowExecutableCode(const Ref<BWURL>&, bool allowExecutableCode);
  static void loadPlugInAllowNonExecutable(const Ref<BWURL>&, bool allowNonExecutable);
  static void loadNonExecutablePlugIn(const Ref<BWURL>& url) { loadPlugInAllowExecutableCode(url, false); }
};

// The principal class of a plug-in's code. One object is made when the code is loaded. If load() returns false, the
// filters that the plug-in lists aren't registered, but the classes in its code can still be made by their names.
class VLPlugInRegistration : public BWObject {
  BW_CLASS(VLPlugInRegistration)
  virtual bool load(const Ref<BWBundle>&) { return true; }
};

// A plug-in's description: the name of its resource, and its keys.
inline constexpr const char* kDescriptionPlist = "Description";
inline constexpr const char* kVLPlugInFilterList = "VLPlugInFilterList";  // the filters' descriptions, by name
inline constexpr const char* kVLPlugInVersion = "VLPlugInVersion";        // for hosts; the library ignores it
// Keys of a filter's description. kVLFilterClass is the filter's name, and that of its class if it has one.
inline constexpr const char* kVLFilterClass = "VLFilterClass";
inline constexpr const char* kVLKernelFile = "VLKernelFile";  // the name of the kernel file, without its extension
inline constexpr const char* kVLKernelFileExtension = "vlkernel";
inline constexpr const char* kVLFilterAttributes = "VLFilterAttributes";
inline constexpr const char* kVLInputs = "VLInputs";    // an attribute: a list that describes the kernel's arguments
inline constexpr const char* kVLOutputs = "VLOutputs";  // for hosts; the library ignores it
inline constexpr const char* kVLHasCustomInterface = "VLHasCustomInterface";  // for hosts; the library ignores it
