import { recordsOf } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import type { EngineEvent, OpencodeSdkSession } from "../server/index.ts";

/** Sub-agents may have sub-agents; no chain is longer than this. */
const MAX_DEPTH = 8;
/** A call that waits belongs to the newest reply; messages that the user added may stand after it. */
const RECENT_MESSAGES = 8;

type Entry = Readonly<Record<string, unknown>>;

export interface MissedEventsView {
  readonly sessionID: string;
  readonly childSessions: ReadonlySet<string>;
  allowChildSession(sessionID: string): unknown;
}

/**
 * The engine repeats nothing after a gap in its event stream. Gives, as the events that would have told of it,
 * what it still waits for in the view's session and those of its sub-agents.
 */
export async function findMissedEvents(
  sdk: OpencodeSdkSession,
  view: MissedEventsView,
): Promise<EngineEvent[]> {
  const [permissions, questions, statuses] = await Promise.all([
    sdk.waitingPermissions(),
    sdk.waitingQuestions(),
    sdk.status(),
  ]);
  const requests = [
    ...recordsOf(permissions).map((properties) => ({ type: "permission.asked", properties })),
    ...recordsOf(questions).map((properties) => ({ type: "question.asked", properties })),
  ];
  const events: EngineEvent[] = [];
  for (const request of requests) {
    const sessionID = String(request.properties.sessionID);
    if (await belongsToView(sdk, view, sessionID))
      events.push(...(await waitingCall(sdk, sessionID, request.properties)), request);
  }
  const status = isPlainRecord(statuses) ? statuses[view.sessionID] : null;
  if (isPlainRecord(status) && status.type === "retry")
    events.push({ type: "session.status", properties: { sessionID: view.sessionID, status } });
  return events;
}

/** A sub-agent may have begun within the gap; the view then learns of it here. */
async function belongsToView(
  sdk: OpencodeSdkSession,
  view: MissedEventsView,
  sessionID: string,
): Promise<boolean> {
  const chain: string[] = [];
  let id: unknown = sessionID;
  while (typeof id === "string" && chain.length < MAX_DEPTH) {
    if (id === view.sessionID || view.childSessions.has(id)) {
      for (const child of chain.reverse()) view.allowChildSession(child);
      return true;
    }
    chain.push(id);
    const session = await sdk.get(id);
    id = isPlainRecord(session) ? session.parentID : null;
  }
  return false;
}

/** A request of a tool server's tool doesn't hold the arguments that it is judged by: its call does. */
async function waitingCall(
  sdk: OpencodeSdkSession,
  sessionID: string,
  { tool }: Entry,
): Promise<EngineEvent[]> {
  if (!isPlainRecord(tool)) return [];
  const { data } = await sdk.messages(sessionID, { limit: RECENT_MESSAGES });
  return recordsOf(data).flatMap(({ info, parts }) =>
    recordsOf(parts)
      .filter(({ type, callID }) => type === "tool" && callID === tool.callID)
      .flatMap((part) => [
        // Its message may be new as well.
        { type: "message.updated", properties: { sessionID, info } },
        { type: "message.part.updated", properties: { sessionID, part } },
      ]),
  );
}
