/*
 * Answers the two media schemes on worker threads, so that the shell's handlers return without
 * waiting for disk or network. The shell, the state, the store and the client are held by
 * reference and must outlive that work.
 */
#include "media/schemes.h"
#include "shell/configuration.h"

namespace media {

Schemes::Schemes(shell::Shell& shell, State& media, Store& store, net::Client& client) {
    shell.serve(std::string(shell::media_scheme), [&, this](auto& asked, auto answer) {
        // The request and the answer are copied, since this runs after the handler has returned.
        const auto serve = [&, asked, answer] {
            answer(serve_public_media(media, asked));
            const auto service = media.service();
            const auto status = service ? (*service)->media_copy_status(std::string(file_named_by(asked.address)))
                                        : std::unexpected(service.error());
            if (status) shell.emit("project-media-state", json::compact(*status));
        };
        // needs_service is itself asked on a worker; only files with missing parts move on to
        // from_service.
        at_hand.run([&, this, serve, asked] {
            needs_service(media, asked) ? from_service.run(serve) : serve();
        });
    });
    shell.serve(std::string(shell::private_media_scheme), [&, this](auto& asked, auto answer) {
        // A refusal is answered at once and takes up no worker.
        if (auto wanted = read_private_request(asked); !wanted) return answer(std::move(wanted.error()));
        for_player.run([&, asked, answer] { answer(serve_private_media(store, client, asked)); });
    });
}

}
