/*
 * Lets two releases replace a shipped app's program in an installed copy, then checks that a third
 * leaves a changed one alone. The order counts: the program is in place before it is noted as
 * brought, so its time is not later than that note.
 */
import { mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { noteBroughtFiles } from "./brought-files.ts";
import { recordInstalled } from "./installed-apps.ts";
import { renewBuiltPrograms } from "./renew-programs.ts";

it("renews an app's program with each release, unless somebody has changed it", () => {
  dataFolderForTest();
  const [sources, built, folder] = [folderForTest(), folderForTest(), folderForTest()];
  const write = (place: string, content: string) => {
    mkdirSync(path.dirname(place), { recursive: true });
    writeFileSync(place, content);
  };
  write(path.join(sources, "film", "tovix-app.json"), '{"appId":"film"}');
  write(path.join(sources, "film", "store.json"), '{"builtScripts":{"scripts/cut.cjs":"cut"}}');
  const program = path.join(folder, "scripts", "cut.cjs");
  write(program, "release 1");
  noteBroughtFiles(folder, { files: new Map([["scripts/cut.cjs", {}]]) } as never);
  const copy = { projectId: "p", projectName: "Film", workspacePath: folder, installedDependencies: {} };
  recordInstalled({ ...copy, app: { id: "film" }, manifest: { appId: "film" } } as never);

  const release = (content: string) => {
    write(path.join(built, "cut.cjs"), content);
    renewBuiltPrograms(sources, built);
    return readFileSync(program, "utf8");
  };
  // The second renewal works since the first sets the file's time back to when it was brought.
  expect([release("release 2"), release("release 3")]).toEqual(["release 2", "release 3"]);
  writeFileSync(program, "the user's own");
  // A whole second ahead, because a time equal to that of the note still counts as unchanged.
  utimesSync(program, new Date(), new Date(Date.now() + 1000));
  expect(release("release 4")).toBe("the user's own");
});
