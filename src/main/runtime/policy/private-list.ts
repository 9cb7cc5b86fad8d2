import { homedir } from "node:os";
import path from "node:path";
import { PASSED_OVER_LIST, privateNamesIn } from "../../../shared/engine-plugins/index.ts";
import { readToolEdits } from "../../../shared/turn/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { realPathOf } from "../../base/index.ts";
import { readTextIfAny } from "../../files/index.ts";

type Input = Readonly<Record<string, unknown>>;

/** What a write takes off a workspace's list of what the user keeps private. Then anything could read it. */
export function privatePlacesOpened(written: readonly string[], input: Input, cwd: string): string[] {
  const lists = written
    .map((file) => realPathOf(path.resolve(cwd, file)))
    .filter((file) => path.basename(file) === PASSED_OVER_LIST);
  return lists.flatMap((list) => {
    const text = readTextIfAny(list).replaceAll("\r\n", "\n");
    const left = privateNamesIn(textAfter(text, input));
    const places = left.map((name) => path.resolve(path.dirname(list), name));
    // Written as a whole path it closed nothing, and now it stands there as it should.
    const isMended = (name: string) =>
      places.includes(path.resolve("/", name.replace(/^~(?=\/)/, homedir())));
    return privateNamesIn(text).filter((name) => !left.includes(name) && !isMended(name));
  });
}

/** Empty where the call doesn't tell. */
function textAfter(text: string, input: Input): string {
  const edits = readToolEdits(input);
  const hasAll = edits.length > 0 && edits.every(({ oldText }) => oldText && text.includes(oldText));
  if (!hasAll) return textOf(input.content);
  return edits.reduce((left, { oldText, newText }) => left.replaceAll(oldText, () => newText), text);
}
