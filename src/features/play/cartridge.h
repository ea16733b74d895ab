#pragma once
#include "catalogue/cartridges.h"
#include "core/core.h"

// Ports that play the player's own cartridge image.
namespace play {

using files::Path;

// The arguments with which the port plays the image, once it was found to be the right one.
Result<std::vector<std::string>> verify_cartridge_rom(const catalogue::CartridgePort& port, const Path& rom);

// From now on Play starts the game with this image; and so it is started.
Result<std::uint32_t> play_cartridge(Store& store, const std::string& game, const Path& rom);

}
