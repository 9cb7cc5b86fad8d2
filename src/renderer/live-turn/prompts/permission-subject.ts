import { usualAddress, withUsualSigns } from "../../../shared/addresses/index.ts";
import { withOrderInHtml } from "../../../shared/html-order/index.ts";
import type { AnsweredMail, PermissionRequest, WebWrite } from "../../../shared/records/index.ts";
import { type Direction, directionOfPart, withoutOrderSigns } from "../../../shared/text-direction/index.ts";
import {
  readToolEdits,
  readToolInput,
  showHiddenSigns,
  timeOfMail,
  webLookUpIn,
  writtenPaths,
} from "../../../shared/turn/index.ts";
import { fieldsOf, firstNames, type LooseRecord, recordsOf, textOf } from "../../../shared/values/index.ts";
import { getDateLocale, t } from "../../base/index.ts";
import type { MailPage } from "../../content/index.ts";
import { differencesOf, wordsOfPage } from "./parts-of-mail.ts";

/** Fields that change nothing about what the call does. */
const SILENT_FIELDS: ReadonlySet<string> = new Set(["description", "timeout", "unnamedAddresses"]);

/** Those of our own tools and of the engine's that have words for the user. */
const NAMED_FIELDS: ReadonlySet<string> = new Set([
  ...["from", "to", "cc", "bcc", "answers", "notAnswered", "attachments", "subject", "text"],
  ...["onlyFormatted", "onlyPlain", "plainText"],
  ...["workdir", "cwd", "element", "startElement", "endElement", "values", "key", "paths", "page", "fields"],
  ...["secrets", "deletes", "changes"],
]);
const nameOf = (field: string) => (NAMED_FIELDS.has(field) ? t(`permission.field.${field}`) : field);

/** By these the browser finds what the field beside them names in words. */
const PLACES_ON_PAGE: ReadonlyMap<string, string> = new Map([
  ["target", "element"],
  ["startTarget", "startElement"],
  ["endTarget", "endElement"],
]);

/** A field with its name, or a text that says itself what it is. */
export interface Passage {
  readonly name?: string;
  /** None where others hold what the field has. */
  readonly text?: string;
  /** Its lines name people, or facts that stand beside each other. */
  readonly isRow?: boolean;
  /** Of a text that others read without the conversation around it. */
  readonly direction?: Direction;
  readonly files?: readonly SentFile[];
  /** The formatted part of a mail, which stands alone in its block. */
  readonly page?: Pick<MailPage, "html" | "files">;
}

export interface SentFile {
  readonly path: string;
  /** Of the user's file that this is a copy of, for a conversation alone. Empty for a file of theirs. */
  readonly ownName: string;
  /** The name under which it arrives, if that is another one. */
  readonly sentAs: string;
}

export type Block = readonly Passage[];

/** What a request would allow. Nothing of it is left out, but what few can read is folded away where words say the same. */
export interface Subject {
  readonly shown: readonly Block[];
  readonly folded: readonly Block[];
}

export const writtenOut = (block: Block): string =>
  block
    .map(({ name, text }) => {
      if (name === undefined) return text ?? "";
      if (text === undefined) return `${name}:`;
      return `${name}:${text.includes("\n") ? "\n" : " "}${text}`;
    })
    .join("\n");

/** First the command, path, address or search, then whatever else the call was given. */
export function permissionSubject(input: LooseRecord = {}): Subject {
  const isTechnical = (field: string) => Boolean(input[PLACES_ON_PAGE.get(field) ?? ""]);
  const main =
    readToolInput(input, "command") ||
    textOf(input.url) ||
    readToolInput(input, "filePath") ||
    textOf(input.query);
  const others = Object.entries(input).filter(
    ([name, value]) =>
      value !== main &&
      value !== "" &&
      value != null &&
      !SILENT_FIELDS.has(name) &&
      // The engine names the folder of the path above once more.
      !(name === "parentDir" && main.startsWith(textOf(value))),
  );
  return {
    shown: [
      ...texts(main),
      ...fields(
        others.filter(([name]) => !isTechnical(name)),
        nameOf,
      ),
    ],
    folded: fields(others.filter(([name]) => isTechnical(name))),
  };
}

const texts = (...all: readonly string[]): Block[] =>
  all.filter(Boolean).map((text) => [{ text: showHiddenSigns(text) }]);

/** With more of them, nobody would see the buttons. */
const MOST_PLACES = 20;

/** The places stand for the command only where the assistant has said what happens to them. */
export function commandSubject(request: PermissionRequest): Subject {
  const { input, description } = request;
  const deletes = (request.deletes ?? []).map(tellPlace);
  const changes = (request.changes ?? []).map(tellPlace);
  const { shown: command } = permissionSubject(input);
  const lookUp = webLookUpIn(readToolInput(input, "command"));
  if (lookUp?.isAll) return { shown: texts(lookUp.subject), folded: command };
  // What is gone for good must not be looked for among what only gets another name.
  const isMixed = deletes.length > 0 && changes.length > 0;
  const all = [...deletes, ...changes];
  const more = isMixed ? 0 : all.length - MOST_PLACES;
  const places = isMixed
    ? Object.entries({ deletes, changes }).flatMap((field) => fields([field], nameOf))
    : texts(
        [
          ...all.slice(0, MOST_PLACES),
          ...(more > 0 ? [t("permission.morePlaces", { count: more })] : []),
        ].join("\n"),
      );
  const rest = more > 0 ? texts(all.slice(MOST_PLACES).join("\n")) : [];
  const isTold = places.length > 0 && Boolean(description || textOf(input?.description));
  return isTold
    ? { shown: places, folded: [...rest, ...command] }
    : { shown: [...places, ...command], folded: rest };
}

function tellPlace(place: string): string {
  const shown = showHiddenSigns(place);
  return place.endsWith("/") ? t("permission.filesIn", { folder: shown.slice(0, -1) || shown }) : shown;
}

/** What was read. Its lines tell the user more than the command that has read them. */
export function readingSubject(input: LooseRecord = {}): Subject {
  const { command, ...read } = input;
  return { ...permissionSubject(read), folded: texts(textOf(command)) };
}

/** The files, and what is to stand in them. */
export function writeSubject(input: LooseRecord = {}): Block[] {
  const edits = readToolEdits(input).map(
    ({ oldText, newText }) => `${marked("- ", oldText)}${marked("+ ", newText)}`,
  );
  const written = edits.length > 0 ? edits : [textOf(input.content) || textOf(input.patchText)];
  return texts(writtenPaths(input).join("\n"), written.join("\n"));
}

const marked = (sign: string, text: string) =>
  (text ? text.split("\n") : []).map((line) => `${sign}${line}\n`).join("");

/** Where it goes, then all that is sent. No field is left out: an empty one may clear what the system holds. */
export function webWriteSubject({ method, url, query, body }: WebWrite): Block[] {
  return [
    ...texts(`${method} ${url}`),
    ...[query, body].flatMap((members) => fields(Object.entries(members))),
  ];
}

/** One block, or none without a field. */
function fields(
  given: readonly (readonly [name: string, value: unknown])[],
  called = (name: string) => name,
): Block[] {
  const block = given.flatMap(([name, value]) => passagesOf(called(name), value));
  return block.length > 0 ? [block] : [];
}

/** The fields of a form stand one below the other, with their values. */
function passagesOf(field: string, value: unknown): Passage[] {
  const name = showHiddenSigns(field);
  const entries = recordsOf(value);
  const isForm =
    entries.length > 0 && entries.every(({ name, value }) => textOf(name) && typeof value === "string");
  return isForm
    ? [{ name }, ...entries.flatMap((entry) => passagesOf(textOf(entry.name), entry.value))]
    : [{ name, text: showHiddenSigns(readable(value)) }];
}

/** Lists of texts, such as folders, stand one below the other. */
function readable(value: unknown): string {
  if (typeof value === "string") return value;
  const isList = Array.isArray(value) && value.every((item) => typeof item === "string");
  return isList ? value.join("\n") : JSON.stringify(value, null, 2);
}

/** Of a folder. Hosts have no path. */
export const lastName = (name: string): string => name.split(/[/\\]/).findLast(Boolean) ?? name;

type MailFacts = Pick<PermissionRequest, "mailFrom" | "mailAnswered">;

/** Of a recipient with a name before it, or alone. The name may be an address too. */
const ADDRESS = /[^\s<>,;:"]+@[^\s<>,;:"]+(?=>|\s*(?:[,;]|$))/gm;
/** Without a blank there, a line would end in the middle of an address. */
const BETWEEN_ADDRESSES = /(?<=@[^\s<>,;:"]+>?)[,;](?=\S)/g;

/**
 * A mail's recipients stand first, and its files below them in a block of their own, so that neither a long text nor the
 * addresses of a whole class can push them out of sight. The message that it answers has a number in the call, which tells
 * the user nothing.
 */
export function mailSubject(
  input: LooseRecord = {},
  { mailFrom: from = textOf(input.accountId), mailAnswered }: MailFacts = {},
): Subject {
  const { to, cc, bcc, bccList, attachments, subject, text, html: source, ...rest } = input;
  const { accountId: _account, replyToUid: _thread, mailbox: _folder, ...others } = rest;
  const files = recordsOf(attachments).map(({ path, ownName, filename }) => ({
    path: textOf(path),
    ownName: textOf(ownName),
    sentAs: textOf(filename),
  }));
  const answers = mailAnswered && toldOf(mailAnswered);
  const people = { from, to, cc, bcc, answers, notAnswered: firstNames(mailAnswered?.notAnswered ?? []) };
  const head: Passage[] = Object.entries(people).flatMap(([field, value]) => {
    const [{ name = "", text = "" } = {}] = permissionSubject({ [field]: value }).shown.flat();
    // As it goes out, whichever keyboard has typed it.
    const all = /^(?:to|cc|bcc)$/.test(field) ? withUsualSigns(text).replace(ADDRESS, usualAddress) : "";
    const count = all.match(ADDRESS)?.length ?? 0;
    const told = count > 1 ? t("permission.field.several", { name, count }) : name;
    return text ? [{ name: told, text: all.replace(BETWEEN_ADDRESSES, "$& ") || text, isRow: true }] : [];
  });
  if (bccList) head.push({ text: tellList(fieldsOf(bccList)), isRow: true });
  // "Please find the list attached" is easily written without it.
  const nothing = { text: t("permission.noAttachments"), isRow: true };
  const taken = [{ name: nameOf("attachments"), ...(files.length > 0 ? { files } : nothing) }];
  const [letter, html] = [textOf(text), textOf(source)];
  const words = letter.trim() || (html && wordsOfPage(html));
  const told = (body: LooseRecord): Block[] => {
    const written = Object.entries(body).map(([name, value]) => [
      name,
      typeof value === "string" ? withoutOrderSigns(value) : value,
    ]);
    return permissionSubject(Object.fromEntries(written)).shown.map((block) =>
      block.map((one) => ({ ...one, direction: directionOfPart(one.text ?? "", words) })),
    );
  };
  const placed = files.map(({ path, sentAs }) => ({ path, name: sentAs || lastName(path) }));
  const plain = letter.trim() ? { plainText: letter } : { text: words };
  // Most recipients read the formatted part, and a wrong sum may stand in one of the two alone.
  const body = html
    ? [
        ...told({ subject }),
        // With the signs and the direction that it is sent with.
        [{ page: { html: withOrderInHtml(html, letter), files: placed } }],
        ...told({ ...differencesOf(html, letter), ...plain, ...others }),
      ]
    : told({ subject, text, ...others });
  return {
    shown: [head, taken, ...body].filter(({ length }) => length > 0),
    folded: texts(html),
  };
}

/** Nobody counts hundreds of addresses. */
function tellList({ path, lines, repeated }: LooseRecord): string {
  const [name, count] = [showHiddenSigns(lastName(textOf(path))), Number(lines)];
  const told = t("permission.bccList", { name, count });
  return repeated ? `${told} · ${t("permission.bccList.repeated", { count: Number(repeated) })}` : told;
}

export function toldOf({ subject, from, date }: AnsweredMail): string {
  return [withoutOrderSigns(subject), from, date && timeOfMail(date, getDateLocale())]
    .filter(Boolean)
    .join(" · ");
}
