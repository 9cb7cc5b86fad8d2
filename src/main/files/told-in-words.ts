/*
 * The user may speak of something private where nobody has read it. What the conversation then hands on in its own words, as with a
 * reminder, all others would hear.
 */
import path from "node:path";
import { withinTime } from "../../shared/time-limit/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { sha256Hex } from "../base/index.ts";
import { commonWordsOf } from "./excerpts.ts";
import { type GivenWork, NOT_SHOWN } from "./given-work.ts";
import { keptEntries } from "./kept-entries.ts";
import { areQuick, isPages, textsOfPages } from "./page-texts.ts";
import { readForMarks } from "./phrases.ts";
import { type FoundFile, filesIn } from "./private-contents.ts";
import { linesIn } from "./private-lists.ts";
import { EVERYWHERE, findPrivatePlaces } from "./private-places.ts";
import { SKIPPED_NAMES } from "./renamed-private-places.ts";

/** Nobody waits for these. Of all others the names must do. */
const MOST_READ = { texts: 2000, pages: 100 };
/** The user waits for a mail's card, and may send many at once. */
const MOST_READ_FOR_MAIL = { texts: 100, pages: 10 };
const LONGEST_LOOK_MS = 3000;

/** Whatever may name somebody or something. "At", "the", the short words of Arabic and small figures stand in each text. */
const NAMES =
  /(?!\p{sc=Arab}{1,2}(?!\p{L}))\p{Lo}[\p{Lo}\p{M}]+|\p{Lu}[\p{L}\p{M}]+|[\p{L}\p{M}]{4,}|\d[\d.,]{3,}\d/gu;

const TELLS_PRIVATE =
  "`words` tell of a person or a matter in the private files what the user may want to keep from others, as somebody's health, money, " +
  "dispute or plans. (False for an errand or a rule that has only a name or everyday words in common with them, as to call or write to " +
  "somebody.)";

/** What was asked about words that tell nothing private: with each new private file the same would be asked again. */
const harmless = keptEntries<{ readonly words: string; readonly shared: readonly string[] }>(
  "harmless-words.json",
  500,
);

/** Whether there is anything that words could tell, by default in any workspace. */
export const keepsPrivate = (workspace = EVERYWHERE): boolean => findPrivatePlaces(workspace).data !== null;

/**
 * Whether words that other conversations are to hear tell of what the user keeps private, as the model of their own one says. It is only
 * asked where they have a name in common with a private file. Null without a clear answer.
 */
export async function tellsPrivate(
  workspace: string,
  words: string,
  judge: GivenWork["judge"],
): Promise<boolean | null> {
  const names = words.match(NAMES)?.join("\n");
  if (!names || !keepsPrivate(workspace)) return false;
  const shared: string[] = [];
  for (const read of await findPrivateFiles(workspace)) {
    const common = await commonWordsOf(names, [await read()]);
    if (common) shared.push(...common.split("\n"));
  }
  const digest = sha256Hex(words);
  const known = harmless.read().flatMap((one) => (one.words === digest ? one.shared : []));
  if (shared.every((name) => known.includes(name))) return false;
  const verdicts = await judge({
    texts: { words, private_files: `${NOT_SHOWN}\n\n${distinct(shared).join("\n")}` },
    statements: [TELLS_PRIVATE],
  });
  if (verdicts?.[0] === false) {
    const others = harmless.read().filter((one) => one.words !== digest);
    harmless.write([...others, { words: digest, shared: distinct([...known, ...shared]) }]);
  }
  return verdicts?.[0] ?? null;
}

/**
 * Of what a mail says, the words that stand together in a private file too, by which nobody learns anything else of that. The user may have
 * a mail passed on that names somebody's fee, where nobody has read their list of fees. Empty for none, and for the `known` files.
 */
export function commonWithPrivate(
  workspace: string,
  words: string,
  known: readonly string[],
): Promise<string> {
  const look = async () => {
    const files = await findPrivateFiles(workspace, MOST_READ_FOR_MAIL, known);
    const common =
      files.length > 0 ? await commonWordsOf(words, await Promise.all(files.map((read) => read()))) : "";
    return common && `${NOT_SHOWN}\n\n${common}`;
  };
  return withinTime(look(), LONGEST_LOOK_MS, () => "");
}

/** With their names, which may tell as much. The folders around what is private are open, and so are theirs. */
async function findPrivateFiles(workspace: string, most = MOST_READ, leftOut: readonly string[] = []) {
  const found = new Map<FoundFile, string>();
  for (const { folder, name } of linesIn(findPrivatePlaces(workspace).workspaces)) {
    const place = path.join(folder, name);
    for (const file of await filesIn([place], { skipped: SKIPPED_NAMES }))
      if (!leftOut.includes(file.place)) found.set(file, path.relative(path.dirname(place), file.place));
  }
  const newest = [...found.keys()].sort((one, other) => other.stats.mtimeMs - one.stats.mtimeMs);
  const pages = newest.filter(areQuick).slice(0, most.pages);
  // All by one program.
  textsOfPages(pages);
  const readable = new Set([...pages, ...newest.filter(({ place }) => !isPages(place)).slice(0, most.texts)]);
  return newest.map(
    (file) => async () =>
      `${found.get(file)}\n${readable.has(file) ? await readForMarks(file).catch(() => "") : ""}`,
  );
}
