#pragma once
#include <cstdint>
#include <utility>

// Private memory of whole pages, which the kernel may take back while it is marked disposable.
class PlexaPages {
 public:
  PlexaPages() = default;
  explicit PlexaPages(uint64_t size);  // zeros; empty when there is no memory
  PlexaPages(PlexaPages&& o) noexcept : base_(std::exchange(o.base_, nullptr)), size_(std::exchange(o.size_, 0)) {}
  PlexaPages& operator=(PlexaPages o) noexcept {
    std::swap(base_, o.base_);
    std::swap(size_, o.size_);
    return *this;
  }
  ~PlexaPages();
  char* base() const { return base_; }
  uint64_t size() const { return size_; }  // in whole pages

  void offer();           // from here on the kernel may take pages, which then read as zeros
  bool isWhole() const;   // whether it has taken none of those on offer so far
  bool reclaim();         // ends the offer; false when the kernel has taken some
  void discard();         // gives all of them back at once
  void allowHugePages();  // again, once they aren't on offer any more

 private:
  char* base_ = nullptr;
  uint64_t size_ = 0;
};
