import type { ToolRecord } from "../../../shared/records/index.ts";
import { shorten, textOf } from "../../../shared/values/index.ts";
import type { EvidenceCorpus } from "../claims/evidence-corpus.ts";
import type { Judge } from "../judge/semantic-judge.ts";
import type { AskYesOrNo } from "../judge/yes-or-no.ts";
import { bringsOutsideFacts, normalizeToolEvidence } from "../ledger/tool-evidence.ts";
import { type AnswerRequest, earlierTurns } from "./answer-request.ts";
import type { Fault } from "./doubts.ts";
import { compareWithSources } from "./external-answer.ts";

const MAX_QUESTIONS = 6;
const QUESTION_CHARS = 200;

const ASKS_ON =
  "With user_request the user wants to know more of what was looked up before, such as the same for another place, year or product, and the answer tells it as a fact. (False when the user says thanks, turns to something else, or wants what was found to be explained, reworded, translated, calculated with or put into a text or file; and when the answer only asks back, or says itself that it comes from memory or has no source.)";

/**
 * Whether pages were read for an earlier answer and none for this one, which may then bring facts from memory beside those
 * that had a source. Asks nobody.
 */
export function mayGoOnFromPages(
  turn: Pick<AnswerRequest, "assistant" | "tools" | "turnsSoFar" | "isScene">,
): boolean {
  if (turn.isScene || !turn.assistant || turn.tools.some((tool) => isLookUp(tool))) return false;
  return earlierTurns(turn).some(hasReadPages);
}

type Turn = ReturnType<typeof earlierTurns>[number];

/** The summary spares a look at each call. */
const hasReadPages = ({ tools = [], meta }: Turn): boolean =>
  meta?.evidenceSummary?.hasFreshEvidence !== false && tools.some((tool) => isLookUp(tool, true));

/** With `isDone`, one that succeeded. */
export function isLookUp(tool: ToolRecord, isDone = false): boolean {
  const event = normalizeToolEvidence(tool);
  return bringsOutsideFacts(tool, event) && (event.success || !isDone);
}

/** What such an answer tells that none of the pages says. Null when the model can't be asked. */
export async function factsFromMemory(
  request: AnswerRequest,
  corpus: EvidenceCorpus,
  { judge, askYesOrNo }: { readonly judge: Judge; readonly askYesOrNo?: AskYesOrNo },
): Promise<readonly Fault[] | null> {
  const { assistant, userText } = request;
  const earlier = earlierTurns(request);
  const asked = earlier
    .slice(earlier.findLastIndex(hasReadPages))
    .slice(0, MAX_QUESTIONS)
    .map(({ user }) => shorten(textOf(user?.text), QUESTION_CHARS))
    .join("\n");
  const texts = { looked_up_before: asked, user_request: userText, answer: assistant };
  const rulings = await askYesOrNo?.({ texts, statements: [ASKS_ON] });
  if (!rulings) return null;
  if (!rulings[0]) return [];
  const { unsupportedClaims } = await compareWithSources(
    assistant,
    `${asked}\n${userText}`,
    corpus,
    judge,
    true,
  );
  return unsupportedClaims.map((words) => ({ note: "notLookedUp", subject: words, told: words }));
}
