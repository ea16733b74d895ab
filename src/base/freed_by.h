#pragma once

// For a std::unique_ptr to what a library made in C, which has a function of its own to free it.
template <auto free> struct FreedBy {
    void operator()(auto* held) const { free(held); }
};
