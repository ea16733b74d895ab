#include "platform/user.h"
#include <pwd.h>
#include <unistd.h>

namespace platform {

// Asked once, for the system's answer lies where it puts every thread's.
const User& user() {
    static const User known = [] {
        const passwd* record = getpwuid(getuid());
        return record ? User{record->pw_name, record->pw_dir} : User();
    }();
    return known;
}

}
