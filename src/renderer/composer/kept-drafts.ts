import { isPlainRecord, recordOf, recordsOf, textOf } from "../../shared/values/index.ts";
import { client } from "../base/index.ts";
import type { PendingAttachment } from "../content/index.ts";
import type { CharacterAuthoringMarker } from "./surroundings.ts";

/** What was written and attached in one conversation and not sent yet. It is replaced, never changed. */
export interface ComposerDraft {
  readonly text: string;
  readonly files: readonly PendingAttachment[];
  readonly marker: CharacterAuthoringMarker | null;
}

const PREFIX = "tovix.draft.";
const keyOf = (sessionId: string): string => `${PREFIX}${sessionId}`;

/** One message on its way: the conversation that it belongs to, whatever is on screen, and what was written. */
export interface Outgoing {
  readonly sessionId: string;
  readonly draft: ComposerDraft;
  /** What goes to the main process: a command is written out. */
  readonly text: string;
}

/** Messages that have left the composer and may not be written down anywhere else yet. They are kept with the drafts. */
export const unsettled = new Set<Outgoing>();

/** Lets a draft outlast the page, behind what is being sent. Null removes all that was kept of the conversation. */
export function keepDraft(sessionId: string, written: ComposerDraft | null): void {
  const sent = [...unsettled].filter((message) => message.sessionId === sessionId);
  if (!written) for (const message of sent) unsettled.delete(message);
  const draft = written && [...sent.map((message) => message.draft), written].reduce(joinDrafts);
  try {
    if (!draft || (!draft.text && draft.files.length === 0)) {
      localStorage.removeItem(keyOf(sessionId));
      return;
    }
    // A few thumbnails would fill the storage, and then no words could be kept.
    const files = draft.files.map(({ thumbnail: _, ...file }) => file);
    localStorage.setItem(keyOf(sessionId), JSON.stringify({ ...draft, files }));
  } catch (error) {
    console.error("[composer] a draft will not outlast the page:", error);
  }
}

/** What both hold, as after "Use again" and then "Go back", is there once. */
export function joinDrafts(first: ComposerDraft, second: ComposerDraft): ComposerDraft {
  const files = first.files.filter(({ path }) => !second.files.some((file) => file.path === path));
  const isTwice = first.text.trim() === second.text.trim();
  return {
    text: [isTwice ? "" : first.text, second.text].filter((part) => part.trim()).join("\n\n"),
    files: [...files, ...second.files],
    marker: second.marker ?? first.marker,
  };
}

export function readKeptDraft(sessionId: string): ComposerDraft | null {
  try {
    const kept = recordOf(JSON.parse(localStorage.getItem(keyOf(sessionId)) ?? "null"));
    if (!kept) return null;
    const isAttachment = (file: unknown): file is PendingAttachment =>
      isPlainRecord(file) && [file.id, file.name, file.path].every((field) => typeof field === "string");
    const files: unknown[] = recordsOf(kept.files);
    const marker = recordOf(kept.marker);
    return {
      text: textOf(kept.text),
      files: files.filter(isAttachment),
      marker:
        marker && Object.fromEntries(Object.entries(marker).map(([name, value]) => [name, textOf(value)])),
    };
  } catch (error) {
    console.error("[composer] a kept draft could not be read:", error);
    return null;
  }
}

let told = "";

/** Files outlast the application as copies, and only those that the main process knows a draft to need. */
export function keepDraftFiles(): void {
  const sessionIds = Object.keys(localStorage).flatMap((key) =>
    key.startsWith(PREFIX) ? [key.slice(PREFIX.length)] : [],
  );
  const paths = sessionIds.flatMap((id) => readKeptDraft(id)?.files.map(({ path }) => path) ?? []);
  const list = JSON.stringify(paths);
  if (list === told) return;
  told = list;
  const report = (reason: unknown) => {
    told = "";
    console.error("[composer] the files of drafts will not outlast the application:", reason);
  };
  client.keepDraftFiles(paths).then((answer) => answer.ok || report(answer.error), report);
}
