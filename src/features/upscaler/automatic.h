#pragma once
#include "upscaler/upscaler.h"

// The picture that is drawn anew by itself. Nobody waits for it or hears how it goes, and no start fails by it.
namespace upscaler {

// The game was started from the library, and its own settings decide.
void auto_attach_on_launch(Upscaler& upscaler, const Core& core, const std::string& game);
// A web game or the gaming browser, for which one profile decides. `title`: that the player gave.
void auto_attach_with_profile(Upscaler& upscaler, const Core& core, const std::string& game,
                              const std::string& title = {});

// Of a game that we started and that still runs; what is to be known of it in the library is looked up.
Target target_of(const Core& core, const std::string& game, const platform::ProgramId& program);
Wish wish_of(const GpuProfile& profile);

}
