/*
 * Drives the title observer with a fake session store and a fake model, and looks at what the
 * model is asked and whether the session gets a name. Events go in through observe; the question
 * and the naming follow asynchronously, so the tests poll or wait before they check.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import type { Attachment } from "../../shared/records/index.ts";
import type { RuntimeEvent } from "../../shared/runtime-events/index.ts";
import { folderForTest } from "../../shared/testing/folders.ts";
import type { ModelAnswer, ModelQuestion } from "../models/index.ts";
import { createTitleObserver } from "./titles.ts";

const ANSWERING = [{ type: "assistant.delta" }] as unknown as readonly RuntimeEvent[];

/**
 * A non-empty given stands for a session that already has a title.
 */
function scene(content: string, answer: ModelAnswer, given = "", file: Attachment = { name: "lease.pdf" }) {
  const nameUnnamed = vi.fn();
  const ask = vi.fn(async (_sessionId: string, _question: ModelQuestion) => answer);
  const getFirstUserMessage = () => ({ id: "m", role: "user", content, files: [file] }) as const;
  const observe = createTitleObserver({
    sessions: { givenTitle: () => given, getFirstUserMessage, nameUnnamed },
    ask,
  });
  return { observe, ask, nameUnnamed };
}

it("asks once, with the ends of what the user wrote and the names of the files", async () => {
  // About 108,000 characters, far above the 2,500 allowed below, so the question must leave out
  // the middle and still keep both ends.
  const pasted = `Shorten this: ${"lorem ipsum ".repeat(9000)}Until Friday!`;
  const { observe, ask, nameUnnamed } = scene(pasted, {
    ok: true,
    texts: ['```\n{"title":" A lease "}\n```'],
  });
  observe("s", [{ type: "turn.accepted" }] as unknown as readonly RuntimeEvent[]);
  expect(ask).not.toHaveBeenCalled();
  // The second event must not lead to a second question; more, further down, holds any surplus
  // calls and has to be empty.
  for (const _ of [1, 2]) observe("s", ANSWERING);
  await expect.poll(() => nameUnnamed.mock.calls).toEqual([["s", "A lease"]]);
  const [[, { user }] = ["", { user: "" }], ...more] = ask.mock.calls;
  expect(user).toMatch(/^Shorten this: [\s\S]*Until Friday!\n\nAttached: lease\.pdf$/);
  expect([user.length < 2500, more]).toEqual([true, []]);
});

it("asks with the pasted text where the user wrote nothing else", async () => {
  const path = join(folderForTest(), "pasted-text-1.md");
  writeFileSync(path, "My life story");
  // The message itself is empty, so the words can only come from the file at path. The failed
  // answer doesn't matter, as only the question is checked.
  const { observe, ask } = scene("", { ok: false, error: "" }, "", { name: "pasted-text-1.md", path });
  observe("s", ANSWERING);
  await expect.poll(() => ask.mock.calls[0]?.[1].user).toMatch(/^My life story\n/);
});

// The third answer holds valid JSON, but its title is just the placeholder of the requested form.
it.each<[string, ModelAnswer, string]>([
  ["refuses", { ok: false, error: "MODEL_PROBE_TIMEOUT" }, ""],
  ["carries the request out", { ok: true, texts: ["Here is your letter: …"] }, ""],
  ["only repeats the form", { ok: true, texts: ["A letter", 'JSON only: {"title":"…"}'] }, ""],
  ["would name one that has a name", { ok: true, texts: ['{"title":"Other"}'] }, "Taxes"],
])("leaves the conversation alone when the model %s", async (_, answer, given) => {
  const { observe, ask, nameUnnamed } = scene("Write a letter", answer, given);
  observe("s", ANSWERING);
  // Waits for the answers first, as the check for no naming would otherwise pass before the model
  // had replied. With no question asked, the list is empty and the wait ends at once.
  await Promise.allSettled(ask.mock.results.map(({ value }) => value));
  expect(nameUnnamed).not.toHaveBeenCalled();
});
