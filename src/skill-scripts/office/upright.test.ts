/*
 * Converts a Markdown report with four pictures to Word while a small script written by the test
 * takes the place of the picture reader. That script logs how many files each run gets, so the log
 * shows whether the requests were gathered into one run.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import sharp from "sharp";
import { expect, test, vi } from "vitest";
import { runCommand, scratchFolder } from "../base/testing/index.ts";
import { makeWordDocument } from "./word/make-document.ts";

test("all photos of a document are looked at together, wherever they stand", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const names = ["cell.jpg", "next.jpg", "line.jpg", "item.jpg"];
  // Widths of 40 to 43 pixels give each file its own bytes, since a found turn is kept by content.
  for (const [index, name] of names.entries())
    await sharp({ create: { width: 40 + index, height: 20, channels: 3, background: "#456" } }).toFile(
      at(name),
    );
  writeFileSync(
    at("report.md"),
    "| | |\n|---|---|\n| ![](cell.jpg) | ![](next.jpg) |\n\n![](line.jpg)\n\n- Text\n\n  ![](item.jpg)",
  );
  // Answers the turn of each picture, and notes how many it was given.
  writeFileSync(
    at("reader.cjs"),
    'const files = process.argv.slice(4); require("fs").appendFileSync(__dirname + "/looks", files.length + "\\n"); for (const _ of files) console.log(0);',
  );
  vi.stubEnv("TOVIX_EXTRACT_SCRIPT", at("reader.cjs"));
  const { stdout } = await runCommand(makeWordDocument, { cwd, args: ["report.md", "report.docx"] });
  expect(JSON.parse(stdout)).toMatchObject({ ok: true });
  // Each run appends a line, so four separate runs would leave "1" four times.
  expect(readFileSync(at("looks"), "utf8")).toBe("4\n");
});
