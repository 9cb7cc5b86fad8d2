import type { Answer, CharacterControlAction } from "./actions.ts";
import { isStale, reduceCharacterControl } from "./reducer.ts";
import { type CharacterControlState, initialCharacterControlState } from "./state.ts";

type Listener = (state: CharacterControlState, before: CharacterControlState) => void;

/** One stay in one conversation. Work that waits holds on to it, and so never paints onto another. */
export interface Visit {
  readonly sessionId: string;
  isOver(): boolean;
  /** Does nothing once the visit is over. */
  dispatch(answer: Answer): void;
}

export interface ControlStore {
  readonly state: CharacterControlState;
  dispatch(action: CharacterControlAction): void;
  /** Null while no conversation is on screen. */
  visit(): Visit | null;
  /** Is called only when the state has changed. */
  subscribe(listener: Listener): void;
}

export function createControlStore(): ControlStore {
  let state = initialCharacterControlState;
  const listeners: Listener[] = [];
  const dispatch = (action: CharacterControlAction) => {
    const before = state;
    state = reduceCharacterControl(before, action);
    if (state !== before) for (const listener of listeners) listener(state, before);
  };
  return {
    get state() {
      return state;
    },
    dispatch,
    visit() {
      const { sessionId, loadSeq: seq } = state;
      if (!sessionId) return null;
      return {
        sessionId,
        isOver: () => isStale(state, { sessionId, seq }),
        dispatch: (answer) => dispatch({ ...answer, sessionId, seq }),
      };
    },
    subscribe: (listener) => void listeners.push(listener),
  };
}
