import type { HostEffect, RuntimeDraft, RuntimeDraftOf, RuntimeDraftType } from "./types.ts";

/** What one event comes to; whatever is left out is none. */
export interface Reduction {
  readonly drafts?: RuntimeDraft[];
  readonly effects?: HostEffect[];
  readonly progress?: boolean;
  readonly terminal?: boolean;
  /** Text that is held back or never shown: the process timeline gets the short form. */
  readonly quiet?: boolean;
}

export const NOTHING: Reduction = Object.freeze({});
export const QUIET: Reduction = Object.freeze({ quiet: true });

export function draft<Type extends RuntimeDraftType>(
  type: Type,
  payload: RuntimeDraftOf<Type>["payload"],
): RuntimeDraftOf<Type> {
  return { type, source: "opencode", payload };
}
