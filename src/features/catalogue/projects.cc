/*
 * Gathers the ids of the project index into a sorted set, once, on first use. An index that cannot
 * be read counts as empty, so callers see no ids and no error. A missing document still ends the
 * process, inside `document`.
 */
#include "catalogue/projects.h"
#include "catalogue/documents.h"

namespace catalogue {
namespace {

struct Project { std::string id; static const json::Record table; };
constinit const json::Record Project::table = {"Project", json::lenient, {json::required("id", &Project::id)}};

struct Entry : std::variant<Project, json::Value> { using variant::variant; static const json::Choice table; };
constinit const json::Choice Entry::table = {"Entry", "", "", {}};

}

ProjectIds read_project_ids(std::string_view index) {
    ProjectIds ids;
    for (Entry& entry : json::read<std::vector<Entry>>(index).value_or(std::vector<Entry>()))
        if (Project* project = std::get_if<Project>(&entry)) ids.insert(std::move(project->id));
    return ids;
}

const ProjectIds& project_index_ids() {
    static const ProjectIds read_once = read_project_ids(document("projects.json"));
    return read_once;
}

}
