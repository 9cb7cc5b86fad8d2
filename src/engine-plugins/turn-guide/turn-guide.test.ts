/*
 * Takes messages through the three hooks in turn: one stores them, two build the request. The
 * guides are kept by session between the steps, so the order of the prompts decides what a later
 * request gets.
 */
import { expect, test } from "vitest";
import { TurnGuidePlugin } from "./index.ts";

test("a request has the guide of its conversation's latest prompt, whole and once, and no stored message has it", async () => {
  const hooks = await TurnGuidePlugin({} as never);
  /** The message as the engine stores it. */
  async function store(sessionID: string, system?: string) {
    const info = { role: "user", sessionID, system };
    await hooks["chat.message"]?.({ sessionID }, { message: info, parts: [] } as never);
    return info;
  }
  /** The system text of a request with that message as the latest. */
  async function request(stored: Awaited<ReturnType<typeof store>>, persona = "You are.") {
    // A copy, since the hook writes the mark into the message it is given.
    const info = { ...stored };
    await hooks["experimental.chat.messages.transform"]?.({}, { messages: [{ info, parts: [] }] } as never);
    const system = [[persona, info.system].filter(Boolean).join("\n")];
    await hooks["experimental.chat.system.transform"]?.(info as never, { system });
    return system;
  }

  const scratchFolderIn = ([text = ""]: string[]) => /`(\.tovix-work\/\w+\/)`/.exec(text)?.[1];
  const withoutRule = (system: string[]) =>
    system.map((text) => text.split("\n\nThis conversation's scratch")[0]);

  // `$&` and `$1` would be expanded if the guide were put in as a replacement string.
  const first = await store("ses_1", "Costs $& and $1.");
  const other = await store("ses_2", "Be kind.");
  const mark = first.system ?? "";
  expect(mark).not.toContain("Costs");
  // The second text holds the mark twice, and only the last one gives way to the guide.
  const [one, another] = [await request(first), await request(other, `A skill quotes ${mark}`)];
  expect(withoutRule(one)).toEqual(["You are.\nCosts $& and $1."]);
  expect(withoutRule(another)).toEqual([`A skill quotes ${mark}\nBe kind.`]);
  expect(scratchFolderIn(one)).not.toBe(scratchFolderIn(another));

  await store("ses_1", "Be brief.");
  // Has no system text of its own, so the session's latest guide, "Be brief.", is used.
  const next = await request(await store("ses_1"));
  expect(withoutRule(next)).toEqual(["You are.\nBe brief."]);
  expect(scratchFolderIn(next)).toBe(scratchFolderIn(one));
  // Without a guide no mark is set, and so no scratch rule is added either.
  expect(await request(await store("ses_of_a_sub_agent"))).toEqual(["You are."]);
});
