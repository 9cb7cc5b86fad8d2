import type { TerminalEventType } from "../../../../shared/records/index.ts";
import { errorMessage, getLogger } from "../../../base/index.ts";
import type { FinalizePayload, TurnCore, TurnState } from "../../model/index.ts";

/** The end of one turn, on its way from the claim to the page. */
export interface Ending {
  readonly core: TurnCore;
  readonly sessionId: string;
  readonly state: TurnState;
  readonly turnId: string;
  /** The ledger's word goes before the caller's. */
  readonly type: TerminalEventType;
  readonly payload: FinalizePayload;
  /** The ledger took this very end, so what rests on a finished turn may go on. */
  readonly isProven: boolean;
}

export const log = getLogger("turn-terminal-finalizer");

/** For steps that may fail without changing how the turn ended. `failure` has a place for the reason. */
export function attempt<Result>(failure: string, step: () => Result): Result | null {
  try {
    return step();
  } catch (error) {
    log.warn(failure, errorMessage(error));
    return null;
  }
}
