import { expect, it } from "vitest";
import { type FileState, ownWorkOn } from "./own-lines.ts";

const text = (lines: string) => Buffer.from(lines && `${lines.split(" ").join("\n")}\n`);

/** Each state with its maker's mark: "+" for the conversation, "?" where nobody knows. */
const states = (...all: readonly string[]): FileState[] =>
  all.map((one) => {
    const by = one.startsWith("+") ? "own" : one.startsWith("?") ? "unclear" : "others";
    return { by, content: text(one.replace(/^[+?]/, "")) };
  });

it.each([
  ["leaves out what others had added before", "a b", ["a u b", "+A u b"], "A b"],
  ["leaves out what they have added later, right below", "a b", ["a b", "+A b", "A u b"], "A b"],
  ["leaves out an old line beside a commit that was parted", "A b", ["a u b", "+A u b", "+A u B"], "A B"],
  [
    "leaves out their function with a name that the turn has changed in it",
    "a b",
    ["a f1 f2 b", "+A f1 F2 b"],
    "A b",
  ],
  ["puts back what they have deleted and changed", "a b c d", ["a B d", "+A B d"], "A b c d"],
  ["has what a later turn has made of its own lines", "a b", ["a u b", "+x u b", "+y u z b"], "y z b"],
  [
    "knows no line that was committed before the turn had gone on with it",
    "x b",
    ["a u b", "+y u b"],
    undefined,
  ],
  [
    "has its change of a line that is in git once more",
    "A b",
    ["a b", "+A b", "+B b", "A b", "+C u b", "C u b v"],
    "C u b",
  ],
  ["deletes what the conversation has deleted", "a b c", ["a b c u", "+a c u"], "a c"],
  ["keeps another place of the same line", "a } b", ["a } f } b", "+a } f } g } b"], "a } g } b"],
  ["knows no line that both have changed", "a b", ["u b", "+v b"], undefined],
  ["knows no line that others have made of the turn's", "a b", ["a b", "+x b", "u b"], undefined],
  [
    "knows no line that is again as the turn had once left it",
    "B b",
    ["a b", "+A b", "+B b", "A u b"],
    undefined,
  ],
  ["knows nothing of what may be the user's", "a b", ["a b", "?a u b"], undefined],
  ["has all that was made there since a commit of the whole", "a u", ["a", "?a u", "+A u"], "A u"],
])("%s", (_, committed, all, expected) => {
  expect(ownWorkOn(text(committed), states(...all))?.toString()).toBe(expected && text(expected).toString());
});
