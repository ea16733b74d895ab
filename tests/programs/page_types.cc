/*
 * Collects the command tables into one map by name, walks from each row through the types it takes
 * and returns, and prints all of them as TypeScript. The constructor has to find every type before
 * it names them, since a name depends on how many types share it, and `tell` then only looks names
 * up. While walking, each named type also learns whether some command answers with it, which later
 * decides which of its members are optional. With a file as argument the same text is compared
 * instead of printed, and the exit status tells the result.
 */
#include "app/commands.h"
#include "base/text.h"
#include "commands/operations.h"
#include "files/files.h"
#include <algorithm>
#include <cxxabi.h>
#include <fmt/ranges.h>

// Tells the pages, in TypeScript, what the program's tables say of its commands and of the records in them:
//     page-types > FILE    writes the file
//     page-types FILE      refuses one that says something else
namespace {

using json::Kind, json::Type;
using std::string;
using Texts = std::vector<string>;

constexpr std::string_view introduction =
    "// What pages can ask of the program and what it answers, as its own tables tell: `page-types` writes this file.\n"
    "// What a member means stands beside the C++ type of that name.\n";

// `detail` is untyped and its meaning follows from the kind, so this may only be called for a
// record.
const json::Record& record_of(const Type& type) { return *static_cast<const json::Record*>(type.detail); }
// A bare record counts as nameless: it gets no declaration and is written as the type of its first
// field wherever it is used.
bool has_name(const Type& type) { return type.name && !(type.kind == Kind::record && record_of(type).bare); }

// A type's name with that of the type around it, and the namespace: {"LoadedPageTransport", "Media"}.
struct Name { string own, space; };

// Takes the readable name apart at its colons. Parts with a capital are joined and the last other
// part is the namespace: `app::game_saves::Outer::Inner` gives {"OuterInner", "game_saves"}.
Name name_of(const Type& type) {
    // `__cxa_demangle` allocates its result with `malloc`, so it has to go back through `free`.
    const std::unique_ptr<char, decltype(&std::free)> whole(
        abi::__cxa_demangle(type.name->name(), nullptr, nullptr, nullptr), std::free);
    Name name;
    for (auto part : split(whole.get(), ':')) {
        if (part.empty() || part[0] == '(') continue;         // "(anonymous namespace)"
        if (std::isupper(part[0])) name.own += part;
        else name.space = part;
    }
    return name;
}

// ---- what a program tells

class Teller {
public:
    Teller() {
        // `emplace` keeps the row that came first, so a command from these tables wins over a
        // shell operation of the same name.
        for (auto table : app::all_commands()) for (auto& row : table) rows.emplace(row.name, &row);
        for (auto& row : commands::shell_operations) rows.emplace(row.name, &row);
        for (auto& [name, row] : rows) {
            // Arguments are only sent by pages, results are answered by the program. Both may be
            // null: unused argument places, and a command without a described result.
            for (auto* type : row->types) if (type) find_types(*type, false);
            if (row->result) find_types(*row->result, true);
        }
        name_types();
    }

    string tell() const {
        std::map<string, string> declared;                    // sorted by name
        // Names are unique by now, or `name_types` would have thrown; otherwise one declaration
        // would silently replace another here.
        for (auto& [type, named] : types) declared[named.name] = declaration(*type, named.is_answered);
        string text(introduction);
        for (auto& [name, content] : declared)
            text += fmt::format("\nexport type {} ={}{};\n", name, content.starts_with('\n') ? "" : " ", content);
        text += "\nexport type Commands = {\n";
        for (auto& [name, row] : rows) text += call(*row);
        return text + "};\n";
    }

private:
    struct Named {
        bool is_answered = false;                             // by some command: pages send it whole too
        string name;
    };

    // Marks a type and everything within it. A named type is walked again only when the mark rises
    // from sent to answered, so one met first as an argument and then as a result still passes the
    // mark on to its inner types. That also ends the walk for types that contain themselves,
    // provided the circle goes through a named type.
    void find_types(const Type& type, bool is_answered) {
        if (has_name(type)) {
            const auto [found, is_new] = types.try_emplace(&type);
            if (!is_new && found->second.is_answered >= is_answered) return;
            found->second.is_answered |= is_answered;
        }
        for (auto* inner : {type.inner, type.key}) if (inner) find_types(*inner, is_answered);
        if (type.kind == Kind::choice)
            for (auto* alternative : std::span(type.alternatives, type.count)) find_types(*alternative, is_answered);
        if (type.kind == Kind::record) for (auto& field : record_of(type).fields) find_types(*field.type, is_answered);
    }

    // Of types with the same name each has its namespace before it.
    void name_types() {
        // Counts the plain names first, because whether a type needs its namespace depends on all
        // the others: two called `Media`, in `app` and `game_saves`, become `AppMedia` and
        // `GameSavesMedia`.
        std::map<string, int> count;
        for (auto& [type, named] : types) ++count[name_of(*type).own];
        std::set<string> taken;
        for (auto& [type, named] : types) {
            const auto [own, space] = name_of(*type);
            named.name = count[own] > 1 ? capitalized(space) + own : own;
            // Can still happen, for instance when two outer namespaces hold the same inner one, as
            // only the innermost is used.
            if (!taken.insert(named.name).second) throw std::runtime_error("Two types are called " + named.name + ".");
        }
    }
    static string capitalized(string space) {
        for (std::size_t i = 0; i < space.size(); ++i)
            if (i == 0 || space[i - 1] == '_') space[i] = std::toupper(space[i]);
        // The underscores mark where words begin, so they may go only after the letters are
        // raised.
        std::erase(space, '_');
        return space;
    }

    // ---- types where they are used

    string text(const Type& type) const {
        // `at` throws for a type that `find_types` did not reach.
        if (has_name(type)) return types.at(&type).name;
        switch (type.kind) {
            case Kind::nothing: return "null";
            case Kind::boolean: return "boolean";
            case Kind::whole: case Kind::real: return "number";
            case Kind::optional: return text(*type.inner) + " | null";
            case Kind::list: case Kind::set: case Kind::fixed: return list_of(text(*type.inner));
            case Kind::map: {
                const string whole = fmt::format("Record<{}, {}>", text(*type.key), text(*type.inner));
                // TypeScript's `Record` over a union of spellings demands every key; `Partial`
                // lets a map hold just some of them.
                return type.key->kind == Kind::spelled ? "Partial<" + whole + ">" : whole;       // not for each value
            }
            case Kind::record: return text(*record_of(type).fields.begin()->type);            // a bare one
            case Kind::free: return "unknown";
            case Kind::worded: return type.inner ? text(*type.inner) : "string";          // `json::Named` has it
            default: return "string";
        }
    }
    // `[]` binds more tightly than `|`, so a list of `string | null` has to become `(string |
    // null)[]`.
    static string list_of(const string& item) { return item.contains(' ') ? fmt::format("({})[]", item) : item + "[]"; }

    // ---- declarations

    string declaration(const Type& type, bool is_answered) const {
        if (type.kind == Kind::record) return record(record_of(type), is_answered);
        // What is not a choice here is read as a table of `count` spellings. Those marked `also`
        // are left out of the type.
        Texts all;
        if (type.kind == Kind::choice)
            for (std::size_t i = 0; i < type.count; ++i) all.push_back(alternative(type, i));
        else
            for (auto& spelling : std::span(static_cast<const json::Spelling*>(type.detail), type.count))
                if (!spelling.also) all.push_back(fmt::format("'{}'", spelling.text));
        return one_of(all);
    }
    static string one_of(const Texts& all) {
        const string line = fmt::format("{}", fmt::join(all, " | "));
        // The long form starts with a line break, by which `tell` knows to put no space after the
        // equals sign.
        return line.size() <= 80 ? line : fmt::format("\n    | {}", fmt::join(all, "\n    | "));
    }

    // Without a tag the alternative is just its type. With a tag alone the tag is joined to the
    // type by `&`, and with a content key the type becomes that member: `{kind: 'a'; value: T}`.
    string alternative(const Type& type, std::size_t which) const {
        auto& choice = *static_cast<const json::Choice*>(type.detail);
        const Type& held = *type.alternatives[which];
        if (choice.tag.empty()) return text(held);
        // The tag's words and the types lie in two tables, which must be in the same order.
        const string tag = fmt::format("{}: '{}'", choice.tag, choice.alternatives.begin()[which]);
        if (held.kind == Kind::nothing) return fmt::format("{{{}}}", tag);
        if (choice.content.empty()) return fmt::format("({{{}}} & {})", tag, text(held));
        return fmt::format("{{{}; {}: {}}}", tag, choice.content, text(held));
    }

    string record(const json::Record& record, bool is_answered) const {
        string members, others;
        for (auto& field : record.fields) {
            // The members of a field marked `beside` belong to the record itself, so its type is
            // joined to the braces by `&`.
            if (field.beside) others += " & " + text(*field.type);
            else members += fmt::format("    {};\n", member(field, is_answered));
        }
        return fmt::format("{{\n{}}}{}", members, others);
    }

    string member(const json::Field& field, bool is_answered) const {
        const bool is_optional = field.type->kind == Kind::optional;
        // In an answered record only members that the program leaves out are optional. In one that
        // pages merely send, every optional value may be missing too.
        const bool may_lack = is_answered ? field.left_out : field.may_lack || is_optional;
        // A member that is left out when empty never arrives as null, so its type loses the `|
        // null`.
        string type = text(is_optional && field.left_out ? *field.type->inner : *field.type);
        // Narrows the first `string` in the type to the allowed words, so such a field's type must
        // contain one: `string[]` with the words a and b becomes `('a' | 'b')[]`.
        if (!field.words.empty()) {
            const auto at = type.find("string");
            const string words = fmt::format("'{}'", fmt::join(field.words, "' | '"));
            type.replace(at, 6, type.substr(at + 6).starts_with("[]") ? "(" + words + ")" : words);
        }
        return fmt::format("{}{}: {}", field.key, may_lack ? "?" : "", type);
    }

    // ---- commands

    string call(const commands::Command& row) const {
        Texts arguments;
        bool may_lack = true;                                 // all of them
        // The argument list ends at the first null type.
        for (std::size_t i = 0; i < row.types.size() && row.types[i]; ++i) {
            const bool is_optional = row.types[i]->kind == Kind::optional;
            arguments.push_back(fmt::format("{}{}: {}", row.keys[i], is_optional ? "?" : "", text(*row.types[i])));
            may_lack = may_lack && is_optional;
        }
        // A colon is not allowed in a plain TypeScript key.
        const string name = row.name.contains(':') ? fmt::format("'{}'", row.name) : string(row.name);
        // The argument object as a whole may be missing only if each of its members may.
        const string answer = row.result ? text(*row.result) : "ArrayBuffer", args = may_lack ? "args?" : "args";
        if (arguments.empty()) return fmt::format("    {}: () => {};\n", name, answer);
        string all = fmt::format("{}", fmt::join(arguments, "; "));
        if (name.size() + all.size() + answer.size() > 100)
            all = fmt::format("\n        {};\n    ", fmt::join(arguments, ";\n        "));
        return fmt::format("    {}: ({}: {{{}}}) => {};\n", name, args, all, answer);
    }

    std::map<std::string_view, const commands::Command*> rows;
    // Ordered by address, which may differ between runs; `tell` sorts by name so that the output
    // stays the same.
    std::map<const Type*, Named> types;
};

}

int main(int count, char** arguments) {
    const string told = Teller().tell();
    if (count == 1) return fmt::print("{}", told), 0;
    if (files::read_whole(arguments[1], 1'000'000) == told) return 0;
    fmt::print(stderr, "{1} differs from the program's tables. This writes it anew:\n    {0} > {1}\n", arguments[0],
               arguments[1]);
    return 1;
}
