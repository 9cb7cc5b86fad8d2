import { recordsOf, type TurnNote } from "../../../../shared/values/index.ts";
import { redactSecrets } from "../../../base/index.ts";
import { isTodoTool } from "../../../tools/index.ts";
import type { TurnState } from "../../model/index.ts";
import { hasUnknownEnd } from "./classify-failure.ts";
import { collectFailureTextFromState, compactFailureDetail } from "./failure-text.ts";
import { collectToolCompletionSnapshot } from "./incomplete-summary.ts";

/* The summary of an unfinished turn is stored in one language. These notes let the page say it in the user's. */

/** Their sentence says only that something failed. */
const VAGUE_CODES: ReadonlySet<string> = new Set([
  "ENGINE_ERROR",
  "ENGINE_RESULT_FAILED",
  "ENGINE_PROCESS_EXITED",
]);

const quoted = (raw: string) => ({ detail: compactFailureDetail(redactSecrets(raw)) });

/** A failure that nobody could name is told with the engine's own words. */
export const failureParams = (code: string, raw: string) => (VAGUE_CODES.has(code) ? quoted(raw) : {});

const waitedForUser = ({ pendingPermissions, pendingQuestions }: TurnState): TurnNote[] =>
  pendingPermissions.size + pendingQuestions.size > 0 ? [{ code: "WAITED_FOR_USER" }] : [];

/** Below such an end, another turn goes on with its task. */
export const GOES_ON: TurnNote = { code: "TURN_GOES_ON" };

/** `retries` counts the automatic ones that went before. */
export function failureNotes(state: TurnState, retries: number, goesOn: boolean): TurnNote[] {
  return [
    ...(retries > 0 ? [{ code: "RETRIES_USED_UP", params: { count: retries } }] : []),
    ...waitedForUser(state),
    ...(collectToolCompletionSnapshot(state).done.length > 0 ? [{ code: "STEPS_KEPT" }] : []),
    ...(goesOn ? [GOES_ON] : []),
  ];
}

/** The model had more to say than one answer may hold, or nobody knows whether it had. */
export function cutOffNotes(state: TurnState): TurnNote[] {
  if (state.lastStopReason === "length") return [{ code: "ANSWER_CUT_OFF" }];
  return hasUnknownEnd(state) ? [{ code: "ANSWER_END_UNKNOWN" }] : [];
}

/** `text` is what was appended to the answer. */
export function stallNotes(state: TurnState, text: string, goesOn: boolean): TurnNote[] {
  if (goesOn) return [{ ...GOES_ON, text }];
  const count = openPlanSteps(state);
  const note =
    count > 0
      ? { code: "PLAN_UNFINISHED", params: { count } }
      : { code: "TURN_UNFINISHED", params: quoted(collectFailureTextFromState(state)) };
  return [{ ...note, text }, ...waitedForUser(state)];
}

function openPlanSteps({ tools }: TurnState): number {
  const plan = [...tools.values()].findLast(({ name }) => isTodoTool(name ?? ""));
  return recordsOf(plan?.input?.todos).filter(
    ({ status }) => status === "pending" || status === "in_progress",
  ).length;
}
