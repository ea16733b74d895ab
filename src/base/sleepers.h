#pragma once
#include <chrono>

// Those who sleep on a bell wake by the real clock. When a test moves the clocks, they wake that much sooner.
void wake_sooner(std::chrono::milliseconds by);
