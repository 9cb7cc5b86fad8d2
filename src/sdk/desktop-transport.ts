import { MAX_WAIT_MS } from "../shared/control/index.ts";
import { DISPATCH_OUTCOME_EVENT_TYPES, TERMINAL_EVENT_TYPES } from "../shared/records/index.ts";
import { fieldsOf, firstText, recordsOf, textOf } from "../shared/values/index.ts";
import {
  askServer,
  type ControlAddress,
  REQUEST_MS,
  reachServer,
  runtimeControlDiscoveryPath,
} from "./control-request.ts";
import { finiteOr, normalizeRuntimeEvent } from "./events.ts";
import { checkRunInput, idsOf, RunsById } from "./run-input.ts";
import type { BuiltInTransport, SdkOptions, SdkRunInput, SdkRuntimeEvent } from "./types.ts";

/** A send answers only after attachments were read, the history compacted and the engine started. */
const SEND_MS = 10 * 60_000;

const ENDING_TYPES: ReadonlySet<string> = new Set([
  ...TERMINAL_EVENT_TYPES,
  ...DISPATCH_OUTCOME_EVENT_TYPES,
  "runtime.failed",
]);

/** The turn that a run follows. */
interface Followed {
  readonly server: ControlAddress;
  readonly sessionId: string;
  /** Empty when an idle conversation is only read. Moves on to a turn that silently repeats or continues it. */
  turnId: string;
  /** Holds for such later turns too. */
  isCancelled: boolean;
  readonly limits: object;
}

/** Runs turns in the desktop application, which is looked for anew before every operation. */
export function createDesktopRuntimeTransport(
  options: SdkOptions = {},
): BuiltInTransport & { available(): Promise<boolean> } {
  const runs = new RunsById<Followed>();
  const reach = () => reachServer(runtimeControlDiscoveryPath(options));
  const ask = async (route: string, body: object, limitMs: number) =>
    askServer(await reach(), route, body, limitMs);
  const conversationOf = (id: string) => runs.find(id)?.sessionId ?? String(id);

  async function* run(given: SdkRunInput): AsyncGenerator<SdkRuntimeEvent, void> {
    const { env: _mayHoldKeys, ...input } = checkRunInput(given);
    const server = await reach();
    const route = input.prompt || input.command ? "/v1/run" : "/v1/resume";
    const answer = await askServer(server, route, input, SEND_MS);
    const followed: Followed = {
      server,
      sessionId: firstText(answer.sessionId, input.sessionId, input.resume),
      turnId: fieldsOf(answer.snapshot).phase === "idle" ? "" : textOf(answer.turnId),
      isCancelled: false,
      limits: { permissionMode: input.permissionMode, deniedTools: input.deniedTools },
    };
    const cursor = Math.max(0, finiteOr(input.afterCursor ?? answer.cursor, 0));
    const { timeoutMs = 0 } = input;
    // The run reads on either way: a turn that was stopped ends it with its own event.
    const expire = () => void cancelRun(followed).catch(() => undefined);
    const timer = timeoutMs > 0 && followed.turnId ? setTimeout(expire, timeoutMs) : undefined;
    try {
      yield* runs.during(followed, idsOf(input), follow(followed, cursor));
    } finally {
      clearTimeout(timer);
    }
  }

  return {
    run,
    available: () => reach().then(Boolean, () => false),
    cancel(id) {
      const followed = runs.find(id);
      return followed?.turnId
        ? cancelRun(followed)
        : ask("/v1/cancel", { sessionId: String(id) }, REQUEST_MS);
    },
    steer: (id, text) =>
      ask("/v1/steer", { ...runs.find(id)?.limits, sessionId: conversationOf(id), text }, SEND_MS),
    checkpoint: (id) => ask("/v1/checkpoint", { sessionId: conversationOf(id) }, SEND_MS),
  };
}

const turnOf = ({ sessionId, turnId }: Followed) => ({ sessionId, turnId });

/** With the turn's id, a cancel spares whatever else runs or waits in the conversation. */
function cancelRun(followed: Followed) {
  followed.isCancelled = true;
  return askServer(followed.server, "/v1/cancel", turnOf(followed), REQUEST_MS);
}

async function* follow(followed: Followed, after: number): AsyncGenerator<SdkRuntimeEvent, void> {
  const { server, sessionId } = followed;
  let cursor = after;
  let isOver = !followed.turnId;
  for (;;) {
    const waitMs = isOver ? 1 : MAX_WAIT_MS;
    const page = recordsOf(
      (await askServer(server, "/v1/events", { sessionId, afterSeq: cursor, waitMs })).events,
    );
    for (const stored of page) {
      cursor = Math.max(cursor, finiteOr(stored.seq ?? stored.cursor, 0));
      const event = normalizeRuntimeEvent({ ...stored, cursor });
      yield event;
      if (!followed.turnId || event.turnId !== followed.turnId || !ENDING_TYPES.has(event.type)) continue;
      if (!(await moveToSuccessor(followed))) return;
      isOver = false;
    }
    if (!followed.turnId || (isOver && page.length === 0)) return;
    // A message that is taken out of the queue leaves no event of its own.
    const mayBeGone = page.length === 0 || page.some(({ type }) => type === "queue.updated");
    if (!isOver && mayBeGone) isOver = !(await askServer(server, "/v1/turn", turnOf(followed))).isOpen;
  }
}

/** False when the turn that has ended was the run's last. */
async function moveToSuccessor(followed: Followed): Promise<boolean> {
  // An application that has ended, or has deleted the conversation, repeats nothing.
  const answer = await askServer(followed.server, "/v1/successor", turnOf(followed), SEND_MS).catch(
    () => null,
  );
  const turnId = textOf(answer?.turnId);
  if (!turnId) return false;
  followed.turnId = turnId;
  if (followed.isCancelled) await cancelRun(followed);
  return true;
}
