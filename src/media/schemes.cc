/*
 * Serves the pages' requests for public and private media, each on a worker, with separate slots
 * so that one kind cannot use up the other's turns. A public request is followed by an event with
 * the state of the file's copy.
 */
#include "media/schemes.h"
#include "shell/configuration.h"

namespace media {

Schemes::Schemes(shell::Shell& shell, State& media, Store& store, net::Client& client) {
    shell.serve(std::string(shell::media_scheme), [&, this](auto& asked, auto answer) {
        // The request and the answer are captured by value, as the work may outlast this callback.
        workers.run([&, this, asked, answer] {
            answer(serve_public_media(media, public_slots, asked));
            const auto service = media.service();
            const auto status = service ? (*service)->media_copy_status(std::string(file_named_by(asked.address)))
                                        : std::unexpected(service.error());
            if (status) shell.emit("project-media-state", json::compact(*status));
        });
    });
    shell.serve(std::string(shell::private_media_scheme), [&, this](auto& asked, auto answer) {
        workers.run([&, this, asked, answer] { answer(serve_private_media(store, client, private_slots, asked)); });
    });
}

}
