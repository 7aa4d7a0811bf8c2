/*
 * Reports every key press and release of the X11 desktop, whichever window has the focus, as JSON
 * lines on standard output, and takes commands as JSON lines on standard input. It ends when
 * standard input closes.
 *
 * Raw events are copies: the keys also reach the application in front. Holding a chord back would
 * take a grab, and a grab of "modifiers only" chords (Ctrl+Super) takes the modifiers away from
 * everybody. So "register_hotkeys" is acknowledged here and changes nothing.
 */
#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/extensions/XInput2.h>
#include <X11/keysym.h>
#include <poll.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

#define HEARTBEAT_MS 5000
#define KEYCODES 256
#define NAME_SIZE 16

/* Keys are named by their place on a US keyboard, as the page that records shortcuts names them. */
static const struct {
  const char *place, *name;
} NAMED_KEYS[] = {
    {"LCTL", "Ctrl"},       {"RCTL", "Ctrl"},        {"LFSH", "Shift"},     {"RTSH", "Shift"},
    {"LALT", "Alt"},        {"RALT", "Alt"},         {"ALT", "Alt"},        {"LVL3", "Alt"},
    {"LWIN", "Meta"},       {"RWIN", "Meta"},        {"LMTA", "Meta"},      {"RMTA", "Meta"},
    {"SUPR", "Meta"},       {"META", "Meta"},        {"SPCE", "Space"},     {"ESC", "Escape"},
    {"RTRN", "Enter"},      {"TAB", "Tab"},          {"BKSP", "Backspace"}, {"DELE", "Delete"},
    {"LEFT", "Left"},       {"RGHT", "Right"},       {"UP", "Up"},          {"DOWN", "Down"},
    {"HOME", "Home"},       {"END", "End"},          {"PGUP", "PageUp"},    {"PGDN", "PageDown"},
    {"PRSC", "PrintScreen"}, {"TLDE", "`"},          {"BKSL", "\\\\"},      {"LSGT", "\\\\"},
};
static const struct {
  const char *row, *keys;
} ROWS[] = {{"AE", "1234567890-="}, {"AD", "QWERTYUIOP[]"}, {"AC", "ASDFGHJKL;'"}, {"AB", "ZXCVBNM,./"}};

static char names[KEYCODES][NAME_SIZE];
static char held[KEYCODES][NAME_SIZE]; /* the name that was reported at the press */

static void name_place(const char *place, char *name) {
  for (size_t i = 0; i < sizeof NAMED_KEYS / sizeof *NAMED_KEYS; i++) {
    if (strcmp(place, NAMED_KEYS[i].place) == 0) {
      strcpy(name, NAMED_KEYS[i].name);
      return;
    }
  }
  int number = strlen(place) == 4 ? atoi(place + 2) : 0;
  for (size_t i = 0; i < sizeof ROWS / sizeof *ROWS; i++) {
    if (strncmp(place, ROWS[i].row, 2) == 0 && number >= 1 && number <= (int)strlen(ROWS[i].keys)) {
      snprintf(name, NAME_SIZE, "%c", ROWS[i].keys[number - 1]);
      return;
    }
  }
  if (strncmp(place, "FK", 2) == 0 && number > 0) {
    snprintf(name, NAME_SIZE, "F%d", number);
    return;
  }
  snprintf(name, NAME_SIZE, "Key-%s", place);
}

/* Many people make a Ctrl of Caps Lock. A modifier's own place keeps its name, as on that page. */
static const char *name_modifier(KeySym meaning) {
  switch (meaning) {
    case XK_Control_L: case XK_Control_R: return "Ctrl";
    case XK_Shift_L: case XK_Shift_R: return "Shift";
    case XK_Alt_L: case XK_Alt_R: case XK_ISO_Level3_Shift: return "Alt";
    case XK_Super_L: case XK_Super_R: case XK_Meta_L: case XK_Meta_R: return "Meta";
    default: return NULL;
  }
}

static void read_key_names(Display *display) {
  XkbDescPtr keyboard = XkbGetMap(display, 0, XkbUseCoreKbd);
  bool named = keyboard && XkbGetNames(display, XkbKeyNamesMask, keyboard) == Success;
  for (int code = 0; code < KEYCODES; code++) {
    char place[XkbKeyNameLength + 1] = "";
    if (named && code >= keyboard->min_key_code && code <= keyboard->max_key_code)
      memcpy(place, keyboard->names->keys[code].name, XkbKeyNameLength);
    /* A place name is free text of the keyboard description; only plain ones go into the JSON. */
    if (place[0] == '\0' || strspn(place, "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789+-") != strlen(place))
      snprintf(place, sizeof place, "%d", code);
    name_place(place, names[code]);
    const char *modifier = name_modifier(XkbKeycodeToKeysym(display, code, 0, 0));
    if (modifier && strncmp(names[code], "Key-", 4) == 0) strcpy(names[code], modifier);
  }
  if (keyboard) XkbFreeKeyboard(keyboard, XkbAllComponentsMask, True);
}

static bool is_name_held(const char *name) {
  for (int code = 0; code < KEYCODES; code++)
    if (strcmp(held[code], name) == 0) return true;
  return false;
}

/* Left and right Ctrl are one key to the reader: down with the first, up with the last. */
static void key_down(int code) {
  if (held[code][0]) return; /* auto-repeat */
  bool was_held = is_name_held(names[code]);
  strcpy(held[code], names[code]);
  if (!was_held) printf("{\"type\":\"keydown\",\"key\":\"%s\"}\n", held[code]);
}

/* The server reports some releases twice. */
static void key_up(int code) {
  if (!held[code][0]) return;
  char name[NAME_SIZE];
  strcpy(name, held[code]);
  held[code][0] = '\0';
  if (!is_name_held(name)) printf("{\"type\":\"keyup\",\"key\":\"%s\"}\n", name);
}

/* Takes the server's word for what is down, so that the repeats of a key that is still held are not
 * taken for a new press, and a release that got lost is forgotten. */
static void reset_held_keys(Display *display) {
  char down[KEYCODES / 8];
  XQueryKeymap(display, down);
  for (int code = 0; code < KEYCODES; code++)
    strcpy(held[code], down[code / 8] >> (code % 8) & 1 ? names[code] : "");
}

static void obey(Display *display, const char *line) {
  const char *id = strstr(line, "\"id\":");
  if (!id) return;
  if (strstr(line, "\"command\":\"reset_input_state\"")) reset_held_keys(display);
  printf("{\"type\":\"ack\",\"id\":%d}\n", atoi(id + strlen("\"id\":")));
}

/* False once standard input is closed. What matters stands at the start of a line, so the end of a
 * very long one may go. */
static bool read_commands(Display *display) {
  static char line[4096];
  static size_t length = 0;
  char bytes[4096];
  ssize_t count = read(STDIN_FILENO, bytes, sizeof bytes);
  if (count <= 0) return false;
  for (ssize_t i = 0; i < count; i++) {
    if (bytes[i] == '\n') {
      line[length] = '\0';
      length = 0;
      obey(display, line);
    } else if (length < sizeof line - 1) {
      line[length++] = bytes[i];
    }
  }
  return true;
}

static void handle_event(Display *display, int xinput_opcode, XEvent *event) {
  if (event->type == MappingNotify) {
    XRefreshKeyboardMapping(&event->xmapping);
    read_key_names(display);
    return;
  }
  if (event->xcookie.type != GenericEvent || event->xcookie.extension != xinput_opcode) return;
  if (!XGetEventData(display, &event->xcookie)) return;
  int code = ((XIRawEvent *)event->xcookie.data)->detail;
  if (code >= 0 && code < KEYCODES) {
    if (event->xcookie.evtype == XI_RawKeyPress) key_down(code);
    if (event->xcookie.evtype == XI_RawKeyRelease) key_up(code);
  }
  XFreeEventData(display, &event->xcookie);
}

static bool select_raw_keys(Display *display, int *xinput_opcode) {
  int first_event, first_error, major = 2, minor = 2; /* before 2.1, a grab hides raw events */
  if (!XQueryExtension(display, "XInputExtension", xinput_opcode, &first_event, &first_error)) return false;
  if (XIQueryVersion(display, &major, &minor) != Success) return false;
  unsigned char bits[XIMaskLen(XI_LASTEVENT)] = {0};
  XISetMask(bits, XI_RawKeyPress);
  XISetMask(bits, XI_RawKeyRelease);
  XIEventMask mask = {.deviceid = XIAllMasterDevices, .mask_len = sizeof bits, .mask = bits};
  return XISelectEvents(display, DefaultRootWindow(display), &mask, 1) == Success;
}

static long now_ms(void) {
  struct timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * 1000 + now.tv_nsec / 1000000;
}

int main(void) {
  int xinput_opcode;
  Display *display = XOpenDisplay(NULL);
  if (!display || !select_raw_keys(display, &xinput_opcode)) {
    /* Not a JSON line: any valid line counts as a sign of life and would have us restarted forever. */
    fputs("No X11 display with XInput 2.\n", stderr);
    return 1;
  }
  read_key_names(display);

  struct pollfd inputs[] = {{.fd = STDIN_FILENO, .events = POLLIN},
                            {.fd = ConnectionNumber(display), .events = POLLIN}};
  long heartbeat_at = now_ms();
  for (;;) {
    while (XPending(display)) {
      XEvent event;
      XNextEvent(display, &event);
      handle_event(display, xinput_opcode, &event);
    }
    long wait = heartbeat_at - now_ms();
    if (wait <= 0) {
      puts("{\"type\":\"heartbeat\"}");
      heartbeat_at += HEARTBEAT_MS - wait;
      wait = HEARTBEAT_MS;
    }
    if (fflush(stdout) != 0) return 0;
    if (poll(inputs, 2, (int)wait) > 0 && inputs[0].revents && !read_commands(display)) return 0;
  }
}
