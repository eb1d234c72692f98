/*
 * Looks up texts for filters and their inputs in string tables, which are read together at the
 * first lookup and kept until the process ends.
 */
#include "Velorin/filter/translations.h"

#include <filesystem>
#include <map>

#include "Basework/Bundle.h"
#include "Basework/Process/Module.h"

// The name must be that of one of the four tables below, since the map has no entry for others.
static const Ref<BWDictionary>& tableNamed(std::string_view name) {
  static const auto& tables = *new std::map<std::string, Ref<BWDictionary>, std::less<>>([] {
    const auto own =
        BWBundle::bundleWithPath(std::filesystem::path(bwProductFile("filters.md")).parent_path().native());
    std::map<std::string, Ref<BWDictionary>, std::less<>> all;
    for (const char* table : {"Filters", "Keys", "Categories", "Descriptions"}) all[table] = own->strings(table);
    return all;
  }());
  return tables.find(name)->second;
}

std::string translated(const char* table, std::string_view key, std::string_view fallback) {
  const auto text = as<BWString>((*tableNamed(table))[key]);
  return text ? text->str() : std::string(fallback);
}

std::string translatedInput(const char* table, std::string_view filter, std::string_view input, const char* own,
                            std::string_view usual) {
  // With `own` given, the text that is shared by all filters isn't looked up.
  return translated(table, bwFormat("%s.%s", filter, input), own ? own : translated(table, input, usual));
}
