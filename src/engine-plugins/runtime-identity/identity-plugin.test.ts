/*
 * Runs the handler that comes before a tool call against a registry file in a temporary folder,
 * and looks at which token the arguments hold afterwards. The first call starts before that file
 * exists, the next ones find it written, and the last comes from a session that it doesn't list.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import type { PluginInput } from "@opencode-ai/plugin";
import { expect, onTestFinished, test, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { RuntimeIdentityPlugin } from "./index.ts";

test("a broker call waits for a grant that is late, and is refused without one; other tools pass untouched", async () => {
  const folder = folderForTest();
  const file = path.join(folder, "registry.json");
  vi.stubEnv("TOVIX_RUNTIME_IDENTITY_REGISTRY", file);
  // Only the clock is faked; real timers still fire, so a waiting call can go on.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
  });
  const hooks = await RuntimeIdentityPlugin({} as PluginInput);
  async function call(tool: string, sessionID: string) {
    const output = { args: { __tovixRuntimeToken: "the model's" } };
    await hooks["tool.execute.before"]?.({ tool, sessionID, callID: "c" }, output);
    return output.args.__tovixRuntimeToken;
  }

  // Not awaited here, since the grant must be written while this call is under way.
  const early = call("tovix_tb_tovix_capability_list", "child");
  const sessions = { child: { token: "granted", expiresAt: Date.now() + 60_000 } };
  writeFileSync(file, JSON.stringify({ schemaVersion: 1, sessions }));
  expect(await early).toBe("granted");
  expect(await call("mail_read_mail", "child")).toBe("granted");
  expect(await call("tovix_file_intelligence_inspect_file", "stranger")).toBe("the model's");

  const refused = call("tovix_tool_broker_tovix_capability_list", "stranger");
  // Moves the clock on, so that the refusal needs no two real seconds.
  vi.advanceTimersByTime(2000);
  await expect(refused).rejects.toThrow("TOVIX_RUNTIME_IDENTITY_UNAVAILABLE: no active identity");
});
