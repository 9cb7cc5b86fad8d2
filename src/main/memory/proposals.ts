/*
 * Keeps the suggestions to remember something, from a finished turn until the user approves or
 * dismisses them. A turn yields a candidate, whose words come from the candidate itself or from
 * the caller's model; its key then decides whether it is new. Later changes find a proposal by
 * that key and rewrite the project's whole list. Approval is the step that turns a proposal into
 * conventions, which live in a store of their own and outlast it.
 */
import type { MemoryProposal } from "../../shared/channels/index.ts";
import { fieldsOf, type LooseRecord, recordsOf } from "../../shared/values/index.ts";
import { JsonDocument } from "../base/index.ts";
import { knowsPrivate } from "../files/index.ts";
import { appendLearnedConvention, conventionKey, listLearnedConventions } from "./conventions.ts";
import { rulesInForce } from "./guide-sections.ts";
import { asLines, extractMemoryProposalFromRecord, type FinishedTurn } from "./proposal-detection.ts";
import { keyOfRule } from "./rule-text.ts";
import { workspaceStorePath } from "./store-path.ts";

export type Promotion =
  | { readonly status: "duplicate"; readonly key: string }
  | { readonly status: "proposed"; readonly proposal: MemoryProposal };

export const MEMORY_PROPOSALS = "memory-proposals";
const MAX_PROPOSALS = 50;
const STATUSES: readonly unknown[] = ["proposed", "approved", "dismissed"];

/**
 * Entries that fail this check are dropped on reading, and the next write removes them from the
 * file as well.
 */
function isProposal(stored: LooseRecord): stored is LooseRecord & MemoryProposal {
  const { key, text, source, status } = stored;
  return [key, text, source].every((field) => typeof field === "string") && STATUSES.includes(status);
}

const documentOf = (projectId: string) =>
  new JsonDocument<{ schemaVersion: 1; proposals: MemoryProposal[] }>({
    file: () => workspaceStorePath(MEMORY_PROPOSALS, projectId),
    parse(content) {
      const { proposals } = fieldsOf(content);
      if (!Array.isArray(proposals)) return undefined;
      return { schemaVersion: 1, proposals: recordsOf(proposals).filter(isProposal) };
    },
  });

const readProposals = (projectId: string): MemoryProposal[] =>
  documentOf(projectId).readOr({ schemaVersion: 1, proposals: [] }).proposals;

function writeProposals(projectId: string, proposals: readonly MemoryProposal[]): void {
  // New proposals are appended, so the cut takes the oldest, whatever their status. With 50
  // stored, the 51st pushes out the first.
  documentOf(projectId).write({ schemaVersion: 1, proposals: proposals.slice(-MAX_PROPOSALS) });
}

/** The oldest first. */
export function listMemoryProposals(projectId: string, { includeDismissed = false } = {}): MemoryProposal[] {
  return readProposals(projectId).filter(({ status }) => includeDismissed || status !== "dismissed");
}

/**
 * Holds what a turn suggests for the user's approval. What was dismissed may be proposed again. `wordRules` puts what the user
 * has said into rules that each conversation can understand, if there are any beside the known ones.
 */
export async function promoteMemoryProposalsFromRecord(
  projectId: string,
  turn: FinishedTurn & { readonly sessionId: string },
  wordRules: (known: string) => Promise<readonly string[]>,
): Promise<Promotion | null> {
  const candidate = projectId ? extractMemoryProposalFromRecord(turn) : null;
  if (!candidate) return null;
  // The model is asked only when the candidate has no words of its own. The list is read after
  // this wait, and nothing is awaited between that read and the write, so a proposal stored in the
  // meantime is not overwritten.
  const text = candidate.text ?? asLines(await wordRules(rulesInForce(projectId)));
  const key = keyOfRule(text);
  // No rule worth keeping leaves an empty key, and nothing is stored.
  if (!key) return null;
  const known = readProposals(projectId);
  if (known.some((other) => other.key === key && other.status !== "dismissed"))
    return { status: "duplicate", key };
  const createdAt = new Date().toISOString();
  const { turnId, sessionId } = turn;
  const proposal: MemoryProposal = {
    ...{ key, text, source: candidate.source, status: "proposed", turnId, sessionId, createdAt },
    // Until its words have been judged.
    ...(knowsPrivate(sessionId) && { knowsPrivate: true }),
  };
  writeProposals(projectId, [...known, proposal]);
  return { status: "proposed", proposal };
}

/** Whoever is asked about it reads that first, also after a restart. */
export const noteWhetherPrivate = (
  projectId: string,
  key: string,
  knowsPrivate: boolean,
): MemoryProposal | null =>
  updateProposal(projectId, key, ({ knowsPrivate: _, ...proposal }) => ({
    ...proposal,
    ...(knowsPrivate && { knowsPrivate }),
  }));

/**
 * Keeps a proposal if it belongs to another conversation, was approved, or comes from a turn that
 * stays. One without a turn is put to the test as "".
 */
export function forgetProposals(
  projectId: string,
  sessionId: string,
  goes: (turnId: string) => boolean,
): void {
  const proposals = readProposals(projectId);
  const others = proposals.filter(
    (one) => one.sessionId !== sessionId || one.status === "approved" || !goes(one.turnId ?? ""),
  );
  // The file is left untouched when nothing goes.
  if (others.length < proposals.length) writeProposals(projectId, others);
}

/** Stores each line of the text as a convention, once. Null when no proposal has the key. */
export function approveMemoryProposal(
  projectId: string,
  key: string,
  { approvedBy }: { readonly approvedBy: string },
): MemoryProposal | null {
  return updateProposal(projectId, key, (proposal) => {
    // An imported rule with the same key does not count, so approval still adds the user's own.
    // The list is read anew for each line, which keeps two lines with one key from being stored
    // twice.
    const isLearned = (text: string) =>
      listLearnedConventions(projectId).some((rule) => rule.key === conventionKey(text) && !rule.imported);
    // Approving again adds no lines, so a convention that was removed since the first approval
    // does not come back.
    for (const text of proposal.status === "approved" ? [] : proposal.text.split("\n"))
      if (!isLearned(text)) appendLearnedConvention(projectId, text);
    // The conventions are written before the status. If writing one throws, the proposal keeps its
    // old status, and a second attempt skips the lines already stored.
    return { ...proposal, status: "approved", approvedAt: new Date().toISOString(), approvedBy };
  });
}

/** The convention of a proposal that was approved before stays. */
export function dismissMemoryProposal(
  projectId: string,
  key: string,
  { dismissedBy }: { readonly dismissedBy: string },
): MemoryProposal | null {
  return updateProposal(projectId, key, (proposal) => ({
    ...proposal,
    status: "dismissed",
    dismissedAt: new Date().toISOString(),
    dismissedBy,
  }));
}

/** Of several proposals with one key, the newest is the one that the user sees. */
function updateProposal(
  projectId: string,
  key: string,
  change: (proposal: MemoryProposal) => MemoryProposal,
): MemoryProposal | null {
  const proposals = readProposals(projectId);
  // An unknown key gives index -1, at which nothing is found, so null is returned before any
  // write.
  const index = proposals.findLastIndex((proposal) => proposal.key === key);
  const found = proposals[index];
  if (!found) return null;
  const changed = change(found);
  writeProposals(projectId, proposals.with(index, changed));
  return changed;
}
