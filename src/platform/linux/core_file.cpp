/*
 * Writes an ELF core file of the running process by hand, with plain system calls and static
 * buffers. write_core_file first reads the memory map, since every later choice of memory or files
 * looks there. It then gathers notes (threads, process, signal, files) in one buffer and pieces of
 * memory as program headers, which point at live memory until the end. Only then are the offsets
 * in the file settled and the bytes written. The buffers are shared by all functions here, and the
 * two counters are set back at the start of each dump.
 */
#include "platform/linux/core_file.h"

#include <elf.h>
#include <fcntl.h>
#include <link.h>
#include <sys/auxv.h>
#include <sys/procfs.h>
#include <sys/user.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string_view>

namespace zuno {

namespace {

constexpr uintptr_t page = 4096;
// 256 KiB, or 64 pages, from the stack pointer upwards: the innermost calls are kept, and a deeper
// stack loses its oldest ones.
constexpr uintptr_t most_of_a_stack = 256 << 10;

struct Mapping {
  uintptr_t begin, end, offset;
  bool readable, writable, executable;
  const char* name;
};

// All in static memory: the heap may be what has broken.
char maps_text[4 << 20];
Mapping mappings[16384];
size_t mapping_count;
Elf64_Phdr parts[8192];  // the notes, then pieces of memory
size_t part_count;
char notes[4 << 20];
size_t notes_size;

size_t read_whole(const char* path, char* room, size_t size) {
  const int file = open(path, O_RDONLY | O_CLOEXEC);
  size_t used = 0;
  // The system hands out files in /proc piece by piece, so one read is not enough. A file that
  // cannot be opened counts as empty, as its reads fail at once.
  for (ssize_t count; used < size && (count = read(file, room + used, size - used)) > 0;) used += size_t(count);
  close(file);
  return used;
}

// Lines like "7f1c2a000000-7f1c2a021000 rw-p 00001000 08:01 1234    /usr/lib/libc.so.6".
void read_mappings() {
  maps_text[read_whole("/proc/self/maps", maps_text, sizeof maps_text - 1)] = 0;
  mapping_count = 0;
  for (char* line = maps_text; *line && mapping_count < std::size(mappings);) {
    char* end = strchrnul(line, '\n');
    // Remembered before the newline is overwritten, as afterwards both cases look alike and the
    // step to end + 1 would leave the text.
    const bool last = *end == 0;
    *end = 0;
    Mapping& mapping = mappings[mapping_count++];
    char* at = nullptr;
    mapping.begin = strtoul(line, &at, 16);
    mapping.end = strtoul(at + 1, &at, 16);
    // `at` stands on the blank before "rw-p", so 1 to 3 are the rights, 4 is the sharing and at +
    // 5 is the blank before the offset.
    mapping.readable = at[1] == 'r';
    mapping.writable = at[2] == 'w';
    mapping.executable = at[3] == 'x';
    mapping.offset = strtoul(at + 5, &at, 16);
    // Points into maps_text, so it holds until the next read_mappings. Memory without a file, such
    // as "[stack]", gets the empty string.
    mapping.name = strchrnul(at, '/');
    if (last) break;
    line = end + 1;
  }
}

const Mapping* mapping_of(uintptr_t address) {
  for (size_t i = 0; i < mapping_count; ++i) {
    if (address >= mappings[i].begin && address < mappings[i].end) return &mappings[i];
  }
  return nullptr;
}

// The pages of this piece of memory, as far as they are there.
void add_memory(uintptr_t begin, uintptr_t size) {
  const Mapping* mapping = mapping_of(begin);
  if (!mapping || !mapping->readable || part_count == std::size(parts)) return;
  // Rounded out to whole pages, but not beyond the mapping: 0x20 bytes at 0x7010 become 0x7000 to
  // 0x8000. What would reach into the next mapping is cut off.
  const uintptr_t end = std::min((begin + size + page - 1) & ~(page - 1), mapping->end);
  begin &= ~(page - 1);
  // Many requests fall on the same pages. Only a piece that lies wholly within an earlier one is
  // dropped; one that merely overlaps is added in full.
  for (size_t i = 1; i < part_count; ++i) {
    if (begin >= parts[i].p_vaddr && end <= parts[i].p_vaddr + parts[i].p_memsz) return;
  }
  const uint32_t flags = PF_R | (mapping->writable ? PF_W : 0) | (mapping->executable ? PF_X : 0);
  parts[part_count++] = {.p_type = PT_LOAD, .p_flags = flags, .p_offset = 0, .p_vaddr = begin, .p_paddr = 0,
                         .p_filesz = end - begin, .p_memsz = end - begin, .p_align = page};
}

void add_libraries() {
  add_memory(reinterpret_cast<uintptr_t>(&_r_debug), sizeof _r_debug);
  // A debugger starts at the program's dynamic section, finds _r_debug through it and follows the
  // list of libraries from there. Each link of that chain has to be in the dump, or the libraries
  // after it stay unknown.
  add_memory(reinterpret_cast<uintptr_t>(_DYNAMIC), page);
  for (const link_map* library = _r_debug.r_map; library; library = library->l_next) {
    add_memory(reinterpret_cast<uintptr_t>(library), sizeof *library);
    add_memory(reinterpret_cast<uintptr_t>(library->l_name), 256);
    add_memory(reinterpret_cast<uintptr_t>(library->l_ld), page);
    add_memory(library->l_addr, page);  // names the very build of it
  }
  add_memory(getauxval(AT_SYSINFO_EHDR), 2 * page);  // the system's own code in every process
}

void add_note(uint32_t type, const void* data, size_t size) {
  static constexpr char owner[8] = "CORE";
  // The name's size counts its closing zero but not the padding: "CORE" is 5 and takes up 8 bytes.
  const Elf64_Nhdr head{.n_namesz = 5, .n_descsz = uint32_t(size), .n_type = type};
  // Notes begin at multiples of 4: 5 bytes of data take up 8, while the head still says 5.
  const size_t padded = (size + 3) & ~size_t{3};
  // A note that does not fit is left out whole, so the ones before it stay readable.
  if (notes_size + sizeof head + sizeof owner + padded > sizeof notes) return;
  auto append = [](const void* bytes, size_t count) {
    memcpy(notes + notes_size, bytes, count);
    notes_size += count;
  };
  append(&head, sizeof head);
  append(owner, sizeof owner);
  append(data, size);
  notes_size += padded - size;
}

void add_thread(const StoppedThread& thread, int signal) {
  const greg_t* from = thread.registers;
  const auto value = [from](int name) { return static_cast<unsigned long long>(from[name]); };
  user_regs_struct registers{};
  registers.r15 = value(REG_R15);
  registers.r14 = value(REG_R14);
  registers.r13 = value(REG_R13);
  registers.r12 = value(REG_R12);
  registers.rbp = value(REG_RBP);
  registers.rbx = value(REG_RBX);
  registers.r11 = value(REG_R11);
  registers.r10 = value(REG_R10);
  registers.r9 = value(REG_R9);
  registers.r8 = value(REG_R8);
  registers.rax = value(REG_RAX);
  registers.rcx = value(REG_RCX);
  registers.rdx = value(REG_RDX);
  registers.rsi = value(REG_RSI);
  registers.rdi = value(REG_RDI);
  registers.orig_rax = ~0ull;  // in no system call that would have to be begun again
  registers.rip = value(REG_RIP);
  registers.cs = 0x33;
  registers.eflags = value(REG_EFL);
  registers.rsp = value(REG_RSP);
  registers.ss = 0x2b;
  elf_prstatus status{};
  status.pr_pid = thread.id;
  status.pr_info.si_signo = signal;
  status.pr_cursig = static_cast<short>(signal);
  // The note holds the registers as a plain array in the order of user_regs_struct, so they are
  // copied as bytes.
  static_assert(sizeof status.pr_reg == sizeof registers);
  memcpy(&status.pr_reg, &registers, sizeof registers);
  add_note(NT_PRSTATUS, &status, sizeof status);
}

// Which files lie where: their count, the unit of the offsets, a place for each, then their names.
void add_files() {
  static char files[2 << 20];
  const Mapping* program = mapping_of(reinterpret_cast<uintptr_t>(_DYNAMIC));
  const auto is_code = [program](const Mapping& mapping) {  // fonts and caches would only make the debugger complain
    return strstr(mapping.name, ".so") || (program && strcmp(mapping.name, program->name) == 0);
  };
  // Must use the same test as the loop below, because the count decides where the names begin.
  const size_t count = size_t(std::count_if(mappings, mappings + mapping_count, is_code));
  auto* numbers = reinterpret_cast<unsigned long*>(files);
  // Two numbers lead, then three for each mapping: with 2 mappings the names begin at (2 + 6) * 8
  // = 64 bytes.
  char* names = files + (2 + 3 * count) * sizeof *numbers;
  *numbers++ = count;
  *numbers++ = page;
  for (size_t i = 0; i < mapping_count; ++i) {
    const Mapping& mapping = mappings[i];
    if (!is_code(mapping)) continue;
    *numbers++ = mapping.begin;
    *numbers++ = mapping.end;
    *numbers++ = mapping.offset / page;
    const size_t length = strlen(mapping.name) + 1;
    // A list cut short would contradict its count, so there is then no such note at all.
    if (names + length > files + sizeof files) return;
    memcpy(names, mapping.name, length);
    names += length;
  }
  add_note(NT_FILE, files, size_t(names - files));
}

}  // namespace

void write_core_file(const char* path, const StoppedThread* threads, size_t count, const siginfo_t& fault) {
  // Stacks can hold passwords.
  const int file = open(path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
  if (file < 0) return;
  read_mappings();
  // parts[0] is kept for the notes, whose size is known only at the end; memory starts at 1.
  part_count = 1;
  notes_size = 0;
  for (size_t i = 0; i < count; ++i) {
    // The thread at fault comes first and alone carries the signal: debuggers show the first one
    // as current. The notes about the whole process follow it once.
    add_thread(threads[i], i == 0 ? fault.si_signo : 0);
    if (i == 0) {
      static char auxiliary[4096];
      elf_prpsinfo process{};
      process.pr_sname = 'R';
      process.pr_pid = threads[0].id;
      strncpy(process.pr_fname, program_invocation_short_name, sizeof process.pr_fname - 1);
      add_note(NT_PRPSINFO, &process, sizeof process);
      add_note(NT_SIGINFO, &fault, sizeof fault);
      add_note(NT_AUXV, auxiliary, read_whole("/proc/self/auxv", auxiliary, sizeof auxiliary));
      add_files();
    }
    // Code on x86-64 may use 128 bytes below the stack pointer without moving it.
    add_memory(uintptr_t(threads[i].registers[REG_RSP]) - 128, most_of_a_stack);
  }
  add_libraries();
  // ELF wants loadable pieces in rising order of address. The notes stay in front.
  std::sort(parts + 1, parts + part_count, [](const Elf64_Phdr& a, const Elf64_Phdr& b) { return a.p_vaddr < b.p_vaddr; });

  Elf64_Ehdr head{};
  memcpy(head.e_ident, ELFMAG, SELFMAG);
  head.e_ident[EI_CLASS] = ELFCLASS64;
  head.e_ident[EI_DATA] = ELFDATA2LSB;
  head.e_ident[EI_VERSION] = EV_CURRENT;
  head.e_type = ET_CORE;
  head.e_machine = EM_X86_64;
  head.e_version = EV_CURRENT;
  head.e_phoff = head.e_ehsize = sizeof head;
  head.e_phentsize = sizeof(Elf64_Phdr);
  head.e_phnum = uint16_t(part_count);
  const auto place = [file](const void* bytes, size_t size, uint64_t at) { (void)!pwrite(file, bytes, size, off_t(at)); };
  // The headers' room is left free here, and they are written once the offsets are known: with 3
  // parts the notes begin at 64 + 3 * 56 = 232.
  uint64_t at = sizeof head + part_count * sizeof(Elf64_Phdr);
  parts[0] = {.p_type = PT_NOTE, .p_flags = 0, .p_offset = at, .p_vaddr = 0, .p_paddr = 0, .p_filesz = notes_size,
              .p_memsz = 0, .p_align = 4};
  place(notes, notes_size, at);
  // Memory starts on a page boundary, as p_align demands of offset and address together: notes
  // that end at 1232 put it at 4096.
  at = (at + notes_size + page - 1) & ~(page - 1);
  for (size_t i = 1; i < part_count; ++i) {
    parts[i].p_offset = at;
    // Should a piece fail to be written, the offset still moves on, so the later pieces lie where
    // their headers say.
    place(reinterpret_cast<const void*>(parts[i].p_vaddr), parts[i].p_filesz, at);
    at += parts[i].p_filesz;
  }
  place(parts, part_count * sizeof(Elf64_Phdr), sizeof head);
  place(&head, sizeof head, 0);  // last: a dump that was cut short is none
  (void)!ftruncate(file, off_t(at));
  close(file);
}

}  // namespace zuno
