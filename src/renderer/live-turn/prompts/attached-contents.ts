import type { FileContents, SheetContents } from "../../../shared/channels/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { tellUnseen } from "../../../shared/turn/index.ts";
import type { CodedMessage } from "../../../shared/values/index.ts";
import { client, el, getLocale, sentenceFor, t } from "../../base/index.ts";

/** Whoever has allowed a mail waits for it. */
const LONGEST_WAIT_MS = 3000;
/** They may be meant for colleagues only. */
const GRAVE: ReadonlySet<string> = new Set([
  ...["FILE_ADDRESSES", "FILE_COMMENTS", "FILE_COMMENTS_BY", "FILE_HIDDEN_TEXT"],
]);
/** Recipients go by their calendar, whatever the mail's text says. */
const SEEN_FIRST: ReadonlySet<string> = new Set([...GRAVE, "FILE_ENTRIES", "FILE_ENTRIES_CANCELED"]);

/** Each file is read by a program of its own, so one waits for the other. */
let lastRead: Promise<unknown> = Promise.resolve();
let warnings = 0;

/**
 * A line below an attached file's name, once its contents are known: whoever sends a workbook may have forgotten its other
 * sheets. `mail` has the words of the one that brings it.
 */
export function contentsLine(path: string, mail: string): HTMLElement {
  const line = el("span", "assistant-prompt-contents");
  lastRead = lastRead
    .then(() => client.readFileContents(path))
    .then((answer) => {
      if (answer.ok) line.dataset.hidden = hiddenParts(answer.contents?.sheets);
      const parts = answer.ok && answer.contents ? partsOf(answer.contents, mail) : [];
      line.append(...parts.flatMap((part, index) => [index > 0 ? " · " : "\n", part]));
    })
    .catch((error: unknown) => console.warn("[prompts] an attached file's contents are not shown:", error));
  return line;
}

/** False when a file turns out to hold a warning that was not on its card yet. */
export async function wereWarningsShown(): Promise<boolean> {
  const shown = warnings;
  await withinTime(lastRead, LONGEST_WAIT_MS, () => undefined);
  return warnings === shown;
}

const partsOf = ({ sheets = [], slides, pages, ...others }: FileContents, mail: string): HTMLElement[] => [
  ...sheets.map((sheet) => el("bdi", "", { textContent: tellSheet(sheet) })),
  ...Object.entries({ slides, pages }).flatMap(([name, count]) =>
    count ? [el("bdi", "", { textContent: t(`permission.contents.${name}`, { count }) })] : [],
  ),
  ...tellUnseen(others, mail, getLocale()).map(unseenPart),
];

function unseenPart(part: CodedMessage): HTMLElement {
  const isGrave = GRAVE.has(part.code);
  if (SEEN_FIRST.has(part.code)) warnings += 1;
  return el("bdi", `assistant-prompt-stake${isGrave ? " is-grave" : ""}`, {
    textContent: sentenceFor(part) ?? "",
  });
}

function tellSheet({ name, rows: count, columns, isHidden }: SheetContents): string {
  const named = columns.map((column) =>
    column.isHidden ? t("permission.contents.hiddenColumn", { name: column.name }) : column.name,
  );
  const kind = isHidden ? "hiddenSheet" : name ? "sheet" : "table";
  return t(`permission.contents.${kind}`, { name, count, columns: named.join(", ") });
}

/** For the answer to several mails, which repeats what a recipient may find in a file and its sender has not seen. */
const hiddenParts = (sheets: readonly SheetContents[] = []): string =>
  sheets
    .filter(({ isHidden, columns }) => isHidden || columns.some((column) => column.isHidden))
    .map(tellSheet)
    .join(" · ");
