import { expect, test, vi } from "vitest";
import { fileErrorMessage, getDateLocale, registerTexts, t, tModel } from "./index.ts";

const noTexts = async () => ({ default: {} });
registerTexts({
  en: { "test.count": "{count} of {total}", "test.task": "“{words}”", "model.fast.label": "Fast" },
  "zh-CN": noTexts,
  ar: noTexts,
});

test("placeholders are filled with what was given and stay where nothing was", () => {
  expect(t("test.count", { count: 0 })).toBe("0 of {total}");
  expect(t("test.count")).toBe("{count} of {total}");
  expect([t("test.missing"), t("constructor")]).toEqual(["test.missing", "constructor"]);
});

test("the quotation marks around an Arabic name stand as the sentence runs", () => {
  const task = t("test.task", { words: "عرض" });
  expect(t("test.count", { count: task })).toBe("“\u2068عرض\u2069” of {total}");
});

test("what has no text of ours keeps its own name", () => {
  expect([tModel({ id: "fast", label: "f" }), tModel({ id: "other", label: "Other" })]).toEqual([
    "Fast",
    "Other",
  ]);
});

test("failures are told by their code, with the file where there is one", () => {
  expect(fileErrorMessage("FILE_NOT_FOUND", "a.zip")).toBe("a.zip: The file is no longer there.");
  expect(fileErrorMessage("ODD")).toContain("ODD");
});

test.each([
  ["en-GB", "4 Jan 2027"],
  ["de-DE", "4 Jan 2027"],
  ["en-US", "Jan 4, 2027"],
])("a date is written as people do where %s is spoken", (language, written) => {
  vi.stubGlobal("navigator", { language });
  expect(new Date(2027, 0, 4).toLocaleDateString(getDateLocale(), { dateStyle: "medium" })).toBe(written);
});
