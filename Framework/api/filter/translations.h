// The names and descriptions of the library's own filters in the user's language, from tables beside its modules.
#pragma once
#include <string>
#include <string_view>

// The table "Filters" has names by class, "Keys" those of inputs, "Categories" those of categories, and "Descriptions"
// what filters and inputs do. Returns the fallback if the table lacks the key.
std::string translated(const char* table, std::string_view key, std::string_view fallback);
// Returns the text of an input: that under "<filter>.<input>", or else `own`, or else that under the input's key, which
// is for all filters, or else `usual`.
std::string translatedInput(const char* table, std::string_view filter, std::string_view input, const char* own,
                            std::string_view usual);
