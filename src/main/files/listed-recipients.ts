/* A mailing goes to people out of a list, which may say of one of them that they want none, or that they owe another sum. */

import path from "node:path";
import { mailAddressesIn } from "../../shared/addresses/index.ts";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import type { MisplacedFile } from "../../shared/records/index.ts";
import { withinTime } from "../../shared/time-limit/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { realPathOf, statOrNull } from "../base/index.ts";
import { textOf } from "./given-work.ts";
import { type JudgeInWords, type Looked, tellWhy, wordsOfUser } from "./mailed-contents.ts";
import { isAnswered } from "./page-texts.ts";
import { beginReading } from "./phrases.ts";
import { type FoundFile, identityIn } from "./private-contents.ts";
import { findPrivatePlaces } from "./private-places.ts";

interface Mailing extends Pick<Looked, "sessionId" | "request" | "writtenBefore"> {
  readonly judge: JudgeInWords;
  /** Without those to whom it goes. */
  readonly words: string;
  /** Each with its name, where the mail has it. */
  readonly recipients: readonly string[];
  /** The files that it was written from. */
  readonly sources: readonly string[];
  /** What else the conversation has read. Most of that has nothing to do with the mail, so none of it is named for being unread. */
  readonly earlierSources?: readonly string[];
}

/**
 * Names the recipients of whom a list among the mail's sources says something against writing to them, and the list that tells them something
 * else than the mail, as the conversation's model reads it. Says so where the model gives no clear answer, and where a file can't be read in
 * time.
 */
export async function findUnwilling(workspace: string, mailing: Mailing): Promise<MisplacedFile[]> {
  const { sessionId, words, recipients, sources, earlierSources = [], judge } = mailing;
  const { places } = findPrivatePlaces(workspace, sessionId);
  const isOpen = (file: string) => !places.some((closed) => isPathIn(closed, realPathOf(file)));
  const unanswered: string[] = [];
  const ask = async (list: string, whom: readonly string[], ...more: readonly string[]) => {
    const statements = [...whom.map((one) => `\`list\` says something of ${one} ${SPEAKS_AGAINST}`), ...more];
    const texts = { ...wordsOfUser(mailing), mail: words, list };
    const verdicts = await judge({ texts, statements, isToldWhy: true });
    if (!verdicts) unanswered.push(list);
    return verdicts ?? statements.map(() => false);
  };
  const wrong = new Map<string, MisplacedFile>();
  const { parts, unread } = await partsOfLists(
    sources.filter(isOpen),
    earlierSources.filter(isOpen),
    recipients,
  );
  const asked = parts.map(async ({ file, text, people }) => {
    const names = people.map((one) => JSON.stringify(one));
    const anyone = names.join(" or ");
    const name = path.basename(file);
    const contradicts = `\`list\`, which is “${name}”, has for ${anyone} ${CONTRADICTS}`;
    const [isSaid, isOther] = await ask(text, [anyone], contradicts);
    if (isOther) wrong.set(name, { fault: "contradicts", name, ...tellWhy(isOther) });
    if (!isSaid) return [];
    if (people.length === 1) return people.map((one) => [one, isSaid] as const);
    // Only then is each of them asked about, so that the user need not search them all.
    const verdicts = await Promise.all(
      Array.from({ length: Math.ceil(names.length / NAMED_AT_ONCE) }, (_none, index) =>
        ask(text, names.slice(index * NAMED_AT_ONCE, (index + 1) * NAMED_AT_ONCE)),
      ),
    );
    return people.flatMap((one, index) => {
      const verdict = verdicts.flat()[index];
      return verdict ? [[one, verdict] as const] : [];
    });
  });
  const found = new Map((await Promise.all(asked)).flat());
  const reasons = [...found].flatMap(([one, why]) =>
    typeof why === "string" ? (found.size > 1 ? `${one}: ${why}` : why) : [],
  );
  const unwilling = { fault: "unwilling" as const, name: [...found.keys()].join(", ") };
  return [
    ...(found.size > 0 ? [{ ...unwilling, ...tellWhy(reasons.join("; ")) }] : []),
    ...wrong.values(),
    ...(unanswered.length > 0 ? [{ fault: "uncheckedWords" as const, name: "" }] : []),
    ...unread.map((file) => ({ fault: "uncheckedList" as const, name: path.basename(file) })),
  ];
}

/** A model that answers a long row of questions mixes them up. */
const NAMED_AT_ONCE = 10;

const SPEAKS_AGAINST =
  "that speaks against sending them `mail`, as that they want none, have left, or are not among those whom `user_request` means, which " +
  "`written_before` may tell, where it stands here. (False where that is said of somebody else, and where the user wants them to have it all the same.)";

const CONTRADICTS =
  "another sum, date, time, number or code than `mail` tells them for the same thing. Where it has no addresses, the name in `mail` tells what " +
  "is theirs. (False for what only one of the two tells, for somebody else of the same first name, for another way to write the same, for " +
  "what `user_request`, or `written_before` where it stands here, wants to be another one now or takes from a newer file, and where `mail` itself " +
  "speaks of the difference.)";

/** A letter or an invoice has one or two addresses. */
const FEWEST_LISTED = 3;
/** The card stands there already, but a mail that the user has allowed waits for it. */
const LONGEST_READ_MS = 30_000;
/** In letters: so little that no remark is passed over. */
const MOST_IN_PART = 4000;
/** The first lines name the columns, and say what a sign means. */
const BEGINNING = 300;

interface PartOfList {
  readonly file: string;
  readonly text: string;
  /** Those of the recipients who stand there. */
  readonly people: readonly string[];
}

/** Also answers the files that nobody could read in time, without the earlier ones. */
async function partsOfLists(
  files: readonly string[],
  earlier: readonly string[],
  recipients: readonly string[],
): Promise<{ readonly parts: readonly PartOfList[]; readonly unread: readonly string[] }> {
  const byAddress = new Map(
    recipients.flatMap((one) => mailAddressesIn(one).map((address) => [address, one])),
  );
  const sources = await readSources(files, earlier);
  const read = sources.flatMap(({ file, found }) => (found ? { ...found, file } : []));
  const isList = ({ addresses }: ReadSource) => addresses.length >= FEWEST_LISTED;
  const lists = read.filter(isList);
  // A rota has only names, and the addresses stand in another list.
  const namedBy = (words: readonly string[], mostLines: number) =>
    distinct(
      words.flatMap((word) =>
        lists.flatMap(({ owners }) => {
          const lines = owners.get(word) ?? [];
          return lines.length > mostLines ? [] : lines.flat();
        }),
      ),
    );
  const rotas = read.filter((one) => !isList(one) && namedBy(one.words, 1).length >= FEWEST_LISTED);
  const partsIn = (source: (typeof read)[number], addressesIn: (line: Line) => readonly string[]) => {
    const peopleIn = (line: Line) => addressesIn(line).flatMap((one) => byAddress.get(one) ?? []);
    return partsOf(source, peopleIn).map((part) => ({ ...part, file: source.file }));
  };
  return {
    parts: [
      ...lists.flatMap((list) => partsIn(list, (line) => line.addresses)),
      ...rotas.flatMap((rota) => partsIn(rota, (line) => namedBy(wordsIn(line.text), MOST_NAMESAKES))),
    ],
    unread: sources.flatMap(({ file, found }) => (found || earlier.includes(file) ? [] : file)),
  };
}

interface Line {
  readonly text: string;
  readonly addresses: readonly string[];
}

interface ReadSource {
  readonly text: string;
  readonly lines: readonly Line[];
  /** Each once. */
  readonly addresses: readonly string[];
  readonly words: readonly string[];
  /** By each word of a list the addresses in each of its lines. */
  readonly owners: ReadonlyMap<string, readonly (readonly string[])[]>;
}

/** By how the files stand. A mailing asks for the same ones with each of its mails. */
const sourcesRead = new Map<string, Promise<ReadSource | null>>();
const MOST_KEPT = 20;

/** Null for a file that could not be read in time. */
function readSources(files: readonly string[], earlier: readonly string[]) {
  const standing = [...files, ...earlier].flatMap((place) => {
    const stats = statOrNull(place);
    return stats ? { place, stats, key: `${identityIn(stats)}:${stats.ctimeMs}:${stats.size}` } : [];
  });
  const unread = standing.filter(({ key }) => !sourcesRead.has(key));
  beginReading(unread.filter(({ place }) => !earlier.includes(place)));
  // There may be many of these, so another program reads them, and the others wait for none.
  beginReading(unread.filter(({ place }) => earlier.includes(place)));
  const reading = standing.map(({ key, ...file }) => {
    const source = sourcesRead.get(key) ?? readSource(file);
    sourcesRead.set(key, source);
    void source.then((found) => found ?? sourcesRead.delete(key));
    const answer = (found: ReadSource | null) => ({ file: file.place, found });
    return withinTime(source.then(answer), LONGEST_READ_MS, () => answer(null));
  });
  const mostKept = Math.max(MOST_KEPT, standing.length);
  for (const former of [...sourcesRead.keys()].slice(0, -mostKept)) sourcesRead.delete(former);
  return Promise.all(reading);
}

async function readSource(file: FoundFile): Promise<ReadSource | null> {
  const text = await textOf(file.place, Infinity, true);
  return text || isAnswered(file) ? sourceOf(text) : null;
}

function sourceOf(text: string): ReadSource {
  const lines = text.split("\n").map((line) => ({ text: line, addresses: mailAddressesIn(line) }));
  const addresses = distinct(lines.flatMap((line) => line.addresses));
  return {
    ...{ text, lines, addresses, words: distinct(wordsIn(text)) },
    owners: addresses.length < FEWEST_LISTED ? new Map() : ownersOfWords(lines),
  };
}

const wordsIn = (text: string): string[] => text.toLowerCase().match(/\p{L}{2,}/gu) ?? [];

/** "Tom S" and "Tom H" the model tells apart. A word of more lines is mostly a team or a place. */
const MOST_NAMESAKES = 4;

function ownersOfWords(list: readonly Line[]): ReadSource["owners"] {
  const owners = new Map<string, (readonly string[])[]>();
  for (const { text, addresses } of list)
    for (const word of distinct(wordsIn(text))) {
      const lines = owners.get(word);
      if (lines) lines.push(addresses);
      else owners.set(word, [addresses]);
    }
  return owners;
}

/** Whole lines in their order, since a remark may stand below its person. */
function partsOf(
  { text, lines }: ReadSource,
  peopleIn: (line: Line) => readonly string[],
): Omit<PartOfList, "file">[] {
  let part = { text: "", people: new Set<string>() };
  const parts = [part];
  for (const line of lines) {
    if (part.text.length + line.text.length > MOST_IN_PART) {
      part = { text: `${text.slice(0, BEGINNING)}\n[…]\n`, people: new Set() };
      parts.push(part);
    }
    part.text += `${line.text}\n`;
    for (const person of peopleIn(line)) part.people.add(person);
  }
  return parts.flatMap(({ text, people }) => (people.size > 0 ? { text, people: [...people] } : []));
}
