// What a library calls of others goes through slots, each with the address of a function. A module may put its own
// there.
#pragma once
#include <dlfcn.h>
#include <link.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstring>

// For what runs before the module is ready.
#define EARLY __attribute__((disable_sanitizer_instrumentation, no_sanitize("all"), no_stack_protector))

namespace slots {

// The pages that the loader leaves read-only.
struct Sealed {
  uintptr_t begin = 0, end = 0;
};
// False when the library doesn't tell.
EARLY inline bool findSealedPart(const link_map& library, Sealed& sealed) {
  Dl_info info;
  if (!dladdr(library.l_ld, &info)) return false;
  const auto* file = static_cast<const ElfW(Ehdr)*>(info.dli_fbase);
  if (memcmp(file->e_ident, ELFMAG, SELFMAG) != 0) return false;
  const auto* parts = reinterpret_cast<const ElfW(Phdr)*>(static_cast<const char*>(info.dli_fbase) + file->e_phoff);
  const uintptr_t page = static_cast<uintptr_t>(getpagesize());
  for (int i = 0; i < file->e_phnum; i++)
    if (parts[i].p_type == PT_GNU_RELRO) {
      const uintptr_t begin = library.l_addr + parts[i].p_vaddr;
      sealed = {begin / page * page, (begin + parts[i].p_memsz) / page * page};
    }
  return true;
}

EARLY inline void replace(void** slot, void* function, const Sealed& sealed) {
  const auto at = reinterpret_cast<uintptr_t>(slot);
  const bool isSealed = at >= sealed.begin && at < sealed.end;
  void* const pages = reinterpret_cast<void*>(sealed.begin);
  if (isSealed && mprotect(pages, sealed.end - sealed.begin, PROT_READ | PROT_WRITE)) return;
  *slot = function;
  if (isSealed) mprotect(pages, sealed.end - sealed.begin, PROT_READ);
}

// Has the library call this function in place of the one of that name. Leaves a library alone whose form is another
// than usual.
EARLY inline void replace(const link_map& library, const char* name, void* function) {
  Sealed sealed;
  const bool liesBelowItsAddresses = library.l_addr > reinterpret_cast<uintptr_t>(library.l_ld);
  if (liesBelowItsAddresses || !findSealedPart(library, sealed)) return;
  uintptr_t values[DT_JMPREL + 1] = {};
  for (const auto* d = library.l_ld; d->d_tag != DT_NULL; d++)
    if (d->d_tag > 0 && d->d_tag <= DT_JMPREL) values[d->d_tag] = d->d_un.d_val;
  // Some loaders leave these addresses as they are in the file.
  const auto at = [&](int tag) __attribute__((disable_sanitizer_instrumentation)) {
    return values[tag] < library.l_addr ? values[tag] + library.l_addr : values[tag];
  };
  if (!values[DT_SYMTAB] || !values[DT_STRTAB]) return;
  const auto* symbols = reinterpret_cast<const ElfW(Sym)*>(at(DT_SYMTAB));
  const auto* names = reinterpret_cast<const char*>(at(DT_STRTAB));
  const struct {
    int begin, size;
  } tables[] = {{DT_RELA, DT_RELASZ}, {DT_JMPREL, DT_PLTRELSZ}};
  for (const auto& table : tables) {
    const auto* r = reinterpret_cast<const ElfW(Rela)*>(at(table.begin));
    for (size_t n = values[table.size] / sizeof *r; n--; r++)
      if (const auto symbol = ELF64_R_SYM(r->r_info); symbol && !strcmp(names + symbols[symbol].st_name, name))
        replace(reinterpret_cast<void**>(library.l_addr + r->r_offset), function, sealed);
  }
}

}  // namespace slots
