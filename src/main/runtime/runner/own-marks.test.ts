import { expect, it, vi } from "vitest";
import { wallClockOf } from "../../../shared/calendar/index.ts";
import { readFileContents } from "../../documents/index.ts";
import { findMarkedHere } from "./own-marks.ts";
import { ScriptedView } from "./runner-fixture.ts";

vi.mock(import("../../documents/index.ts"), { spy: true });

const START = Date.UTC(2027, 0, 1, 11, 12, 26);
const mark = (author: string, seconds: number) => ({
  author,
  at: `${wallClockOf(new Date(START + seconds * 1000))}Z`,
});

it("knows the files in which only this conversation has tracked changes or commented", async () => {
  const files = {
    "ours.docx": [mark("Halloran & Pike", 0), mark("Halloran & Pike", 2)],
    "plain.docx": [],
    // Saved in Word, while the command ran and under the same name later.
    "meanwhile.docx": [mark("Halloran & Pike", 1), mark("John Pike", 1)],
    "later.docx": [mark("Halloran & Pike", 1), mark("Halloran & Pike", 60)],
  };
  const marksOf = new Map<string, readonly ReturnType<typeof mark>[]>(Object.entries(files));
  vi.mocked(readFileContents).mockImplementation(async (file) => ({
    marks: marksOf.get(file.slice("/desk/".length)) ?? [],
  }));
  const view = new ScriptedView({} as never);
  const input = { command: 'node replace_text.cjs v1.docx a.json v2.docx --track "Halloran & Pike"' };
  const time = { start: START + 100, end: START + 2900 };
  view.message("assistant", [
    { type: "tool", tool: "bash", callID: "c", state: { status: "completed", input, time } },
  ]);
  expect(await findMarkedHere(view, [...marksOf.keys(), "list.xlsx"], "/desk")).toEqual(["ours.docx"]);
});
