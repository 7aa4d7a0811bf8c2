/* As a desktop with a shortcut of its own, which it has taken before anybody else: tells of each Ctrl+Super+Escape. */
#include <X11/Xlib.h>
#include <X11/keysym.h>
#include <stdio.h>

int main(void) {
  Display *display = XOpenDisplay(NULL);
  int escape = XKeysymToKeycode(display, XK_Escape);
  XGrabKey(display, escape, ControlMask | Mod4Mask, DefaultRootWindow(display), True, GrabModeAsync, GrabModeAsync);
  XSync(display, False);
  puts("ready");
  for (XEvent event;;) {
    fflush(stdout);
    XNextEvent(display, &event);
    if (event.type == KeyPress) puts("pressed");
  }
}
