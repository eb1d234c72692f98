// The names and descriptions of the library's own filters in the user's language, from tables beside its modules.
#pragma once
#include <string>
#include <string_view>

// "Filters" has names by class, "Keys" those of inputs, "Categories" those of categories, "Descriptions" what filters
// and inputs do. What a table lacks is answered by the fallback.
std::string translated(const char* table, std::string_view key, std::string_view fallback);
// For an input, whose own text stands under "<filter>.<input>"; what stands under its key alone is for all of that
// name.
std::string translatedInput(const char* table, std::string_view filter, std::string_view input, const char* own,
                            std::string_view usual);
