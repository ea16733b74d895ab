#pragma once
#include "store/state_file.h"
#include <memory>
#include <type_traits>

namespace store {

// A document that a feature keeps in memory and in its file, the same in both. Whoever holds the lock around it reads
// it in place; who needs it for longer shares it, for what is shared never changes: a new one takes its place.
template <class T> class Document {
public:
    using Check = Result<> (*)(const T&);

    Document(Path path, std::uint64_t limit, Check check, T content)
        : path(std::move(path)), limit(limit), check(check), current(std::make_shared<T>(std::move(content))) {}

    const T& operator*() const { return *current; }
    const T* operator->() const { return current.get(); }
    std::shared_ptr<const T> share() const { return current; }
    std::uint64_t revision() const { return changes; }        // another one after each change

    // The way of every change: `edit` works on a copy, the copy is checked whole and written, and only then it counts.
    // What `edit` refuses, or fails later, leaves the document and its file as they were.
    template <class F> auto change(F&& edit) {
        T next = *current;
        if constexpr (std::is_void_v<std::invoke_result_t<F, T&>>) {
            edit(next);
            return replace(std::move(next));
        } else {
            auto answer = edit(next);
            if (!answer) return answer;
            if (auto replaced = replace(std::move(next)); !replaced)
                answer = std::unexpected(std::move(replaced.error()));
            return answer;
        }
    }

    // The same for a document that was built elsewhere.
    Result<> replace(T next) {
        TRY(check(next));
        TRY(write_state_file(path, next, limit));
        current = std::make_shared<T>(std::move(next));
        ++changes;
        return {};
    }

    // Changes what may be lost, like the progress of a download: it reaches the file when the document is saved next.
    template <class F> decltype(auto) touch(F&& edit) {
        const auto mine = current;                            // taken after whoever shared it last has read it
        if (mine.use_count() > 2) current = std::make_shared<T>(*mine);
        ++changes;
        return edit(*current);
    }

    bool is_redirected() const { return store::is_redirected(path); }
    Result<> save() const { return write_state_file(path, *current, limit); }

private:
    Path path;
    std::uint64_t limit;
    Check check;
    std::shared_ptr<T> current;
    std::uint64_t changes = 0;
};

}
