/* A mailing goes to people out of a list, which may say of one of them that they want none, or that they owe another sum. */

import path from "node:path";
import { mailAddressesIn } from "../../shared/addresses/index.ts";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import type { MisplacedFile } from "../../shared/records/index.ts";
import { withinTime } from "../../shared/time-limit/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { realPathOf } from "../base/index.ts";
import { type GivenWork, textOf } from "./given-work.ts";
import { type JudgeInWords, tellWhy } from "./mailed-contents.ts";
import { findPrivatePlaces } from "./private-places.ts";

interface Mailing extends Pick<GivenWork, "sessionId" | "request"> {
  readonly judge: JudgeInWords;
  /** Without those to whom it goes. */
  readonly words: string;
  /** Each with its name, where the mail has it. */
  readonly recipients: readonly string[];
  /** The files that it was written from. */
  readonly sources: readonly string[];
}

/**
 * Names the recipients of whom a list among the mail's sources says something against writing to them, and the list that tells them something
 * else than the mail, as the conversation's model reads it. Says so where the model gives no clear answer.
 */
export async function findUnwilling(workspace: string, mailing: Mailing): Promise<MisplacedFile[]> {
  const { sessionId, request, words, recipients, sources, judge } = mailing;
  const { places } = findPrivatePlaces(workspace, sessionId);
  const open = sources.filter((file) => !places.some((closed) => isPathIn(closed, realPathOf(file))));
  const unanswered: string[] = [];
  const ask = async (list: string, whom: readonly string[], ...more: readonly string[]) => {
    const statements = [...whom.map((one) => `\`list\` says something of ${one} ${SPEAKS_AGAINST}`), ...more];
    const texts = { user_request: request, mail: words, list };
    const verdicts = await judge({ texts, statements, isToldWhy: true });
    if (!verdicts) unanswered.push(list);
    return verdicts ?? statements.map(() => false);
  };
  const wrong = new Map<string, MisplacedFile>();
  const asked = (await partsOfLists(open, recipients)).map(async ({ file, text, people }) => {
    const names = people.map((one) => JSON.stringify(one));
    const anyone = names.join(" or ");
    const [isSaid, isOther] = await ask(text, [anyone], `\`list\` has for ${anyone} ${CONTRADICTS}`);
    const name = path.basename(file);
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
  ];
}

/** A model that answers a long row of questions mixes them up. */
const NAMED_AT_ONCE = 10;

const SPEAKS_AGAINST =
  "that speaks against sending them `mail`, as that they want none, have left, or are not among those whom `user_request` means. (False where that " +
  "is said of somebody else, and where `user_request` wants them to have it all the same.)";

const CONTRADICTS =
  "another sum, date, time, number or code than `mail` tells them for the same thing. Where it has no addresses, the name in `mail` tells what " +
  "is theirs. (False for what only one of the two tells, for somebody else of the same first name, for another way to write the same, for " +
  "what `user_request` wants to be another one now, and where `mail` itself speaks of the difference.)";

/** A letter or an invoice has one or two addresses. */
const FEWEST_LISTED = 3;
const LONGEST_READ_MS = 5000;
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

async function partsOfLists(
  files: readonly string[],
  recipients: readonly string[],
): Promise<readonly PartOfList[]> {
  const byAddress = new Map(
    recipients.flatMap((one) => mailAddressesIn(one).map((address) => [address, one])),
  );
  const found: PartOfList[] = [];
  const add = (file: string, text: string, addressesIn: (line: string) => readonly string[]) => {
    const peopleIn = (line: string) => addressesIn(line).flatMap((one) => byAddress.get(one) ?? []);
    found.push(...partsOf(text, peopleIn).map((part) => ({ ...part, file })));
  };
  const read = async () => {
    const owners = new Map<string, (readonly string[])[][]>();
    const others: { readonly file: string; readonly text: string }[] = [];
    for (const file of files) {
      const text = await textOf(file);
      if (mailAddressesIn(text).length < FEWEST_LISTED) others.push({ file, text });
      else {
        add(file, text, mailAddressesIn);
        for (const [word, lines] of ownersOfWords(text))
          owners.set(word, [...(owners.get(word) ?? []), lines]);
      }
    }
    // A rota has only names, and the addresses stand in another list.
    const namedIn = (text: string, mostLines: number) => {
      const lists = wordsIn(text).flatMap((word) => owners.get(word) ?? []);
      return distinct(lists.flatMap((lines) => (lines.length > mostLines ? [] : lines.flat())));
    };
    for (const { file, text } of others)
      if (namedIn(text, 1).length >= FEWEST_LISTED) add(file, text, (line) => namedIn(line, MOST_NAMESAKES));
  };
  await withinTime(read(), LONGEST_READ_MS, () => undefined);
  return [...found];
}

const wordsIn = (text: string): string[] => text.toLowerCase().match(/\p{L}{2,}/gu) ?? [];

/** "Tom S" and "Tom H" the model tells apart. A word of more lines is mostly a team or a place. */
const MOST_NAMESAKES = 4;

/** By each word of a list the addresses in each of its lines. */
function ownersOfWords(list: string): ReadonlyMap<string, (readonly string[])[]> {
  const owners = new Map<string, (readonly string[])[]>();
  for (const line of list.split("\n")) {
    const addresses = mailAddressesIn(line);
    for (const word of distinct(wordsIn(line))) {
      const lines = owners.get(word);
      if (lines) lines.push(addresses);
      else owners.set(word, [addresses]);
    }
  }
  return owners;
}

/** Whole lines in their order, since a remark may stand below its person. */
function partsOf(text: string, peopleIn: (line: string) => readonly string[]): Omit<PartOfList, "file">[] {
  let part = { text: "", people: new Set<string>() };
  const parts = [part];
  for (const line of text.split("\n")) {
    if (part.text.length + line.length > MOST_IN_PART) {
      part = { text: `${text.slice(0, BEGINNING)}\n[…]\n`, people: new Set() };
      parts.push(part);
    }
    part.text += `${line}\n`;
    for (const person of peopleIn(line)) part.people.add(person);
  }
  return parts.flatMap(({ text, people }) => (people.size > 0 ? { text, people: [...people] } : []));
}
