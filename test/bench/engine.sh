#!/bin/sh
# The engine as tests start it. Most of theirs live for seconds, so they clean up their memory only when much of it is
# used, not after each pause, and compile only what runs very often, which spares a sixth of their processor time. Users
# have the engine without this, since its answers come a little sooner then and long work takes less memory; that is
# what benchmarks measure. Nobody asks its index of file names, which looks for changes all the time. What stands in for
# that begins with a list of all files, and takes seconds for the folders of some users.
own=
for setting in BUN_GC_TIMER_DISABLE=1 BUN_JSC_largeHeapSize=250000000 \
  BUN_JSC_thresholdForJITAfterWarmUp=3000 BUN_JSC_thresholdForOptimizeAfterWarmUp=10000 OPENCODE_DISABLE_FFF=1; do
  export "${setting?}"
  own="$own\"${setting%%=*}\":null,"
done
# What the engine takes away again before a command or a tool server sees it.
case ${TOVIX_USER_ENVIRONMENT-} in
'{"'*) export TOVIX_USER_ENVIRONMENT="{$own${TOVIX_USER_ENVIRONMENT#?}" ;;
esac
# Tests need none of the system's certificates, and each Node.js that the engine starts would read them first.
case ${NODE_EXTRA_CA_CERTS-} in /etc/*) unset NODE_EXTRA_CA_CERTS ;; esac
exec "${0%/*}/../../bundles/linux-x64/opencode/bin/opencode" "$@"
