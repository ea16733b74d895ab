/*
 * Maps a move's progress to JSON, where `copied` goes by `bytesCopied` and `total` by
 * `totalBytes`.
 */
#include "storage/move.h"

namespace storage {

using json::required;

constinit const json::Record MoveProgress::table = {"MoveProgress", json::strict, {
    required("state", &MoveProgress::state),
    required("bytesCopied", &MoveProgress::copied),
    required("totalBytes", &MoveProgress::total),
    required("message", &MoveProgress::message),
    required("canCancel", &MoveProgress::can_cancel)}};

}
