import { expect, test } from "vitest";
import { normalizeRecipients } from "./addresses.ts";

test.each([
  "li@a.test，wu@a.test",
  "li@a.test، wu@a.test",
  "Li <li@a.test> Wu <wu@a.test>",
  "li＠a。test；ｗu@a．test",
])("%s names two recipients", (list) =>
  expect(normalizeRecipients(list)).toEqual({ addresses: ["li@a.test", "wu@a.test"], rejected: [] }),
);
