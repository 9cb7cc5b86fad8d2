import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from "node:fs";
import path from "node:path";
import { errorMessage, getLogger, JsonDocument } from "../base/index.ts";
import { openChangesPath, sessionGuideDir } from "../config/index.ts";
import type { FileDiffEntry } from "./file-change.ts";

/** "Accept all" may end the review of a thousand files, one after another. The first is written at once: a crash may come any time. */
const WRITE_EACH_MS = 500;
/**
 * In characters. Some people never judge any, for months. Turns are kept whole: of a moved file one change says that it is
 * gone, and another that it is new, which alone would go as a new file does.
 */
const MOST_KEPT = 8_000_000;
/**
 * The same for what git has, since one commit more and hardly anybody takes the last but one back, and for what the user has
 * accepted: a commit of the assistant's work is to have it, and it is not to be found anew.
 */
const MOST_SETTLED = 1_000_000;
/** What a change takes without any text, as that of a moved photo. */
const SIZE_WITHOUT_TEXT = 500;

interface KeptChange extends FileDiffEntry {
  /**
   * What the user has accepted or written during the turn, to which a reject goes back: as Base64, since it may be no text.
   * Null for no file.
   */
  readonly accepted?: string | null;
  /** The file changed once while another conversation's command ran too, and going back leaves that. */
  readonly isMixed?: boolean;
  /** The user has judged it already. */
  readonly isAccepted?: boolean;
  readonly isOwnGone?: boolean;
  readonly isSettled?: boolean;
  /** When its turn began to work: folders that are newer go with their files. */
  readonly workedSince?: number | undefined;
}

function sizeOf({ diff, originalContent, originalBytes, accepted }: KeptChange): number {
  const lines = diff.reduce((size, { content = "" }) => size + content.length, 0);
  const texts = [originalContent, originalBytes, accepted];
  return SIZE_WITHOUT_TEXT + lines + texts.reduce((size, text) => size + (text?.length ?? 0), 0);
}

function latestOf(changes: readonly KeptChange[], most: number): readonly KeptChange[] {
  let room = most;
  const oldest = changes.findLast((change) => {
    room -= sizeOf(change);
    return room < 0;
  })?.turnId;
  return changes.slice(oldest ? changes.findIndex(({ turnId }) => turnId === oldest) : 0);
}

/** Keeps what is up for review in each conversation beyond the end of the application. */
export class OpenChanges {
  readonly #openIn: (sessionId: string) => KeptChange[];
  readonly #changed = new Set<string>();
  #timer: NodeJS.Timeout | undefined;
  #writtenAt = -WRITE_EACH_MS;

  constructor(openIn: (sessionId: string) => KeptChange[]) {
    this.#openIn = openIn;
  }

  noteChange(sessionId: string): void {
    this.#changed.add(sessionId);
    const wait = Math.max(0, this.#writtenAt + WRITE_EACH_MS - performance.now());
    this.#timer ??= setTimeout(() => this.write(), wait).unref();
  }

  read(sessionId: string): KeptChange[] {
    bringFromGuide(sessionId);
    return documentOf(sessionId).readOr([]);
  }

  /** Never throws: the changes can still be taken back with their turn. */
  write(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#writtenAt = performance.now();
    for (const sessionId of this.#changed)
      try {
        const all = this.#openIn(sessionId);
        const isOver = ({ isSettled, isAccepted }: KeptChange) => isSettled || isAccepted;
        const settled = all.filter(isOver);
        const open = all.filter((change) => !isOver(change));
        const fitting = new Set([...latestOf(settled, MOST_SETTLED), ...latestOf(open, MOST_KEPT)]);
        const kept = all.filter((change) => fitting.has(change));
        if (kept.length > 0) documentOf(sessionId).write(kept);
        else rmSync(openChangesPath(sessionId), { force: true });
      } catch (error) {
        getLogger("file-changes").warn("what is up for review is not kept: %s", errorMessage(error));
      }
    this.#changed.clear();
  }
}

/** Those of which something is kept, by their ids. */
export function keptConversations(): readonly string[] {
  const folder = path.dirname(openChangesPath("any"));
  if (!existsSync(folder)) return [];
  return readdirSync(folder).flatMap((name) => (name.endsWith(".json") ? path.basename(name, ".json") : []));
}

/** Earlier versions kept them beside the guide, where commands could read them. */
function bringFromGuide(sessionId: string): void {
  const former = path.join(sessionGuideDir(sessionId), "open-changes.json");
  if (!existsSync(former)) return;
  try {
    mkdirSync(path.dirname(openChangesPath(sessionId)), { recursive: true });
    renameSync(former, openChangesPath(sessionId));
  } catch (error) {
    getLogger("file-changes").warn("what is up for review stays beside the guide: %s", errorMessage(error));
  }
}

const documentOf = (sessionId: string) =>
  new JsonDocument<KeptChange[]>({
    file: () => openChangesPath(sessionId),
    parse: (content) => (Array.isArray(content) ? content : undefined),
    isExpendable: true,
  });
