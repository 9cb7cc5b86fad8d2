import type { RuntimeEvent } from "../../../shared/runtime-events/index.ts";
import { client, showProposal, showToast, t } from "../../base/index.ts";

interface MemoryProposal {
  sessionId: string;
  key: string;
  text: string;
}

/** What the person was asked already. A proposal may be told again, and must not be asked again. */
const prompted = new Set<string>();
/** One card at a time, whichever turn the proposals come from. */
let lastAnswer: Promise<void> = Promise.resolve();

/** Asks whether to remember what a turn suggests. Every later prompt carries what is approved here. */
export function handleMemoryProposalEvents(events: readonly RuntimeEvent[]): void {
  for (const { type, sessionId, payload } of events) {
    if (type !== "memory.proposal") continue;
    const { key, text } = payload.proposal;
    if (!key || prompted.has(key)) continue;
    prompted.add(key);
    const asked = { sessionId, key, text };
    lastAnswer = lastAnswer.then(() => ask(asked));
  }
}

async function ask({ sessionId, key, text }: MemoryProposal): Promise<void> {
  const isApproved = await showProposal({
    title: t("memory.proposalTitle"),
    message: t("memory.proposalMessage", { text }),
    acceptText: t("memory.proposalApprove"),
    refuseText: t("memory.proposalDismiss"),
  }).answer;
  try {
    const decided = isApproved
      ? await client.approveMemoryProposal(sessionId, key)
      : await client.dismissMemoryProposal(sessionId, key);
    // Its question was taken back while the card was open, and the proposal with it.
    const isGone = !decided.ok && decided.error === "NOT_FOUND";
    if (isGone && !isApproved) return;
    const answer = isGone ? await client.rememberConvention(sessionId, text) : decided;
    if (!answer.ok) throw new Error(answer.detail || answer.error);
    if (isApproved) showToast(t("memory.proposalApproved"), "success");
  } catch (error) {
    console.error("[memory] the answer to a proposal was not taken:", error);
    // It is still open, and may be asked about when it is told of again.
    prompted.delete(key);
    showToast(t("memory.proposalActionFailed"));
  }
}
