/*
 * Puts finished text on standard error, without interpreting percent signs in it.
 */
#include "core/log.h"

#include <cstdio>

void x_log_text(const std::string& text) { std::fwrite(text.data(), 1, text.size(), stderr); }
