// Runs Clang in this process. It only sees the language's own files, so that sources can't include files of the
// machine.
#include "Quarn/Frontend/Frontend.h"

#include <dlfcn.h>

#include <cstring>
#include <map>
#include <mutex>
#include <set>

#include "Quarn/Frontend/Declarations.h"
#include "Quarn/Frontend/Limits.h"
#include "Quarn/Frontend/Separate.h"
#include "Quarn/Serial.h"
#include "clang/CodeGen/CodeGenAction.h"
#include "clang/Frontend/CompilerInstance.h"
#include "clang/Frontend/FrontendActions.h"
#include "clang/Frontend/MultiplexConsumer.h"
#include "clang/Frontend/TextDiagnosticPrinter.h"
#include "clang/Lex/LexDiagnostic.h"
#include "clang/Lex/Pragma.h"
#include "clang/Lex/Preprocessor.h"
#include "clang/Sema/Sema.h"
#include "clang/Serialization/ASTWriter.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include "llvm/Support/VirtualFileSystem.h"
#include "llvm/Support/xxhash.h"

using namespace clang;

namespace quarn {

namespace {

constexpr const char* kHeader = "/quarn/header.h";
constexpr const char* kPrecompiled = "/quarn/header.pch";

// The macros "kernel" and "threadgroup" are also names of attributes, which get another spelling of the same length
// here. Byte order marks become blanks: some editors begin files with one, but other lines may now come before the
// file's text.
std::string respell(std::string_view source) {
  std::string text(source);
  constexpr std::string_view kMark = "\xEF\xBB\xBF";
  for (size_t at = text.find(kMark); at != std::string::npos; at = text.find(kMark, at))
    text.replace(at, kMark.size(), kMark.size(), ' ');
  constexpr std::pair<std::string_view, std::string_view> kWords[] = {{"kernel", "kernl_"},
                                                                      {"threadgroup", "threadgrp__"}};
  // Looks at the first word after each opening pair of brackets, so [[ kernel ]] becomes [[ kernl_
  // ]], while the macro elsewhere stays. The next character must end the word, which leaves
  // [[threadgroup_position_in_grid]] whole; at the end of the text, std::string gives a null
  // character there.
  for (size_t at = text.find("[["); at != std::string::npos; at = text.find("[[", at + 2)) {
    const size_t word = text.find_first_not_of(" \t", at + 2);
    for (auto& [from, to] : kWords)
      if (word != std::string::npos && text.compare(word, from.size(), from) == 0 &&
          !std::isalnum(static_cast<unsigned char>(text[word + from.size()])) && text[word + from.size()] != '_')
        text.replace(word, to.size(), to);
  }
  return text;
}

using Files = llvm::IntrusiveRefCntPtr<llvm::vfs::InMemoryFileSystem>;
Files languageFiles(const Header& header) {
  auto files = llvm::makeIntrusiveRefCnt<llvm::vfs::InMemoryFileSystem>();
  const std::string text = "#include \"language.h\"\n" + respell(header.text);
  // Copied, because text ends with this function. The fixed time of 0 and the same text each time
  // matter too: Clang compares the size and time of the files behind a precompiled header with
  // those it recorded.
  files->addFile(kHeader, 0, llvm::MemoryBuffer::getMemBufferCopy(text));
  for (auto* f = kLanguageFiles; f->name; f++)
    files->addFile(std::string("/quarn/") + f->name, 0, llvm::MemoryBuffer::getMemBuffer(f->text, f->name));
  // Sources may include the standard library. This file is empty, because the library is always there.
  files->addFile("/quarn/include/quarn_stdlib", 0, llvm::MemoryBuffer::getMemBuffer(""));
  return files;
}

// Sets up Clang for both the header and the sources. They have to share the switches, because
// Clang refuses a precompiled header that was made with other language options. messages must
// outlive the instance, whose printer writes to it.
std::unique_ptr<CompilerInstance> makeInstance(const Files& files, std::vector<const char*> arguments,
                                               llvm::raw_ostream& messages) {
  auto instance = std::make_unique<CompilerInstance>();
  auto* options = new DiagnosticOptions;
  options->ShowCarets = true;
  options->ShowPresumedLoc = true;  // messages have the line numbers that "#line" sets
  options->ErrorLimit = 20;
  instance->createDiagnostics(new TextDiagnosticPrinter(messages, options));
  instance->setVerboseOutputStream(std::make_unique<llvm::raw_null_ostream>());
  // With -disable-llvm-passes the module comes out unoptimised, though -O2 still shapes it for
  // optimising. -ffp-contract=off keeps a * b + c from becoming one fused operation, -fwrapv lets
  // signed integers wrap on overflow, and -relaxed-aliasing allows memory of one type to be read
  // as another.
  for (auto* a :
       {"-triple", "x86_64-unknown-linux-gnu", "-std=c++20", "-O2", "-disable-llvm-passes", "-discard-value-names",
        "-ffp-contract=off", "-fno-rtti", "-fno-strict-return", "-fwrapv", "-relaxed-aliasing", "-mrelocation-model",
        "pic", "-pic-level", "2", "-isystem", "/quarn/include", "-x", "c++"})
    arguments.push_back(a);
  CompilerInvocation::CreateFromArgs(instance->getInvocation(), arguments, instance->getDiagnostics());
  instance->getDiagnostics().setIgnoreAllWarnings(true);
  // Set after CreateFromArgs(), which fills these options from the switches and would overwrite
  // them. Constants such as 0.5 become float instead of double.
  LangOptions& language = instance->getLangOpts();
  language.SinglePrecisionConstants = true;
  language.GNUAsm = false;                  // inline assembly could run and read anything
  language.PCHInstantiateTemplates = true;  // otherwise each source instantiates the header's templates
  instance->createFileManager(files);
  return instance;
}

// A precompiled header, and the function constants that it declares.
struct Precompiled {
  std::string bytes;  // empty if the header can't be compiled
  std::vector<ConstantUse> constants;
};

Precompiled makePrecompiled(const Header& header, std::string& messages) {
  llvm::raw_string_ostream out(messages);
  auto instance = makeInstance(languageFiles(header), {kHeader}, out);
  instance->getFrontendOpts().Inputs = {
      FrontendInputFile(kHeader, InputKind(Language::CXX, InputKind::Source, false, InputKind::HeaderUnit_None, true))};

  // Like GeneratePCHAction, but writes to memory.
  struct Action : GeneratePCHAction {
    std::shared_ptr<PCHBuffer> buffer = std::make_shared<PCHBuffer>();
    Declarations all;
    std::vector<ConstantUse> constants;
    std::unique_ptr<ASTConsumer> CreateASTConsumer(CompilerInstance& c, StringRef) override {
      std::vector<std::unique_ptr<ASTConsumer>> consumers;
      // The consumers run in this order, so the tree is corrected before it is written out.
      consumers.push_back(makeAdjuster(all));
      consumers.push_back(std::make_unique<PCHGenerator>(c.getPreprocessor(), c.getModuleCache(), "", "", buffer,
                                                         c.getFrontendOpts().ModuleFileExtensions, false, false, false,
                                                         false));
      return std::make_unique<MultiplexConsumer>(std::move(consumers));
    }
    void EndSourceFileAction() override {
      // The declarations go away with the syntax tree once the action ends, so what is needed
      // later is turned into plain values here.
      for (auto* v : all.constants) constants.push_back(describeConstant(v, all));
      GeneratePCHAction::EndSourceFileAction();
    }
  } action;
  // The attribute handler stores what it finds through this pointer, and records nothing while it
  // is null. It must be reset before action is gone.
  Declarations::current = &action.all;
  const bool done = instance->ExecuteAction(action) && action.buffer->IsComplete;
  Declarations::current = nullptr;
  if (!done) return {};
  return {{action.buffer->Data.begin(), action.buffer->Data.end()}, std::move(action.constants)};
}

// This pragma follows the source, when all functions are declared. It is replaced by their thunks.
constexpr std::string_view kThunks = "#pragma quarn_thunks\n";
struct ThunkPragma : PragmaHandler {
  explicit ThunkPragma(Declarations& d) : PragmaHandler("quarn_thunks"), all(d) {}
  void HandlePragma(Preprocessor& pp, PragmaIntroducer, Token& token) override {
    // A function may have been declared several times.
    std::set<const FunctionDecl*> seen;
    // Earlier declarations are swapped for the definition, so that all mentions of a function
    // become one pointer and just the first entry stays.
    std::erase_if(all.functions, [&](auto& entry) {
      if (auto* definition = entry.first->getDefinition()) entry.first = definition;
      return entry.first->isInvalidDecl() || !seen.insert(entry.first).second;
    });
    std::set<std::string> names;
    std::string text;
    for (auto& [function, type] : all.functions) {
      const std::string name = function->getNameAsString();
      // Thunks are named without the namespace, so a::blur and b::blur would both need blur$t. The
      // diagnostic is the one of #error, which takes free text.
      if (!names.insert(name).second)
        pp.Diag(function->getLocation(), diag::err_pp_hash_error)
            << "the library has a function '" + name + "' already";
      PrintingPolicy policy(pp.getLangOpts());
      policy.SuppressUnwrittenScope = true;
      llvm::raw_string_ostream out(text);
      // For a::blur this writes QRN_THUNK(blur$t, ::a::blur). The ending $t also keeps the
      // adjuster from listing thunks as functions.
      out << "QRN_THUNK(" << name << "$t, ::";
      function->printQualifiedName(out, policy);
      out << ")\n";
    }
    if (pp.getDiagnostics().hasErrorOccurred()) text.clear();
    while (token.isNot(tok::eod)) pp.Lex(token);
    pp.EnterSourceFile(pp.getSourceManager().createFileID(llvm::MemoryBuffer::getMemBufferCopy(text, "thunks")),
                       nullptr, SourceLocation());
  }
  Declarations& all;
};

struct Action : EmitLLVMOnlyAction {
  Action(llvm::LLVMContext& c, Declarations& d, LibraryCode& l, size_t thunks)
      : EmitLLVMOnlyAction(&c), all(d), library(l), thunksAt(static_cast<unsigned>(thunks)) {}

  bool BeginSourceFileAction(CompilerInstance& instance) override {
    instance.getPreprocessor().AddPragmaHandler(new ThunkPragma(all));
    limitText(instance, thunksAt);
    return EmitLLVMOnlyAction::BeginSourceFileAction(instance);
  }
  std::unique_ptr<ASTConsumer> CreateASTConsumer(CompilerInstance& instance, StringRef file) override {
    std::vector<std::unique_ptr<ASTConsumer>> consumers;
    consumers.push_back(makeAdjuster(all));
    consumers.push_back(EmitLLVMOnlyAction::CreateASTConsumer(instance, file));
    return std::make_unique<MultiplexConsumer>(std::move(consumers));
  }
  void ExecuteAction() override {
    // The base class makes a Sema only if there is none. Made here, it is in place when
    // limitTemplates() is called, before parsing starts.
    getCompilerInstance().createSema(getTranslationUnitKind(), nullptr);
    limitTemplates(getCompilerInstance());
    EmitLLVMOnlyAction::ExecuteAction();
  }
  void EndSourceFileAction() override {
    // Functions are described while the syntax tree still exists, and only if there was no error.
    // The constants join those of the header, which compileSource() has put in.
    if (!getCompilerInstance().getDiagnostics().hasErrorOccurred()) {
      for (auto& [function, type] : all.functions)
        library.functions.push_back(std::make_shared<FunctionCode>(describe(function, type, all)));
      for (auto* v : all.constants) constants.push_back(describeConstant(v, all));
    }
    // This call hands the module from the consumer to the action, where takeModule() finds it.
    EmitLLVMOnlyAction::EndSourceFileAction();
  }
  Declarations& all;
  LibraryCode& library;
  const unsigned thunksAt;
  std::vector<ConstantUse> constants;
};

// Accepts only "-D…" and "-w", because other switches could name files.
bool definitions(std::string_view arguments, std::vector<std::string>& out, std::string& messages) {
  while (!arguments.empty()) {
    const size_t end = std::min(arguments.find(' '), arguments.size());
    std::string_view a = arguments.substr(0, end);
    arguments.remove_prefix(std::min(end + 1, arguments.size()));
    if (a.empty() || a == "-w") continue;
    // A bare "-D" is refused, because Clang would take the switch after it as the definition.
    if (!a.starts_with("-D") || a.size() < 3) {
      messages = "error: unknown argument: '" + std::string(a) + "'\n";
      return false;
    }
    out.emplace_back(a);
  }
  return true;
}

}  // namespace

// Ties a precompiled header's file to the build that wrote it. readPrelude() also uses the address
// of this constant to find the module that contains this code.
constexpr uint64_t kBuild =
#include "compiler-build.inc"
    ;

namespace {

// The file starts with these 24 bytes, written as they are in memory; then come the function
// constants and the precompiled header.
struct FileHead {
  uint64_t build, text, constants;  // digests of build and text, and the length of the function constants
};
uint64_t digestOf(const Header& header) { return llvm::xxh3_64bits(StringRef(header.text)); }

// The precompiled header that comes before sources, and its function constants.
struct Prelude {
  std::unique_ptr<llvm::MemoryBuffer> memory;
  StringRef bytes;  // empty if the header can't be compiled
  std::vector<ConstantUse> constants;
  std::string problem;
};

// Reads the header's file beside this module. Returns false if it is missing, or of another build or text.
bool readPrelude(const Header& header, Prelude& to) {
  Dl_info here{};
  dladdr(&kBuild, &here);
  SmallString<128> path(here.dli_fname ? here.dli_fname : "");
  llvm::sys::path::remove_filename(path);
  llvm::sys::path::append(path, header.file);
  auto file = llvm::MemoryBuffer::getFile(path, false, false);
  FileHead head{};
  if (!file || (*file)->getBufferSize() < sizeof head) return false;
  to.memory = std::move(*file);
  to.bytes = to.memory->getBuffer();
  std::memcpy(&head, to.bytes.data(), sizeof head);
  to.bytes = to.bytes.drop_front(sizeof head);
  // The length is checked before it is used to cut the file. On failure, the prelude may already
  // be partly filled, and makePrelude() then overwrites it.
  if (head.build != kBuild || head.text != digestOf(header) || head.constants > to.bytes.size()) return false;
  Reader constants(to.bytes.take_front(head.constants));
  constants(to.constants);
  to.bytes = to.bytes.drop_front(head.constants);
  return constants.complete();
}

// When the file can't be used, the header is compiled here. If that fails too, bytes is empty and
// problem has the messages.
std::unique_ptr<const Prelude> makePrelude(const Header& header) {
  auto made = std::make_unique<Prelude>();
  if (readPrelude(header, *made)) return made;
  Precompiled anew = makePrecompiled(header, made->problem);
  made->constants = std::move(anew.constants);
  made->memory = llvm::MemoryBuffer::getMemBufferCopy(anew.bytes);
  made->bytes = made->memory->getBuffer();
  return made;
}

const Prelude& preludeOf(const Header& header) {
  // Neither is ever destroyed, so threads that still compile while the process exits can use them.
  static auto& lock = *new std::mutex;
  static auto& all = *new std::map<uint64_t, std::unique_ptr<const Prelude>>;
  // The lock is held while a header is made, so a second thread waits for the result instead of
  // making it again.
  std::lock_guard guard(lock);
  auto& prelude = all[digestOf(header)];
  // A header that can't be compiled is kept as well, so later sources get its messages without
  // another attempt.
  if (!prelude) prelude = makePrelude(header);
  return *prelude;
}

}  // namespace

bool precompile(const Header& header, std::string& file, std::string& messages) {
  const Precompiled made = makePrecompiled(header, messages);
  Writer constants;
  constants(made.constants);
  const FileHead head{kBuild, digestOf(header), constants.bytes.size()};
  // The order must match the one in which readPrelude() takes the file apart.
  file = std::string(reinterpret_cast<const char*>(&head), sizeof head) + constants.bytes + made.bytes;
  return !made.bytes.empty();
}

// The library is only meant for use when this returns true: the action adds functions to it before
// separate() runs, which may still fail.
bool compileSource(const Header& header, std::string_view source, std::string_view arguments, LibraryCode& library,
                   std::string& messages) {
  const Prelude& prelude = preludeOf(header);
  if (prelude.bytes.empty()) {
    messages = prelude.problem;
    return false;
  }
  std::vector<std::string> defined;
  if (!definitions(arguments, defined, messages)) return false;

  llvm::raw_string_ostream out(messages);
  auto files = languageFiles(header);
  files->setCurrentWorkingDirectory("/");
  // Borrowed from the prelude, which preludeOf() keeps for the life of the process. The last
  // argument says that no null byte has to follow the data.
  files->addFile(kPrecompiled, 0, llvm::MemoryBuffer::getMemBuffer(prelude.bytes, "", false));
  const std::string text = respell(source) + "\n;\n" + std::string(kThunks);
  files->addFile("/program_source", 0, llvm::MemoryBuffer::getMemBuffer(text));
  std::vector<const char*> switches;
  for (auto& d : defined) switches.push_back(d.c_str());
  for (auto* s : {"-include-pch", kPrecompiled, "program_source"}) switches.push_back(s);

  Declarations all;
  Declarations::current = &all;
  // The module lives in this context, which is therefore declared before the action and the module
  // and destroyed after them.
  llvm::LLVMContext context;
  auto instance = makeInstance(files, switches, out);
  Action action(context, all, library, text.size() - kThunks.size());
  // The header's constants come from the prelude, because their attributes aren't parsed again
  // with the source.
  action.constants = prelude.constants;
  const bool done = instance->ExecuteAction(action);
  Declarations::current = nullptr;
  auto module = done ? action.takeModule() : nullptr;
  return module && separate(*module, action.constants, library, messages);
}

}  // namespace quarn
