import type { HostEffect, RuntimeDraft, RuntimeDraftOf, RuntimeDraftType } from "./types.ts";

/** What one event comes to; whatever is left out is none. */
export interface Reduction {
  readonly drafts?: RuntimeDraft[];
  readonly effects?: HostEffect[];
  readonly progress?: boolean;
  readonly terminal?: boolean;
}

export const NOTHING: Reduction = Object.freeze({});

export function draft<Type extends RuntimeDraftType>(
  type: Type,
  payload: RuntimeDraftOf<Type>["payload"],
): RuntimeDraftOf<Type> {
  return { type, source: "opencode", payload };
}
