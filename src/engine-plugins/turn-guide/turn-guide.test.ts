import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { TURN_GUIDE_MARK as MARK } from "../../shared/engine-plugins/index.ts";
import { folderForFile } from "../../shared/testing/folders.ts";
import { TurnGuidePlugin } from "./index.ts";

const folder = folderForFile();
vi.stubEnv("TOVIX_TURN_GUIDES_DIR", folder);

it.each([
  ["its guide as it stands", "ses_1", "You are.\nCosts $& and $1."],
  ["nothing for a copy that has none yet", "ses_2", "You are.\n"],
])("puts into a conversation's request %s", async (_, sessionID, text) => {
  writeFileSync(path.join(folder, "ses_1.md"), "Costs $& and $1.");
  const hooks = await TurnGuidePlugin({} as never);
  const system = [`You are.\n${MARK}`, "Another text."];
  await hooks["experimental.chat.system.transform"]?.({ sessionID } as never, { system });
  expect(system).toEqual([text, "Another text."]);
});
