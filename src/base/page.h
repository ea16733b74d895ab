#pragma once
#include <cstddef>

// Memory that begins at the border of a page, as disks like it best.
struct alignas(4096) Page { std::byte bytes[4096]; };
