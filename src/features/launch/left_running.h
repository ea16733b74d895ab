#pragma once
#include "core/core.h"

// Games go on when the launcher ends, however it ends. A file tells the next start which programs they are: nothing may
// touch their files, and a second copy must not start. Preparations and private previews end with the launcher. When it
// was killed, the former end at the next start, and the latter with the next launcher.
namespace launch {

void remember_running_games(const Core& core);
// Their time counts again from now on: up to its end, the last launcher has counted it.
void take_up_running_games(Core& core);

}
