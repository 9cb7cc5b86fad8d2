import type { MemorySourcePointer } from "../../shared/records/index.ts";

/** Where a memory came from, in a few words; "" for a pointer that names nothing. */
export function sourceLabel(pointer: MemorySourcePointer): string {
  switch (pointer.type) {
    case "turn":
      return pointer.turnId && `turn:${pointer.turnId}`;
    case "file":
    case "directory":
      return pointer.filePath && `${pointer.type}:${pointer.filePath}`;
    case "runtime_compaction":
      return `compaction:${pointer.summaryMessageId || pointer.engineSessionId || "runtime"}`;
    case "learned_conventions":
      return `learned:${pointer.projectId || "project"}`;
  }
}
