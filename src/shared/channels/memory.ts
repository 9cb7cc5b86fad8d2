import type { LooseRecord } from "../runtime-events/index.ts";
import { call } from "./member.ts";
import type { IpcResult } from "./result.ts";

/** Something that the user asked to remember, or confirmed. All conversations of a workspace share it. */
export interface LearnedConvention {
  key: string;
  text: string;
  /** A date, or empty. */
  createdAt: string;
  line: number;
}

/** Something that a turn suggests to remember. */
export interface MemoryProposal {
  key: string;
  text: string;
  source: string;
  status: "proposed" | "approved" | "dismissed";
  turnId?: string | null;
  createdAt?: string;
}

export interface MemoryPreferences {
  schemaVersion: 1;
  /** The categories that are switched off. */
  disabledKinds: string[];
}

interface Origin {
  sessionId: string;
  projectId: string | null;
}

type ListOptions = { includeDismissed?: boolean; sessionId?: string };

type ProposalAnswer = IpcResult<
  Origin & { proposal: MemoryProposal },
  "NO_SESSION" | "INVALID_PAYLOAD" | "NOT_FOUND"
>;

const packListing = (sessionId: string, options?: ListOptions) => [{ sessionId, ...options }];
const packKey = (sessionId: string, key: string) => [{ sessionId, key }];

export const memoryMembers = {
  rememberConvention: call<
    [sessionId: string, text: string],
    IpcResult<object, "SESSION_ID_REQUIRED" | "INVALID_PAYLOAD" | "NOT_FOUND" | "NO_PROJECT">
  >("assistant:remember-convention", (sessionId, text) => [{ sessionId, text }]),
  listMemory: call<
    [sessionId: string, options?: ListOptions],
    IpcResult<
      Origin & {
        learned: LearnedConvention[];
        proposals: MemoryProposal[];
        preferences: MemoryPreferences;
        categories: string[];
      },
      "NO_SESSION"
    >
  >("assistant:memory:list", packListing),
  exportMemory: call<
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
  >("assistant:memory:export", (sessionId) => [{ sessionId }]),
  setMemoryCategoryEnabled: call<
    [sessionId: string, kind: string, enabled: boolean],
    IpcResult<Origin & { preferences: MemoryPreferences }, "NO_SESSION" | "INVALID_PAYLOAD" | "INVALID_KIND">
  >("assistant:memory:set-category-enabled", (sessionId, kind, enabled) => [{ sessionId, kind, enabled }]),
  removeLearnedMemory: call<
    [sessionId: string, key: string],
    IpcResult<
      Origin & { removed: { removed: number; key: string } },
      "NO_SESSION" | "INVALID_PAYLOAD" | "NOT_FOUND"
    >
  >("assistant:memory:remove-learned", packKey),
  clearLearnedMemory: call<[sessionId: string], IpcResult<Origin, "NO_SESSION">>(
    "assistant:memory:clear-learned",
    (sessionId) => [{ sessionId }],
  ),
  listMemoryProposals: call<
    [sessionId: string, options?: ListOptions],
    IpcResult<Origin & { proposals: MemoryProposal[] }, "NO_SESSION">
  >("assistant:memory-proposals:list", packListing),
  approveMemoryProposal: call<[sessionId: string, key: string], ProposalAnswer>(
    "assistant:memory-proposals:approve",
    packKey,
  ),
  dismissMemoryProposal: call<[sessionId: string, key: string], ProposalAnswer>(
    "assistant:memory-proposals:dismiss",
    packKey,
  ),
};
