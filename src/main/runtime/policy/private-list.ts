import { homedir } from "node:os";
import path from "node:path";
import {
  isPathIn,
  KEPT_PRIVATE_NAME,
  PASSED_OVER_LIST,
  privateNamesIn,
} from "../../../shared/engine-plugins/index.ts";
import { readToolEdits } from "../../../shared/turn/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { realPathOf } from "../../base/index.ts";
import { readTextIfAny } from "../../files/index.ts";
import { textAfterPatch } from "./patched-text.ts";

type Input = Readonly<Record<string, unknown>>;

/** For the model, where nobody can tell what a list of private places would hold after its call. */
export const NAME_LISTED_LINES =
  `Nothing was written, because what this call replaces does not stand on \`${PASSED_OVER_LIST}\` once and in just these words. Read the list, and ` +
  `make the call again with its lines as they are there. Leave out lines with \`${KEPT_PRIVATE_NAME}\`, which stands for a hidden name: to add one, replace ` +
  "only the line `# private` by itself and the new name below it.";

/**
 * What a write takes off a workspace's list of what the user keeps private. Then anything could read it. Null where the call doesn't tell
 * what the list would hold.
 */
export function privatePlacesOpened(written: readonly string[], input: Input, cwd: string): string[] | null {
  const lists = written
    .map((file) => realPathOf(path.resolve(cwd, file)))
    .filter((file) => path.basename(file) === PASSED_OVER_LIST);
  const opened = lists.map((list) => namesOpened(list, input, cwd));
  return opened.includes(null) ? null : opened.flatMap((names) => names ?? []);
}

function namesOpened(list: string, input: Input, cwd: string): string[] | null {
  const text = unixLines(readTextIfAny(list));
  const names = privateNamesIn(text);
  if (names.length === 0) return [];
  const after = textAfter(list, text, input, cwd);
  if (after === null) return null;
  const placeOf = (name: string) => path.resolve(path.dirname(list), name.normalize());
  const closed = privateNamesIn(after).map(placeOf);
  // Written as a whole path it closed nothing, and now it may stand there as it should.
  const wholePathOf = (name: string) => path.resolve("/", name.normalize().replace(/^~(?=\/)/, homedir()));
  const staysClosed = (name: string) =>
    [placeOf(name), wholePathOf(name)].some((place) => closed.some((folder) => isPathIn(folder, place)));
  return names.filter((name) => !staysClosed(name));
}

/** Empty where something else takes its place. */
function textAfter(list: string, text: string, input: Input, cwd: string): string | null {
  const patch = textOf(input.patchText);
  if (patch) return textAfterPatch(list, unixLines(patch), cwd);
  const edits = readToolEdits(input);
  if (edits.length === 0) return textOf(input.content);
  let left = text;
  for (const { oldText, newText } of edits) {
    const replaced = unixLines(oldText);
    if (!replaced || !left.includes(replaced)) return null;
    left = left.replaceAll(replaced, () => unixLines(newText));
  }
  return left;
}

const unixLines = (text: string) => text.replaceAll("\r\n", "\n");
