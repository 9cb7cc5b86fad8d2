/*
 * Sixty usual places and one title compete for 20 slots: the title at index 47 must win one by its
 * distance, and the other 61 - 20 = 41 only get counted.
 */
import { expect, test } from "vitest";
import { placesToCheck } from "./changed-places.ts";

test("of many places of a phrase, those that read otherwise are shown with the first ones", () => {
  const usual = Array.from({ length: 60 }, (_, day) => `on day ${day} the [dose] was given`);
  const title = "Li X. Is a high [dose] safe? Lancet";
  const places = usual.toSpliced(47, 0, title);
  const { changedIn, morePlaces } = placesToCheck(new Map([["dose", places]]));
  expect(changedIn.dose).toHaveLength(20);
  expect(changedIn.dose).toEqual(expect.arrayContaining([usual[0], title]));
  expect(morePlaces).toBe(41);
});
