// Dates as programs write them for people. For this layer.
#pragma once
#include <string>
#include <string_view>

// As XMP has the same date: 2026-05-04T10:11:12+02:00. Programs write them as in camera tags, as in mail, or as their
// system tells the time. Empty for any other text.
std::string LXDateInText(std::string_view);
