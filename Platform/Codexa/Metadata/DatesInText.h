// Dates as programs write them for people. Internal to Codexa.
#pragma once
#include <string>
#include <string_view>

// Converts a date to the form of XMP: 2026-05-04T10:11:12+02:00. The text may have the form of Exif, of e-mails, or of
// C's `ctime`. Empty for any other text.
std::string LXDateInText(std::string_view);
