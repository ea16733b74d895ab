#define DOCTEST_CONFIG_IMPLEMENT_WITH_MAIN
#include <doctest/doctest.h>
#include <fcntl.h>

// What tests write need not outlast the machine, only its programs, and the disk is slow while many of them run.
static int flushed(int descriptor) { return ::fcntl(descriptor, F_GETFD) == -1 ? -1 : 0; }
extern "C" int fsync(int descriptor) { return flushed(descriptor); }
extern "C" int syncfs(int descriptor) noexcept { return flushed(descriptor); }
