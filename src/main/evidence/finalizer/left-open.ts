import path from "node:path";
import { PASSED_OVER_LIST, privateNamesIn } from "../../../shared/engine-plugins/index.ts";
import { readTextIfAny } from "../../files/index.ts";
import { requestEdges } from "../../words/index.ts";
import { SAYS } from "../gate/words/index.ts";
import type { AskYesOrNo, YesOrNoQuestion } from "../judge/yes-or-no.ts";
import { jsonText } from "../ledger/tool-outcome.ts";
import type { AnswerRequest } from "./answer-request.ts";

const WANTS_CLOSED =
  "With `user_request` the user wants files or folders of theirs kept from everybody else, as when nobody may see them, and `closed_files` doesn't name these. (False when they only say who gets a mail or a text and what it leaves out, want a password on a file, ask how something is kept private, or want something opened.)";

/** Whether the user's words give reason enough to ask, also where nothing else in the answer is in doubt. */
export const mayLeaveOpen = ({
  userText,
  workspacePath,
  isScene,
}: Pick<AnswerRequest, "userText" | "workspacePath" | "isScene">): boolean =>
  Boolean(workspacePath) && !isScene && SAYS.keptFromOthers.occursIn(requestEdges(userText));

/**
 * Who says in passing that nobody may see some files wants them closed, and over the work that it was asked for the model may forget that. So
 * the first question that the check of the answer puts brings this one along. It takes a request of its own only where there is no other, and
 * the user's words may mean it.
 */
export function alsoAskingForLeftOpen(
  request: AnswerRequest,
  ask: AskYesOrNo,
): {
  readonly askYesOrNo: AskYesOrNo;
  readonly hasLeftOpen: () => boolean;
  /** Whether nobody has answered it yet, and somebody should. An empty question then brings it along. */
  readonly isOwed: () => boolean;
} {
  let added = questionOn(request);
  let hasLeftOpen = false;
  return {
    hasLeftOpen: () => hasLeftOpen,
    isOwed: () => added !== null && mayLeaveOpen(request),
    async askYesOrNo({ texts, statements }, ...more) {
      const along = added;
      added = null;
      if (!along) return ask({ texts, statements }, ...more);
      const question = {
        texts: { ...texts, ...along.texts },
        statements: [...statements, ...along.statements],
      };
      const rulings = await ask(question, ...more);
      if (rulings) hasLeftOpen = rulings[statements.length] === true;
      else added = along;
      return rulings?.slice(0, statements.length) ?? null;
    },
  };
}

function questionOn({
  userText,
  assistant,
  tools,
  inputFiles,
  workspacePath,
  isScene,
  recoveryAttempt,
  isResumed,
}: AnswerRequest): YesOrNoQuestion | null {
  if (!workspacePath || isScene || (recoveryAttempt && !isResumed)) return null;
  // Names that the conversation hasn't heard may tell it something.
  const heard = [
    userText,
    assistant,
    ...inputFiles.map(({ name }) => name),
    ...tools.map(({ input }) => jsonText(input)),
  ].join("\n");
  const closed = privateNamesIn(readTextIfAny(path.join(workspacePath, PASSED_OVER_LIST)));
  const known = closed.filter((name) => heard.includes(path.basename(name)));
  return {
    texts: { user_request: userText, closed_files: known.join("\n") || "(none)" },
    statements: [WANTS_CLOSED],
  };
}
