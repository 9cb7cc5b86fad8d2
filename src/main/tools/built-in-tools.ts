import type { ToolSemanticsFlags } from "./types.ts";

const reads = (evidenceKind: string): ToolSemanticsFlags => ({ readOnly: true, evidenceKind });
const changes = (evidenceKind?: string): ToolSemanticsFlags => ({
  destructive: true,
  ...(evidenceKind && { evidenceKind }),
});
/** It changes only what the turn itself shows. */
const INNER: ToolSemanticsFlags = { idempotent: true, replaySafe: true, externalSideEffect: false };

/** The to-do list of the engine's agent, which often ticks it off behind its answer. */
export const isTodoTool = (name: string): boolean => name.trim().toLowerCase() === "todowrite";

/** The engine's own tools, and the few of ours that are known to be free of side effects. */
export const BUILT_IN_TOOLS: Readonly<Record<string, ToolSemanticsFlags>> = {
  read: reads("file_read"),
  notebookread: reads("file_read"),
  glob: reads("file_search"),
  grep: reads("file_search"),
  list: reads("file_search"),
  ls: reads("file_search"),
  find: reads("file_search"),
  search: reads("file_search"),
  lsp: reads("file_read"),
  webfetch: reads("web_fetch"),
  websearch: reads("web_search"),
  web_fetch: reads("web_fetch"),
  web_search: reads("web_search"),
  todoread: reads("tool_observation"),
  todowrite: INNER,
  question: INNER,
  tovix_intent_contract_commit: reads("intent_contract"),
  query_index: reads("knowledge_base"),
  edit: changes("file_write"),
  multiedit: changes("file_write"),
  write: changes("file_write"),
  delete: changes(),
  rm: changes(),
  mv: changes(),
  cp: changes(),
  git: changes(),
  apply_patch: changes("file_write"),
  notebookedit: changes("file_write"),
};
