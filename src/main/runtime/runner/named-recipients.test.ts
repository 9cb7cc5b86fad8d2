/*
 * Feeds readOfAddresses a stubbed session of three user messages and one failed call, and checks
 * only the joined words that count as the user's.
 */
import { expect, it } from "vitest";
import { buildTaskPrompt } from "../../../shared/conversation/index.ts";
import { addLayersToEngineText, SECOND_PASS } from "../../engine-text/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { toldInWords } from "./added-messages.ts";
import { readOfAddresses } from "./named-recipients.ts";

it("tells of a reminder only what the user is reminded of: the words around it would seem to leave somebody out", async () => {
  const prompt = "Write to everybody but Wendy";
  const text = buildTaskPrompt({ title: "Newsletter", prompt, reminds: true, dueAt: "2027-01-04 09:00" });
  // The application's own notices would push out what the user has said.
  const own = addLayersToEngineText("Check the files once more", { executionConstraints: SECOND_PASS });
  const said = [text, own, "Send it now"].map((one) => ({
    info: { role: "user" },
    parts: [{ type: "text", text: one }],
  }));
  // The call has neither input nor output, so its error is the only place from which
  // wordsAnsweredIn can take these words.
  const error = toldInWords('Only "Li", please');
  const refused = {
    info: { role: "assistant" },
    parts: [{ type: "tool", tool: "mail_send_mail", state: { error } }],
  };
  const view: unknown = { messages: async () => ({ data: [...said, refused] }) };
  const { writtenBefore } = await readOfAddresses(view as EngineSessionView, ["li@example.test"]);
  // The address stands nowhere, so the search goes on to the end. The application's own text
  // yields "" and is filtered out before joining.
  expect(writtenBefore).toBe(`${prompt}\nSend it now\nOnly "Li", please`);
});
