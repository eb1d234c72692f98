#include "Quarn/Loader.h"

#include <elf.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstring>
#include <vector>

#include "Quarn/TextureFunctions.h"

extern "C" {
// What the compiler's back end calls by itself.
void* memcpy(void*, const void*, size_t);
void* memset(void*, int, size_t);
void* memmove(void*, const void*, size_t);
float fminf(float, float);  // for some comparisons of halves
float fmaxf(float, float);
void* qrn_frame(qrn_dispatch*, unsigned size);  // room for the state of a waiting thread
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

// A jump to a function, whose address also serves where a program loads it from a table.
struct Stub {
  uint8_t jump[6] = {0xff, 0x25, 0, 0, 0, 0};
  uint8_t address[8];
  uint8_t rest[2] = {};
  explicit Stub(const void* to) { std::memcpy(address, &to, 8); }
};
static_assert(sizeof(Stub) == 16);

// Everything about the file that the loader reads more than once, checked against the file's size.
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

// Some hosts forbid memory that was ever written to run. There the finished pages go into a file without a name, which
// is mapped over them.
bool makeExecutable(uint8_t* pages, size_t size) {
  if (!mprotect(pages, size, PROT_READ | PROT_EXEC)) return true;
  rlimit largest{};
  if (getrlimit(RLIMIT_FSIZE, &largest) || largest.rlim_cur < size) return false;  // writing would end the process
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
  const auto refuse = [&](std::string why) {
    message = std::move(why);
    return nullptr;
  };
  Object o{bytes, {}, {}, {}};
  if (!o.open()) return refuse("The code is damaged.");

  // Code and constants first, then the stubs; what can be written has pages of its own.
  std::vector<size_t> at(o.sections.size());
  size_t size = 0, stubs = 0;
  for (bool writable : {false, true}) {
    for (size_t i = 0; i < o.sections.size(); i++) {
      const auto& s = o.sections[i];
      if (!(s.sh_flags & SHF_ALLOC) || static_cast<bool>(s.sh_flags & SHF_WRITE) != writable) continue;
      at[i] = aligned(size, std::max<size_t>(s.sh_addralign, 1));
      size = at[i] + s.sh_size;
    }
    if (!writable) {
      stubs = aligned(size, 16);
      size = stubs + o.symbols.size() * sizeof(Stub);
    }
    size = aligned(size, kPage);
    if (!writable) at.push_back(size);  // where the writable pages begin
  }
  const size_t fixed = at.back();
  auto code = std::unique_ptr<LoadedCode>(new LoadedCode);
  void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  uint8_t* base = code->memory_ = static_cast<uint8_t*>(memory);
  code->size_ = size;
  for (size_t i = 0; i < o.sections.size(); i++)
    if (const auto& s = o.sections[i]; s.sh_flags & SHF_ALLOC && s.sh_type != SHT_NOBITS)
      std::memcpy(base + at[i], bytes.data() + s.sh_offset, s.sh_size);

  std::vector<uint8_t*> values(o.symbols.size());
  for (size_t i = 1; i < o.symbols.size(); i++) {
    const auto& s = o.symbols[i];
    const std::string_view name = o.name(s);
    const void* target = nullptr;
    if (s.st_shndx == SHN_UNDEF) {
      target = reinterpret_cast<void*>(deviceFunction(name));
      if (!target) return refuse("The code calls '" + std::string(name) + "', which the device does not have.");
      values[i] = base + stubs + i * sizeof(Stub);
    } else if (s.st_shndx < o.sections.size()) {
      if (s.st_value > o.sections[s.st_shndx].sh_size) return refuse("The code is damaged.");
      target = values[i] = base + at[s.st_shndx] + s.st_value;
      if (name == "program" && s.st_size >= sizeof(qrn_program))
        code->program_ = reinterpret_cast<qrn_program*>(values[i]);
    }
    new (base + stubs + i * sizeof(Stub)) Stub(target);
  }

  for (auto& s : o.sections) {
    if (s.sh_type != SHT_RELA || s.sh_info >= o.sections.size() || !(o.sections[s.sh_info].sh_flags & SHF_ALLOC))
      continue;
    std::vector<Elf64_Rela> entries;
    if (!o.read(entries, s.sh_offset, s.sh_size / sizeof(Elf64_Rela))) return refuse("The code is damaged.");
    for (auto& r : entries) {
      const size_t symbol = ELF64_R_SYM(r.r_info), room = o.sections[s.sh_info].sh_size;
      if (symbol >= values.size() || r.r_offset > room || room - r.r_offset < 4) return refuse("The code is damaged.");
      uint8_t* place = base + at[s.sh_info] + r.r_offset;
      const uint8_t* to = values[symbol];
      int size = 4;
      int64_t value = 0;
      switch (ELF64_R_TYPE(r.r_info)) {
        case R_X86_64_64: value = reinterpret_cast<int64_t>(to) + r.r_addend, size = 8; break;
        case R_X86_64_PC64: value = to - place + r.r_addend, size = 8; break;
        case R_X86_64_PC32:
        case R_X86_64_PLT32: value = to - place + r.r_addend; break;
        case R_X86_64_GOTPCREL:
        case R_X86_64_GOTPCRELX:
        case R_X86_64_REX_GOTPCRELX:
          value = base + stubs + symbol * sizeof(Stub) + offsetof(Stub, address) - place + r.r_addend;
          break;
        default:
          return refuse("The code has a relocation of the unknown kind " + std::to_string(ELF64_R_TYPE(r.r_info)) +
                        ".");
      }
      if (room - r.r_offset < static_cast<size_t>(size)) return refuse("The code is damaged.");
      std::memcpy(place, &value, size);
    }
  }
  if (!code->program_) return refuse("The code has no program in it.");
  if (!makeExecutable(base, fixed)) return refuse("There is no memory for the code.");
  return code;
}

LoadedCode::~LoadedCode() {
  if (memory_) munmap(memory_, size_);
}

}  // namespace quarn
