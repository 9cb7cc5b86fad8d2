import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { TOOL_GATE_VARIABLE } from "../../../shared/engine-plugins/index.ts";
import { fieldsOf, parseJson, textOf } from "../../../shared/values/index.ts";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { followPrivatePlaces } from "../../files/index.ts";
import { openToolGate } from "./tool-gate.ts";

it("names many lists without what became private by their folder and columns, once", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  mkdirSync(path.join(folder, "Shops"), { recursive: true });
  const receipts = Array.from({ length: 8 }, (_, index) => [
    `AB1234567${index}`,
    `Customer ${index}`,
    "17.5",
  ]);
  const write = (name: string, rows: readonly (readonly string[])[]) =>
    writeFileSync(path.join(folder, name), rows.map((cells) => cells.join(",")).join("\n"));
  write("Receipts.csv", [["Receipt", "Customer", "Sum"], ...receipts]);
  for (const shop of [0, 1, 2, 3]) {
    const own = receipts.slice(2 * shop, 2 * shop + 2).map(([number = "", , sum = ""]) => [number, "4", sum]);
    write(`Shops/${shop}.csv`, [["Receipt", "Shop", "Sum"], ...own]);
  }
  await followPrivatePlaces(folder);
  const gate = await openToolGate(() => {
    // Nobody is asked.
  });
  onTestFinished(() => gate.close());
  const { url, secret } = fieldsOf(parseJson(gate.env[TOOL_GATE_VARIABLE] ?? ""));
  const list = async (...names: string[]) => {
    writeFileSync(path.join(folder, ".ignore"), ["# private", ...names].join("\n"));
    const response = await fetch(textOf(url), {
      method: "POST",
      headers: { authorization: `Bearer ${textOf(secret)}` },
      body: JSON.stringify({ listedIn: folder, sessionId: "here" }),
    });
    return textOf(fieldsOf(await response.json()).message);
  };
  expect(await list("Receipts.csv")).toMatch(
    /can still read them: Shops\/ \(4\) \(Receipt, Shop, Sum\)\. .*A copy made without that stays open/,
  );
  expect(await list("Receipts.csv", "Diary")).toBe("");
});
