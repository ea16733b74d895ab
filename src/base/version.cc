/*
 * Holds the version text that `agent` puts after the name.
 */
#include "base/version.h"

constinit const std::string_view program_version = "0.36.223";
