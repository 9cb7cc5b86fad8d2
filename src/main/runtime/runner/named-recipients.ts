import { mailAddressesIn } from "../../../shared/addresses/index.ts";
import { requestIn } from "../../../shared/conversation/index.ts";
import { USER_LAYER, wordsAnsweredIn } from "../../../shared/engine-plugins/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import {
  distinct,
  escapeRegExp,
  fieldsOf,
  firstUnits,
  numberOf,
  recordsOf,
  textOf,
} from "../../../shared/values/index.ts";
import { statOrNull } from "../../base/index.ts";
import { extractFileText, recognisedParts } from "../../documents/index.ts";
import { extractLayerText, isSystemsOwn } from "../../engine-text/index.ts";
import { knownAddressLike } from "../../mail/index.ts";
import { SENDING_TOOLS } from "../policy/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import { messagePages } from "./engine-history.ts";
import { type MailRead, mailReadBy } from "./mails-read.ts";

/** Each with one that looks nearly like it, or "". */
type Addresses = readonly Readonly<Record<"address" | "known", string>>[];

export interface DoubtfulAddresses {
  /**
   * The user has written none of them whole, and no tool has read them, or only the user has ever written to the one that looks like it.
   * They may have given the address in parts, or the model has made it up.
   */
  readonly unnamed: Addresses;
  /** Another address is likelier, and the user has not written this one twice: users mistype addresses as well. */
  readonly mistypedTo: Addresses;
  /** They were recognised on a picture, and the user has not written them. */
  readonly fromPicture: Addresses;
}

interface Recipient {
  readonly address: string;
  /** One that looks nearly like it, or "". Unless that is likelier, only the user has ever written to it. */
  readonly known: string;
  readonly isLikelier?: boolean;
  /** Both may be right. */
  readonly isColleague?: boolean;
}

/**
 * Whether the addresses have a good source in the conversation, or in the session of the sub-agent that would write to them. Null where
 * that can't be found out.
 */
export const doubtfulAddresses = (
  view: EngineSessionView,
  addresses: readonly Recipient[],
  subagent = "",
): Promise<DoubtfulAddresses | null> =>
  lookForSources(view, addresses, subagent).catch((error) => {
    log.warn("recipients of a mail not looked for: %s", failureText(error));
    return null;
  });

async function lookForSources(
  view: EngineSessionView,
  addresses: readonly Recipient[],
  subagent: string,
): Promise<DoubtfulAddresses> {
  let open = addresses.map((one) => ({
    ...{ ...one, isIn: finderOf(one.address), timesLeft: one.isLikelier ? 2 : 1 },
  }));
  const typed = new Set<string>();
  const recognised = new Set<string>();
  const read = new Set<string>();
  const listed = new Set<string>();
  const all: Source[] = [];
  for await (const sources of sourcesIn(view, subagent)) {
    all.push(...sources);
    // One answer may stand at several calls.
    const written = distinct(sources.map((source) => source.written));
    open = open.flatMap((one) => {
      const times = written.filter(one.isIn).length;
      if (times > 0) typed.add(one.address);
      return times < one.timesLeft ? { ...one, timesLeft: one.timesLeft - times } : [];
    });
    for (const { address, isIn } of open) {
      if (sources.some((source) => isIn(source.recognised))) recognised.add(address);
      const readIn = sources.filter((source) => isIn(source.read));
      if (readIn.length > 0) read.add(address);
      if (readIn.some((source) => !isIn(source.asked))) listed.add(address);
    }
    if (open.length === 0) break;
  }
  // A table that the model has made of it and read again says no more than the picture.
  const isFromPicture = ({ address }: Recipient) => recognised.has(address) && !typed.has(address);
  const isListedColleague = ({ address, isColleague }: Recipient) =>
    isColleague && listed.has(address) && !recognised.has(address);
  const doubted = open.filter((one) => !isFromPicture(one) && !isListedColleague(one));
  const unnamed = doubted.filter((one) => !one.isLikelier && (one.known || !read.has(one.address)));
  const others = unnamed.length > 0 ? mailAddressesIn(all.map((source) => source.read).join("\n")) : [];
  return {
    unnamed: unnamed.map(({ address, known }) => ({
      ...{ address, known: known || knownAddressLike(address, others) },
    })),
    mistypedTo: doubted.filter((one) => one.isLikelier).map(({ address, known }) => ({ address, known })),
    fromPicture: open.filter(isFromPicture),
  };
}

/** Reading a document takes a part of a second. The card is there already, and waits only for what it may have to add. */
const LONGEST_READ_MS = 5000;

/**
 * Those of the addresses that stand in one of the files, as it was before any call of the model named them: it may have seen a form only as
 * a picture, and what it has written into a file itself is no source.
 */
export async function findInFiles(
  view: EngineSessionView,
  addresses: readonly string[],
  files: readonly string[],
  subagent = "",
): Promise<ReadonlySet<string>> {
  const found = new Set<string>();
  const late = new AbortController();
  const look = async () => {
    const all: Source[] = [];
    for await (const sources of sourcesIn(view, subagent)) all.push(...sources);
    const sought = addresses.map((address) => {
      const isIn = finderOf(address);
      const namedAt = Math.min(...all.flatMap(({ asked, at }) => (isIn(asked) ? at : [])));
      return { address, isIn, namedAt };
    });
    for (const file of files) {
      const changedAt = statOrNull(file)?.mtimeMs ?? Number.POSITIVE_INFINITY;
      const open = sought.filter(({ address, namedAt }) => !found.has(address) && changedAt < namedAt);
      if (open.length === 0) continue;
      const read = await extractFileText(file, { signal: late.signal });
      if (late.signal.aborted) return;
      const { rest } = recognisedParts(read.ok ? normal(read.text) : "");
      for (const { address, isIn } of open) if (isIn(rest)) found.add(address);
    }
  };
  const looking = look().catch((error) =>
    log.warn("recipients of a mail not looked for in its files: %s", failureText(error)),
  );
  await withinTime(looking, LONGEST_READ_MS, () => late.abort());
  return found;
}

/** In letters. Whoever writes to a whole class is asked about few of them, and what the mail tools answer is one long line. */
const MOST_READ = { ofLine: 400, ofAll: 4000 };

/**
 * Of the latest line that was read with each of these addresses what is around it, as in a list, where their owner's name stands. And what
 * the user has written since, and which mails were read. Not `isWhole` where the conversation could not be read to the end of that.
 */
export async function readOfAddresses(view: EngineSessionView, addresses: readonly string[], subagent = "") {
  const found: string[] = [];
  const written: string[] = [];
  const mailsRead: MailRead[] = [];
  const look = async () => {
    let open = addresses.map(patternOf);
    for await (const sources of sourcesIn(view, subagent)) {
      written.unshift(...sources.map((source) => requestIn(source.written)).filter(Boolean));
      mailsRead.unshift(...sources.flatMap(({ mail }) => mail ?? []));
      const lines = sources.flatMap(({ written, read, recognised }) =>
        `${read}\n${recognised}`.split("\n").filter((line) => !written.includes(line)),
      );
      open = open.filter((address) => {
        const line = lines.findLast((one) => address.test(one));
        if (line) found.push(partAround(line, line.search(address)));
        return line === undefined;
      });
      if (open.length === 0) break;
    }
  };
  const isWhole = await look().then(
    () => true,
    (error) => {
      log.warn("not known whose addresses a mail has: %s", failureText(error));
      return false;
    },
  );
  return {
    readOfRecipients: firstUnits(distinct(found).join("\n"), MOST_READ.ofAll),
    writtenBefore: written.join("\n"),
    ...{ mailsRead, isWhole },
  };
}

function partAround(line: string, at: number): string {
  const start = Math.max(0, Math.min(at - MOST_READ.ofLine / 2, line.length - MOST_READ.ofLine));
  // Without the second half of a character.
  const rest = line.slice(start).replace(/^[\udc00-\udfff]/, "");
  return firstUnits(rest, MOST_READ.ofLine).trim();
}

async function* sourcesIn(view: EngineSessionView, subagent: string): AsyncGenerator<Source[], void> {
  // What stands there as the user's words is the assistant's order.
  if (subagent)
    for await (const messages of messagePages(view, subagent))
      yield messages.filter(({ info }) => fieldsOf(info).role !== "user").flatMap(sourcesOf);
  for await (const messages of messagePages(view)) yield messages.flatMap(sourcesOf);
}

/**
 * What the user has written, what was recognised on a picture, and what else was read for the model. `asked` are words that this may only
 * repeat, such as those that a search was for.
 */
type Source = Readonly<Record<"written" | "recognised" | "read" | "asked", string>> & {
  /** When the message was begun in which it stands, before any of its calls ran. */
  readonly at: number;
  readonly mail?: MailRead | null;
};

/** Without the model's own words, and without a failed call's, which repeats them. */
function sourcesOf({ info, parts }: Record<string, unknown>): Source[] {
  const { role, time } = fieldsOf(info);
  const isUsers = role === "user";
  const at = numberOf(fieldsOf(time).created) ?? 0;
  return recordsOf(parts).map((part) => {
    if (part.type === "text") {
      const text = isUsers ? normal(part.text) : "";
      const { recognised, rest } = recognisedParts(text);
      const written = isSystemsOwn(text) ? "" : extractLayerText(text, USER_LAYER) || rest;
      return { written, recognised, read: rest, asked: written, at };
    }
    const { input, output, error } = fieldsOf(part.state);
    // The user may have named the right address instead of allowing the call, or when they were asked for it.
    const written = normal(part.tool === "question" ? output : wordsAnsweredIn(textOf(error)));
    const { recognised, rest } = recognisedParts(
      SENDING_TOOLS.includes(textOf(part.tool)) ? "" : normal(output),
    );
    return {
      written,
      recognised,
      read: rest,
      asked: normal(JSON.stringify(input)?.replace(/\\[nrt]/g, " ")),
      at,
      mail: mailReadBy(part),
    };
  });
}

/** With the usual letters and signs in place of those as wide as a Chinese character. */
const normal = (text: unknown) => textOf(text).normalize("NFKC");

/** Whole, since "nasser@" also ends "al-nasser@". Chinese and Arabic words may touch it, and so may a Chinese full stop. */
function patternOf(address: string): RegExp {
  const signs = escapeRegExp(address).replaceAll("\\.", "[.。]");
  return new RegExp(`(?<![\\w.+-])${signs}(?![\\w-]|\\.\\w)`, "i");
}

function finderOf(address: string): (text: string) => boolean {
  const whole = patternOf(address);
  return (text) => whole.test(text);
}
