// A temporary folder for one test. The destructor removes it.
#pragma once
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <string>

struct TestFolder {
  std::filesystem::path path;
  TestFolder() {
    static std::atomic<int> next{0};
    path = std::filesystem::temp_directory_path() /
           ("velorin-test-" + std::to_string(getpid()) + "-" + std::to_string(next++));
    std::filesystem::remove_all(path);  // an earlier process with the same ID may have been killed
    std::filesystem::create_directories(path);
  }
  ~TestFolder() { std::filesystem::remove_all(path); }
  TestFolder(const TestFolder&) = delete;
  TestFolder& operator=(const TestFolder&) = delete;
  std::string operator/(const std::string& name) const { return path / name; }
  // Writes a file, and the folders on its way.
  std::string write(const std::string& name, std::string_view content) const {
    std::filesystem::create_directories((path / name).parent_path());
    std::ofstream(path / name, std::ios::binary) << content;
    return path / name;
  }
};
