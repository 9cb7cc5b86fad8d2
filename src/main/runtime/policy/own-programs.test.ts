import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { builtScriptsDir } from "../../config/index.ts";
import { judgeRequest } from "./index.ts";

vi.mock("../../config/bundles.ts", async (original) => ({
  ...(await original<object>()),
  builtScriptsDir: () => path.join(process.env.TOVIX_USER_DATA_DIR ?? "", "built"),
}));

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
