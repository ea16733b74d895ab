#include "platform/game_sound.h"

namespace platform {

struct GameSound::Link {};

bool GameSound::is_supported() { return false; }

Result<GameSound> GameSound::start(const ProgramId&) {
    return fail("Game audio needs Windows build 20348 or newer. Choose video only on this system.");
}

GameSound::~GameSound() = default;
bool GameSound::feed(files::File) { return false; }
bool GameSound::has_ended() const { return true; }

}
