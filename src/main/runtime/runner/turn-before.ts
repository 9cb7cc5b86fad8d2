import { attachedPlaces } from "../../../shared/engine-plugins/index.ts";
import { fieldsOf, numberOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import { turnOfPrompt } from "../events/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import { messagePages } from "./engine-history.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { ActiveTool } from "./types.ts";

export interface TurnWork {
  readonly calls: readonly Pick<ActiveTool, "name" | "input">[];
  /** Where its attached files are. */
  readonly attached: readonly string[];
  /** When the latest of the calls ended. */
  readonly workedUntil: number;
}

const UNKNOWN: TurnWork = { calls: [], attached: [], workedUntil: Number.POSITIVE_INFINITY };

/** Read once in a turn, as far as that succeeds. Else nothing counts as done since. */
export function turnBefore({ turn, engine }: RunningTurn): Promise<TurnWork> {
  const { view } = engine;
  if (!view) return Promise.resolve(UNKNOWN);
  turn.before ??= workBefore(view, turn.payload.turnId ?? "").catch((error) => {
    log.warn("what the turn before has done is not known: %s", failureText(error));
    turn.before = null;
    return UNKNOWN;
  });
  return turn.before;
}

/** What the turn before this one has done, by the engine's history, which a restart leaves as it was. */
async function workBefore(view: EngineSessionView, turnId: string): Promise<TurnWork> {
  const work: Message[] = [];
  /** Of a turn whose prompt is still to come, since the newest message is the first. */
  let answers: Message[] = [];
  let earlierId = "";
  for await (const messages of messagePages(view))
    for (const message of messages.toReversed()) {
      answers.push(message);
      const id = fieldsOf(message.info).role === "user" ? turnOfPrompt(recordsOf(message.parts)) : "";
      if (!id) continue;
      if (id !== turnId) {
        if (earlierId && id !== earlierId) return workIn(work);
        earlierId = id;
        work.push(...answers);
      }
      answers = [];
    }
  return workIn(work);
}

/** All that the conversation has done so far, the latest part first. */
export async function workSoFar(view: EngineSessionView): Promise<TurnWork[]> {
  const parts: TurnWork[] = [];
  for await (const messages of messagePages(view)) parts.push(workIn(messages.toReversed()));
  return parts;
}

type Message = Readonly<Record<string, unknown>>;

function workIn(messages: readonly Message[]): TurnWork {
  const parts = messages.toReversed().flatMap((message) => recordsOf(message.parts));
  const calls = parts.filter(({ type }) => type === "tool");
  const times = [...messages.map(({ info }) => info), ...calls.map(({ state }) => state)].map((one) => {
    const { created, end } = fieldsOf(fieldsOf(one).time);
    return numberOf(end ?? created) ?? 0;
  });
  return {
    calls: calls.map(({ tool, state }) => ({
      name: textOf(tool),
      input: fieldsOf(fieldsOf(state).input),
    })),
    attached: parts.flatMap(({ text }) => attachedPlaces(textOf(text))),
    workedUntil: Math.max(0, ...times),
  };
}
