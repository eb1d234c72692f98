// Generated OpenCL C, read by the compiler of the build.
#pragma once
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

inline void expectValidOpenCL(const std::string& text) {
  const std::string file = testing::TempDir() + "program-" + std::to_string(getpid()) + ".cl";
  std::ofstream(file) << text;
  const std::string command = "clang-19 -x cl -cl-std=CL1.2 -Xclang -finclude-default-header -fsyntax-only -w " + file;
  EXPECT_EQ(std::system(command.c_str()), 0);
  std::remove(file.c_str());
}
