#pragma once
#include <glib-object.h>
#include <memory>

namespace shell {

// Keeps one of GLib's objects as long as it lives.
struct Unref { void operator()(gpointer object) const { g_object_unref(object); } };
template <class T> using Ref = std::unique_ptr<T, Unref>;

}
