import type { MemoryProposalNotice, RuntimeEvent } from "../../../shared/runtime-events/index.ts";
import { client, showProposal, showToast, store, t, workspaceOf } from "../../base/index.ts";

interface MemoryProposal extends MemoryProposalNotice {
  sessionId: string;
}

/** What the person was asked already. A proposal may be told again, and must not be asked again. */
const prompted = new Set<string>();
/** One card at a time, whichever turn the proposals come from. */
let lastAnswer: Promise<void> = Promise.resolve();

/** Asks whether to remember what a turn suggests. Every later prompt carries what is approved here. */
export function handleMemoryProposalEvents(events: readonly RuntimeEvent[]): void {
  for (const { type, sessionId, payload } of events)
    if (type === "memory.proposal") askOnce({ ...payload.proposal, sessionId });
}

function askOnce(proposal: MemoryProposal): void {
  if (!proposal.key || prompted.has(proposal.key)) return;
  if (!mayStandHere(proposal)) {
    lookedUp.delete(proposal.sessionId);
    return;
  }
  prompted.add(proposal.key);
  lastAnswer = lastAnswer.then(() => ask(proposal));
}

const lookedUp = new Set<string>();

/** What may tell of something private is asked in its own conversation only. */
const mayStandHere = ({ sessionId, knowsPrivate }: MemoryProposal): boolean =>
  !knowsPrivate || sessionId === store.get("activeSessionId");

/**
 * Asks again what was open when the application ended. Whoever has left earlier ones unanswered finds these in the settings.
 */
export async function askLatestProposal(sessionId: string | null): Promise<void> {
  if (!sessionId || lookedUp.has(sessionId)) return;
  lookedUp.add(sessionId);
  try {
    const answer = await client.listMemoryProposals(sessionId, { includeDismissed: true });
    const latest = answer.ok && answer.proposals.findLast((one) => one.sessionId === sessionId);
    if (latest && latest.status === "proposed") askOnce({ ...latest, sessionId });
  } catch (error) {
    lookedUp.delete(sessionId);
    console.error("[memory] what is open to be remembered is not known:", error);
  }
}

async function ask(proposal: MemoryProposal): Promise<void> {
  const { sessionId, key, text, knowsPrivate } = proposal;
  // Whoever reads the card may have gone to another workspace.
  const workspace = workspaceOf(sessionId)?.name;
  // What a conversation has suggested goes with it.
  if (!workspace) return;
  const card = showProposal({
    title: t(knowsPrivate ? "memory.proposalAmongPrivate" : "memory.proposalTitle", { workspace }),
    message: t("memory.proposalMessage", { text }),
    acceptText: t("memory.proposalApprove"),
    refuseText: t("memory.proposalDismiss"),
  });
  const isApproved = await Promise.race([card.answer, untilLeft(proposal)]);
  if (isApproved === null) {
    card.close();
    // It is asked again where it belongs.
    prompted.delete(key);
    lookedUp.delete(sessionId);
    return;
  }
  try {
    const decided = isApproved
      ? await client.approveMemoryProposal(sessionId, key)
      : await client.dismissMemoryProposal(sessionId, key);
    // Its question was taken back while the card was open, and the proposal with it.
    const isGone = !decided.ok && decided.error === "NOT_FOUND";
    if (isGone && !isApproved) return;
    const answer = isGone ? await client.rememberConvention(sessionId, text) : decided;
    if (!answer.ok) throw new Error(answer.detail || answer.error);
    if (isApproved) showToast(t("memory.proposalApproved", { workspace }), "success");
  } catch (error) {
    console.error("[memory] the answer to a proposal was not taken:", error);
    // It is still open, and may be asked about when it is told of again.
    prompted.delete(key);
    showToast(t("memory.proposalActionFailed"));
  }
}

/** Never for one that may stand beside other conversations too. */
function untilLeft(proposal: MemoryProposal): Promise<null> {
  return new Promise((resolve) => {
    if (!mayStandHere(proposal)) {
      resolve(null);
      return;
    }
    if (!proposal.knowsPrivate) return;
    const stop = store.on("activeSessionId", () => {
      if (mayStandHere(proposal)) return;
      stop();
      resolve(null);
    });
  });
}
