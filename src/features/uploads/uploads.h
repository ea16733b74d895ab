#pragma once
#include "base/workers.h"
#include "uploads/transfer.h"
#include <map>

// A creator's own media on their way to the service: files that were chosen, uploads that were begun, and the one that
// runs. What the service has confirmed is never sent again, whatever happens to the launcher in between.
namespace uploads {

struct State {
    struct MediaAccount { std::uint64_t identity; std::string key; };          // as the service confirmed it last
    struct Active { std::string id; std::stop_source stop; };

    std::vector<Upload> operations;                           // of all accounts; the same as in the journal
    std::optional<MediaAccount> account;
    std::optional<Active> active;
    std::optional<std::string> storage_problem;               // why the journal could not be written last
    std::map<std::string, std::shared_ptr<const Selection>> selections;         // by id
    std::uint64_t transferred = 0;                            // bytes of the active one that the storage has

    const Selection* selection(const std::string& id, std::uint64_t owner) const;
    bool is_active(const std::string& id) const { return active && active->id == id; }
};

// What pages see of a chosen file, and of an upload.
struct SelectionView {
    std::string id;
    FileInfo file;
    std::optional<std::string> preview;
    static const json::Record table;
};
SelectionView view_of(const Selection& selection);

struct UploadView {
    std::string id;
    std::optional<std::string> selection_id;                  // none: the file must be chosen again before bytes can go
    std::string space_id, project_id;
    FileInfo file;
    std::optional<std::string> asset_id;
    std::string phase;
    bool active = false, can_check_completion = false;
    std::uint64_t transferred_bytes = 0, confirmed_parts = 0;
    std::optional<std::string> error;
    static const json::Record table;
};

// All that they see of the state, for the account that is signed in.
struct Status {
    bool needs_identity = true;                               // nobody is known who may send something
    std::optional<std::string> session_tag;
    std::vector<UploadView> operations;
    std::vector<SelectionView> selections;
    std::optional<std::string> storage_problem;               // why nobody can write down how far the uploads are
    static const json::Record table;
};
Status status_of(const State& state, std::string session_tag);

class Uploads {
public:
    // Reads the journal. One that cannot be used is left alone, and then `usable` says why nothing works.
    Uploads(Store& store, net::Client& client, const files::Path& data_folder);
    ~Uploads() { pause_all(); }
    const Result<>& usable() const { return is_usable; }
    void pause_all();                                         // asks the running transfer to end, and does not wait
    // For a restart of the launcher, also when `usable` says no: nothing is sent while the answer is held. Refused while
    // a transfer runs.
    Result<Guarded<State>::Locked> hold_for_restart();

    // Who may upload. Whenever the service does not say so, what was chosen is dropped and the transfer pauses.
    Result<> confirm_account();
    Result<Status> status();                                  // asks nobody

    Result<std::uint64_t> owner();                            // identity of the confirmed account
    Result<SelectionView> add_selection(const files::Path& path);
    Result<> release_selection(const std::string& id);

    // Answers the upload's id; it goes on by itself.
    Result<std::string> begin(const std::string& selection_id, const std::string& space_id,
                              const std::string& project_id);
    Result<> resume(const std::string& id, const std::optional<std::string>& selection_id);
    Result<> pause(const std::string& id);
    Result<> forget(const std::string& id);                   // on this computer only

private:
    struct Context { std::uint64_t owner; std::string session_tag, account_key; };
    Result<Context> context();
    Result<> go_on(const Context& who, const std::string& id, const std::optional<std::string>& selection_id);
    Result<State::MediaAccount> ask_account(std::uint64_t identity);
    Result<> start(State& state, Upload& upload, std::shared_ptr<const Selection> selection,
                   std::uint64_t owner);
    Result<> note(const Upload& upload);
    void end(const Upload& upload);

    Store& store;
    net::Client& client;
    const files::Path folder;
    Result<> is_usable;
    Guarded<State> state{Rank::feature, "Upload state is busy."};
    Worker worker;                                            // ends before the rest
};

}

template <> struct commands::Supply<uploads::Uploads&> {
    uploads::Uploads* uploads = nullptr;
    bool find(Invocation& call) { return (uploads = call.states.find<uploads::Uploads>()); }
    Result<> hold() { return uploads->usable(); }
    uploads::Uploads& give() { return *uploads; }
};
