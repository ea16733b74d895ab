#pragma once
#include <string>
#include <string_view>

// What must hold for any bytes. A target ends the process when it does not.
void fuzz_address(std::string_view input);
void fuzz_backups(std::string_view input);
void fuzz_galleries(std::string_view input);
void fuzz_lzma2(std::string_view input);
void fuzz_mod_archive(std::string_view input);
void fuzz_mod_manifest(std::string_view input);
void fuzz_openmw_import(std::string_view input);
void fuzz_package(std::string_view input);
void fuzz_paths(std::string_view input);
void fuzz_player_request(std::string_view input);
void fuzz_records(std::string_view input);
void fuzz_save_archive(std::string_view input);
void fuzz_saves(std::string_view input);
void fuzz_seven_zip(std::string_view input);
void fuzz_signature(std::string_view input);
void fuzz_tes3_plugin(std::string_view input);
void fuzz_texture_pack(std::string_view input);
void fuzz_zip(std::string_view input);

// The archive with the right checksums of its directory, which would let no change through.
std::string approved_seven_zip(std::string_view input);

inline void must(bool holds) { if (!holds) __builtin_trap(); }
