#!/bin/sh
# The volume of what the computer plays, from a PulseAudio server.
program=$(readlink -f "$0")
. "${program%/*}/answer-lines.sh"

export LC_ALL=C
sink=@DEFAULT_SINK@

get_volume() {
  percent=$(pactl get-sink-volume $sink | sed -n 's/^Volume:[^/]*\/ *\([0-9]*\)%.*/\1/p')
  [ -n "$percent" ] || return 1
  pactl get-sink-mute $sink | grep -q yes && muted=true || muted=false
  printf '"muted":%s,"volume":%s' $muted "$(echo "$percent" | awk '{ print $1 / 100 }')"
}

set_volume() {
  volume=${line#*\"volume\":}
  pactl set-sink-volume $sink "$(echo "${volume%%[,\}]*}" | awk '{ printf "%d%%", $1 * 100 + 0.5 }')" || return 1
  printf '"success":true'
}

get_activity() {
  printf '"supported":false'
}

answer_lines
