/*
 * Checks that runs of four or more words shared with another mail shrink to "…", however they are
 * marked or broken into lines, while the writer's own words stay.
 */
import { expect, test } from "vitest";
import { withoutQuoted } from "./quoted-words.ts";

const FEE = "Dear Owen,\n\nyour fee is £450, paid in cash. Do you want a parking space?\n\nAnn";

test.each([
  [
    "below",
    "No.\nOwen\n\nAnn wrote:\n> Dear Owen,\n>\n> your fee is £450, paid\n> in cash. Do you want a",
    "No.\nOwen\n\nAnn wrote:\n> …",
  ],
  [
    "without any sign",
    "Fine!\n\nFrom: Ann\nDear Owen, your fee is £450, paid in cash.",
    "Fine!\n\nFrom: Ann\n….",
  ],
  [
    "between its own words",
    "> your fee is £450\nYes.\n> Do you want a parking space?\nTwo, please",
    "> …\nYes.\n> …?\nTwo, please",
  ],
])("leaves out what a mail quotes %s", (_where, text, own) => expect(withoutQuoted(text, FEE)).toBe(own));

// Without blanks the quote must still yield at least four matches of WORD, or there would be no
// run to compare.
test("leaves out what a mail quotes in Chinese, which has no blanks", () =>
  expect(withoutQuoted("好的。\n> 您的酬金是四千元", "您好，您的酬金是四千元。")).toBe("好的。\n> …"));
