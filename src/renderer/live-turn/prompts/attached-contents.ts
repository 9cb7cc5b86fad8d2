import type { FileContents, SheetContents } from "../../../shared/channels/index.ts";
import type { KnownMarks } from "../../../shared/records/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { tellUnseen } from "../../../shared/turn/index.ts";
import { textOrder } from "../../../shared/values/index.ts";
import {
  client,
  el,
  formatFileSize,
  getLocale,
  sentenceFor,
  t,
  tellNames,
  tellSideBySide,
} from "../../base/index.ts";
import { ofFile } from "./warnings-of-mails.ts";

/** Whoever has allowed a mail waits for it. */
const LONGEST_WAIT_MS = 3000;
/** Of a calendar file its sender sees the same, and what is locked was mostly locked by them. */
const isHarmless = (code: string) => code.startsWith("FILE_ENTRIES") || code === "FILE_UNREAD";
/** Most files have properties, most photos a place, most slides a cropped picture, and a firm's lists the addresses of its people. */
const USUAL: readonly string[] = [
  "FILE_PROPERTIES",
  "FILE_PEOPLE_WITHIN",
  "FILE_CROPPED",
  "FILE_PLACE",
  "FILE_PHOTO_PLACES",
  "FILE_ADDRESSES_BESIDE",
];
/** Whoever sends a folder looks here for what should not go with it. */
const MOST_PACKED = 100;
/** Nobody minds the size of a note. */
const SMALL_BYTES = 10_000;
/** In running text they are mostly those of who wrote the letters. A table is a list of people. */
const OF_CORRESPONDENTS = "FILE_ADDRESSES";

/** What the mail with a file tells of it. */
interface MailedWith {
  /** The file's name there is among them. */
  readonly words: string;
  /** The user knows that it has these. */
  readonly knownMarks: readonly KnownMarks["code"][];
}

/** Each file is read by a program of its own, so one waits for the other. */
let lastRead: Promise<unknown> = Promise.resolve();
let warnings = 0;

/**
 * A line below an attached file's name, once its contents are known: whoever sends a workbook may have forgotten its other
 * sheets. What nobody sees who opens the file is kept in `data-unseen`, for the warnings above the buttons.
 */
export function contentsLine(path: string, mail: MailedWith): HTMLElement {
  const line = el("span", "assistant-prompt-contents");
  lastRead = lastRead
    .then(() => client.readFileContents(path))
    .then((answer) => {
      if (answer.ok && answer.contents) tellContents(line, answer.contents, mail);
      if (!answer.ok || line.textContent?.trim()) return;
      // Whoever has a photo made smaller for a mail wants to see that.
      if (answer.byteSize > SMALL_BYTES)
        line.append("\n", el("bdi", "", { textContent: formatFileSize(answer.byteSize) }));
      void showPicture(path, line);
    })
    .catch((error: unknown) => console.warn("[prompts] an attached file's contents are not shown:", error));
  return line;
}

/** A photo's name, such as IMG_2041, tells nobody which one it is. No warning waits for it. */
async function showPicture(path: string, line: HTMLElement): Promise<void> {
  try {
    const answer = await client.getFileThumbnail(path);
    if (answer.ok && answer.dataUrl)
      line.append(el("img", "assistant-prompt-picture", { src: answer.dataUrl, alt: "" }));
  } catch (error) {
    console.warn("[prompts] an attached picture is not shown:", error);
  }
}

/** False when a file turns out to hold a warning that was not on its card yet. */
export async function wereWarningsShown(): Promise<boolean> {
  const shown = warnings;
  await withinTime(lastRead, LONGEST_WAIT_MS, () => undefined);
  return warnings === shown;
}

function tellContents(line: HTMLElement, contents: FileContents, mail: MailedWith): void {
  const { sheets = [], slides, pages, packed = [] } = contents;
  // In the order of the archive, nobody finds one.
  const names = packed.map(({ name }) => name).sort(textOrder(getLocale(), { numeric: true }));
  const seen = [
    ...sheets.filter(({ isHidden }) => !isHidden).map(tellSheet),
    ...(packed.length > 0 ? [t("permission.contents.packed", { names: tellNames(names, MOST_PACKED) })] : []),
    ...Object.entries({ slides, pages }).flatMap(([name, count]) =>
      count ? t(`permission.contents.${name}`, { count }) : [],
    ),
  ].map((textContent) => el("bdi", "", { textContent }));
  line.append(...seen.flatMap((part, index) => [index > 0 ? " · " : "\n", part]));
  tellUnseenOf(line, contents, mail);
  for (const file of packed) {
    const inner = ofFile(file.name, el("span"));
    line.append(inner);
    tellUnseenOf(inner, file.contents, { words: `${mail.words}\n${file.name}`, knownMarks: [] });
  }
}

function tellUnseenOf(
  line: HTMLElement,
  { sheets = [], ...others }: FileContents,
  { words, knownMarks }: MailedWith,
): void {
  const hidden = sheets.filter(({ isHidden }) => isHidden);
  const open = sheets.filter(({ isHidden }) => !isHidden);
  const unseen = tellUnseen({ ...others, sheets: open }, words, getLocale(), tellSideBySide);
  const told = [...hidden.map(tellSheet), ...unseen.map((part) => sentenceFor(part) ?? "")];
  if (told.length === 0) return;
  const usual = [...USUAL, ...(sheets.length === 0 ? [OF_CORRESPONDENTS] : [])];
  // Of comments, another code also says by whom they are.
  const news = unseen.filter(
    ({ code }) => !usual.includes(code) && !knownMarks.some((known) => code.startsWith(known)),
  );
  const isGrave = hidden.length > 0 || news.some(({ code }) => !isHarmless(code));
  if (isGrave || news.length > 0) warnings += 1;
  line.classList.toggle("is-grave", isGrave);
  line.dataset.unseen = told.join(" · ");
}

function tellSheet({ name, rows: count, columns, isHidden }: SheetContents): string {
  const named = columns.filter((column) => isHidden || !column.isHidden).map((column) => column.name);
  const kind = isHidden ? "hiddenSheet" : name ? "sheet" : "table";
  return t(`permission.contents.${kind}`, { name, count, columns: named.join(", ") });
}
