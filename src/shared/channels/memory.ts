/*
 * Describes the calls by which the page reads and changes what is remembered for a conversation's
 * workspace, and the records that come back. Each member ties a channel name to a function that
 * packs the positional arguments, the session's id first, into a single request record. Refusals
 * arrive as ordinary answers with `ok: false` and a code, so a caller checks `ok` before it reads
 * other fields. Nothing here is pushed: the page sees a change made elsewhere only when it lists
 * again.
 */
import type { LooseRecord } from "../values/index.ts";
import { callPacked } from "./member.ts";
import type { IpcResult } from "./result.ts";

/** Something that the user asked to remember, or confirmed. All conversations of a workspace share it. */
export interface LearnedConvention {
  key: string;
  text: string;
  /** A date, or empty. */
  createdAt: string;
  line: number;
  /** It came with a pack, and the user has not accepted it yet. Remembering its text does that. */
  imported?: boolean;
}

/** Something that a turn suggests to remember. */
export interface MemoryProposal {
  key: string;
  text: string;
  source: string;
  status: "proposed" | "approved" | "dismissed";
  turnId?: string | null;
  sessionId?: string;
  /** It may tell of private files: its conversation has read some, or its model says so. */
  knowsPrivate?: boolean;
  createdAt?: string;
  approvedAt?: string;
  approvedBy?: string;
  dismissedAt?: string;
  dismissedBy?: string;
}

export interface MemoryPreferences {
  schemaVersion: 1;
  /** The categories that are switched off. */
  disabledKinds: string[];
}

/**
 * Merged into every successful answer below except that of `rememberConvention`, which adds no
 * fields.
 */
interface Origin {
  sessionId: string;
  projectId: string | null;
}

export interface MemoryOverview extends Origin {
  learned: LearnedConvention[];
  proposals: MemoryProposal[];
  preferences: MemoryPreferences;
  categories: string[];
}

type ListOptions = { includeDismissed?: boolean; sessionId?: string };

/**
 * Approving and dismissing share this shape, and both hand back the proposal itself.
 */
type ProposalAnswer = IpcResult<
  Origin & { proposal: MemoryProposal },
  "NO_SESSION" | "INVALID_PAYLOAD" | "NOT_FOUND"
>;

/**
 * The options are spread last, so a `sessionId` among them replaces the argument: ("a", {
 * sessionId: "b" }) travels as [{ sessionId: "b" }]. Missing options add nothing. `as const` keeps
 * the type a tuple of one record; without it the request would be typed as an array of any length.
 */
const packListing = (sessionId: string, options?: ListOptions) => [{ sessionId, ...options }] as const;
/**
 * The channel decides whether the key names a learned entry or a proposal.
 */
const packKey = (sessionId: string, key: string) => [{ sessionId, key }] as const;

/**
 * `assistantMembers` spreads this table among others, so names must be unique across them: a later
 * table with the same name would silently replace the member.
 */
export const memoryMembers = {
  rememberConvention: callPacked<
    [sessionId: string, text: string],
    IpcResult<object, "SESSION_ID_REQUIRED" | "INVALID_PAYLOAD" | "NOT_FOUND" | "NO_PROJECT">
  >("assistant:remember-convention").as((sessionId, text) => [{ sessionId, text }]),
  listMemory: callPacked<[sessionId: string, options?: ListOptions], IpcResult<MemoryOverview, "NO_SESSION">>(
    "assistant:memory:list",
  ).as(packListing),
  exportMemory: callPacked<
    [sessionId: string],
    IpcResult<
      Origin & {
        exportedAt: string;
        memory: {
          learned: LearnedConvention[];
          proposals: MemoryProposal[];
          sessionSummary: LooseRecord | null;
        };
      },
      "NO_SESSION"
    >
  >("assistant:memory:export").as((sessionId) => [{ sessionId }]),
  setMemoryCategoryEnabled: callPacked<
    [sessionId: string, kind: string, enabled: boolean],
    IpcResult<Origin & { preferences: MemoryPreferences }, "NO_SESSION" | "INVALID_PAYLOAD" | "INVALID_KIND">
  >("assistant:memory:set-category-enabled").as((sessionId, kind, enabled) => [{ sessionId, kind, enabled }]),
  removeLearnedMemory: callPacked<
    [sessionId: string, key: string],
    IpcResult<
      Origin & { removed: { removed: number; key: string } },
      "NO_SESSION" | "INVALID_PAYLOAD" | "NOT_FOUND"
    >
  >("assistant:memory:remove-learned").as(packKey),
  clearLearnedMemory: callPacked<[sessionId: string], IpcResult<Origin, "NO_SESSION">>(
    "assistant:memory:clear-learned",
  ).as((sessionId) => [{ sessionId }]),
  listMemoryProposals: callPacked<
    [sessionId: string, options?: ListOptions],
    IpcResult<Origin & { proposals: MemoryProposal[] }, "NO_SESSION">
  >("assistant:memory-proposals:list").as(packListing),
  approveMemoryProposal: callPacked<[sessionId: string, key: string], ProposalAnswer>(
    "assistant:memory-proposals:approve",
  ).as(packKey),
  dismissMemoryProposal: callPacked<[sessionId: string, key: string], ProposalAnswer>(
    "assistant:memory-proposals:dismiss",
  ).as(packKey),
};
