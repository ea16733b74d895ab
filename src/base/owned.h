#pragma once
#include <memory>
#include <utility>

// Owns a value whose type only its maker needs to know: a struct can hold many features' states and stay a small header.
template <class T> class Owned {
public:
    Owned() = default;
    template <class... A> static Owned make(A&&... arguments) {
        Owned made;
        made.held = {new T{std::forward<A>(arguments)...}, [](T* value) { delete value; }};
        return made;
    }
    T& operator*() const { return *held; }
    T* operator->() const { return held.get(); }
    explicit operator bool() const { return held != nullptr; }

private:
    std::unique_ptr<T, void (*)(T*)> held{nullptr, [](T*) {}};
};
