#pragma once
#include "base/result.h"
#include <cstdint>
#include <exception>
#include <mutex>
#include <optional>

// Locks that wait are taken in this order only. Another order ends the program, for players too.
// A lock that is merely tried may be taken at any time.
enum class Rank : std::uint8_t {
    feature,
    second_feature,                                           // is taken while that of another feature is held
    core, account, service, window, leaf
};

namespace detail {
void enter(Rank rank);      // ends the process when this thread already holds a lock of this or a later rank
void leave(Rank rank);
}

// Data that is reached only through its lock. An exception that leaves a holder marks the lock as broken, because the
// data may be half changed: from then on everyone who asks gets the lock's busy sentence.
template <class T> class Guarded {
public:
    class Locked {
    public:
        Locked(Locked&& other) noexcept
            : owner(std::exchange(other.owner, nullptr)), lock(std::move(other.lock)), exceptions(other.exceptions), ranked(other.ranked) {}
        Locked& operator=(Locked&&) = delete;
        ~Locked() { release(); }
        T& operator*() const { return owner->value; }
        T* operator->() const { return &owner->value; }
        // Lets go before the end of the scope.
        void release() {
            if (!owner) return;
            if (std::uncaught_exceptions() > exceptions) owner->is_broken = true;
            if (ranked) detail::leave(owner->rank);
            owner = nullptr;
            lock.unlock();
        }

    private:
        friend Guarded;
        Locked(Guarded& owner, std::unique_lock<std::mutex> lock, bool ranked)
            : owner(&owner), lock(std::move(lock)), exceptions(std::uncaught_exceptions()), ranked(ranked) {}
        Guarded* owner;
        std::unique_lock<std::mutex> lock;
        int exceptions;
        bool ranked;
    };

    template <class... A>
    Guarded(Rank rank, std::string busy, A&&... arguments) : rank(rank), busy(std::move(busy)), value(std::forward<A>(arguments)...) {}
    Guarded(const Guarded&) = delete;

    // Waits for the lock. Answers the busy sentence when it is broken.
    Result<Locked> lock() {
        detail::enter(rank);
        std::unique_lock held(mutex);
        if (!is_broken) return Locked(*this, std::move(held), true);
        held.unlock();
        detail::leave(rank);
        return fail(busy);
    }

    // Does not wait: nothing when someone else holds the lock or it is broken.
    std::optional<Locked> try_lock() {
        std::unique_lock held(mutex, std::try_to_lock);
        if (!held || is_broken) return std::nullopt;
        return Locked(*this, std::move(held), false);
    }

    // Calls `look` with the data as const: an exception passes through and breaks nothing.
    template <class F> auto read(F&& look) -> Result<std::remove_cvref_t<std::invoke_result_t<F, const T&>>> {
        detail::enter(rank);
        struct Leave { Rank rank; ~Leave() { detail::leave(rank); } } leave{rank};
        std::unique_lock held(mutex);
        if (is_broken) return fail(busy);
        if constexpr (std::is_void_v<std::invoke_result_t<F, const T&>>) return look(std::as_const(value)), Result<>();
        else return look(std::as_const(value));
    }

private:
    const Rank rank;
    const std::string busy;
    std::mutex mutex;
    bool is_broken = false;
    T value;
};
