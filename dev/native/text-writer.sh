#!/bin/sh
# Puts the clipboard's text into the window in front of an X11 desktop, and takes its selection.
program=$(readlink -f "$0")
. "${program%/*}/answer-lines.sh"

COPY_POLLS=20

press() { xdotool key --delay 0 "$@"; }

paste() {
  press ctrl+v
  printf '"sent":true,"method":"SendInput"'
}

paste_insert() {
  expected=$(field expectedHwnd)
  if [ -n "$expected" ] && [ "$(xdotool getwindowfocus)" != "$expected" ]; then
    printf '"sent":false,"errorCode":"target_changed","error":"Another window is in front."'
    return
  fi
  # What is selected stays: the text goes behind it.
  if timeout 1 xclip -selection primary -o | grep -q .; then press Right; fi
  paste
}

# Each owner of the clipboard says since when it has been that.
clipboard_age() { timeout 1 xclip -selection clipboard -o -t TIMESTAMP | od -An -tx1; }

copy_selection() {
  before=$(clipboard_age)
  press ctrl+c
  polls=0
  while [ "$(clipboard_age)" = "$before" ] && [ $polls -lt $COPY_POLLS ]; do
    sleep 0.02
    polls=$((polls + 1))
  done
  [ $polls -lt $COPY_POLLS ] && changed=true || changed=false
  timeout 1 xclip -selection clipboard -o -t UTF8_STRING | grep -q . && text=true || text=false
  printf '"changed":%s,"containsText":%s,"focusChanged":false' $changed $text
}

activate_window() {
  wanted=$(field hwnd)
  timeout 1 xdotool windowraise "$wanted" windowfocus --sync "$wanted"
  [ "$(xdotool getwindowfocus)" = "$wanted" ] && success=true || success=false
  printf '"success":%s' $success
}

answer_lines
