# Writes the guest page and its script as a source file. A text in the program may have 64 KiB.
file(READ ${PAGE} page)
file(READ ${SCRIPT} script)
file(WRITE ${OUT} "#include \"calls/server/guest_page.h\"\n
zuno::GuestPage zuno::built_in_guest_page() {
  return {R\"---(${page})---\", R\"---(${script})---\"};
}
")
