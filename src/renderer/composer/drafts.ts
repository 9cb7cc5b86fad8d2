import { client, onSessionGone, type PageState, store } from "../base/index.ts";
import type { PendingAttachment } from "../content/index.ts";
import {
  type ComposerDraft,
  joinDrafts,
  keepDraft,
  keepDraftFiles,
  type Outgoing,
  readKeptDraft,
  unsettled,
} from "./kept-drafts.ts";
import type { CharacterAuthoring, CharacterAuthoringMarker } from "./surroundings.ts";

export type { ComposerDraft, Outgoing };

/**
 * Every conversation's draft. That of the one on screen stands in the prompt input and in the store, and is read
 * from there. An unchanged draft stays the same record: so a send knows whether anything was changed meanwhile.
 */
export interface ComposerDrafts {
  /** How the conversation's draft stands now. */
  capture(sessionId: string): ComposerDraft;
  /** Empties what is being sent. False when something has changed since: then all of it stays. */
  clear(sessionId: string, sent: ComposerDraft): boolean;
  /**
   * The same for a message that the main process has yet to write down. Should the application die before `settle`,
   * the message is a draft again.
   */
  takeOut(message: Outgoing): boolean;
  /** The main process has the message, or has refused it. */
  settle(message: Outgoing): void;
  /** Puts a refused message back. False when something else was written in its place. */
  restore(sessionId: string, sent: ComposerDraft): boolean;
  /** Puts words and files before those that stand there now. */
  giveBack(sessionId: string, returned: Pick<ComposerDraft, "text" | "files">): void;
  /** Adds files at the end, wherever the conversation is by now. */
  addFiles(sessionId: string | null, files: readonly PendingAttachment[]): void;
}

const EMPTY: ComposerDraft = { text: "", files: [], marker: null };

export function createComposerDrafts(
  input: HTMLTextAreaElement,
  { markers, onShow }: { markers: CharacterAuthoring | undefined; onShow(): void },
): ComposerDrafts {
  const drafts = new Map<string, ComposerDraft>();
  let shownId = store.get("activeSessionId");

  const lookUp = (sessionId: string) => drafts.get(sessionId) ?? readKeptDraft(sessionId);
  const capture = (sessionId: string): ComposerDraft => {
    const stored = lookUp(sessionId) ?? EMPTY;
    const current = sessionId === shownId ? readScreen(input, markers) : stored;
    const draft = hasSameContent(stored, current) ? stored : current;
    drafts.set(sessionId, draft);
    return draft;
  };
  const show = ({ text, files, marker }: ComposerDraft) => {
    // Setting the same text would move the caret.
    if (input.value !== text) input.value = text;
    markers?.clearCharacterAuthoringMarker(input);
    if (marker) markers?.restoreCharacterAuthoringMarker(input, marker);
    store.set("pendingFiles", files);
    onShow();
  };
  const put = (sessionId: string, draft: ComposerDraft) => {
    drafts.set(sessionId, draft);
    if (sessionId === shownId) show(draft);
    keepDraft(sessionId, draft);
    keepDraftFiles();
  };

  const settle = (message: Outgoing) => {
    if (!unsettled.delete(message)) return;
    keepDraft(message.sessionId, capture(message.sessionId));
    keepDraftFiles();
  };

  let isComposing = false;
  input.addEventListener("compositionstart", () => {
    isComposing = true;
  });
  input.addEventListener("compositionend", () => {
    isComposing = false;
  });
  const giveBack: ComposerDrafts["giveBack"] = (sessionId, { text, files }) => {
    const returned = { text, files, marker: null };
    if (sessionId !== shownId) return put(sessionId, joinDrafts(returned, capture(sessionId)));
    if (isComposing) {
      // An input method whose text is changed leaves half a word there, and then writes the whole one behind it.
      const waiting = { sessionId, draft: returned, text };
      unsettled.add(waiting);
      keepDraft(sessionId, capture(sessionId));
      keepDraftFiles();
      const giveNow = () => {
        unsettled.delete(waiting);
        giveBack(sessionId, returned);
      };
      input.addEventListener("compositionend", giveNow, { once: true });
      return;
    }
    const { value, selectionStart, selectionEnd } = input;
    put(sessionId, joinDrafts(returned, capture(sessionId)));
    const before = input.value.length - value.length;
    input.setSelectionRange(selectionStart + before, selectionEnd + before);
  };

  // The answer to a send comes only when the engine has the message, seconds after it was written down. Which of two
  // equal messages is in the conversation makes no difference: its words are.
  client.onRuntimeEvents(({ sessionId, events }) => {
    if (unsettled.size === 0) return;
    for (const event of events) {
      if (event.type !== "user.committed") continue;
      const { text } = event.payload;
      const taken = [...unsettled].find(
        (message) => message.sessionId === sessionId && message.text.trim() === text.trim(),
      );
      if (taken) settle(taken);
    }
  });

  const followScreen = (sessionId: PageState["activeSessionId"]) => {
    if (sessionId === shownId) return;
    const left = shownId;
    const written = left ? capture(left) : readScreen(input, markers);
    shownId = sessionId;
    const stored = sessionId ? lookUp(sessionId) : null;
    // What was written while no conversation was there belongs to the first that comes.
    if (left || stored) show(stored ?? EMPTY);
    if (!left && stored && sessionId) giveBack(sessionId, written);
  };
  store.on("activeSessionId", followScreen);

  const keepShown = () => shownId && keepDraft(shownId, readScreen(input, markers));
  input.addEventListener("input", keepShown);
  store.on("pendingFiles", () => {
    keepShown();
    keepDraftFiles();
  });
  onSessionGone((sessionId) => {
    keepDraft(sessionId, null);
    keepDraftFiles();
  });

  return {
    capture,
    clear(sessionId, sent) {
      if (capture(sessionId) !== sent) return false;
      put(sessionId, EMPTY);
      return true;
    },
    takeOut(message) {
      const { sessionId, draft } = message;
      if (capture(sessionId) !== draft) return false;
      unsettled.add(message);
      put(sessionId, EMPTY);
      return true;
    },
    settle,
    restore(sessionId, sent) {
      const { text, files } = capture(sessionId);
      if (text.trim() || files.length > 0) return false;
      put(sessionId, sent);
      return true;
    },
    giveBack,
    addFiles(sessionId, files) {
      if (sessionId === null || sessionId === shownId) {
        store.set("pendingFiles", withFiles(store.get("pendingFiles"), files));
        return;
      }
      const draft = capture(sessionId);
      put(sessionId, { ...draft, files: withFiles(draft.files, files) });
    },
  };
}

/** What is attached once more is there once, as it is now. */
function withFiles(
  present: readonly PendingAttachment[],
  added: readonly PendingAttachment[],
): PendingAttachment[] {
  const files = [...present];
  for (const file of added) {
    const earlier = files.findIndex((one) => isSameFile(one, file));
    files.splice(earlier < 0 ? files.length : earlier, 1, file);
  }
  return files;
}

/** Pasted data, and what another program has handed over, has no place of its own. */
const isSameFile = (one: PendingAttachment, other: PendingAttachment): boolean =>
  one.sourcePath || other.sourcePath
    ? one.sourcePath === other.sourcePath
    : Boolean(one.contentHash) && one.contentHash === other.contentHash && one.name === other.name;

function readScreen(input: HTMLTextAreaElement, markers: CharacterAuthoring | undefined): ComposerDraft {
  const text = input.value;
  const marker = markers?.readCharacterAuthoringMarker(input, text.trim()) ?? null;
  return { text, files: store.get("pendingFiles"), marker };
}

function hasSameContent(one: ComposerDraft, other: ComposerDraft): boolean {
  return (
    one.text === other.text &&
    one.files.length === other.files.length &&
    one.files.every((file, index) => file === other.files[index]) &&
    hasSameFields(one.marker ?? {}, other.marker ?? {})
  );
}

function hasSameFields(one: CharacterAuthoringMarker, other: CharacterAuthoringMarker): boolean {
  const names = Object.keys(one);
  return names.length === Object.keys(other).length && names.every((name) => one[name] === other[name]);
}
