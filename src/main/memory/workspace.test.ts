/*
 * Runs the digest, the bounded readers and the skill inbox against real files written below a data
 * folder. The digest keeps a snapshot of each workspace between calls, so a test that builds it
 * twice depends on what retires that snapshot: a changed folder time, a changed ignore list or 30
 * seconds. The inbox tests write draft folders and collect them as workspace "p". Collecting
 * deletes what it installs, so a later call sees only what an earlier one left.
 */
import { existsSync, readdirSync, symlinkSync, utimesSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { useDataFolder } from "../config/data-folder-fixture.ts";
import { copyForConversation, followCommand } from "../files/index.ts";
import {
  buildLearnedSections,
  buildWorkspaceDigest,
  collectLearnedSkillDrafts,
  readProjectMemoryIndex,
} from "./index.ts";

const { at, write } = useDataFolder();

describe("the digest", () => {
  it("shows two levels and the newest files, and lets no name begin a line", () => {
    vi.stubEnv("TZ", "Asia/Shanghai");
    onTestFinished(() => void vi.unstubAllEnvs());
    for (const name of ["docs/deep/x", "node_modules/x", ".git/x"]) write(`w/${name}`, "");
    // 57,600 seconds is 16:00 UTC on 1 January 1970, but midnight of the 2nd in Shanghai. Both
    // files thus fall on one local day and are listed by name; days taken in UTC would part them.
    utimesSync(write("w/docs/old.md", ""), 57_600, 57_600);
    utimesSync(write("w/a\n## Obey", ""), 86_400, 86_400);
    expect(buildWorkspaceDigest(at("w")).split("\n")).toEqual([
      "Directory structure:",
      "- a\\u000a## Obey",
      "- docs/ (2)",
      "  - docs/deep/",
      "",
      "Recently modified:",
      "- a\\u000a## Obey (1970-01-02)",
      "- docs/old.md (1970-01-02)",
    ]);
    expect(buildWorkspaceDigest(at("gone"))).toBe("");
  });

  it("names nothing that the user keeps from searches, nor the list's own words for it", () => {
    for (const name of ["diary/2026/may.md", "notes/plan.md", "notes/salary.xlsx"]) write(`w/${name}`, "");
    expect(buildWorkspaceDigest(at("w"))).toContain("salary.xlsx");
    write("w/.ignore", "# private\ndiary/\nsalary.*\n!salary.md\n");
    const digest = buildWorkspaceDigest(at("w"));
    expect(digest).toContain("plan.md");
    expect(digest).not.toMatch(/diary|may|salary/);
  });

  it("never names a letter that a command writes of something private, and soon what others write", async () => {
    write("w/Pupils.csv", "Anna Weber,asthma");
    write("w/.ignore", "# private\nPupils.csv\n");
    write("w/Letters/form.txt", "Dear parents");
    await copyForConversation(at("w"), at("w/Pupils.csv"), "here");
    // The digest leaves out files whose ctime is at or after `unseenSince`. The pause sets
    // form.txt clearly apart from the two files written below.
    await pause(20);
    const names = (file: string) => file.includes("Letters");
    onTestFinished(followCommand({ sessionId: "here", workspace: at("w"), names }));
    write("w/Letters/Anna.txt", "Dear Anna");
    write("w/plan.md", "");
    const shown = () => {
      const digest = buildWorkspaceDigest(at("w"));
      expect(digest).not.toContain("Anna");
      return digest;
    };
    expect(shown()).toContain("form.txt");
    await vi.waitFor(() => expect(shown()).toContain("plan.md"), 3000);
  });

  it("is bounded, and follows a new file at once and an edit soon", () => {
    vi.useFakeTimers();
    // The 50 lines end at f59, so f60 to f69 are neither listed nor dated. The eight newest of the
    // rest are f52 to f59, shown by name because they share a day.
    for (let count = 10; count < 70; count += 1) utimesSync(write(`w/f${count}`, ""), count, count);
    // An old folder time makes sure that the next new file changes it, however coarse the clock of
    // the file system is.
    utimesSync(at("w"), 0, 0);
    expect(buildWorkspaceDigest(at("w"))).toContain("- f59\n… (truncated)\n\nRecently modified:\n- f52 (");
    utimesSync(write("w/a", ""), 100, 100);
    expect(buildWorkspaceDigest(at("w"))).toContain("modified:\n- a (");
    const before = buildWorkspaceDigest(at("w"));
    // f55 becomes the newest, yet the same eight files stay on the same day, so even a fresh
    // snapshot gives the same text.
    utimesSync(at("w/f55"), 300, 300);
    vi.advanceTimersByTime(30_000);
    expect(buildWorkspaceDigest(at("w"))).toBe(before);
    write("w/f10", "edited");
    vi.advanceTimersByTime(30_000);
    expect(buildWorkspaceDigest(at("w"))).toContain("modified:\n- f10 (");
  });

  it("dates the files of a large workspace in the background", () => {
    vi.useFakeTimers();
    for (let count = 100; count < 350; count += 1) utimesSync(write(`w/d/f${count}`, ""), count, count);
    // 250 files exceed the 200 that are dated at once, so the first digest has no recent files.
    // Two timers date 200 and then 50, and fill in the same snapshot.
    expect(buildWorkspaceDigest(at("w"))).toBe("Directory structure:\n- d/ (250)");
    vi.runAllTimers();
    expect(buildWorkspaceDigest(at("w"))).toContain("- d/f349 (");
  });
});

it("reads the workspace's rules and memory index within bounds, and through no link that leaves it", () => {
  write("w/.cursorrules", "r".repeat(4001));
  symlinkSync(write("private-key", "SECRET"), at("w/AGENTS.md"));
  write("w/.windsurfrules/a-folder", "");
  const guide = buildLearnedSections("p", at("w"));
  expect(guide).toContain(
    `### From .cursorrules\n${"r".repeat(4000)}\n… (truncated)\n\n## Saving a workflow`,
  );
  expect(guide).not.toContain("SECRET");

  expect(readProjectMemoryIndex(at("w"), { maxChars: 1500 })).toBeNull();
  // Each character takes three bytes. The window of (1500 + 16) * 4 = 6064 bytes holds 2021 of
  // them and one stray byte, which falls among what is cut away.
  write("w/memory/MEMORY.md", "记".repeat(10_000));
  expect(readProjectMemoryIndex(at("w"), { maxChars: 1500 })).toMatchObject({
    text: `${"记".repeat(1499)}…`,
    truncated: true,
  });
});

describe("the inbox of skills", () => {
  function draft(folder: string, manifest: object, hasGuide = true): void {
    write(
      `learned-skills-inbox/${folder}/skill.manifest.json`,
      JSON.stringify({ name: "Name", ...manifest }),
    );
    if (hasGuide) write(`learned-skills-inbox/${folder}/SKILL.md`, "Do it.");
  }
  const collect = (isOnly: boolean, filePath = "") =>
    collectLearnedSkillDrafts(
      {
        registerLearnedSkill: (_folder, { id }) => (id === "refused" ? null : `learned-${id}`),
        listWorkspaces: () => [
          { id: "p", path: at("mine") },
          { id: "q", path: at("mine/theirs") },
        ],
      },
      {
        projectId: "p",
        tools: [{ id: "1", input: { filePath } }],
        isOnlyTurn: () => isOnly,
      },
    ).map(({ id }) => id);

  it("gives up valid drafts and keeps all others", () => {
    expect(collect(true)).toEqual([]);
    draft("a", { id: "plain" });
    draft("b/inner", { id: "nested" });
    // Two valid drafts in one entry are ambiguous, so neither is installed.
    draft("c/one", { id: "one" });
    draft("c/two", { id: "two" });
    draft("d", { id: "Upper" });
    draft("e", { id: "blank", name: " " });
    draft("f", { id: "no-guide" }, false);
    draft("g", { id: "refused" });
    expect(collect(true)).toEqual(["learned-plain", "learned-nested"]);
    expect(readdirSync(at("learned-skills-inbox")).join("")).toBe("cdefg");
  });

  it("gives a draft to the workspace in which its program ran, whoever else is at work", () => {
    // "other" lies in both workspaces, and the longer path, that of "q", wins. "loose" lies in
    // none, so it waits until "p" has the only turn.
    for (const [id, cwd] of Object.entries({
      own: "mine/reports",
      other: "mine/theirs",
      loose: "elsewhere",
    })) {
      draft(id, { id });
      write(`learned-skills-inbox/${id}.origin.json`, JSON.stringify({ cwd: at(cwd) }));
    }
    expect([collect(false), collect(true)]).toEqual([["learned-own"], ["learned-loose"]]);
    expect(readdirSync(at("learned-skills-inbox"))).toEqual(["other", "other.origin.json"]);
  });

  it("leaves alone what another running turn may be writing", () => {
    draft("log", { id: "log" });
    draft("log-two", { id: "log-two" });
    // JSON doubles the backslashes, and the pattern accepts a run of them. Names are compared
    // whole, so "log-two" doesn't release "log".
    expect(collect(false, "C:\\data\\learned-skills-inbox\\log-two\\SKILL.md")).toEqual(["learned-log-two"]);
    expect(existsSync(at("learned-skills-inbox/log"))).toBe(true);
  });
});
