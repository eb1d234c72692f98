/*
 * Mirrors a filter in the window server that set() last installed and passes values and window
 * changes on to it. Each object keeps its own pointer to the server that was current when it was
 * made, so a later set() doesn't move existing filters, and the server's filter is released where
 * it was made.
 */
#include "Velorin/VLLXSFilter.h"

#include <mutex>

BW_CLASS_IMPLEMENT(VLLXSFilter, BWObject)

static std::mutex lock;
static auto& current() {  // call this only under the lock
  // Allocated once and never destroyed, so the pointer stays usable while other static objects are
  // torn down at exit.
  static auto& server = *new std::shared_ptr<LXSWindowServer>;
  return server;
}
void LXSWindowServer::set(std::shared_ptr<LXSWindowServer> server) {
  std::lock_guard guard(lock);
  current() = std::move(server);
}

Ref<VLLXSFilter> VLLXSFilter::filterWithFilter(const Ref<VLFilter>& filter, uint32_t connectionID) {
  auto made = make<VLLXSFilter>();
  {
    std::lock_guard guard(lock);
    made->server_ = current();
  }
  made->connection_ = connectionID;
  const auto name = as<BWString>((*filter->attributes())[kVLAttributeFilterName]);
  // Needs an installed server, a connection other than 0 and a filter name among the attributes;
  // otherwise the result is nil.
  if (!made->server_ || !connectionID || !name) return nullptr;
  return made->server_->newFilterByName(connectionID, *name, made->filter_) == 0 ? made : nullptr;
}

VLLXSFilter::~VLLXSFilter() {
  if (filter_) server_->releaseFilter(connection_, filter_);
}

void VLLXSFilter::setValuesForKeysWithDictionary(const Ref<BWDictionary>& values) {
  if (filter_) server_->setFilterValues(connection_, filter_, *values);
}
static constexpr uint32_t kNoFilter = ~0u;
uint32_t VLLXSFilter::addToWindow(uint32_t window, uint32_t flags) {
  return filter_ ? server_->addWindowFilter(connection_, window, filter_, flags) : kNoFilter;
}
uint32_t VLLXSFilter::removeFromWindow(uint32_t window) {
  return filter_ ? server_->removeWindowFilter(connection_, window, filter_) : kNoFilter;
}
std::string VLLXSFilter::description() const {
  return bwFormat("{VLLXSFilter cid %u; id 0x%lx}", connection_, filter_);
}
