#pragma once
#include "Velorin/VLFilter.h"

// A window server that can draw windows through filters. Connections, windows, filters and flags are numbers that it
// defines; a status of 0 is success. A host with such a server sets it before it makes filters for it.
class LXSWindowServer {
 public:
  virtual ~LXSWindowServer() = default;
  virtual uint32_t newFilterByName(uint32_t connection, std::string_view name, uint32_t& filter) = 0;
  virtual uint32_t setFilterValues(uint32_t connection, uint32_t filter, const BWDictionary& values) = 0;
  virtual uint32_t addWindowFilter(uint32_t connection, uint32_t window, uint32_t filter, uint32_t flags) = 0;
  virtual uint32_t removeWindowFilter(uint32_t connection, uint32_t window, uint32_t filter) = 0;
  virtual void releaseFilter(uint32_t connection, uint32_t filter) = 0;
  static void set(std::shared_ptr<LXSWindowServer>);
};

// The window server's instance of a filter, which exists as long as this object. It has the filter's name and the
// inputs that are set here.
class VLLXSFilter : public BWObject {
  BW_CLASS(VLLXSFilter)
  VLLXSFilter() = default;
  // Nil if there is no window server, or it doesn't know the filter.
  static Ref<VLLXSFilter> filterWithFilter(const Ref<VLFilter>&, uint32_t connectionID);

  void setValuesForKeysWithDictionary(const Ref<BWDictionary>&);
  void setValue(Any value, std::string_view key) override { setValuesForKeysWithDictionary({{key, value}}); }
  uint32_t addToWindow(uint32_t window, uint32_t flags);
  uint32_t removeFromWindow(uint32_t window);
  std::string description() const override;

 protected:
  ~VLLXSFilter() override;

 private:
  std::shared_ptr<LXSWindowServer> server_;
  uint32_t connection_ = 0, filter_ = 0;
};
