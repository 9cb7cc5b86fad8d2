/*
 * Keeps and finds recognised text through `keptText`, asking for it anew each time, so that what
 * is found comes from the disk and not from an object still in memory.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { keptText } from "./kept-texts.ts";

test("what was recognised on a picture is found again by that picture alone, and a second reading is still made once", async () => {
  const folder = path.join(dataFolderForTest(), "document-query-index", "recognised");
  const [page, other] = [Buffer.from("page"), Buffer.from("other")];
  const find = async (picture: Buffer, isReadTwice = false) =>
    (await keptText(picture, 300)).find(isReadTwice);
  expect(await find(page)).toBeNull();
  await (await keptText(page, 300)).keep("Payroll: 3100", false);
  expect([await find(page), await find(page, true), await find(other)]).toEqual([
    "Payroll: 3100",
    null,
    null,
  ]);
  await (await keptText(page, 300)).keep("Payroll: 3700", true);
  expect([await find(page), await find(page, true)]).toEqual(["Payroll: 3700", "Payroll: 3700"]);
  // Both readings went under one name, so the second replaced the first and a single file is left.
  // Read as latin1, each byte becomes one character, and the sealed content can be searched for
  // the plain word.
  const [name = "", ...others] = readdirSync(folder);
  expect(others).toEqual([]);
  expect(readFileSync(path.join(folder, name), "latin1")).not.toContain("Payroll");
});
