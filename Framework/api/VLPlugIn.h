#pragma once
#include "Basework/Bundle.h"
#include "Basework/URL.h"

// Filters that others make: bundles "*.plugin" whose resource "Description.plist" lists filters, each a class of the
// bundle's code or a kernel file with its inputs. Nothing is loaded before one of these is called, and nothing twice.
// Not for several threads at once.
class VLPlugIn {
 public:
  // Those in the folders "Graphics/Filtlets" of the user's and the machine's data, and in "Filtlets" beside the
  // library's modules.
  static void loadAllPlugIns();
  static void loadNonExecutablePlugIns();  // kernel files only
  static void loadPlugInAllowExecutableCode(const Ref<BWURL>&, bool allowExecutableCode);
  static void loadPlugInAllowNonExecutable(const Ref<BWURL>&, bool allowNonExecutable);
  static void loadNonExecutablePlugIn(const Ref<BWURL>& url) { loadPlugInAllowExecutableCode(url, false); }
};

// The principal class of a plug-in's code. It is made once, when the code is loaded. After false nothing is registered
// of what the plug-in lists; the classes in its code can still be made by their names.
class VLPlugInRegistration : public BWObject {
  BW_CLASS(VLPlugInRegistration)
  virtual bool load(const Ref<BWBundle>&) { return true; }
};

// A plug-in's description: the name of its resource, and its keys.
inline constexpr const char* kDescriptionPlist = "Description";
inline constexpr const char* kVLPlugInFilterList = "VLPlugInFilterList";  // the filters' descriptions, by name
inline constexpr const char* kVLPlugInVersion = "VLPlugInVersion";        // for hosts
// Keys of a filter's description.
inline constexpr const char* kVLFilterClass = "VLFilterClass";  // its name, and that of its class if it has one
inline constexpr const char* kVLKernelFile = "VLKernelFile";    // without the extension
inline constexpr const char* kVLKernelFileExtension = "vlkernel";
inline constexpr const char* kVLFilterAttributes = "VLFilterAttributes";
inline constexpr const char* kVLInputs = "VLInputs";    // among the attributes: those of each argument of the kernel
inline constexpr const char* kVLOutputs = "VLOutputs";  // for hosts
inline constexpr const char* kVLHasCustomInterface = "VLHasCustomInterface";  // for hosts
