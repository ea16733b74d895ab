#pragma once
#include "platform/x11_held_devices.h"
#include "shell_gtk/drawn_pointer.h"

// What a window of ours hears as from the desktop, which tells it nothing of devices that are held by themselves.
namespace shell {

void send_focus(GtkWindow* frame, bool on);
void send_key(GtkWindow* frame, const platform::HeldDevices::Event& event);
// A movement, a button or the wheel, with the pointer where the mouse is now.
void send_mouse(GtkWidget* page, const platform::HeldDevices::Event& event, DrawnPointer& pointer);

}
