import { expect, it, vi } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { HarmlessValues } from "./harmless-values.ts";

it("asks a model once what opens nothing, also after a restart, and again what opens something", async () => {
  dataFolderForTest();
  const ask = vi.fn<() => Promise<number[] | null>>(async () => []);
  const isAsked = async (model: string, values: string[]) => {
    ask.mockClear();
    const answer = await new HarmlessValues().judge(model, values, ask);
    expect(answer === "harmless").toBe(ask.mock.calls.length === 0);
    return ask.mock.calls.length === 1;
  };
  expect(await isAsked("large", ["a", "b"])).toBe(true);
  expect(await isAsked("large", ["b"])).toBe(false);
  expect(await isAsked("large", ["b", "c"])).toBe(true);
  expect(await isAsked("small", ["b"])).toBe(true);
  for (const answer of [[1], null]) {
    ask.mockResolvedValue(answer);
    expect([await isAsked("large", ["d"]), await isAsked("large", ["d"])]).toEqual([true, true]);
  }
  ask.mockResolvedValue([]);
  expect([await isAsked("large", []), await isAsked("large", [])]).toEqual([true, true]);
});
