import type { FileContents, SheetContents } from "../../../shared/channels/index.ts";
import { client, el, t } from "../../base/index.ts";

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

const inOneLine = (textContent: string, index: number) => [
  index > 0 ? " · " : "\n",
  el("bdi", "", { textContent }),
];

function partsOf({ sheets = [], hasChanges, ...counts }: FileContents): string[] {
  return [
    ...sheets.map(tellSheet),
    ...Object.entries(counts).map(([name, count]) => t(`permission.contents.${name}`, { count })),
    ...(hasChanges ? [t("permission.contents.hasChanges")] : []),
  ];
}

function tellSheet({ name, rows: count, columns, isHidden }: SheetContents): string {
  const named = columns.map((column) =>
    column.isHidden ? t("permission.contents.hiddenColumn", { name: column.name }) : column.name,
  );
  const key = isHidden ? "permission.contents.hiddenSheet" : "permission.contents.sheet";
  return t(key, { name, count, columns: named.join(", ") });
}
