/*
 * Checks which texts withScriptsJoined puts together and which it leaves as cells of their own.
 * Each case lists rows of cells, which drawn lays out as placed texts with edges and heights. The
 * test then compares just the texts that come back, in their order.
 */
import { expect, test } from "vitest";
import { type WrittenText, withScriptsJoined } from "./script-changes.ts";

/**
 * Also the width of a Chinese letter; others take half. Changes up to 1 apart thus count as one
 * place, and ROOM stays under the 3 that still pass for cells that touch.
 */
const SIZE = 10;
/** Between the cells of a spreadsheet, and between a Chinese letter and a figure. */
const ROOM = 2;

/** A cell names where it begins, or where it ends with a minus. What stands behind "|" is drawn in another script. */
type Cell = readonly [place: number, text: string];

function drawn(rows: readonly (readonly Cell[])[]): WrittenText[] {
  const widthOf = (text: string) =>
    [...text].reduce((sum, letter) => sum + (/\p{sc=Han}/u.test(letter) ? SIZE : SIZE / 2), 0);
  return rows.flatMap((cells, row) =>
    cells.flatMap(([place, cell]) => {
      const parts = cell.split("|");
      const width = parts.reduce((sum, part) => sum + widthOf(part) + ROOM, -ROOM);
      // A minus gives the right edge, so the width comes off: "20|公斤" at -100 is 10 + 2 + 20 wide
      // and begins at 68. ROOM comes off too, because the first part adds it again.
      let end = (place < 0 ? -place - width : place) - ROOM;
      return parts.map((text, index) => {
        const left = end + ROOM;
        end = left + widthOf(text);
        const line = { y: 15 * row, lastY: 15 * row, lineCount: 1, fontSize: SIZE };
        return { text, left, right: end, start: left, end, ...line, changesScript: index > 0 };
      });
    }),
  );
}

// In the third case, all changes stand at 50, but the whole texts begin at 43, 38 and 38 and end
// at 70, 80 and 70, and their middles differ by up to 5. Nothing lines up, so the three changes
// are enough to part them.
test.each<[what: string, rows: readonly (readonly Cell[])[], read: string[]]>([
  [
    "a number stands apart from the name behind it, where the head of the names begins above them",
    [
      [
        [0, "序号"],
        [50, "名称"],
      ],
      [[43, "1|粉笔"]],
      [[43, "2|黑板擦"]],
    ],
    ["序号", "名称", "1", "粉笔", "2", "黑板擦"],
  ],
  [
    "a number keeps its unit at the right edge of a column",
    [
      [
        [0, "品名"],
        [-100, "数量"],
      ],
      [
        [0, "粉笔"],
        [-100, "20|公斤"],
      ],
      [
        [0, "胶水"],
        [-100, "6|公斤"],
      ],
    ],
    ["品名", "数量", "粉笔", "20公斤", "胶水", "6公斤"],
  ],
  [
    "without a head, numbers of one column end below each other before names that begin so",
    [[[43, "9|粉笔"]], [[38, "10|黑板擦"]], [[38, "11|胶水"]]],
    ["9", "粉笔", "10", "黑板擦", "11", "胶水"],
  ],
  [
    "a unit has a column of its own below a head that is centred there",
    [
      [
        [20, "品名"],
        [75, "数量"],
        [125, "单位"],
      ],
      [
        [0, "粉笔"],
        [98, "20|盒"],
      ],
      [
        [0, "胶水"],
        [103, "6|瓶"],
      ],
    ],
    ["品名", "数量", "单位", "粉笔", "20", "盒", "胶水", "6", "瓶"],
  ],
  [
    "a number keeps its unit beside an empty column, whose head begins right behind it",
    [
      [
        [0, "品名"],
        [60, "数量"],
        [122, "备注"],
      ],
      [
        [0, "粉笔"],
        [-120, "20|盒"],
      ],
      [
        [0, "胶水"],
        [-120, "6|瓶"],
      ],
    ],
    ["品名", "数量", "备注", "粉笔", "20盒", "胶水", "6瓶"],
  ],
  [
    "running text is whole, also below two texts that stand side by side",
    [
      [
        [0, "简历"],
        [90, "共|2|页"],
      ],
      [[0, "2019|年毕业于师范大学"]],
      [[0, "2021|年起在实验小学任教"]],
      [[0, "2024|年起任教研组长"]],
    ],
    ["简历", "共2页", "2019年毕业于师范大学", "2021年起在实验小学任教", "2024年起任教研组长"],
  ],
])("%s", (_, rows, read) => {
  expect(withScriptsJoined(drawn(rows)).map(({ text }) => text)).toEqual(read);
});
