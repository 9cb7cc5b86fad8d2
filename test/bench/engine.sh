#!/bin/sh
# The engine as tests start it. Most of theirs live for seconds, so they get their memory in large pages, clean it up
# with one thread, compile only what runs very often, and nothing for a long run, which spares a good part of each
# start's processor time. Users have the engine without this, since its answers come a little sooner then; that is what
# benchmarks measure.
export MIMALLOC_ALLOW_THP=1 BUN_JSC_numberOfGCMarkers=1 BUN_JSC_useFTLJIT=0
export BUN_JSC_thresholdForJITAfterWarmUp=3000 BUN_JSC_thresholdForOptimizeAfterWarmUp=10000
# What the engine takes away again before a command or a tool server sees it.
case ${TOVIX_USER_ENVIRONMENT-} in
'{"'*)
  own='"MIMALLOC_ALLOW_THP":null,"BUN_JSC_numberOfGCMarkers":null,"BUN_JSC_useFTLJIT":null'
  own=$own',"BUN_JSC_thresholdForJITAfterWarmUp":null,"BUN_JSC_thresholdForOptimizeAfterWarmUp":null'
  export TOVIX_USER_ENVIRONMENT="{$own,${TOVIX_USER_ENVIRONMENT#?}"
  ;;
esac
exec "${0%/*}/../../bundles/linux-x64/opencode/bin/opencode" "$@"
