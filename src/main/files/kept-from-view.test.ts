/*
 * Sets up two workspaces, one inside the other, and asks isKeptFromView which files a conversation
 * may show by name alone. The ignore file closes some by their names, and lookForPrivatePlaces
 * finds the same contents elsewhere, so it has to run again once files have moved. Notes about
 * copies decide the rest.
 */
import { copyFileSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { OPEN_DATA } from "../../shared/data-folder/index.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { noteCopy, noteListed } from "../config/index.ts";
import { isKeptFromView, lookForPrivatePlaces } from "./index.ts";

it("keeps from view what the user calls private, wherever it went, and not what a conversation has made of it", async () => {
  const data = dataFolderForTest();
  const [home, work] = ["home", "home/Papers/Work"].map((name) => path.join(data, name)) as [string, string];
  const at = (name: string) => path.join(home, name);
  for (const folder of [work, at("Letters"), path.join(data, OPEN_DATA.attachments)])
    mkdirSync(folder, { recursive: true });
  // findKeptFromView takes its workspaces from this list.
  writeFileSync(
    path.join(data, "projects.json"),
    JSON.stringify({ projects: [{ path: home }, { path: work }] }),
  );
  const diary =
    "Dreamt of the exam again, and the PIN is 4711\nRang Joe about the boat that he wants to sell\n";
  const files = ["diary.md", "notes.md", "chart.md", "Letters/1.md", "Papers/Work/plan.md", "Papers/2.md"];
  for (const name of files) writeFileSync(at(name), name === "diary.md" ? diary : name);
  writeFileSync(at(".ignore"), "# private\ndiary.md\nLetters\nPapers\n");
  await lookForPrivatePlaces(home);
  const attached = path.join(data, OPEN_DATA.attachments, "1.md");
  copyFileSync(at("diary.md"), attached);
  // The attached copy lies in neither workspace, so only this note leads from it to the diary,
  // which is closed.
  noteCopy(attached, [at("diary.md")], "here");
  const shown = () => [...files.map(at), attached].filter((file) => !isKeptFromView(file));
  // Who works in a folder that another workspace keeps private sees it.
  expect(shown()).toEqual(["notes.md", "chart.md", "Papers/Work/plan.md"].map(at));

  // None of the three names used here stands in the ignore file, so only the contents can close
  // them.
  copyFileSync(at("diary.md"), at("copy.md"));
  renameSync(at("diary.md"), at("old.md"));
  writeFileSync(at("chart.md"), diary);
  await lookForPrivatePlaces(home);
  expect(["copy.md", "old.md", "chart.md"].map(at).map(isKeptFromView)).toEqual([true, true, true]);
  // With this note chart.md counts as written from the private file, and comes back into sight
  // although it still holds the diary's words.
  noteListed(at("chart.md"), [at("old.md")], ["here"]);
  expect(isKeptFromView(at("chart.md"))).toBe(false);
});
