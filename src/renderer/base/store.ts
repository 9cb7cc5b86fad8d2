import type { Refusal, SessionSummary, StagedFile, WorkspaceSummary } from "../../shared/channels/index.ts";
import type { CodedMessage } from "../../shared/values/index.ts";

/** A workspace with its conversations. */
export type ProjectSummary = WorkspaceSummary & { sessions: readonly SessionSummary[] };

/** What the page shows now, shared by its areas. */
export interface PageState {
  activeProjectId: string | null;
  /** The workspaces in display order, each with its conversations. */
  projects: readonly ProjectSummary[];
  /** Why the workspaces could never be read; null once they were. With it an empty list is not a true one. */
  readFailure: Pick<Refusal, "error" | "params"> | null;
  /** What keeps messages from being answered; null when all is there. */
  setupHint: CodedMessage | null;
  activeSessionId: string | null;
  /** Empty until the state was read. */
  homeFolder: string;
  /** The active conversation cannot take a new message now. */
  isBusy: boolean;
  /** The active conversation while it is busy. */
  runningSessionId: string | null;
  /** Attachments that wait for the next message. */
  pendingFiles: readonly StagedFile[];
  /** How freely the agent may act in conversations without a mode of their own; null until it was read. */
  permissionModeId: string | null;
}

type Listener<Value> = (value: Value) => void;

export interface PageStore {
  get<Key extends keyof PageState>(key: Key): PageState[Key];
  /** Tells every listener of the key before it returns, also when the value is the same as before. */
  set<Key extends keyof PageState>(key: Key, value: PageState[Key]): void;
  /** Answers a function that takes the listener away again. */
  on<Key extends keyof PageState>(key: Key, listener: Listener<PageState[Key]>): () => void;
}

const DEFAULTS: PageState = {
  activeProjectId: null,
  projects: [],
  readFailure: null,
  setupHint: null,
  activeSessionId: null,
  homeFolder: "",
  isBusy: false,
  runningSessionId: null,
  pendingFiles: [],
  permissionModeId: null,
};

export function createStore(): PageStore {
  const values = { ...DEFAULTS };
  const listeners = new Map<keyof PageState, Listener<never>[]>();
  return {
    get: (key) => values[key],
    set(key, value) {
      values[key] = value;
      for (const listener of [...(listeners.get(key) ?? [])]) {
        try {
          (listener as Listener<typeof value>)(value);
        } catch (error) {
          // One broken area must not keep the others, nor the caller, from going on.
          console.error(`[store] a listener of ${key} failed:`, error);
        }
      }
    },
    on(key, listener) {
      listeners.set(key, [...(listeners.get(key) ?? []), listener]);
      return () => {
        const left = [...(listeners.get(key) ?? [])];
        const index = left.indexOf(listener as Listener<never>);
        if (index >= 0) left.splice(index, 1);
        listeners.set(key, left);
      };
    },
  };
}

export const store: PageStore = createStore();

/** Undefined once the conversation is gone. */
export const workspaceOf = (sessionId: string): ProjectSummary | undefined =>
  store.get("projects").find(({ sessions }) => sessions.some(({ id }) => id === sessionId));

/** The folder of a conversation's workspace. */
export const workspaceFolderOf = (sessionId: string): string => workspaceOf(sessionId)?.path ?? "";

/** Tells when another conversation is shown. The one on screen is set again whenever the state is read anew. */
export function onConversationChange(listener: () => void): void {
  let shownId = store.get("activeSessionId");
  store.on("activeSessionId", (sessionId) => {
    if (sessionId === shownId) return;
    shownId = sessionId;
    listener();
  });
}
