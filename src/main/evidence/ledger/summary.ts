import type {
  DocumentExtractionRecord,
  EvidenceEvent,
  EvidenceKind,
  EvidenceSummary,
  LedgerEvent,
} from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { maskedExcerpt } from "../text-forms.ts";
import { checksRunBy } from "./check-commands.ts";
import { fileNameOf, normalizePathKey } from "./paths.ts";
import { sourceContentCoverage, sumOf } from "./source-content.ts";
import { isResearch } from "./tool-evidence.ts";

const MAX_PATHS = 50;
const MAX_SOURCES = 20;
const MAX_EVENTS = 50;
const MAX_COMMAND_CHARS = 2000;

const isSuccess = ({ success }: LedgerEvent) => success;

export function summarize(
  events: readonly LedgerEvent[],
  candidates: readonly string[],
  documents: readonly DocumentExtractionRecord[],
): EvidenceSummary {
  const calls = events.filter((event) => "tool" in event);
  const ofKind = (...kinds: EvidenceKind[]) => calls.filter(({ kind }) => kinds.includes(kind));
  const pathsOf = (kind: EvidenceKind) =>
    ofKind(kind).flatMap(({ path }) => (path ? [normalizePathKey(path)] : []));
  const readFiles = distinct(pathsOf("file_read"));
  const sourceContent = events.filter((event) => event.kind === "source_content");
  const counts = {
    events: events.length,
    fileSearches: ofKind("file_search").length,
    filesRead: readFiles.length,
    verifications: ofKind("verification").length,
    fileWrites: pathsOf("file_write").length,
    webSources: ofKind("web_search", "web_fetch").length,
    externalSources: calls.filter(isResearch).length,
    documents: sumOf(documents, (extraction) => extraction.documents.length),
    documentChunks: sumOf(documents, (extraction) => extraction.chunkCount),
    sourceContentSources: sumOf(sourceContent, (event) => event.sourceCount),
    sourceContentObservations: sourceContent.length,
    knowledgeBaseQueries: ofKind("knowledge_base").length,
  };
  return {
    schemaVersion: 1,
    counts,
    coverage: coverageOf(candidates, readFiles),
    hasSearchEvidence: counts.fileSearches > 0 || candidates.length > 0,
    hasFileReadEvidence: counts.filesRead > 0,
    hasVerificationEvidence: checksStand(ofKind("verification")),
    hasCommandEvidence: ofKind("command", "verification").some(isSuccess),
    hasFileChangeEvidence: counts.fileWrites > 0,
    hasFreshEvidence: calls.filter(isResearch).some(isSuccess),
    hasDocumentEvidence: documents.length > 0,
    hasSourceContentEvidence: sourceContent.some(isSuccess),
    hasKnowledgeBaseEvidence: ofKind("knowledge_base").some(isSuccess),
    sourceContentCoverage: sourceContentCoverage(sourceContent),
    sourceContent: sourceContent.slice(-MAX_SOURCES),
    documents: documents.slice(-MAX_SOURCES),
    events: events.slice(-MAX_EVENTS).map(forStorage),
  };
}

/** The last run of each kind of check counts: neither an earlier green run nor a clean lint makes up for red tests. */
function checksStand(runs: readonly EvidenceEvent[]): boolean {
  const latest = new Map(
    runs.flatMap(({ command = "", success, failedEnd }) => {
      const isGood = (check: string) =>
        success || (failedEnd !== undefined && !checksRunBy(failedEnd).includes(check));
      return checksRunBy(command).map((check) => [check, isGood(check)] as const);
    }),
  );
  return latest.size > 0 && [...latest.values()].every(Boolean);
}

/** Searches and reads spell one path differently, so a file is known by its name. */
function coverageOf(
  candidates: readonly string[],
  readFiles: readonly string[],
): EvidenceSummary["coverage"] {
  const isNamedIn = (files: readonly string[]) => {
    const names = new Set(files.map(fileNameOf));
    return (file: string) => names.has(fileNameOf(file));
  };
  const wasRead = isNamedIn(readFiles);
  const inspected = candidates.filter(wasRead);
  return {
    candidateCount: candidates.length,
    inspectedCount: inspected.length,
    inspectedRatio: candidates.length > 0 ? inspected.length / candidates.length : 0,
    fullInspection: candidates.length > 0 && inspected.length === candidates.length,
    candidates: candidates.slice(0, MAX_PATHS),
    inspectedCandidates: inspected.slice(0, MAX_PATHS),
    missingCandidates: candidates.filter((file) => !wasRead(file)).slice(0, MAX_PATHS),
    inspected: readFiles.filter(isNamedIn(candidates)).slice(0, MAX_PATHS),
    readFiles: readFiles.slice(0, MAX_PATHS),
  };
}

/** The summary outlives the turn, and a command may hold a key or a whole file. */
function forStorage(event: LedgerEvent): LedgerEvent {
  if (!("tool" in event)) return event;
  const { command, query, failedEnd } = event;
  return {
    ...event,
    ...(command && { command: maskedExcerpt(command, MAX_COMMAND_CHARS) }),
    ...(query && { query: maskedExcerpt(query, MAX_COMMAND_CHARS) }),
    ...(failedEnd && { failedEnd: maskedExcerpt(failedEnd, MAX_COMMAND_CHARS) }),
  };
}
