# One file that two kinds of computers can start. Windows finds the headers of a 64-bit program, and code that says where
# the game is to be seen. A shell finds a quoted word from MZ=' up to the closing quote, and after it the game.
# No byte in between may be a quote (0x27).

        .equ    image, 0x140000000
        .equ    headers_size, 0x200                     # the section's place in the file
        .equ    section_place, 0x1000                   # and in memory

        .macro  place label                             # where something lies in memory, counted from the image's start
        .long   \label - section + section_place
        .endm

        .data
file:   .ascii  "MZ='\n"
        .org    0x3c
        .long   signature - file
signature:
        .ascii  "PE\0\0"
        .short  0x8664, 1                               # x86-64, one section
        .long   0, 0, 0
        .short  sections - optional, 0x23               # a program, with its place in memory fixed
optional:
        .short  0x20b, 0                                # 64-bit
        .long   section_end - section, 0, 0
        place   code
        .long   section_place
        .quad   image
        .long   0x1000, 0x200                           # alignment in memory and in the file
        .short  6, 0, 0, 0, 6, 0                        # versions: of the system, of the image, of the subsystem
        .long   0, 0x2000, headers_size, 0
        .short  2, 0x8100                               # with a window; no code in data
        .quad   0x100000, 0x1000, 0x100000, 0x1000      # stack and heap
        .long   0, 16
        .long   0, 0
        place   imports
        .long   imports_end - imports
        .fill   14, 8, 0
sections:
        .ascii  ".text\0\0\0"
        .long   section_end - section, section_place, section_end - section, headers_size, 0, 0, 0
        .long   0xe0000020                              # code that is read, written and run

        .org    headers_size
section:
code:   sub     $40, %rsp
        xor     %ecx, %ecx
        lea     text(%rip), %rdx
        lea     title(%rip), %r8
        mov     $0x40, %r9d                             # with the sign for information
        call    *message_box(%rip)
        xor     %ecx, %ecx
        call    *exit_process(%rip)

        .balign 8
message_box:                                            # filled in when the program is loaded
        place   message_box_name
        .long   0
        .quad   0
exit_process:
        place   exit_process_name
        .long   0
        .quad   0
imports:
        .long   0, 0, 0
        place   user32
        place   message_box
        .long   0, 0, 0
        place   kernel32
        place   exit_process
        .fill   5, 4, 0
imports_end:
message_box_name:
        .asciz  "\0\0MessageBoxA"
        .balign 2
exit_process_name:
        .asciz  "\0\0ExitProcess"
user32: .asciz  "USER32.dll"
kernel32:
        .asciz  "KERNEL32.dll"
title:  .asciz  "Tolvu sample"
text:   .asciz  "This sample plays where the launcher was built: on Linux, without a runner for Windows programs."
        .balign 0x200
section_end:

        .ascii  "'\n"
        .ifdef  evening
        .ascii  "evening=1\n"
        .endif
        .incbin "game.sh"                               # of the sample that is assembled
