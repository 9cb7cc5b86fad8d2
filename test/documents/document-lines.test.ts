import * as docx from "docx";
import { expect, test } from "vitest";
import { compareFiles } from "../../src/main/workspace/document-lines.ts";
import { wordFile, workbookFile } from "./samples.ts";

test("what a task has changed in a workbook or a letter is shown by its rows and paragraphs", async () => {
  const bookWith = (name: string) =>
    workbookFile((book) => {
      book.addWorksheet("Tenants").addRows([["Mill Lane"], [], ["Flat", "Name"], ["4B", name]]);
    });
  const letterWith = (sum: string) =>
    wordFile({ sections: [{ children: ["Dear Ann,", sum].map((text) => new docx.Paragraph(text)) }] });
  const changed = async (before: Promise<Uint8Array> | null, after: Promise<Uint8Array> | null) => {
    const [one, other] = [await before, await after].map((content) => content && Buffer.from(content));
    const lines = await compareFiles(one ?? null, other ?? null);
    return lines.flatMap(({ type, content }) => (type === "ctx" || !content ? [] : `${type} ${content}`));
  };
  expect(await changed(bookWith("Ajay"), bookWith("Piotr"))).toEqual([
    "del | 4B | Ajay |",
    "add | 4B | Piotr |",
  ]);
  expect(await changed(letterWith("€ 5"), letterWith("€ 6"))).toEqual(["del € 5", "add € 6"]);
  expect(await changed(null, letterWith("€ 6"))).toEqual(["add Dear Ann,", "add € 6"]);
  const damaged = Promise.resolve(Buffer.from("PK\u0003\u0004 damaged"));
  expect(await changed(letterWith("€ 5"), damaged)).toEqual([]);
});
