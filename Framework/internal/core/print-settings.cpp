// The settings for debugging prints. Each is a number, followed by words.
#include <algorithm>
#include <cctype>
#include <cstring>

#include "core/log.h"
#include "core/setting.h"

using VL::setting::leadingInteger;

namespace {

// "context==name" or "context!=3": selects the contexts that print.
struct ContextFilter {
  enum { Any, Equal, NotEqual } mode = Any;
  std::string name;
  int32_t index = 0;

  // The words start at "context" or are empty: 7 characters, a sign of 2, then the operand.
  // "context!=main dot" selects all contexts but "main".
  explicit ContextFilter(std::string_view words) {
    if (words.empty()) return;
    // The minimum keeps substr from throwing if the text ends early.
    const std::string_view sign = words.substr(std::min<size_t>(7, words.size()), 2);
    mode = sign == "==" ? Equal : sign == "!=" ? NotEqual : Any;
    const std::string_view operand = words.substr(std::min<size_t>(9, words.size()));
    if (operand.empty()) return;
    if (std::isalpha(static_cast<unsigned char>(operand[0])))
      name = operand.substr(0, operand.find(' '));
    else if (std::isdigit(static_cast<unsigned char>(operand[0])))
      index = leadingInteger(operand);
  }
  bool passes(int32_t contextIndex, const char* contextName) const {
    // A name takes precedence over the number. The null check comes first, as a string can't be
    // compared with a null pointer.
    const bool same = name.empty() ? index == contextIndex : contextName && name == contextName;
    // With "context!=3", context 3 compares true with false and fails, while context 4 compares
    // false with false and passes.
    return mode == Any || same == (mode == Equal);
  }
  void printTo(std::string& out) const {
    const std::string set = bwFormat(" (set %s)", name.empty() ? std::to_string(index) : name);
    out += bwFormat(" context==<name|number>%s\n", mode == Equal ? set : "");
    out += bwFormat(" context!=<name|number>%s\n", mode == NotEqual ? set : "");
  }
};

struct Words {
  std::string text;
  int32_t number;
  // The text is declared before the number and thus set first, which the second initializer relies
  // on.
  explicit Words(const char* setting) : text(VL::setting::text(setting).value_or("")), number(leadingInteger(text)) {}

  // The text from the word on, if the word is at the start or after a space. Otherwise nothing.
  std::string_view from(std::string_view word) const {
    const std::string_view all = text;
    // Skips hits inside other words: in "nodot dot" the second one counts. The end isn't checked,
    // so prefixes such as "frame-" work.
    for (size_t at = all.find(word); at != all.npos; at = all.find(word, at + 1))
      if (at == 0 || all[at - 1] == ' ') return all.substr(at);
    return {};
  }
  bool has(std::string_view word) const { return !from(word).empty(); }
  // Unlike from(), accepts the word after any character, as in "2,context==main".
  std::string_view anywhere(std::string_view word) const {
    const size_t at = text.find(word);
    return at == text.npos ? std::string_view() : std::string_view(text).substr(at);
  }
};

struct TreeOptions : Words {
  ContextFilter context;
  int32_t frame = 0;
  const char* graphviz = nullptr;

  TreeOptions() : Words("VL_PRINT_TREE"), context(from("context")) {
    // Skips the 6 characters of "frame-", so "frame-12" gives 12; 0 means that no frame was
    // chosen.
    if (const auto word = from("frame-"); !word.empty()) frame = leadingInteger(word.substr(6));
    // The last match in this order wins, so "dot pdf" gives pdf. The pointers are to literals and
    // stay valid.
    for (const char* format : {"graphviz", "dot", "png", "pdf"})
      if (has(format)) graphviz = std::strcmp(format, "graphviz") == 0 ? "dot" : format;
    if (number != 0) x_log_text(summary());
  }
  std::string summary() const {
    std::string out = "VL_PRINT_TREE options flags:\n";
    const auto set = [](bool on) { return on ? "(set)" : ""; };
    const char* graphs[] = {"initial", "optimized", "program"};
    // The shift binds before the &: a number of 5 has bits 1 and 4, and marks initial and program.
    for (int i = 0; i < 3; i++) out += bwFormat("%3d  %s graph %s\n", 1 << i, graphs[i], set(number & 1 << i));
    for (const char* word : {"dump-inputs", "dump-intermediates", "dump-raw-intermediates", "dump-bqrn-intermediates",
                             "dump-outputs", "dump-timing"})
      out += bwFormat(" %s %s\n", word, set(text.find(word) != text.npos));
    context.printTo(out);
    out += bwFormat(" frame-<number> %s\n", frame ? bwFormat("(set frame-%d)", frame) : "");
    out += bwFormat(" <dot|pdf|png> %s\n\n", graphviz ? bwFormat("(set %s)", graphviz) : "");
    return out;
  }
};

struct TimeOptions : Words {
  ContextFilter context;
  TimeOptions() : Words("VL_PRINT_TIME"), context(anywhere("context")) {
    // Negative numbers count as on, and print the choices too.
    if (number == 0) return;
    std::string out = bwFormat("VL_PRINT_TIME options flags:\n depth=%d\n", number);
    context.printTo(out);
    x_log_text(out);
  }
};

struct ProgramOptions : Words {
  ContextFilter context;
  ProgramOptions() : Words("VL_PRINT_PROGRAM"), context(anywhere("context")) {}
};

template <class Options>
const Options& options() {
  // Each instantiation has its own value, so the option types don't share one. constinit rules out
  // dynamic initialization, so the value is ready before other static initializers run.
  static constinit VL::setting::Kept<const Options*> value;
  return *value.get([] { return &VL::setting::forever(std::make_unique<Options>()); });
}

}  // namespace

int32_t VL_PRINT_TREE() { return options<TreeOptions>().number; }
int32_t VL_PRINT_TREE_frame() { return options<TreeOptions>().frame; }
const char* VL_PRINT_TREE_graphviz() { return options<TreeOptions>().graphviz; }
bool VL_PRINT_TREE_dump_rois() { return options<TreeOptions>().has("dump-rois"); }
bool VL_PRINT_TREE_dump_inputs() { return options<TreeOptions>().has("dump-inputs"); }
bool VL_PRINT_TREE_dump_outputs() { return options<TreeOptions>().has("dump-outputs"); }
bool VL_PRINT_TREE_dump_intermediates() { return options<TreeOptions>().has("dump-intermediates"); }
bool VL_PRINT_TREE_dump_raw_intermediates() { return options<TreeOptions>().has("dump-raw-intermediates"); }
bool VL_PRINT_TREE_dump_bqrn_intermediates() { return options<TreeOptions>().has("dump-bqrn-intermediates"); }
bool VL_PRINT_TREE_dump_timing() { return options<TreeOptions>().has("dump-timing"); }
// KernelStats prints its report for negative numbers and from 2 on, and single runs from 3 on.
int32_t VL_PRINT_TIME() { return options<TimeOptions>().number; }
int32_t VL_PRINT_PROGRAM() { return options<ProgramOptions>().number; }

// Independent of the number: without a context word it passes every context, even if the number is
// 0.
bool VL_PRINT_TREE_context(int32_t index, const char* name) {
  return options<TreeOptions>().context.passes(index, name);
}
bool VL_PRINT_TIME_context(int32_t index, const char* name) {
  return options<TimeOptions>().context.passes(index, name);
}
bool VL_PRINT_PROGRAM_context(int32_t index, const char* name) {
  return options<ProgramOptions>().context.passes(index, name);
}
