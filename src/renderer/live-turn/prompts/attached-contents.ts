import type { FileContents, SheetContents } from "../../../shared/channels/index.ts";
import { client, el, t, tellNames } from "../../base/index.ts";

/** Each file is read by a program of its own, so one waits for the other. */
let lastRead: Promise<unknown> = Promise.resolve();

/**
 * A line below an attached file's name, once its contents are known: whoever sends a workbook may have forgotten its other
 * sheets.
 */
export function contentsLine(path: string): HTMLElement {
  const line = el("span", "assistant-prompt-contents");
  lastRead = lastRead
    .then(() => client.readFileContents(path))
    .then((answer) => {
      const parts = answer.ok && answer.contents ? partsOf(answer.contents) : [];
      line.append(...parts.flatMap(inOneLine));
    })
    .catch((error: unknown) => console.warn("[prompts] an attached file's contents are not shown:", error));
  return line;
}

const inOneLine = (part: string | HTMLElement, index: number) => [
  index > 0 ? " · " : "\n",
  typeof part === "string" ? el("bdi", "", { textContent: part }) : part,
];

function partsOf({ sheets = [], comments, hasChanges, ...counts }: FileContents): (string | HTMLElement)[] {
  return [
    ...sheets.map(tellSheet),
    ...Object.entries(counts).map(([name, count]) => t(`permission.contents.${name}`, { count })),
    ...(comments ? [commentsWarning(comments)] : []),
    ...(hasChanges ? [t("permission.contents.hasChanges")] : []),
  ];
}

/** One of them may be meant for colleagues only. */
function commentsWarning({ count, authors }: NonNullable<FileContents["comments"]>): HTMLElement {
  const textContent = authors.length
    ? t("permission.contents.commentsBy", { count, authors: tellNames(authors) })
    : t("permission.contents.comments", { count });
  return el("bdi", "assistant-prompt-stake is-grave", { textContent });
}

function tellSheet({ name, rows: count, columns, isHidden }: SheetContents): string {
  const named = columns.map((column) =>
    column.isHidden ? t("permission.contents.hiddenColumn", { name: column.name }) : column.name,
  );
  const kind = isHidden ? "hiddenSheet" : name ? "sheet" : "table";
  return t(`permission.contents.${kind}`, { name, count, columns: named.join(", ") });
}
