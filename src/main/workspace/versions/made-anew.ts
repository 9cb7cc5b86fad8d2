/* What the user has changed in a file that a task had made. A script that makes the file a second time knows nothing of that. */
import path from "node:path";
import { decodeText } from "../../base/index.ts";
import { contentOf, mapFew } from "./disk.ts";
import { type AsText, withDocumentTexts } from "./document-texts.ts";
import {
  COMPARED_BYTES,
  DOCUMENT_BYTES,
  type Lines,
  type RewrittenFile,
  readStored,
  sizeOf,
  takeAway,
  wordsIn,
} from "./lost-files.ts";
import type { FoundContent, VersionStore } from "./store.ts";

/** So many changes of a file are looked for, the latest. */
const MOST_CHANGES = 3;
/** So many of a file's contents from before a change are compared with it. */
const MOST_EARLIER = 10;

interface UsersChange {
  /** What a task had made, and what the file had held before that, the latest first. */
  readonly earlier: readonly FoundContent[];
  readonly to: FoundContent;
}

/** `past` is what a file has held, the latest first. */
function usersChangesIn(past: readonly FoundContent[]): UsersChange[] {
  const changes = past.flatMap((to, index) => {
    // Of several in a row, the last has them all.
    if (to.isMade || past[index - 1]?.isMade === false) return [];
    const made = past.findIndex(({ isMade }, at) => at > index && isMade);
    return made < 0 ? [] : [{ earlier: past.slice(made, made + MOST_EARLIER), to }];
  });
  return changes.slice(0, MOST_CHANGES);
}

/** Those of the files that a command has written without what the user had changed in them, and that was still there before. */
export async function findMadeAnew(
  store: VersionStore,
  root: string,
  rewritten: readonly RewrittenFile[],
  {
    last,
    found,
  }: {
    /** The newest version when the turn began. */
    readonly last: string;
    /** What the command has found in files on which the turn had worked by then. */
    readonly found: ReadonlyMap<string, Buffer> | undefined;
  },
): Promise<RewrittenFile[]> {
  if (rewritten.length === 0) return [];
  const contents = await store.pastContents(new Set(rewritten.map(({ file }) => file)), last);
  return withDocumentTexts(async (asText) => {
    const anew = await mapFew(rewritten, async (one) => {
      const { file, version } = one;
      const changes = usersChangesIn(contents.get(file) ?? []);
      if (changes.length === 0 || (version.stored.get(file)?.size ?? 0) > DOCUMENT_BYTES) return [];
      const read = async (id: string) =>
        wordsOf(asText, (await readStored(store, id, [file])).get(file)?.content);
      const now = await wordsOf(asText, await contentOf(path.join(root, file)));
      const standing = found?.get(file);
      const before = await (standing ? wordsOf(asText, standing) : read(version.id));
      for (const { earlier, to } of now && before ? changes : []) {
        const theirs = await read(to.version);
        const former = await mapFew(earlier, ({ version }) => read(version));
        if (!theirs) continue;
        // They may have taken back what the task had done, and then it is the text from before that which they have changed.
        const [change] = former
          .flatMap((text) =>
            text ? [{ brought: without(theirs, text), out: without(text, theirs), theirs }] : [],
          )
          .toSorted((some, others) => sizeOfChange(some) - sizeOfChange(others));
        if (change && isUndone(change, now) && !isUndone(change, before)) return one;
      }
      return [];
    });
    return anew.flat();
  });
}

async function wordsOf(asText: AsText, content: Buffer | null | undefined): Promise<Lines | undefined> {
  const text = await asText(content, COMPARED_BYTES);
  return text && wordsIn([["", decodeText(text)]]);
}

const without = (words: Lines, others: Lines): Lines => takeAway(new Map(words), others);

const sizeOfChange = ({ brought, out }: Readonly<Record<"brought" | "out", Lines>>): number =>
  sizeOf(brought) + sizeOf(out);

/** Whether a text has most of it no more: the words that it brought are gone, or those are back that it had taken out. */
function isUndone(
  change: Readonly<Record<"brought" | "out" | "theirs", Lines>>,
  text: Lines | undefined,
): boolean {
  if (!text) return false;
  const { brought, out, theirs } = change;
  const [gone, back] = [without(theirs, text), without(text, theirs)];
  const common = (some: Lines, others: Lines) =>
    [...some].reduce((sum, [word, size]) => sum + Math.min(size, others.get(word) ?? 0), 0);
  return common(brought, gone) + common(out, back) > sizeOfChange(change) / 2;
}
