# Answers requests on standard input, one JSON record a line: each with the fields that the function
# of the command's name prints. Sourced by the programs beside it.

field() {
  rest=${line#*\""$1"\":\"}
  [ "$rest" = "$line" ] || printf %s "${rest%%\"*}"
}

answer_lines() {
  while IFS= read -r line; do
    if fields=$("$(field command)" 2>/dev/null); then
      printf '{"type":"result",%s,"id":"%s"}\n' "$fields" "$(field id)"
    else
      printf '{"type":"error","error":"%s failed.","id":"%s"}\n' "$(field command)" "$(field id)"
    fi
  done
}
