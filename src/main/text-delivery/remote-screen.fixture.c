/*
 * As programs that show another computer on a full screen: takes mouse and keyboard, and passes all keys on. After a V
 * its own menu is open.
 */
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <stdio.h>
#include <string.h>

int main(void) {
  Display *display = XOpenDisplay(NULL);
  Window root = DefaultRootWindow(display);
  int width = DisplayWidth(display, 0), height = DisplayHeight(display, 0);
  Window screen = XCreateSimpleWindow(display, root, 0, 0, width, height, 0, 0, 0);
  Window menu = XCreateSimpleWindow(display, root, 0, 0, 100, 100, 0, 0, 0);
  XChangeWindowAttributes(display, menu, CWOverrideRedirect, &(XSetWindowAttributes){.override_redirect = True});
  XSetClassHint(display, screen, &(XClassHint){"remote-screen", "remote-screen"});
  XSelectInput(display, screen, KeyPressMask | ExposureMask);
  XMapRaised(display, screen);
  for (XEvent event;;) {
    XNextEvent(display, &event);
    if (event.type == Expose) {
      XSetInputFocus(display, screen, RevertToParent, CurrentTime);
      XGrabPointer(display, screen, True, 0, GrabModeAsync, GrabModeAsync, None, None, CurrentTime);
      XGrabKeyboard(display, screen, True, GrabModeAsync, GrabModeAsync, CurrentTime);
      XSync(display, False);
      puts("ready");
    }
    if (event.type == KeyPress) {
      const char *key = XKeysymToString(XLookupKeysym(&event.xkey, 0));
      if (strcmp(key, "v") == 0) XMapRaised(display, menu), XSync(display, False);
      puts(key);
    }
    fflush(stdout);
  }
}
