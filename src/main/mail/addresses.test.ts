/*
 * Checks how typed or copied recipient lists are split into people and rejected words. Accepted
 * lists are also spelled out and read again, so that what is shown to the user reads back as the
 * same people.
 */
import { expect, test } from "vitest";
import { spellCorrespondents } from "../../shared/addresses/index.ts";
import { readRecipients } from "./addresses.ts";

const LI = { name: "Li", address: "li@a.test" };
const WU = { name: "", address: "wu@a.test" };
/**
 * The comma belongs to the name. Even unquoted, "Berg, Ingrid" must stay one person instead of
 * leaving "Berg" as a rejected entry.
 */
const INGRID = { name: "Berg, Ingrid", address: "ingrid@a.test" };

test.each([
  ["li@a.test，wu@a.test", [{ ...LI, name: "" }, WU]],
  ["li＠a.test；ｗu@a．test", [{ ...LI, name: "" }, WU]],
  ["Li ＜li@a.test＞ <wu@a.test>", [LI, WU]],
  ['Li <li@a.test> "Berg، Ingrid" <ingrid@a.test>', [LI, { ...INGRID, name: "Berg، Ingrid" }]],
  ["wu@a.test, Berg, Ingrid <ingrid@a.test>, Li <li@a.test>", [WU, INGRID, LI]],
  ["Team: Li <li@a.test>, wu@a.test; =?UTF-8?Q?Berg=2C_Ingrid?= <ingrid@a.test>", [LI, WU, INGRID]],
  ["=?GBK?B?wO4=?= <li@a.test>", [{ ...LI, name: "李" }]],
  [
    ["Li <li@a.test>", "wu@a.test"],
    [LI, WU],
  ],
])("%j names its recipients", (list, people) => {
  expect(readRecipients(list)).toEqual({ people, rejected: [] });
  // Spelling must quote or mark names so that their commas don't split them on the second reading.
  expect(readRecipients(spellCorrespondents(people))).toEqual({ people, rejected: [] });
});

test.each([
  ["Li <li@a.test>, sales", ["sales"]],
  ["li@a.test, wu@a", ["wu@a"]],
  ["li@a.test, wu(at)a.test", ["wu(at)a.test"]],
  // Another reader could take this one for a mail to somebody else.
  ['li@a.test, "wu@a.test>,thief"@b.test', ['"wu@a.test>,thief"@b.test']],
])("%s has an entry that is no recipient", (list, rejected) => {
  // The good address is kept beside the bad entry, which comes back in the words it was written
  // in.
  const read = readRecipients(list);
  expect([read.people.map(({ address }) => address), read.rejected]).toEqual([["li@a.test"], rejected]);
});
