export { KnowledgeRows } from "./knowledge-rows.ts";
export type {
  FileEvidenceIndex,
  IndexMatch,
  KnowledgeChunk,
  KnowledgeWorkspace,
  SourceStamp,
} from "./records.ts";
