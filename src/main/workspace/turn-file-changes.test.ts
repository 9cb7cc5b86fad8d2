import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import type { FileDiff } from "../../shared/channels/index.ts";
import { folderForTest } from "../../shared/testing/folders.ts";
import { TurnFileChanges } from "./index.ts";

/** "Grüße" as older programs store it: no valid UTF-8. */
const LATIN1 = Buffer.from("Gr\xfc\xdfe\n", "latin1");

let folder: string;
let changes: TurnFileChanges;
let pushed: FileDiff[];
let calls = 0;
const anywhere = { resolvePath: (filePath: string) => path.resolve(folder, filePath) };

beforeEach(() => {
  folder = folderForTest();
  pushed = [];
  changes = start();
});

const start = () =>
  new TurnFileChanges({ workspaceFolder: () => folder, push: (change) => pushed.push(change) });

const at = (name: string) => path.join(folder, name);
const read = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), "utf8") : null);
const put = (name: string, content: string | Buffer) => writeFileSync(at(name), content);

/** What a tool call of the agent looks like from here. */
function write(turnId: string | null, name: string, content: string, input: object = { filePath: at(name) }) {
  const toolId = `tool-${++calls}`;
  changes.captureBeforeSnapshot("s1", toolId, "Write", input);
  put(name, content);
  changes.emitDiffForTool("s1", toolId, turnId);
}

describe("recording", () => {
  it("keeps one change for each turn and file: the latest diff, the earliest content", () => {
    put("a.md", "one\ntwo\n");
    write("t1", "a.md", "one\n2\n");
    write("t1", "a.md", "one\n3\n", { file_path: "a.md" });
    write("t1", "new.txt", "x\n");
    write("t1", "new.txt", "x\ny\n");
    write(null, "other.txt", "z");

    expect(changes.getDiffsForTurn("s1", "t1")).toMatchObject([
      {
        filePath: at("a.md"),
        status: "modified",
        originalContent: "one\ntwo\n",
        stats: { adds: 1, dels: 1 },
        diff: [
          { type: "ctx", content: "one" },
          { type: "del", content: "2" },
          { type: "add", content: "3" },
          { type: "ctx", content: "" },
        ],
      },
      { fileName: "new.txt", status: "added", originalContent: null },
    ]);
    expect(pushed).toHaveLength(5);
    expect(pushed.at(-1)).toMatchObject({ sessionId: "s1", turnId: "_orphan" });
  });

  it("leaves out what is no change, no text, or could not be read before", () => {
    put("same.txt", "same");
    write("t1", "same.txt", "same");
    write("t1", "report.pdf", "new");
    mkdirSync(at("locked.txt"));
    changes.captureBeforeSnapshot("s1", "tool", "edit", { filePath: at("locked.txt") });
    rmSync(at("locked.txt"), { recursive: true });
    put("locked.txt", "content");
    changes.emitDiffForTool("s1", "tool", "t1");
    expect(changes.getDiffsForTurn("s1", "t1")).toEqual([]);
  });

  it("keeps what it read first when a call is reported again after its writing", () => {
    put("a.txt", "old");
    changes.captureBeforeSnapshot("s1", "tool", "edit", { filePath: at("a.txt") });
    put("a.txt", "new");
    changes.captureBeforeSnapshot("s1", "tool", "edit", { filePath: at("a.txt") });
    changes.emitDiffForTool("s1", "tool", "t1");
    expect(changes.findDiffEntry("s1", "a.txt")?.originalContent).toBe("old");
  });

  it("bounds the comparison of long files", () => {
    const lines = (count: number, word: (line: number) => string) =>
      Array.from({ length: count }, (_, line) => word(line)).join("\n");
    put(
      "a.csv",
      lines(5000, (line) => `${(line * 7919) % 13}`),
    );
    write(
      "t1",
      "a.csv",
      lines(5000, (line) => `${(line * 104729) % 17}`),
    );
    const { diff = [], stats } = changes.findDiffEntry("s1", at("a.csv")) ?? {};
    expect(diff.filter(({ type }) => type !== "add")).toHaveLength(5000);
    expect(diff.filter(({ type }) => type !== "del")).toHaveLength(5000);
    expect(stats?.adds).toBeGreaterThan(0);

    write("t2", "a.csv", lines(6000, String));
    expect(changes.findDiffEntry("s1", at("a.csv"))).toMatchObject({
      diff: [{ type: "ctx", content: "[File modified, 6000 lines total]" }],
      stats: { adds: 0, dels: 0 },
    });
  });
});

describe("taking back", () => {
  it("rejects the latest turn of a file first, byte for byte", () => {
    put("a.txt", LATIN1);
    write("t1", "a.txt", "first");
    write("t2", "a.txt", "second");
    changes.rejectChange("s1", at("a.txt"), anywhere);
    expect(read("a.txt")).toBe("first");
    changes.rejectChange("s1", "a.txt", anywhere);
    expect(readFileSync(at("a.txt"))).toEqual(LATIN1);
    expect(() => changes.rejectChange("s1", at("a.txt"), anywhere)).toThrow("NO_DIFF_RECORD");
  });

  it("keeps an accepted change for the turn's record and its revert, but not for a reject", () => {
    put("a.txt", "old");
    write("t1", "a.txt", "new");
    expect(changes.removeAcceptedDiff("s1", at("a.txt"))).toBe(true);
    expect(changes.removeAcceptedDiff("s1", at("a.txt"))).toBe(false);
    expect(() => changes.rejectChange("s1", at("a.txt"), anywhere)).toThrow("NO_DIFF_RECORD");
    expect(changes.getDiffsForTurn("s1", "t1")).toHaveLength(1);
    expect(changes.revertTurnChanges("s1", "t1", anywhere)).toEqual([{ filePath: at("a.txt"), ok: true }]);
    expect(read("a.txt")).toBe("old");
  });

  it("never writes over what somebody else wrote since", () => {
    put("a.txt", "old");
    write("t1", "a.txt", "new");
    write("t1", "b.txt", "new");
    put("a.txt", "edited by hand");
    const refused = { filePath: at("a.txt"), ok: false, error: "FILE_CHANGED_SINCE" };
    expect(() => changes.rejectChange("s1", at("a.txt"), anywhere)).toThrow("FILE_CHANGED_SINCE");
    expect(changes.revertTurnChanges("s1", "t1", anywhere)).toEqual([
      refused,
      { filePath: at("b.txt"), ok: true },
    ]);
    expect([read("a.txt"), read("b.txt")]).toEqual(["edited by hand", null]);

    put("b.txt", "mine now");
    expect(changes.undoRevertTurn("s1", "t1", anywhere)).toMatchObject({ ok: false });
    expect(read("b.txt")).toBe("mine now");
  });

  it("undoes a revert once, and keeps what could not be written for another try", () => {
    put("a.txt", "old");
    write("t1", "a.txt", "new");
    write("t1", "b.txt", "new");
    changes.revertTurnChanges("s1", "t1", anywhere);
    const onlyB = {
      resolvePath: (filePath: string) => (filePath.endsWith("b.txt") ? filePath : null),
    };
    expect(changes.undoRevertTurn("s1", "t1", onlyB)).toEqual({
      ok: false,
      results: [
        { filePath: at("a.txt"), ok: false, error: "PATH_OUTSIDE_PROJECT" },
        { filePath: at("b.txt"), ok: true },
      ],
    });
    expect(changes.undoRevertTurn("s1", "t1", anywhere)).toMatchObject({ ok: true });
    expect([read("a.txt"), read("b.txt")]).toEqual(["new", "new"]);
    expect(changes.undoRevertTurn("s1", "t1", anywhere)).toMatchObject({ error: "NOTHING_TO_UNDO" });

    expect(changes.revertTurnChanges("s1", "t1", anywhere)).toMatchObject([{ ok: true }, { ok: true }]);
    expect([read("a.txt"), read("b.txt")]).toEqual(["old", null]);
  });

  it("takes a turn from before a restart back by its record, where that holds the whole file", () => {
    const long = "line\n".repeat(5001);
    const before = {
      "a.txt": "one\ntwo\n",
      "latin1.txt": LATIN1,
      "marked.txt": "\uFEFFold",
      "long.txt": long,
      "edited.txt": "old",
    };
    for (const [name, content] of Object.entries(before)) {
      put(name, content);
      write("t1", name, "one\n2\n");
    }
    write("t1", "a.txt", "one\n2\nthree");
    write("t1", "new.txt", "");
    put("edited.txt", "edited by hand");
    const record = changes.getDiffsForTurn("s1", "t1");

    changes = start();
    const options = { ...anywhere, recorded: () => record };
    const results = changes.revertTurnChanges("s1", "t1", options);
    expect(results.map(({ filePath, error }) => [path.basename(filePath), error])).toEqual([
      ["a.txt", undefined],
      ["latin1.txt", "EARLIER_CONTENT_UNKNOWN"],
      ["marked.txt", "EARLIER_CONTENT_UNKNOWN"],
      ["long.txt", "EARLIER_CONTENT_UNKNOWN"],
      ["edited.txt", "FILE_CHANGED_SINCE"],
      ["new.txt", undefined],
    ]);
    expect([read("a.txt"), read("edited.txt"), read("new.txt")]).toEqual([
      "one\ntwo\n",
      "edited by hand",
      null,
    ]);
    expect(changes.undoRevertTurn("s1", "t1", anywhere)).toMatchObject({ ok: true });
    expect([read("a.txt"), read("new.txt")]).toEqual(["one\n2\nthree", ""]);
  });
});
