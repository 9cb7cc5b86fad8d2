import type { LedgerEvent } from "../../../shared/records/index.ts";
import { namesIn } from "../claims/names.ts";
import type { GateInput } from "./gate-input.ts";

/** Reasons that a question about the workspace has as well: "the current version", "rank these files". */
const AMBIGUOUS_REASONS = ["freshness", "ranking", "superlative_comparison", "high_stakes"];

/** The agent reads these to learn how to work, not to find the answer. */
const GUIDE = /(?:SKILL|AGENTS?)\.md$/;

export const readsUserFile = (event: LedgerEvent): boolean =>
  event.success &&
  (event.kind === "knowledge_base" || (event.kind === "file_read" && !GUIDE.test(event.path ?? "")));

/** Whether the answer rests on attachments or files, so that no link to the web can be asked of it. */
export function restsOnUserMaterial({ summary, evidencePolicy }: GateInput): boolean {
  if (summary.hasFreshEvidence) return false;
  if (summary.hasDocumentEvidence) return true;
  const hasMaterial = summary.hasSourceContentEvidence || summary.events.some(readsUserFile);
  return hasMaterial && mayBeLocal(summary, evidencePolicy);
}

/** The same for what a command or a file search showed. Any command would do for that, so the names must be there too. */
export function restsOnCommandOutput({ assistant, corpus, summary, evidencePolicy }: GateInput): boolean {
  const hasLooked = summary.hasCommandEvidence || summary.counts.fileSearches > 0;
  if (!hasLooked || !mayBeLocal(summary, evidencePolicy)) return false;
  if (evidencePolicy.externalFactReasonCodes.includes("high_stakes")) return false;
  return namesIn(assistant).every((name) => corpus.holdsText(name));
}

/** A turn that tried the web knew that the question leads there. */
function mayBeLocal({ counts }: GateInput["summary"], policy: GateInput["evidencePolicy"]): boolean {
  const reasons = policy.externalFactReasonCodes;
  return counts.externalSources === 0 && reasons.every((reason) => AMBIGUOUS_REASONS.includes(reason));
}
