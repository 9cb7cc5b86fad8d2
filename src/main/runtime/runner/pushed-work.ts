/* What a push publishes can't be taken back. */

import { setTimeout as pause } from "node:timers/promises";
import { PUSH_HELD } from "../../../shared/engine-plugins/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { NOTHING_UNSENT } from "../../workspace/index.ts";
import { pushesOf, SHELL_TOOLS } from "../policy/index.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { Turn } from "./turn.ts";
import type { PermissionSubject } from "./types.ts";

const LOOK_WAIT_MS = 3000;
/** Most commands take moments, and a server never ends. */
const EARLIER_CALLS_WAIT_MS = 10_000;
const CALLS_KNOWN_MS = 1000;
const STEP_MS = 50;

/**
 * Looks at what a push would send of the user's work, for their card. Answers why the command is refused where it may also commit
 * what is open: only once that is done, anybody can tell what goes along. Null for one that pushes nothing.
 */
export function lookAtPush(
  { collaborators, engine, sessionId, turn }: RunningTurn,
  { callId, toolName, input }: PermissionSubject,
  mark: string,
): Promise<string | null> | null {
  const { keeper } = collaborators;
  const folder = engine.cwd ?? "";
  const pushes = keeper && SHELL_TOOLS.includes(toolName.toLowerCase()) ? pushesOf(input, folder) : [];
  if (!keeper || pushes.length === 0) return null;
  const { turnStartedAt, payload } = turn;
  const commands = { sessionId, turnId: payload.turnId ?? "", turnStartedAt, folder };
  return earlierCallsOf(turn, callId)
    .then(() => withinTime(keeper.findUnsent(commands, pushes), LOOK_WAIT_MS, () => NOTHING_UNSENT))
    .then(({ commits, committed, unclear, secret, unfinished, conflicts, open, named }) => {
      turn.workPushed.set(mark, { commits, own: committed, unclear, secret, unfinished, conflicts });
      return open.length > 0 ? `${PUSH_HELD} ${whatIsOpen(named)}` : null;
    });
}

/**
 * Ends with the calls that the model has sent before this one, but for those about which the user is asked. Several of a step run
 * side by side, and an earlier one may make a commit, or take the user's work out of it.
 */
async function earlierCallsOf(turn: Turn, callId: string | undefined): Promise<void> {
  if (!callId) return;
  // The engine may ask before it has told of the step's calls.
  await becomes(() => turn.activeTools.has(callId), CALLS_KNOWN_MS);
  const calls = [...turn.activeTools.keys()];
  const earlier = calls.slice(0, Math.max(0, calls.indexOf(callId)));
  const isOver = () => {
    const asked = [...turn.pendingPermissions.values()].map(({ subject }) => subject.callId);
    return (
      turn.pendingQuestions.size > 0 || earlier.every((id) => !turn.activeTools.has(id) || asked.includes(id))
    );
  };
  await becomes(isOver, EARLIER_CALLS_WAIT_MS);
}

async function becomes(isSo: () => boolean, waitMs: number): Promise<void> {
  for (const until = Date.now() + waitMs; !isSo() && Date.now() < until; ) await pause(STEP_MS);
}

const whatIsOpen = (named: string) =>
  "This is in no commit yet, and may be the user's own work or another conversation's, or hold passwords or keys: " +
  `${named || "files that are closed to you"}. Push in a call of its own, so that they can be told what goes along. Unless they ` +
  "want all of it in the commit, name your own files there, as in `git commit -m TEXT -- FILES`, which leaves theirs as it is.";
