#!/bin/sh
# What Windows tells of the window in front, told of an X11 desktop.
program=$(readlink -f "$0")
. "${program%/*}/answer-lines.sh"

base64_text() { base64 -w 0; }

active_window() {
  # The process id comes last: not every window has one, and the tool stops at the first failure.
  xdotool getwindowfocus getwindowgeometry --shell getwindowname getwindowpid 2>/dev/null | {
    IFS='=' read -r _ handle
    IFS='=' read -r _ x
    IFS='=' read -r _ y
    IFS='=' read -r _ width
    IFS='=' read -r _ height
    read -r _screen
    IFS= read -r title
    read -r pid
    # The shell draws Tovrin's windows on no display. One that has their name there stands for them.
    case $title in "Copilot Chat" | Tovrin) pid=$PPID ;; esac
    bounds="{\"x\":${x:-0},\"y\":${y:-0},\"width\":${width:-0},\"height\":${height:-0}}"
    printf '"hwnd":"%s","pid":%s,"bounds":%s,"clientBounds":%s,' \
      "$handle" "${pid:-null}" "$bounds" "$bounds"
    printf '"titleBase64":"%s",' "$(printf %s "$title" | base64_text)"
    printf '"processNameBase64":"%s"' "$(tr -d '\n' 2>/dev/null <"/proc/$pid/comm" | base64_text)"
  }
}

selected_text() {
  text=$(timeout 1 xclip -selection primary -o -t UTF8_STRING | base64_text)
  [ -n "$text" ] && status=ok || status=empty
  printf '"status":"%s","method":"x11_primary","textBase64":"%s"' "$status" "$text"
}

# X11 knows no caret. A test can tell what stands before it, in a file.
cursor_context() {
  if [ -n "$TEXT_BEFORE_CARET" ]; then
    printf '"success":true,"status":"ok","beforeTextBase64":"%s"' "$(base64_text <"$TEXT_BEFORE_CARET")"
    return
  fi
  printf '"success":false,"status":"unavailable","error":"X11 knows no caret."'
}

answer_lines
