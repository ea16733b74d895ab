#pragma once
#include "core/core.h"
#include "platform/processes.h"

// Games go on when the launcher ends, however it ends. A file tells the next start which programs they are: nothing may
// touch their files, and a second copy must not start. Preparations and private previews end with the launcher. When it
// was killed, the former end at the next start, and the latter with the next launcher.
//
// Beside a running game only another small file is written, which tells how long the games were played in all. The
// preferences, which can be large, get that when a game ends.
namespace launch {

void remember_running_games(const Core& core);
void remember_play_time(Core& core);
// Their time counts again from now on: up to its end, the last launcher has counted it. What a kill kept from the
// preferences is written to them soon.
void take_up_running_games(Core& core);

// Ends a program that makes a game's data. True also when it has ended already.
bool stop_extractor(const platform::ProgramId& program);

}
