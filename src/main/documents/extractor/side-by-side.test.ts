/*
 * Holds the first of five jobs open to see which others begin meanwhile, then releases it and
 * checks the order of the answers.
 */
import { expect, test } from "vitest";
import { sideBySide } from "./side-by-side.ts";

test("scans are begun while one is awaited, and all answers keep their order", async () => {
  const steps: string[] = [];
  const ends = new Map<string, () => void>();
  const files = ["1.pdf", "2.pdf", "3.pdf", "4.xlsx", "5.pdf"];
  const work = async (file: string) => {
    steps.push(`begins ${file}`);
    if (file === "1.pdf") await new Promise<void>((resolve) => ends.set(file, resolve));
    return file;
  };
  const answers = sideBySide(files, 4, work, (file) => file.endsWith(".pdf"));
  const first = answers.next();
  // Four may be under way, but 4.xlsx may not run ahead, so it waits for its turn.
  expect(steps).toEqual(["begins 1.pdf", "begins 2.pdf", "begins 3.pdf"]);
  ends.get("1.pdf")?.();
  const read = [(await first).value];
  for await (const file of answers) read.push(file);
  expect(read).toEqual(files);
});
