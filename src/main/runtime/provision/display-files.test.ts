/*
 * Checks how the page's own list is laid over the stored files, and what is shown without one.
 */
import { expect, test } from "vitest";
import { mergeDisplayFileMetadata } from "./display-files.ts";

const staged = {
  id: "1",
  name: "a.png",
  path: "/staged/a.png",
  size: 5,
  thumbnail: "data:x",
  content: "secret",
};
const other = { id: "2", name: "b.txt", path: "/staged/b.txt", size: 7 };

test("files are shown as the page named them, with what only their files know", () => {
  // The size 0 wins over 5, whereas an empty path gives way to the stored one.
  const shown = [{ id: "1", name: "Portrait", path: "", size: 0 }, null];
  expect(mergeDisplayFileMetadata([staged, other], shown)).toEqual([
    { id: "1", name: "Portrait", path: "/staged/a.png", size: 0, thumbnail: "data:x" },
  ]);
  // An empty list is still a list, so nothing is shown.
  expect(mergeDisplayFileMetadata([staged], [])).toEqual([]);
});

test("without a list every file is shown, and none with its content", () => {
  const { content: _left, ...metadata } = staged;
  expect(mergeDisplayFileMetadata([staged, null, other])).toEqual([metadata, { ...other, thumbnail: null }]);
});
