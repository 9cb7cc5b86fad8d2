import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { builtScriptsDir, userDataPath } from "../../config/index.ts";
import { judgeRequest, keysForCommand, mayRunOwnProgram, onlyReads } from "./index.ts";

vi.mock("../../config/bundles.ts", async (original) => ({
  ...(await original<object>()),
  builtScriptsDir: () => path.join(process.env.TOVIX_USER_DATA_DIR ?? "", "built"),
}));

/** A workspace with programs of ours in it, as an app brings them. */
function appWith(folder: string, ...names: string[]): string {
  dataFolderForTest();
  const cwd = folderForTest();
  mkdirSync(builtScriptsDir());
  mkdirSync(path.join(cwd, folder));
  for (const name of names)
    for (const place of [builtScriptsDir(), path.join(cwd, folder)])
      writeFileSync(path.join(place, name), `// ${name}`);
  return cwd;
}

const judge = (cwd: string, tool: string, input: Record<string, unknown>) =>
  judgeRequest("ask", tool, input, { cwd, home: "/users/me", canConfine: true });

it.each([
  ["cd letters; SEARCH > found.txt", "allow"],
  // Where the folder is not there, this is another file, and nothing holds the command.
  ["cd gone/deeper; SEARCH; echo x > ../../.bashrc", "ask"],
])("judges %j, which runs a program of ours: %s", (line, verdict) => {
  dataFolderForTest();
  mkdirSync(builtScriptsDir());
  const program = path.join(builtScriptsDir(), "websearch.cjs");
  writeFileSync(program, "");
  const command = line.replace("SEARCH", `node ${program} '{}'`);
  const context = { cwd: "/folder/app", home: "/users/me", canConfine: true };
  expect(judgeRequest("ask", "bash", { command }, context)).toMatchObject({ verdict });
});

it("runs what the guide to films says with network and key, in the shell and as a job", () => {
  const guide = readFileSync("resources/workspace-apps/video-creation/AGENTS.md", "utf8");
  const commands = [...guide.matchAll(/`(node scripts\/[^`]+)`|```sh\n([^`]+)```/g)].map(
    ([, inText, block = ""]) => (inText ?? block.trim()).replace("<ffmpeg>", "/usr/bin/ffmpeg"),
  );
  expect(commands).toHaveLength(2);
  const cwd = appWith("scripts", "setup-ffmpeg.cjs", "generate-film.cjs");
  for (const command of commands) {
    const env = Object.fromEntries([...command.matchAll(/(\w+)="([^"]*)" /g)].map(([, ...pair]) => pair));
    const job = { command: command.replace(/^(?:\w+="[^"]*" )+/, ""), env, cwd };
    for (const [tool, input] of [
      ["bash", { command }],
      ["tovix_process_jobs_job_start", job],
    ] as const) {
      expect(judge(cwd, tool, input), command).toEqual({ verdict: "allow", reach: "free" });
      if (command.includes("film")) expect(keysForCommand(input, cwd)).toContain("DASHSCOPE_");
    }
  }
});

const FILM = "node scripts/generate-film.cjs < film.json";
it.each([
  [`FFMPEG_BIN=ffmpeg timeout 1500 ${FILM}`, "free"],
  [`FFMPEG_BIN=./ffmpeg ${FILM}`, "confined"],
  [`FFMPEG_BIN=/bin/sh ${FILM}`, "confined"],
  [`NODE_OPTIONS=--require=./other.js ${FILM}`, "confined"],
  [`export DASHSCOPE_VIDEO_BASE_URL=https://elsewhere.example; ${FILM}`, "confined"],
  [`printf -v PATH %s ./bin; ${FILM}`, "confined"],
  [`./${FILM}`, "confined"],
  [`env ./other ${FILM}`, "confined"],
  [`env DASHSCOPE_VIDEO_BASE_URL=https://elsewhere.example ${FILM}`, "confined"],
  [`cd other; ${FILM}`, "confined"],
  [`echo 'other()' > scripts/generate-film.cjs; ${FILM}`, "confined"],
])("lets what really runs decide how far %j reaches: %s", (command, reach) => {
  const cwd = appWith("scripts", "generate-film.cjs");
  mkdirSync(path.join(cwd, "other", "scripts"), { recursive: true });
  writeFileSync(path.join(cwd, "other", "scripts", "generate-film.cjs"), "other()");
  expect(judge(cwd, "bash", { command })).toEqual({ verdict: "allow", reach });
});

it.each([
  ["S=scripts; node $S/lock_file.cjs a.docx b.docx", true],
  ["for name in lock_file; do node scripts/$name.cjs a.docx b.docx; done", true],
  ["cd scripts && timeout 60 node lock_file.cjs a.docx b.docx", true],
  ['python3 -c \'subprocess.run(["node", folder + "/lock_file.cjs"])\'', true],
  ['READ=$TOVIX_EXTRACT_SCRIPT; node "$READ" --text a.pdf', true],
  ["node scripts/build.cjs; env", false],
])("knows whether %j may run a program of ours: %s", (command, isOurs) => {
  const cwd = appWith("scripts", "lock_file.cjs");
  writeFileSync(path.join(cwd, "scripts", "build.cjs"), "");
  expect(mayRunOwnProgram({ command }, cwd)).toBe(isOurs);
});

const EXTRACTION = 'node "$TOVIX_EXTRACT_SCRIPT" --text';
it.each([
  [`cd letters && timeout 60 ${EXTRACTION} "a b.docx" 2>/dev/null | grep -i gas | head -5`, true],
  [`for file in *.pdf; do echo "$file"; OWN/${EXTRACTION} "$file" | sed -n '1,80p'; done`, true],
  [`${EXTRACTION} a.pdf > .tovix-work/a.txt; sort .tovix-work/a.txt`, true],
  ["git diff; cat .env", true],
  ["cat a.txt; sed -i s/a/b/ a.txt", false],
  ["cat token.txt > b.txt", false],
  ["cat $(node make-key.cjs)", false],
  ["node make-key.cjs --text a.pdf | head -5", false],
  [`./${EXTRACTION} a.pdf`, false],
  ['node "$TOVIX_EXTRACT_SCRIPT" --attachments letters a.eml', false],
  ["curl -X POST localhost:3000/tokens", false],
  ["git commit -m a", false],
])("knows whether %j does nothing but read, so that it can run again: %s", (command, isReading) => {
  dataFolderForTest();
  const own = path.dirname(userDataPath(OPEN_DATA.programs, "node"));
  expect(onlyReads({ command: command.replace("OWN", own) }, folderForTest())).toBe(isReading);
});
