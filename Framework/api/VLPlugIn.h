#pragma once
#include "Basework/Bundle.h"
#include "Basework/URL.h"

// Filters that others make: bundles "*.plugin" whose resource "Description.plist" lists filters, each a class of the
// bundle's code or a kernel file with its inputs. Nothing is loaded before one of these is called, and nothing twice.
// Not for several threads at once.
class VLPlugIn {
 public:
  // Those in the folders "Graphics/Filtlets" of the user's and the machine's data.
  static void loadAllPlugIns();
  static void loadNonExecutablePlugIns();  // kernel files only
  static void loadPlugInAllowExecutableCode(const Ref<BWURL>&, bool allowExecutableCode);
  static void loadPlugInAllowNonExecutable(const Ref<BWURL>&, bool allowNonExecutable);
  static void loadNonExecutablePlugIn(const Ref<BWURL>& url) { loadPlugInAllowExecutableCode(url, false); }
};

// The principal class of a plug-in's code. It is made once, when the code is loaded; false keeps the plug-in's filters
// out.
class VLPlugInRegistration : public BWObject {
  BW_CLASS(VLPlugInRegistration)
  virtual bool load(const Ref<BWBundle>&) { return true; }
};
