/*
 * Checks that two saves started back to back go out in order, and that refusing the second leaves
 * the first in force.
 */
import { expect, test, vi } from "vitest";
import { ConversationSkills } from "./conversation-skills.ts";

const { client, showToast } = vi.hoisted(() => ({
  client: { getSessionSkills: vi.fn(), setSessionSkills: vi.fn() },
  showToast: vi.fn(),
}));
vi.mock("../../base/index.ts", async () => ({
  ...(await import("../../base/latest.ts")),
  client,
  showToast,
  groupSkillsForTree: () => [],
  t: (key: string) => key,
}));

const answerWith = (...effectiveIds: string[]) => ({
  ok: true,
  effectiveIds,
  skills: [{ id: "a" }, { id: "b" }],
});

test("quick clicks are saved in their order, with the skills that no row shows, and a refused one is taken back", async () => {
  // "rules" is in force but not among the listed skills, so a save that forgot it would show in
  // the calls below.
  client.getSessionSkills.mockResolvedValue(answerWith("rules"));
  const conversation = new ConversationSkills("one", () => undefined);
  await conversation.load();
  const skills = conversation.stored?.skills ?? [];
  client.setSessionSkills.mockResolvedValueOnce(answerWith("rules", "a"));
  client.setSessionSkills.mockResolvedValueOnce({ ok: false, error: "BUSY" });

  for (const skill of skills) conversation.setEnabled([skill], true);
  // Both show as ticked before either save was answered.
  expect(skills.map(conversation.isEnabled)).toEqual([true, true]);
  await expect.poll(() => showToast.mock.calls).toEqual([["toast.sessionSkillsBusy"]]);
  // The refused save leaves the stored answer of the first, "rules" and "a", so "b" is off again.
  expect(skills.map(conversation.isEnabled)).toEqual([true, false]);
  expect(client.setSessionSkills.mock.calls).toEqual([
    ["one", ["rules", "a"]],
    ["one", ["rules", "a", "b"]],
  ]);
});
