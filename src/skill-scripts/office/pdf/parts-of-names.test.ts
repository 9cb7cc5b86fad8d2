/*
 * Checks what a file's name, or a text, still tells of names and numbers that are to be black, in
 * Latin, Arabic and Chinese writing.
 */
import { expect, test } from "vitest";
import { longerWordsIn, partsIn, toldByName } from "./parts-of-names.ts";

test.each([
  ["Ruling on Lee, black.pdf", "Ann Lee", "Lee"],
  ["Resolución_García_tachada.pdf", "GARCIA", "García"],
  ["حكم سلـوي حدّاد.pdf", "سلوى حداد", "سلـوي حدّاد"],
  ["张王鑫判决书.pdf", "王鑫", "王鑫"],
  ["Call +49 761-554321.pdf", "+49 761 55 43 21", "+49 761-554321"],
  ["Leeds 2026.pdf", "Lee", undefined],
  ["Offer 21200.pdf", "1200", undefined],
])("the name %s of a copy without %s tells %s", (name, phrase, words) => {
  expect(/black: "(.*)"\./.exec(toldByName(name, [phrase]).fileName ?? "")?.[1]).toBe(words);
});

// "LEE" counts for "Lee", since case is ignored, but "Leeds" doesn't, as a letter follows. "Annas"
// holds "Anna" and is named apart, while "annual" holds no part of a name.
test("a part of a name is counted in each of its writings, and what holds it in a longer word is named apart", () => {
  const text = "احمد غادر، وقال لأحمد: خليفه هنا. Annas Auto, the annual fee, LEE and Leeds, A. L., Mr Li";
  const phrases = ["أحمد خليفة", "Anna Lee", "Wei Li"];
  expect(partsIn(text, phrases)).toEqual({ أحمد: 1, خليفة: 1, Lee: 1, Li: 1 });
  expect(longerWordsIn([text], phrases)).toEqual(["لأحمد", "Annas", "Leeds", "A. L"]);
  // Recognised signs stand apart.
  expect(longerWordsIn(["欧阳女士来电\n老 周 走 了，四 周 安静"], ["欧阳明月", "周建国"])).toEqual([
    "欧阳女士来",
    "老周走了",
    "四周安静",
  ]);
});
