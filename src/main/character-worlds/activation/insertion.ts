/*
 * Turns the admitted candidates into the list that goes into the prompt. Selection walks them by
 * importance and keeps what the entry and token limits allow, and the plan then sorts the
 * survivors again by their place in the prompt. The two orders are independent, so the entry that
 * was chosen first need not stand first.
 */
import { compareCodeUnits } from "../../../shared/values/index.ts";
import { codePointLength, sha256Hex } from "../plain-data/index.ts";
import { POSITION_ORDER } from "../world-books/index.ts";
import type { ActivationCandidate, InsertionPlanEntry, OmissionReason } from "./records.ts";

interface PromptRoom {
  readonly maxEntries: number;
  /** One token is counted for each code point. */
  readonly tokenBudget: number;
  omit(entryId: string, reason: OmissionReason): void;
}

/** Keeps what fits, the most important first. A small entry may still fit after a larger one did not. */
export function selectWithinBudget(
  selections: readonly ActivationCandidate[],
  room: PromptRoom,
): ActivationCandidate[] {
  const chosen: ActivationCandidate[] = [];
  let tokens = 0;
  for (const candidate of selections.toSorted(byBudgetPriority)) {
    const { id, content } = candidate.entry;
    const total = tokens + codePointLength(content);
    // The count is tested before the size, so once the list is full even an entry without content
    // is omitted for "budget_entries". The loop runs on so that each leftover gets its reason.
    if (chosen.length >= room.maxEntries) room.omit(id, "budget_entries");
    else if (total > room.tokenBudget) room.omit(id, "budget_tokens");
    else {
      chosen.push(candidate);
      tokens = total;
    }
  }
  return chosen;
}

/**
 * A lower class is served first: continued and constant entries, then matches in the chat, then
 * those in other sources, and last those found by recursion.
 */
function priorityClassOf({ route, sourceScope }: ActivationCandidate): number {
  if (route === "sticky" || route === "constant" || route === "stateful") return 0;
  if (sourceScope === "chat") return 1;
  return sourceScope === "recursion" ? 3 : 2;
}

function byBudgetPriority(left: ActivationCandidate, right: ActivationCandidate): number {
  // A missing priority counts as -1 and so ranks behind an explicit 0. The id settles full ties,
  // which makes the result independent of the input order.
  return (
    priorityClassOf(left) - priorityClassOf(right) ||
    (right.entry.insertion.priority ?? -1) - (left.entry.insertion.priority ?? -1) ||
    right.entry.insertion.order - left.entry.insertion.order ||
    compareCodeUnits(left.entry.id, right.entry.id)
  );
}

/** A higher order wins the budget and stands later, nearer to the conversation. */
function byPromptPlace({ entry: left }: ActivationCandidate, { entry: right }: ActivationCandidate): number {
  return (
    POSITION_ORDER.indexOf(left.insertion.position) - POSITION_ORDER.indexOf(right.insertion.position) ||
    left.insertion.order - right.insertion.order ||
    compareCodeUnits(left.id, right.id)
  );
}

export function toInsertionPlan(chosen: readonly ActivationCandidate[]): InsertionPlanEntry[] {
  return chosen
    .toSorted(byPromptPlace)
    .map(({ entry, route, sourceScope, matchedKeyCount, recursionLevel }) => {
      // Priority is left out, since it has done its work once the budget is filled.
      const { position, order, role, depth, reverseDepth, outletName } = entry.insertion;
      return {
        entryId: entry.id,
        content: entry.content,
        contentHash: `sha256:${sha256Hex(entry.content)}`,
        position,
        order,
        role,
        depth,
        reverseDepth,
        outletName,
        reason: route,
        sourceScope,
        matchedKeyCount,
        recursionLevel,
      };
    });
}
