/*
 * Each row sends one system text through the handler and then looks at the same array, because the
 * handler edits it in place and returns nothing.
 */
import { expect, test } from "vitest";
import { CHANGING_GUIDANCE_MARK as MARK } from "../../shared/engine-plugins/index.ts";
import { PromptCachePlugin } from "./index.ts";

// Without a mark lastIndexOf gives -1, so the second text stays whole.
test.each([
  ["@ai-sdk/anthropic", `Rules.\n\n${MARK}\nFiles.`, ["Rules.", `${MARK}\nFiles.`]],
  ["@ai-sdk/anthropic", "Rules.", ["Rules."]],
  ["@ai-sdk/openai-compatible", `Rules.\n\n${MARK}\nFiles.`, [`Rules.\n\n${MARK}\nFiles.`]],
])("through %s, %j goes out as %j", async (npm, text, sent) => {
  const handlers = await PromptCachePlugin({} as never);
  const system = [text];
  await handlers["experimental.chat.system.transform"]?.({ model: { api: { npm } } } as never, { system });
  expect(system).toEqual(sent);
});
