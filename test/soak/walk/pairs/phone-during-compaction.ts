/*
 * Sends a phone's command twice while a summary is being made, and checks that it runs once, after
 * the summary. The held turn ends nearly full, which starts the compaction; the held summary then
 * keeps the command waiting until the queue, the page and the phone have been checked. Only then
 * is the summary let go and the answer awaited.
 */
import { expect } from "vitest";
import { channelMessages } from "../../../bench/story.ts";
import { answer, begin, hold, untilWaiting } from "../exchanges.ts";
import { NEARLY_FULL } from "../summaries.ts";
import { moveToNewConversation, SLOW, type Walk } from "../walk.ts";

async function pairPhone({ app, service }: Walk) {
  const phone = service.relay.addPhone("phone");
  expect(await app.client("mobilePairingApprove", phone.grantId)).toMatchObject({ ok: true });
  await expect.poll(phone.isConnected, SLOW).toBe(true);
  return phone;
}

/** The command, sent twice, waits for the summary and runs once on it, and the phone is told each step. */
export async function phoneDuringCompaction(walk: Walk): Promise<void> {
  // The session id is left out here, because the move to a new conversation changes it on `walk`.
  const { app, summaries, service } = walk;
  if (!walk.mayCompact) await moveToNewConversation(walk);
  walk.mayCompact = false;
  const { complete } = await hold(walk, NEARLY_FULL);
  const phone = await pairPhone(walk);
  const asked = summaries.count;
  // Held before `complete`, since a summary takes its wait at the moment it is asked for.
  const finishSummary = summaries.holdNext();
  complete();
  await expect.poll(() => summaries.count, SLOW).toBe(asked + 1);

  const exchange = begin(walk);
  const answered = answer(walk, exchange);
  const command = { type: "command", commandId: exchange.ask, text: exchange.ask };
  const admissions = () =>
    service.relay.received("command.admitted").filter(({ commandId }) => commandId === exchange.ask);
  phone.send(command);
  phone.send(command);
  await expect.poll(admissions, SLOW).toMatchObject([{ state: "admitted" }, { state: "admitted" }]);
  // Two admissions but one waiting entry: both sendings carry the same `commandId`.
  await untilWaiting(walk, 1);
  await app.page.getByText(exchange.ask, { exact: true }).waitFor();

  finishSummary();
  expect(JSON.stringify((await answered()).body.messages)).toContain("Notes: ");
  expect(await app.client("exportMemory", walk.sessionId)).toMatchObject({
    memory: { sessionSummary: { compactionCount: 1, compactionFailureCount: 0 } },
  });
  const lastEnd = () => service.relay.received("turn.ended").at(-1);
  const { turnId } = (await channelMessages(app, walk.sessionId)).at(-1) ?? {};
  await expect.poll(lastEnd, SLOW).toMatchObject({ status: "completed", turnId });
  await app.client("mobilePairingRevoke", { grantId: phone.grantId });
}
