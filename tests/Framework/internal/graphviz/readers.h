// Reads the drawings with other programs.
#pragma once
#include <gtest/gtest.h>

#include <cstdio>
#include <regex>

#include "Basework/Data.h"
#include "support/folder.h"

// Returns all that a program prints about a file. The program must accept the file.
inline std::string said(const std::string& program, const std::string& file, const std::string& after = "") {
  // The quotes let a path contain spaces, but not a single quote. Errors are merged into the text
  // so that a failure shows its cause.
  FILE* pipe = popen((program + " '" + file + "' " + after + " 2>&1").c_str(), "r");
  std::string text;
  // An int keeps the byte 0xFF apart from EOF.
  for (int c; (c = std::fgetc(pipe)) != EOF;) text += static_cast<char>(c);
  EXPECT_EQ(pclose(pipe), 0) << program << ": " << text;
  return text;
}

inline std::string saidOfPDF(const std::string& program, const Ref<BWData>& pdf, const std::string& after = "") {
  const TestFolder folder;
  return said(program, folder.write("graph.pdf", pdf->text()), after);
}
inline std::string textOfPDF(const Ref<BWData>& pdf) { return saidOfPDF("pdftotext -raw", pdf, "-"); }

inline std::vector<std::string> matches(const std::string& text, const std::string& pattern) {
  const std::regex expression(pattern);
  std::vector<std::string> all;
  // Takes the last group of the pattern, or the whole match if it has no group, since size() is
  // then 1.
  for (std::sregex_iterator i(text.begin(), text.end(), expression), end; i != end; ++i)
    all.push_back(i->str(i->size() - 1));
  return all;
}

// A failure evaluates both arguments again for its message, so a call passed as text runs twice.
#define EXPECT_HAS(text, part) EXPECT_NE((text).find(part), std::string::npos) << (part) << " is not in\n" << (text)
