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
 * The "@" word that ends at the caret. One inside a word, an address for instance, is none; but between Chinese words
 * there are no blanks.
 */
export function mentionToken(text: string, caret: number): MentionToken | null {
  const query = /(?:^|[\s\p{sc=Han}，。、：；（“])@([\p{L}\p{M}\p{N}_\-./\\]*)$/u.exec(
    text.slice(0, caret),
  )?.[1];
  return query === undefined ? null : { start: caret - query.length - 1, end: caret, query };
}

const PAUSE_MS = 120;
const MOST_ROWS = 12;

/** Offers files of the workspace. Answers what to call after each change of the text. */
export function createMentionCompletion(input: HTMLTextAreaElement, menu: CompletionMenu): () => void {
  const lookups = createLatest();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const currentToken = () => mentionToken(input.value, input.selectionEnd);

  // The text may have grown since the lookup, so what is replaced is read anew.
  const choose = (relPath: string) => {
    const token = currentToken();
    if (token) typeText(input, `@${relPath} `, token);
  };
  const lookUp = async (isCurrent: () => boolean, folder: string, query: string) => {
    const answer = await client.searchFiles(folder, query, MOST_ROWS);
    if (!isCurrent()) return;
    const files = answer.ok ? answer.files.slice(0, MOST_ROWS) : [];
    const rows = files.map(({ relPath }) => ({ label: relPath, choose: () => choose(relPath) }));
    if (rows.length > 0) menu.show("file", t("composer.files"), rows);
    else menu.close("file");
  };
  return () => {
    clearTimeout(timer);
    const isCurrent = lookups.begin();
    const token = currentToken();
    const folder = store.get("projects").find(({ id }) => id === store.get("activeProjectId"))?.path;
    if (token && folder) timer = setTimeout(() => void lookUp(isCurrent, folder, token.query), PAUSE_MS);
    else menu.close("file");
  };
}
