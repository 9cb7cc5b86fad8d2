import { expect } from "vitest";
import { channelMessages } from "../../../bench/story.ts";
import { answer, begin, hold, untilWaiting } from "../exchanges.ts";
import { NEARLY_FULL } from "../summaries.ts";
import { moveToNewConversation, SLOW, signIn, signOut, type Walk } from "../walk.ts";

async function pairPhone({ app, service }: Walk) {
  const phone = service.relay.addPhone("phone");
  expect(await app.client("mobilePairingApprove", phone.grantId)).toMatchObject({ ok: true });
  await expect.poll(phone.isConnected, SLOW).toBe(true);
  return phone;
}

async function compactionsOf({ app, sessionId }: Walk) {
  const exported = await app.client("exportMemory", sessionId);
  const summary = exported.ok ? exported.memory.sessionSummary : null;
  return {
    done: Number(summary?.compactionCount ?? 0),
    failed: Number(summary?.compactionFailureCount ?? 0),
  };
}

/** The command, sent twice, waits for the summary and runs once on it, and the phone is told each step. */
export async function phoneDuringCompaction(walk: Walk): Promise<void> {
  const { app, summaries, service } = walk;
  // A conversation is compacted once in twenty minutes, and a long one without being full.
  const before = await compactionsOf(walk);
  if (before.done + before.failed > 0 || walk.exchanges.length > 12) await moveToNewConversation(walk);
  const { complete } = await hold(walk, NEARLY_FULL);
  await signIn(walk);
  const phone = await pairPhone(walk);
  const asked = summaries.count;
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
  await untilWaiting(walk, 1);
  await app.page.getByText(exchange.ask, { exact: true }).waitFor();

  finishSummary();
  expect(JSON.stringify((await answered()).body.messages)).toContain("Notes: ");
  expect(await compactionsOf(walk)).toEqual({ done: 1, failed: 0 });
  const lastEnd = () => service.relay.received("turn.ended").at(-1);
  const { turnId } = (await channelMessages(app, walk.sessionId)).at(-1) ?? {};
  await expect.poll(lastEnd, SLOW).toMatchObject({ status: "completed", turnId });
  await app.client("mobilePairingRevoke", { grantId: phone.grantId });
  await signOut(walk);
}
