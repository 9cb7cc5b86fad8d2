/*
 * Apart from `aUsage`, the builders here lay down neutral defaults first and spread the given
 * fields over them, so the caller's values win. The spread is shallow: a nested object or list
 * that is given replaces the default one whole. Every call makes new objects and arrays, so one
 * test can't alter another's defaults.
 */
import type { SessionSummary } from "../channels/index.ts";
import type {
  FileChange,
  ScheduledDraftCard,
  ScheduledTaskDraft,
  TokenUsage,
  TurnArtifact,
  TurnSoFar,
} from "./index.ts";

/* Whole records for tests, which name only the fields that they are about. */

export const aSessionSummary = (given: Partial<SessionSummary> & { id: string }): SessionSummary => ({
  title: given.id,
  createdAt: "2026-01-01T00:00:00Z",
  updatedAt: "2026-01-01T00:00:00Z",
  messageCount: 0,
  status: "idle",
  skillCustomized: false,
  permissionModeId: null,
  permissionCustomized: false,
  ...given,
});

export const anArtifact = (given: Partial<TurnArtifact> = {}): TurnArtifact => ({
  id: "",
  artifactId: "",
  kind: "file",
  path: "",
  relativePath: "",
  fileName: "",
  ext: "",
  mimeType: "",
  bytes: 0,
  updatedAt: 0,
  source: "",
  ...given,
});

/**
 * `stats` is not counted from `diff`: a given diff with two added lines still has `adds` 0 unless
 * `stats` is given too.
 */
export const aFileChange = (given: Partial<FileChange> = {}): FileChange => ({
  turnId: "",
  toolId: "",
  filePath: "",
  fileName: "",
  status: "modified",
  diff: [],
  originalContent: null,
  stats: { adds: 0, dels: 0 },
  ...given,
});

export const aUsage = (input_tokens: number, output_tokens: number): TokenUsage => ({
  input_tokens,
  output_tokens,
  cache_read_input_tokens: 0,
  cache_creation_input_tokens: 0,
});

/**
 * `card` is spread last, so a `draft` inside it replaces the merged draft whole, along with
 * whatever the first argument had set.
 */
export const aDraftCard = (
  draft: Partial<ScheduledTaskDraft> = {},
  card: Partial<ScheduledDraftCard> = {},
): ScheduledDraftCard => ({
  status: "pending",
  source: "model",
  originalText: "",
  createdAt: "",
  draft: {
    title: "",
    prompt: "",
    schedule: { type: "daily", hour: 9, minute: 0 },
    scheduleText: "",
    nextRunAt: null,
    permissionMode: "",
    sessionId: "",
    projectId: "",
    ...draft,
  },
  ...card,
});

export const aTurnSoFar = (given: Partial<TurnSoFar>): TurnSoFar => ({
  turnId: "",
  phase: "running",
  startedAt: 0,
  assistantText: "",
  thinkingText: "",
  contentBlocks: [],
  timeline: [],
  protocolUnknown: [],
  processEvents: [],
  notices: [],
  activityLabel: null,
  usage: null,
  tools: [],
  taskRun: null,
  subagents: [],
  permissions: [],
  questions: [],
  hooks: [],
  ...given,
});
