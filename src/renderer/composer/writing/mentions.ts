import { forFinding } from "../../../shared/values/index.ts";
import { client, createLatest, store, t, typeText } from "../../base/index.ts";
import type { CompletionMenu } from "./completion-menu.ts";

export interface MentionToken {
  /** Where its "@" stands. */
  start: number;
  /** Where the caret stands, right behind it. */
  end: number;
  query: string;
}

/**
 * What stands between the last "@" and the caret: names of files have blanks in them, so only a search can tell where
 * one ends. An "@" inside a word, an address for instance, begins none; but between Chinese words there are no blanks.
 */
export function mentionToken(text: string, caret: number): MentionToken | null {
  const query = /(?:^|[\s\p{sc=Han}，。、：；（“])@((?:[^\s@][^\n@]{0,99})?)$/u.exec(
    text.slice(0, caret),
  )?.[1];
  return query === undefined ? null : { start: caret - query.length - 1, end: caret, query };
}

const WORDS = new Intl.Segmenter("zh", { granularity: "word" });

/**
 * The file that Enter takes, or -1. Whoever breaks off within a word wants the rest of it, and who names a file whole wants its place. But
 * other whole words may be all that is meant, as in the "@name" with which pictures are signed, though names of files have them too.
 */
function rowMeant(paths: readonly string[], query: string): number {
  if (paths.includes(query)) return -1;
  const typed = forFinding(query);
  const places = paths.map(forFinding);
  const isNamed = (place: string) => `/${place}`.endsWith(`/${typed}`);
  const named = places.findIndex((place) => isNamed(place) || isNamed(place.replace(/\.[^./]*$/, "")));
  if (named >= 0 || !typed) return Math.max(named, 0);
  const [first = ""] = places;
  const end = first.lastIndexOf(typed) + typed.length;
  const word = WORDS.segment(first.replace(/[._]/g, " ")).containing(end - 1);
  return word?.isWordLike && word.index + word.segment.length === end ? -1 : 0;
}

const PAUSE_MS = 120;
const MOST_ROWS = 12;

export interface MentionCompletion {
  /** To be called after each change of the text. */
  update(): void;
  /** Looks at once for what was typed just now. Null when all of it was looked for. */
  settle(): Promise<void> | null;
}

/** Offers files of the workspace. */
export function createMentionCompletion(input: HTMLTextAreaElement, menu: CompletionMenu): MentionCompletion {
  const lookups = createLatest();
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** The search for what was typed last: not begun before the pause is over. */
  let search: { begin(): Promise<void> } | null = null;
  /** What the latest search has found. */
  let known = { folder: "", start: -1, query: "", paths: [] as readonly string[] };
  const currentToken = () => mentionToken(input.value, input.selectionEnd);

  // The text may have grown since the search, so what is replaced is read anew.
  const choose = (relPath: string) => {
    const token = currentToken();
    if (!token) return;
    // Words that follow a chosen name are no part of one.
    known = { ...known, start: token.start, query: relPath, paths: [] };
    typeText(input, `@${relPath} `, token);
  };
  const show = (paths: readonly string[]) => {
    const rows = paths.map((relPath) => ({ label: relPath, choose: () => choose(relPath) }));
    const first = rowMeant(paths, currentToken()?.query ?? "");
    if (rows.length > 0) menu.show("file", t("composer.files"), rows, first);
    else menu.close("file");
  };
  const lookUp = async (isCurrent: () => boolean, folder: string, { start, query }: MentionToken) => {
    const answer = await client.searchFiles(folder, query, MOST_ROWS).catch(() => null);
    if (!isCurrent()) return;
    search = null;
    const paths = answer?.ok ? answer.files.slice(0, MOST_ROWS).map(({ relPath }) => relPath) : [];
    known = { folder, start, query, paths };
    show(paths);
  };

  return {
    update() {
      clearTimeout(timer);
      search = null;
      const isCurrent = lookups.begin();
      const token = currentToken();
      const folder = store.get("projects").find(({ id }) => id === store.get("activeProjectId"))?.path;
      if (!token || !folder) return menu.close("file");
      const { start, query } = token;
      const isLonger = query.length > known.query.length && query.startsWith(known.query);
      if (isLonger && start === known.start && folder === known.folder) {
        const typed = forFinding(query);
        show(known.paths.filter((relPath) => forFinding(relPath).includes(typed)));
        // Where nothing was found, a longer name finds nothing either.
        if (known.paths.length === 0) return;
      }
      let begun: Promise<void> | null = null;
      const begin = () => {
        begun ??= lookUp(isCurrent, folder, token);
        return begun;
      };
      search = { begin };
      timer = setTimeout(begin, PAUSE_MS);
    },
    settle: () => search?.begin() ?? null,
  };
}
