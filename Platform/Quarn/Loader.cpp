#include "Quarn/Loader.h"

#include <elf.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstring>
#include <vector>

#include "Quarn/TextureFunctions.h"

extern "C" {
// Functions to which the compiler inserts calls.
void* memcpy(void*, const void*, size_t);
void* memset(void*, int, size_t);
void* memmove(void*, const void*, size_t);
float fminf(float, float);  // called for some comparisons of half floats
float fmaxf(float, float);
void* qrn_frame(qrn_dispatch*, unsigned size);  // memory for the coroutine of a thread
}

namespace quarn {
namespace {

using Function = void (*)();
Function deviceFunction(std::string_view name) {
  static const QuarnTextureFunctions::Entry kCommon[] = {
      {"memcpy", reinterpret_cast<Function>(memcpy)},   {"memset", reinterpret_cast<Function>(memset)},
      {"memmove", reinterpret_cast<Function>(memmove)}, {"fminf", reinterpret_cast<Function>(fminf)},
      {"fmaxf", reinterpret_cast<Function>(fmaxf)},     {"qrn_frame", reinterpret_cast<Function>(qrn_frame)},
  };
  for (auto& e : kCommon)
    if (name == e.name) return e.function;
  const auto& textures = quarnTextureFunctions();
  for (int i = 0; i < textures.count; i++)
    if (name == textures.entries[i].name) return textures.entries[i].function;
  return nullptr;
}

constexpr size_t kPage = 4096;
size_t aligned(size_t v, size_t to) { return (v + to - 1) / to * to; }

// A jump to a function, as in a procedure linkage table. Its `address` also serves as the function's entry of the
// global offset table.
struct Stub {
  uint8_t jump[6] = {0xff, 0x25, 0, 0, 0, 0};
  uint8_t address[8];
  uint8_t rest[2] = {};
  explicit Stub(const void* to) { std::memcpy(address, &to, 8); }
};
static_assert(sizeof(Stub) == 16);

// The sections and symbols of an ELF object file, checked against the file's size.
struct Object {
  std::string_view bytes;
  std::vector<Elf64_Shdr> sections;
  std::vector<Elf64_Sym> symbols;
  std::string_view names;

  template <class T>
  bool read(std::vector<T>& out, uint64_t offset, uint64_t count) const {
    if (offset > bytes.size() || count > (bytes.size() - offset) / sizeof(T)) return false;
    out.resize(count);
    std::memcpy(out.data(), bytes.data() + offset, count * sizeof(T));
    return true;
  }
  bool open() {
    std::vector<Elf64_Ehdr> head;
    if (!read(head, 0, 1) || std::memcmp(head[0].e_ident, ELFMAG, SELFMAG) || head[0].e_type != ET_REL ||
        head[0].e_machine != EM_X86_64 || !read(sections, head[0].e_shoff, head[0].e_shnum))
      return false;
    for (auto& s : sections) {
      if (s.sh_type != SHT_NOBITS && (s.sh_offset > bytes.size() || s.sh_size > bytes.size() - s.sh_offset))
        return false;
      if (s.sh_size > (1u << 30) || s.sh_addralign > kPage) return false;
      if (s.sh_type != SHT_SYMTAB) continue;
      if (!read(symbols, s.sh_offset, s.sh_size / sizeof(Elf64_Sym)) || s.sh_link >= sections.size()) return false;
      const auto& text = sections[s.sh_link];
      names = bytes.substr(text.sh_offset, text.sh_size);
    }
    return !symbols.empty() && names.ends_with('\0');
  }
  std::string_view name(const Elf64_Sym& s) const { return s.st_name < names.size() ? names.data() + s.st_name : ""; }
};

// The memory layout of an object file: code and constants first, then the stubs. Writable sections have pages of their
// own.
struct Layout {
  std::vector<size_t> sections;
  size_t stubs = 0, writable = 0, size = 0;

  explicit Layout(const Object& object) : sections(object.sections.size()) {
    addSections(object, false);
    stubs = aligned(size, sizeof(Stub));
    size = writable = aligned(stubs + object.symbols.size() * sizeof(Stub), kPage);
    addSections(object, true);
    size = aligned(size, kPage);
  }

 private:
  void addSections(const Object& object, bool thatCanBeWritten) {
    for (size_t i = 0; i < sections.size(); i++) {
      const auto& s = object.sections[i];
      if (!(s.sh_flags & SHF_ALLOC) || static_cast<bool>(s.sh_flags & SHF_WRITE) != thatCanBeWritten) continue;
      sections[i] = aligned(size, std::max<size_t>(s.sh_addralign, 1));
      size = sections[i] + s.sh_size;
    }
  }
};

constexpr const char* kDamaged = "The code is damaged.";

// Links an object file in zeroed memory. The functions return what is wrong with the code, or an empty string.
class Linker {
 public:
  Linker(const Object& object, const Layout& layout, uint8_t* memory)
      : object_(object), layout_(layout), memory_(memory), symbols_(object.symbols.size()) {}

  std::string link() {
    for (size_t i = 0; i < object_.sections.size(); i++)
      if (const auto& s = object_.sections[i]; s.sh_flags & SHF_ALLOC && s.sh_type != SHT_NOBITS)
        std::memcpy(sectionAt(i), object_.bytes.data() + s.sh_offset, s.sh_size);
    for (size_t i = 1; i < symbols_.size(); i++)
      if (std::string wrong = place(i); !wrong.empty()) return wrong;
    for (const auto& s : object_.sections)
      if (std::string wrong = relocate(s); !wrong.empty()) return wrong;
    return program_ ? "" : "The code has no program in it.";
  }
  qrn_program* program() const { return program_; }

 private:
  uint8_t* sectionAt(size_t i) const { return memory_ + layout_.sections[i]; }
  uint8_t* stubAt(size_t symbol) const { return memory_ + layout_.stubs + symbol * sizeof(Stub); }

  std::string place(size_t symbol) {
    const auto& s = object_.symbols[symbol];
    const std::string_view name = object_.name(s);
    const void* target = nullptr;
    if (s.st_shndx == SHN_UNDEF) {
      target = reinterpret_cast<void*>(deviceFunction(name));
      if (!target) return "The code calls '" + std::string(name) + "', which the device does not have.";
      symbols_[symbol] = stubAt(symbol);
    } else if (s.st_shndx < object_.sections.size()) {
      if (s.st_value > object_.sections[s.st_shndx].sh_size) return kDamaged;
      target = symbols_[symbol] = sectionAt(s.st_shndx) + s.st_value;
      if (name == "program" && s.st_size >= sizeof(qrn_program))
        program_ = reinterpret_cast<qrn_program*>(symbols_[symbol]);
    }
    new (stubAt(symbol)) Stub(target);
    return {};
  }

  std::string relocate(const Elf64_Shdr& table) {
    if (table.sh_type != SHT_RELA || table.sh_info >= object_.sections.size()) return {};
    const auto& section = object_.sections[table.sh_info];
    if (!(section.sh_flags & SHF_ALLOC)) return {};
    std::vector<Elf64_Rela> entries;
    if (!object_.read(entries, table.sh_offset, table.sh_size / sizeof(Elf64_Rela))) return kDamaged;
    for (const auto& r : entries) {
      if (ELF64_R_SYM(r.r_info) >= symbols_.size() || r.r_offset > section.sh_size) return kDamaged;
      std::string wrong = relocate(r, sectionAt(table.sh_info) + r.r_offset, section.sh_size - r.r_offset);
      if (!wrong.empty()) return wrong;
    }
    return {};
  }

  std::string relocate(const Elf64_Rela& r, uint8_t* place, size_t room) {
    const size_t symbol = ELF64_R_SYM(r.r_info);
    const uint8_t* to = symbols_[symbol];
    size_t size = 4;
    int64_t value = 0;
    switch (ELF64_R_TYPE(r.r_info)) {
      case R_X86_64_64: value = reinterpret_cast<int64_t>(to) + r.r_addend, size = 8; break;
      case R_X86_64_PC64: value = to - place + r.r_addend, size = 8; break;
      case R_X86_64_PC32:
      case R_X86_64_PLT32: value = to - place + r.r_addend; break;
      case R_X86_64_GOTPCREL:
      case R_X86_64_GOTPCRELX:
      case R_X86_64_REX_GOTPCRELX: value = stubAt(symbol) + offsetof(Stub, address) - place + r.r_addend; break;
      default: return "The code has a relocation of the unknown kind " + std::to_string(ELF64_R_TYPE(r.r_info)) + ".";
    }
    if (room < size) return kDamaged;
    std::memcpy(place, &value, size);
    return {};
  }

  const Object& object_;
  const Layout& layout_;
  uint8_t* const memory_;
  std::vector<uint8_t*> symbols_;  // addresses of the symbols in the loaded code
  qrn_program* program_ = nullptr;
};

// Some systems forbid to execute memory that was written to. There the finished pages are copied to a memfd, which is
// mapped over them.
bool makeExecutable(uint8_t* pages, size_t size) {
  if (!mprotect(pages, size, PROT_READ | PROT_EXEC)) return true;
  rlimit largest{};
  // Writing would end the process by SIGXFSZ.
  if (getrlimit(RLIMIT_FSIZE, &largest) || largest.rlim_cur < size) return false;
  const int file = memfd_create("velorin-program", MFD_CLOEXEC);
  if (file < 0) return false;
  size_t written = 0;
  for (ssize_t n = 1; n > 0 && written < size; written += std::max<ssize_t>(n, 0))
    n = write(file, pages + written, size - written);
  const bool done =
      written == size && mmap(pages, size, PROT_READ | PROT_EXEC, MAP_PRIVATE | MAP_FIXED, file, 0) != MAP_FAILED;
  close(file);
  return done;
}

}  // namespace

std::unique_ptr<const LoadedCode> LoadedCode::load(std::string_view bytes, std::string& message) {
  Object object{bytes, {}, {}, {}};
  if (!object.open()) {
    message = kDamaged;
    return nullptr;
  }
  const Layout layout(object);
  auto code = std::unique_ptr<LoadedCode>(new LoadedCode);
  void* memory = mmap(nullptr, layout.size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  code->memory_ = static_cast<uint8_t*>(memory);
  code->size_ = layout.size;
  Linker linker(object, layout, code->memory_);
  std::string wrong = linker.link();
  if (wrong.empty() && !makeExecutable(code->memory_, layout.writable)) wrong = "There is no memory for the code.";
  if (!wrong.empty()) {
    message = std::move(wrong);
    return nullptr;
  }
  code->program_ = linker.program();
  return code;
}

LoadedCode::~LoadedCode() {
  if (memory_) munmap(memory_, size_);
}

}  // namespace quarn
