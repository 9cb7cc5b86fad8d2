import type { TurnCore, TurnFinishMethods } from "../model/index.ts";
import { createFollowUps } from "./follow-ups.ts";
import { createRunnerBinding } from "./runner-binding.ts";
import { createTurnTerminalFinalizer } from "./terminal/index.ts";
import { createTurnEnds } from "./turn-ends.ts";

/** The side of the turns that faces the runners, and the one way in which a turn ends. */
export function createTurnFinishMethods(core: TurnCore): TurnFinishMethods {
  return {
    ...createRunnerBinding(core),
    ...createTurnEnds(core),
    ...createFollowUps(core),
    _finalize: createTurnTerminalFinalizer(core).finalize,
  };
}
