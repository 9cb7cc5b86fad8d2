import { expect } from "vitest";
import type { ModelRequest } from "../../../bench/gateway.ts";
import { untilQuiet } from "../../../bench/story.ts";
import { answer, begin, hold, send, sendAndAnswer } from "../exchanges.ts";
import { SLOW, type Walk } from "../walk.ts";

const SKILL = "tovix-docx";

async function isInstalled({ app }: Walk): Promise<boolean> {
  const listed = await app.client("listSkills");
  return listed.ok && listed.skills.some(({ id }) => id === SKILL);
}

const knowsSkill = ({ body }: ModelRequest): boolean =>
  body.messages.some(
    ({ role, content }) => role === "system" && String(content).includes(`${SKILL}/SKILL.md`),
  );

/**
 * Installs the skill, or removes it when it is there. Under a running turn that is refused. Just as a message is
 * sent it may go either way, but the turn is answered and the next one has what the list shows.
 */
export async function skillDuringTurn(walk: Walk): Promise<void> {
  const wasInstalled = await isInstalled(walk);
  const change = () => walk.app.client(wasInstalled ? "uninstallSkill" : "installSkill", SKILL);
  const { complete } = await hold(walk);
  expect(await change()).toEqual({ ok: false, error: "BUSY" });
  expect(await isInstalled(walk)).toBe(wasInstalled);
  complete();
  await untilQuiet(walk.app, walk.sessionId);

  const exchange = begin(walk);
  const answered = answer(walk, exchange);
  const early = walk.random() < 0.5 ? change() : null;
  const [, changed] = await Promise.all([send(walk, exchange.ask), early ?? change()]);
  await answered();
  if (!changed.ok) {
    expect(changed).toEqual({ ok: false, error: "BUSY" });
    await expect.poll(change, SLOW).toMatchObject({ ok: true });
  }
  expect([await isInstalled(walk), knowsSkill(await sendAndAnswer(walk))]).toEqual([
    !wasInstalled,
    !wasInstalled,
  ]);
}
