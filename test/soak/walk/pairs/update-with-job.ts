import { expect, vi } from "vitest";
import { createHeldJob } from "../../../bench/held-job.ts";
import { modelWords } from "../../../bench/story.ts";
import { compare } from "../compare.ts";
import { sendAndAnswer } from "../exchanges.ts";
import { moveToNewConversation, restart, SLOW, type Walk } from "../walk.ts";

/**
 * A build that is no package is updated by its user, who quits it and starts the new version. The job goes on
 * meanwhile, and its true end wakes the conversation once.
 */
export async function updateWithJob(walk: Walk): Promise<void> {
  const { gateway, versions, sessionId } = walk;
  const job = createHeldJob(walk.workspace, `job-${versions.installed}`);
  await expect
    .poll(() => walk.app.client("setSessionPermission", sessionId, "full"), SLOW)
    .toMatchObject({ ok: true });
  gateway.reply(job.start);
  await sendAndAnswer(walk);

  versions.offered += 1;
  await expect.poll(() => walk.app.client("checkForUpdates"), SLOW).toMatchObject({ hasUpdate: true });
  await walk.app.page.locator("#updatePillBtn").click();
  await walk.app.page.locator("#updatePopoverDesc").getByText("is updated through git").waitFor();
  expect(await walk.app.client("installUpdate")).toMatchObject({ error: { code: "UPDATE_NOT_DOWNLOADED" } });

  const word = walk.word("answer");
  const asked = gateway.turns().length;
  gateway.reply(`${word}.`);
  const exitCode = walk.random() < 0.5 ? 0 : 3;
  const endsMeanwhile = walk.random() < 0.5;
  versions.installed += 1;
  await restart(walk, "stop", () => endsMeanwhile && job.end(exitCode));
  if (!endsMeanwhile) job.end(exitCode);
  const wake = await vi.waitUntil(() => gateway.turns()[asked], SLOW);
  expect(wake.userText).toContain(`terminal state: ${exitCode ? "failed" : "succeeded"}.`);
  expect(modelWords(wake)).toEqual(expect.arrayContaining(walk.exchanges.at(-1)?.known ?? []));
  walk.exchanges.push({ said: [], end: `completed ${word}`, known: [word], perhaps: [] });
  await compare(walk);
  expect([job.runs(), gateway.turns().length - asked]).toEqual([1, 1]);
  expect(await walk.app.client("checkForUpdates")).toMatchObject({ hasUpdate: false });
  // A new version gives the model only the latest messages of a conversation, and the walk expects all.
  await moveToNewConversation(walk);
}
