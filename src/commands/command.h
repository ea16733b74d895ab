#pragma once
#include "base/result.h"
#include "json/read.h"
#include "shell/shell.h"
#include <array>
#include <map>
#include <span>
#include <stop_token>
#include <tuple>

// The pages ask for everything by named commands. A command is a plain function and a row in a table:
//
//     command<rank_wishlist>("rank_wishlist", Run::at_once, "gameId", "rank")
//
// Its parameters say what it needs: states of the program as `State&`, the calling window as `const Window&`, and its
// JSON arguments by value, in the order of the keys. It answers a `Result` of anything that has a JSON form. A task that
// may take long takes a `std::stop_token` too and gives up when the program ends.
namespace commands {

struct Window { std::string label; };

// The program's shared states, found by their types. Filled at start-up, before the first call; of two values of one
// type the first stays.
class States {
public:
    template <class... T> void add(T&... added) { (states.try_emplace(&key<T>, &added), ...); }
    template <class T> T* find() const {
        auto found = states.find(&key<T>);
        return found == states.end() ? nullptr : static_cast<T*>(found->second);
    }

private:
    template <class T> static constexpr char key = 0;
    std::map<const void*, void*> states;
};

enum class Run : std::uint8_t { at_once, task };              // on the command thread, in order; or on a worker
inline constexpr std::size_t most_keys = 10;

// What a command needs of the player's account.
enum class Needs : std::uint8_t {
    signed_in,
    nothing,
    play,                                                     // signed in, or offline with a remembered sign-in
    offline_play,                                             // a remembered sign-in that is still good
    identity
};

struct Command;
struct Invocation { const States& states; const Window& window; std::string_view arguments; std::stop_token stop = {}; };
using Answer = Result<shell::Reply>;

struct Command {
    std::string_view name;
    Run run;
    std::array<std::string_view, most_keys> keys;             // of the arguments, in the function's order
    std::array<const json::Type*, most_keys> types;           // theirs
    const json::Type* result;                                 // what it answers; none: bytes
    Answer (*answer)(const Command&, Invocation&);
    std::array<std::string_view, 3> windows = {"main"};       // which may call it
    std::string_view elsewhere = {};                          // what the library and the chat are told otherwise
    Needs needs = Needs::signed_in;
    std::string_view interrupted = {};                        // the answer when it ends by an exception
    std::string_view unknown = {};                            // the answer to arguments that cannot be read

    constexpr bool is_for(std::string_view window) const {
        return !window.empty() && (window == windows[0] || window == windows[1] || window == windows[2]);
    }
    constexpr Command also(std::string_view window) const {
        Command changed = *this;
        changed.windows[changed.windows[1].empty() ? 1 : 2] = window;
        return changed;
    }
    constexpr Command in_chat() const { return also("friends-chat"); }
    constexpr Command in_overlay() const { return also("game-overlay"); }
    constexpr Command only(std::string_view window, std::string_view otherwise = {}) const {
        return only(window, {}, otherwise);
    }
    constexpr Command only(std::string_view one, std::string_view other, std::string_view otherwise) const {
        Command changed = *this;
        changed.windows = {one, other};
        changed.elsewhere = otherwise;
        return changed;
    }
    constexpr Command with(Needs other) const {
        Command changed = *this;
        changed.needs = other;
        return changed;
    }
    constexpr Command when_interrupted(std::string_view sentence) const {
        Command changed = *this;
        changed.interrupted = sentence;
        return changed;
    }
    constexpr Command when_unknown(std::string_view sentence) const {
        Command changed = *this;
        changed.unknown = sentence;
        return changed;
    }
};

// A result that pages receive as bytes, not as JSON.
struct Bytes { std::string content; };

// How a parameter gets its value: `find` before the arguments are read, `hold` after the window was checked.
template <class P> struct Supply {                            // a JSON argument
    std::remove_cvref_t<P> value{};
    std::remove_cvref_t<P>&& give() { return std::move(value); }
};
template <class T> requires(!std::is_const_v<T>) struct Supply<T&> {      // a state
    T* state = nullptr;
    bool find(Invocation& call) { return (state = call.states.find<T>()); }
    Result<> hold() { return {}; }
    T& give() { return *state; }
};
template <> struct Supply<const Window&> {
    const Window* window = nullptr;
    bool find(Invocation& call) { return (window = &call.window); }
    Result<> hold() { return {}; }
    const Window& give() { return *window; }
};
template <> struct Supply<std::stop_token> {
    std::stop_token stop;
    bool find(Invocation& call) { stop = call.stop; return true; }
    Result<> hold() { return {}; }
    std::stop_token give() { return stop; }
};

namespace detail {

template <class P> inline constexpr bool is_argument = requires(Supply<P> s) { s.value; };

// Reads the arguments into `wanted` and checks the calling window; the refusal, or nothing.
Result<> admit(const Command& command, Invocation& call, std::span<void* const> wanted);

// As pages get it: a refusal of the service, or one with details, is a JSON document in place of the sentence.
Error told(Error refusal);

template <class T> Answer reply(const T& value) {
    if constexpr (std::same_as<T, Bytes>) return shell::Reply{value.content, true};
    else return shell::Reply{TRY(json::write(value))};
}

template <auto function> struct Body;
template <class R, class... P, R (*function)(P...)> struct Body<function> {
    static constexpr std::size_t arguments = (0 + ... + is_argument<P>);
    static consteval auto types() {
        std::array<const json::Type*, most_keys> types{};
        [[maybe_unused]] std::size_t next = 0;
        ([&] { if constexpr (is_argument<P>) types[next++] = &json::type<std::remove_cvref_t<P>>; }(), ...);
        return types;
    }

    using Outcome = std::conditional_t<std::is_void_v<R>, Result<>, R>;
    using Value = typename Outcome::value_type;
    static consteval const json::Type* result() {
        if constexpr (std::is_void_v<Value>) return &json::type<std::monostate>;
        else if constexpr (std::same_as<Value, Bytes>) return nullptr;
        else return &json::type<Value>;
    }

    // What was locked for the function is free again when this returns.
    static Outcome run(const Command& command, Invocation& call) {
        std::tuple<Supply<P>...> supplies;
        return std::apply([&](auto&... supply) -> Outcome {
            bool all_there = true;
            ([&] { if constexpr (!is_argument<P>) all_there = all_there && supply.find(call); }(), ...);
            if (!all_there) return fail("Tolvu is still starting. Please try again.");
            std::array<void*, arguments> wanted;
            [[maybe_unused]] std::size_t next = 0;
            ([&] { if constexpr (is_argument<P>) wanted[next++] = &supply.value; }(), ...);
            TRY(admit(command, call, wanted));
            Result<> held;
            ([&] { if constexpr (!is_argument<P>) if (held) held = supply.hold(); }(), ...);
            TRY(std::move(held));
            if constexpr (std::is_void_v<R>) return function(supply.give()...), Result<>();
            else return function(supply.give()...);
        }, supplies);
    }

    static Answer answer(const Command& command, Invocation& call) {
        Outcome outcome = run(command, call);
        if (!outcome) return std::unexpected(told(std::move(outcome.error())));
        if constexpr (std::is_void_v<Value>) return shell::Reply{"null"};
        else return reply(*outcome);
    }
};

}

template <auto function, class... K> consteval Command command(std::string_view name, Run run, K... keys) {
    static_assert(sizeof...(K) == detail::Body<function>::arguments, "one key for each argument of the function");
    using Body = detail::Body<function>;
    const Command row = {name, run, {keys...}, Body::types(), Body::result(), Body::answer};
    // What runs at once mostly holds the library, and an exception has broken that lock.
    return row.when_interrupted(run == Run::at_once ? "Library busy." : "The action was interrupted. Please try again.");
}

}
