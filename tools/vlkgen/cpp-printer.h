// Functions of a kernel text as C++, over the functions of software/kernel-runtime.h.
#pragma once
#include <string>

#include "Quill/Tree.h"

// The name of a function in the C++ text. Names get a trailing underscore, so that none clashes with words of C++.
std::string cppName(const quill::Function&);
std::string cppType(const quill::Type&);  // half precision becomes float; samplers are templates

std::string cppFunction(const quill::Function&);
std::string cppConstant(const quill::Variable&);  // a function without parameters, so that nothing runs at load time

// What the C++ form has no words for, with its place; empty when there is nothing.
quill::Diagnostics unsupportedIn(const quill::Function&);
