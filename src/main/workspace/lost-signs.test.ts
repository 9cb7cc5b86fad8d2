/*
 * Gives sets of files to one shared `told` and checks its answer: empty for intact texts,
 * otherwise a single line naming the spoilt ones.
 */
import { expect, test } from "vitest";
import { tellingCommands } from "./folder-fixture.ts";

test("the model is told at once which texts of its command have control characters in place of signs", async () => {
  const told = await tellingCommands();
  // U+0085 passes where it ends the lines itself, but not right before a `\n`, as in b.csv below.
  const whole = {
    "right.txt": "“Not the Bible again” – €5\n",
    "windows.txt": Buffer.from("Moyo\x92s tree \x96 \x805\r\n", "latin1"),
    "old.txt": "One line\u0085and another\u0085",
  };
  expect(await told(whole)).toBe("");
  const wrong = await told({ "a.md": "Moyo\u0092s tree\n", "b.csv": "Note\nwait\u0085\n" });
  expect(wrong).toMatch(/^\[Tovix: in "(?:a\.md", "b\.csv|b\.csv", "a\.md)", invisible .*`iconv -f [^\n]*$/);
  expect(await told({ "b.csv": "Note\nwait…\n" })).toBe("");
  expect(await told({ "b.csv": "Note\n\u009618\n" })).toContain('in "b.csv", invisible');
});
