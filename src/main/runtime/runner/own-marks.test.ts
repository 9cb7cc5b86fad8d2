/*
 * Checks whose marks findMarked reports, first by calling it on a scripted session, then through a
 * runner that is asked for permission to send mails. Both tests give readFileContents their own
 * answers, so no file has to exist. The second one reads the outcome from the payload of each
 * permission card.
 */
import { expect, it, vi } from "vitest";
import { wallClockOf } from "../../../shared/calendar/index.ts";
import { fieldsOf } from "../../../shared/values/index.ts";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { readFileContents } from "../../documents/index.ts";
import type { YesOrNoQuestion } from "../../evidence/index.ts";
import { findMarked } from "./own-marks.ts";
import { makeRunner, ScriptedView } from "./runner-fixture.ts";

vi.mock(import("../../documents/index.ts"), { spy: true });

const START = Date.UTC(2027, 0, 1, 11, 12, 26);
/**
 * isFrom compares times as text, so a mark's time is made with wallClockOf too, and with the "Z"
 * that the upper bound has.
 */
const mark = (author: string, seconds: number) => ({
  author,
  at: `${wallClockOf(new Date(START + seconds * 1000))}Z`,
});

it("knows whose tracked changes and comments in a file are not from this conversation", async () => {
  const files = {
    "ours.docx": [mark("Halloran & Pike", 0), mark("Halloran & Pike", 2)],
    "plain.docx": [],
    // Saved in Word, while the command ran and under the same name later.
    "meanwhile.docx": [mark("Halloran & Pike", 1), mark("John Pike", 1)],
    "later.docx": [mark("Halloran & Pike", 1), mark("Halloran & Pike", 60)],
  };
  // The keys are bare names, while findMarked resolves each file against "/desk" before reading
  // it; the mock cuts that off again.
  const marksOf = new Map<string, readonly ReturnType<typeof mark>[]>(Object.entries(files));
  vi.mocked(readFileContents).mockImplementation(async (file) => ({
    marks: marksOf.get(file.slice("/desk/".length)) ?? [],
  }));
  const view = new ScriptedView({} as never);
  const input = { command: 'node replace_text.cjs v1.docx a.json v2.docx --track "Halloran & Pike"' };
  // Marks at 0 and 2 seconds count as the command's although it ran from 0.1 to 2.9: the clock
  // text drops milliseconds, so both bounds are whole seconds and inclusive.
  const time = { start: START + 100, end: START + 2900 };
  view.message("assistant", [
    { type: "tool", tool: "bash", callID: "c", state: { status: "completed", input, time } },
  ]);
  // "John Pike" falls within the time but not in the command's words; the mark at 60 seconds has
  // the right name but comes too late. Without marks, plain.docx gets no entry, and list.xlsx is
  // passed over by its extension.
  expect(await findMarked(view, [...marksOf.keys(), "list.xlsx"], "/desk")).toEqual([
    { file: "ours.docx", code: "FILE_CHANGES", others: [] },
    { file: "meanwhile.docx", code: "FILE_CHANGES", others: ["John Pike"] },
    { file: "later.docx", code: "FILE_CHANGES", others: ["Halloran & Pike"] },
  ]);
});

it("lets the model say of comments, changes and notes apart whether a mail's recipients are to have them", async () => {
  dataFolderForTest();
  vi.mocked(readFileContents).mockImplementation(async (file) =>
    file.endsWith(".pptx")
      ? { slidesWithNotes: 9 }
      : { marks: [mark("Lena Fischer", 0), { ...mark("Jonas Weber", 0), isComment: true }] },
  );
  // Says yes to the changes only if the mail speaks of "marked", and to the notes only if it
  // greets Priya. The comment by Jonas Weber never gets a yes, so FILE_COMMENTS must stay out of
  // every card.
  const askYesOrNo = async (_id: string, { texts, statements }: YesOrNoQuestion) =>
    statements.map(
      (one) =>
        (/"paper.docx" has tracked changes by Lena Fischer\./.test(one) && /marked/.test(texts.mail ?? "")) ||
        (/"talk.pptx" has speaker notes\./.test(one) && /Dear Priya/.test(texts.mail ?? "")),
    );
  const { begin, draftsOf, later } = makeRunner({}, { askYesOrNo });
  const view = await begin("Send the paper and the talk");
  const attachments = ["/desk/paper.docx", "/desk/talk.pptx"].map((file) => ({ path: file }));
  const texts = ["Here they are.", "Here they are, with all changes marked.", "Dear Priya, here they are."];
  for (const [id, text] of texts.entries()) {
    const metadata = { to: "lf@uni.test", text, attachments };
    view.engineSays("permission.asked", { id: `per_${id}`, permission: "mail_send_mail", metadata });
    // Waiting for each card before the next request keeps the cards in the order of `texts`.
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(id + 1));
  }
  expect(draftsOf("permission.requested").map(({ payload }) => fieldsOf(payload).knownMarks)).toEqual([
    undefined,
    [{ file: "/desk/paper.docx", code: "FILE_CHANGES" }],
    [{ file: "/desk/talk.pptx", code: "FILE_NOTES" }],
  ]);
});
