#pragma once
#include <cstdint>
#include <utility>

// Private memory in whole pages. While the pages are on offer, the kernel may take them back.
class PlexaPages {
 public:
  PlexaPages() = default;
  explicit PlexaPages(uint64_t size);  // filled with zeros; empty if there isn't enough memory
  PlexaPages(PlexaPages&& o) noexcept : base_(std::exchange(o.base_, nullptr)), size_(std::exchange(o.size_, 0)) {}
  PlexaPages& operator=(PlexaPages o) noexcept {
    std::swap(base_, o.base_);
    std::swap(size_, o.size_);
    return *this;
  }
  ~PlexaPages();
  char* base() const { return base_; }
  uint64_t size() const { return size_; }  // a multiple of the page size

  void offer();           // the kernel may take pages from now on, which then read as zeros
  bool isWhole() const;   // whether it has taken none since offer()
  bool reclaim();         // ends the offer; false if the kernel has taken pages
  void discard();         // gives all pages back to the kernel at once
  void allowHugePages();  // allows huge pages, which offer() forbids

 private:
  char* base_ = nullptr;
  uint64_t size_ = 0;
};
