#!/bin/sh
# Stands in for a tool of the played system, under whose name it is started. It reads the desktop's applications from
# a file, because the program may be waiting for it and could not answer, and leaves what is to be done with them as
# a letter. Each line of the file: process id, executable, name, the name as JSON.
here=${0%/*}/..
for last; do :; done

fail() {
  echo "$1" >&2
  exit 1
}

# Prints with the given awk action whatever has the value $2 in column $1.
find_by() {
  wanted=$2 awk -F '\t' "tolower(\$$1) == tolower(ENVIRON[\"wanted\"]) { $3; found = 1 } END { exit !found }" "$here/desktop" ||
    fail 'No such application or process'
}

list() {
  awk -F '\t' "$1" "$here/desktop"
}

leave() {
  printf '%s' "$1" >"$here/wishes/$$.tmp" && mv "$here/wishes/$$.tmp" "$here/wishes/$$.json"
}

end_process() {
  name=$(find_by 1 "$1" 'print $4') && leave "{\"do\":\"quit\",\"name\":$name}"
}

case ${0##*/} in
  osascript)
    case $* in
      *'get name of every application process'*)
        list '{ printf "%s%s", between, $3; between = ", " } END { print "" }' ;;
      *'get unix id of every application process'*) find_by 3 "$last" 'print $1' ;;
      *'to quit'*) name=$(find_by 3 "$last" 'print $4') && leave "{\"do\":\"quit\",\"name\":$name}" ;;
      *'to activate'*) name=$(find_by 3 "$last" 'print $4') && leave "{\"do\":\"front\",\"name\":$name}" ;;
      *) fail 'The played system does not know this script' ;;
    esac ;;
  ps)
    case $* in
      *-p*) find_by 1 "$last" 'print $2' ;;
      *pid*) list '{ print $1 " " $2 }' ;;
      *) list '{ print $2 }' ;;
    esac ;;
  open)
    if [ "$1" = -a ]; then
      name=$(find_by 3 "$2" 'print $4') || exit 1
      leave "{\"do\":\"front\",\"name\":$name,\"url\":\"$(printf '%s' "$3" | sed 's/[\\"]/\\&/g')\"}"
    else
      leave "{\"do\":\"show\",\"url\":\"$(printf '%s' "$1" | sed 's/[\\"]/\\&/g')\"}"
    fi ;;
  kill) end_process "$last" ;;
  taskkill)
    while [ $# -gt 1 ] && [ "$1" != /PID ]; do shift; done
    end_process "$2" ;;
  tasklist)
    case $* in
      */nh*) ;;
      *) echo '"Image Name","PID","Session Name","Session#","Mem Usage"' ;;
    esac
    list '{ printf "\"%s.exe\",\"%s\",\"Console\",\"1\",\"100,000 K\"\r\n", $3, $1 }' ;;
  powershell)
    pid=$(printf '%s' "$*" | sed -n 's/.*Get-Process -Id \([0-9][0-9]*\).*/\1/p')
    if [ -n "$pid" ]; then find_by 1 "$pid" 'print $2'; else echo 1.0; fi ;;
  defaults) echo 1.0 ;;
  *) exit 1 ;;
esac
