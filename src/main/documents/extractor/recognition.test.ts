import { writeFileSync } from "node:fs";
import path from "node:path";
import sharp from "sharp";
import { expect, test, vi } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { placeWords } from "./recognition.ts";
import { type Recognizer, startRecognizer } from "./recognizer.ts";

vi.mock(import("./recognizer.ts"), { spy: true });

test("a page that can be read without its grain alone has its words where they stand on it", async () => {
  const picture = await sharp({ create: { width: 1800, height: 2400, channels: 3, background: "white" } })
    .png()
    .toBuffer();
  const file = path.join(folderForTest(), "page.png");
  writeFileSync(file, picture);
  const word = { text: "Nora", confidence: 92, left: 100, top: 200, right: 150, bottom: 220 };
  vi.mocked(startRecognizer).mockResolvedValue({
    findTurn: async () => undefined,
    // Only the smoothed picture is 1200 high, half of the given 2400, so the first attempt yields
    // null and the places found are doubled.
    placeWords: async (given: Buffer) => ((await sharp(given).metadata()).height === 1200 ? [word] : null),
  } as unknown as Recognizer);
  for await (const words of placeWords([file], 216, 100_000))
    expect(words).toEqual([{ ...word, left: 200, top: 400, right: 300, bottom: 440 }]);
  // If nothing were yielded, the loop would pass without a check.
  expect.assertions(1);
});
