/*
 * Turns the stored events of a turn, and the codes of failures, into the exit code and reason with
 * which an unattended run ends. The same event is put to two tests: obstacleOf tells whether its
 * turn now waits for a person, endOf whether the turn is over, and null means no in both. Failed
 * turns and other failures share one way of choosing their exit code, in failed. Nothing here
 * keeps state.
 */
import { EXIT_CODES, type ExitCode, type UnattendedEnd } from "../../../shared/control/index.ts";
import { readToolInput } from "../../../shared/turn/index.ts";
import { firstText, type LooseRecord, recordOf, shorten, textOf } from "../../../shared/values/index.ts";
import { redactSecrets } from "../../base/index.ts";
import type { StoredRuntimeEvent } from "../../store/index.ts";

type Event = Pick<StoredRuntimeEvent, "type" | "payload">;

/**
 * Follower.follow recognises success by comparing with this very object, so an equal copy would
 * not count as success there.
 */
export const SUCCEEDED: UnattendedEnd = { exitCode: EXIT_CODES.SUCCESS, reason: "" };

export const cancelled = (reason: string): UnattendedEnd => ({ exitCode: EXIT_CODES.CANCELLED, reason });

const SUBJECT_MAX = 300;
/**
 * NO_MODEL alone has no closing $, so longer codes that begin with it match too.
 */
const LACKS_MODEL = /^(?:NO_MODEL|NO_API_KEY$|MODEL_NOT_CONFIGURED$|SERVICE_MODEL_CONFIG_UNAVAILABLE$)/;
const UNAVAILABLE = /^(?:OPENCODE_|NO_CLI$|RUNNER_ERROR$|API_KEY_)/;

export function failed(code: string, detail: string): UnattendedEnd {
  const lacksModel = LACKS_MODEL.test(code);
  // Nothing is wrong with the request itself then.
  const exitCode: ExitCode =
    lacksModel || UNAVAILABLE.test(code) ? EXIT_CODES.RUNTIME_UNAVAILABLE : EXIT_CODES.TASK_FAILED;
  const advice = lacksModel ? "open the workbench, and choose a model in its settings" : "";
  // Advice only fills in for a detail that is empty or repeats the code: NO_API_KEY without a
  // detail gets the advice, TURN_REQUIRED stays a bare code.
  const why = detail && detail !== code ? detail : advice;
  return { exitCode, reason: why ? `${code}: ${why}` : code };
}

/** The command, file or address that a card would show, on one line. */
function subjectOf(input: LooseRecord): string {
  const subject = firstText(readToolInput(input, "command"), readToolInput(input, "filePath"), input.url);
  // Redacted before it is cut, since half a secret might no longer be recognised as one.
  return shorten(redactSecrets(subject), SUBJECT_MAX);
}

/** Why the run cannot go on after this event of its turn: it waits for a card, and nobody is there to answer. */
export function obstacleOf({ type, payload }: Event): UnattendedEnd | null {
  if (type === "permission.requested") {
    const tool = textOf(payload.toolName);
    const subject = subjectOf(recordOf(payload.input) ?? {});
    const asked = subject ? `${tool} (${subject})` : tool;
    const reason = `PERMISSION_DENIED: ${asked} needs a confirmation in this permission mode`;
    return { exitCode: EXIT_CODES.PERMISSION_DENIED, reason };
  }
  if (type !== "user_question.requested" && type !== "hook.requested") return null;
  return {
    exitCode: EXIT_CODES.USER_INPUT_REQUIRED,
    reason: "USER_INPUT_REQUIRED: the turn asks a question",
  };
}

/** Null for an event that does not end its turn. */
export function endOf({ type, payload }: Event): UnattendedEnd | null {
  switch (type) {
    case "turn.completed":
      return SUCCEEDED;
    case "turn.interrupted":
    case "turn.paused":
      return cancelled("CANCELLED: the turn was stopped");
    case "turn.failed":
    case "turn.stalled":
    case "turn.dispatch_blocked":
    case "turn.dispatch_outcome_unknown":
      // An event without a code lends its type: a bare turn.stalled ends as TASK_FAILED with the
      // reason "turn.stalled".
      return failed(
        firstText(payload.errorCode, payload.code, type),
        firstText(payload.error, payload.assistant),
      );
    default:
      return null;
  }
}
