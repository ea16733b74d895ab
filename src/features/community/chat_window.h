#pragma once
#include "account/connection.h"
#include "net/client.h"
#include "windows/kept_place.h"

namespace community {

enum class ChatScreen : std::uint8_t { friends, messages };

struct ChatTarget {
    ChatScreen screen = ChatScreen::friends;
    std::string handle = {};                                  // of whom to write to; empty: nobody in particular
    static const json::Record table;
};
Result<> validate_chat_target(const ChatTarget& target);

// Friends & Chat: a window of its own, which opens where the player left it.
class ChatWindow {
public:
    ChatWindow(shell::Shell& shell, files::Path kept_place) : shell(shell), place(std::move(kept_place)) {}
    static const std::string label;
    static constexpr const char* closes_first = "Close Friends & Chat before restarting to apply this update.";

    // There is one window: when it is open already, it turns to the new target.
    Result<> open(ChatTarget target = {});
    Result<> close();

    // Does `restart` while the window is not there, and cannot open either: nobody loses what they are writing.
    Result<> restart_without_chat(const std::function<Result<>()>& restart);

    // On the window thread, from `shell::Listener`, which tells of all windows.
    void placed(const shell::WindowState& window);
    void destroyed(const std::string& window);

    struct Context {
        bool offline = false;
        std::optional<std::string> account_key, connection_tag;         // the tag: of a session, and so only online
        ChatTarget target;
        std::uint64_t revision = 0;                           // raised whenever somebody opens the window
        bool library_open = false;
        static const json::Record table;
    };
    // For the window's page. Who is connected is asked of the service, once for each session.
    Result<Context> context(Store& store, net::Client& client, account::Connection& connection);

private:
    struct Wanted { ChatTarget target; std::uint64_t revision = 0; };

    shell::Shell& shell;
    windows::KeptPlace place;
    Guarded<Wanted> wanted{Rank::window, "Chat window busy."};
    std::atomic<bool> is_busy = false;                        // opening, or kept from it
};

}

template <> inline constexpr json::Spelling json::names<community::ChatScreen>[] = {"friends", "messages"};
