# Writes an assembler file that carries every file of a folder, for src/base/embedded.h:
#
#   cmake -D FOLDER=build/data -D TABLE=documents -D OUTPUT=documents.S -P embed.cmake
#
# 64 readable bytes follow each file, as fast parsers want them.
file(GLOB_RECURSE files RELATIVE ${FOLDER} ${FOLDER}/*)
list(SORT files)
set(contents "    .section .rodata\n")
set(table "    .section .data.rel.ro, \"aw\"\n    .balign 8\n    .global ${TABLE}\n${TABLE}:\n")
set(number 0)
foreach(name IN LISTS files)
  math(EXPR number "${number} + 1")
  string(APPEND contents "    .balign 64\nbegin${number}: .incbin \"${FOLDER}/${name}\"\nend${number}: .zero 64\n"
                         "name${number}: .asciz \"${name}\"\n")
  string(APPEND table "    .quad name${number}, begin${number}, end${number}\n")
endforeach()
file(WRITE ${OUTPUT} "${contents}${table}    .quad 0, 0, 0\n    .section .note.GNU-stack, \"\", %progbits\n")
