#pragma once
#include "base/result.h"
#include "json/table.h"

namespace support {

// The website's side of the installs that a player asks for there: the computers that are offered, and the requests
// with how far each is. Kept in a file.
class RemoteInstalls {
public:
    struct Game {
        std::string id, title, tag;
        std::int64_t asset_id = 0;
        std::string sha256;
    };
    explicit RemoteInstalls(std::filesystem::path file);

    // What a launcher asks; `computer` is its sign-in.
    Result<json::Value> answer(std::string_view action, const json::Value& data, const std::string& computer);
    // The player's click on a game's button.
    bool request(const std::string& computer, const Game& game);
    std::string page(const std::vector<Game>& games) const;

    struct Computer { std::string id, label; static const json::Record table; };
    struct Install {
        std::string id, computer, game, status;               // "asked" until the launcher has it
        json::Value request;
        static const json::Record table;
    };

private:
    struct Known { std::vector<Computer> computers; std::vector<Install> installs; static const json::Record table; };
    const std::filesystem::path file;
    Known known;
};

}
