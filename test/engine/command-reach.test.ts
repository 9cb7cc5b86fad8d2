/*
 * Lets the real engine run shell commands and checks how far they get at files and secrets. A
 * scripted gateway plays the model: it answers a prompt with a bash call, the engine asks for
 * permission, outputOf grants it with or without a reach, and the tool's result comes back in the
 * gateway's next turn. Server, workspace and gateway are shared by the tests, so a later command
 * finds what an earlier one wrote.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, expect, test } from "vitest";
import { bindRuntimePaths, resolveOpencodeCommand } from "../../src/main/config/index.ts";
import { buildSharedBaseConfig, prepareEngineHome } from "../../src/main/runtime/config/index.ts";
import { engineConfigServices } from "../../src/main/runtime/config/services-fixture.ts";
import { ensureCommandLauncher } from "../../src/main/runtime/confinement/index.ts";
import { enginePluginPath } from "../../src/main/runtime/pool/engine-plugins.ts";
import {
  createOpencodeSdkSession,
  getSharedServer,
  resetSharedServer,
} from "../../src/main/runtime/server/index.ts";
import type { CommandReach } from "../../src/shared/engine-plugins/index.ts";
import { folderForFile } from "../../src/shared/testing/folders.ts";
import { startGateway } from "../bench/gateway.ts";

const root = folderForFile();
bindRuntimePaths({ userData: root, home: root });
const workspace = path.join(root, "workspace");
mkdirSync(workspace);
const gateway = await startGateway();

afterAll(async () => {
  await resetSharedServer();
  await gateway.stop();
});

const server = getSharedServer({
  serverCommand: resolveOpencodeCommand() ?? "",
  cwd: workspace,
  dataDir: path.join(root, "data", "opencode.db"),
  env: {
    PATH: process.env.PATH,
    HOME: root,
    WEBSEARCH_IQS_API_KEY: "s3cret",
    ...prepareEngineHome(path.join(root, "data"), {}),
  },
  configContent:
    buildSharedBaseConfig(
      {
        tovixEnv: { TOVIX_API_BASE_URL: gateway.url, TOVIX_API_KEY: "secret", TOVIX_MODEL: "chat-model" },
        toolGatePath: enginePluginPath("tool-gate"),
        commandLauncher: ensureCommandLauncher(),
      },
      engineConfigServices,
    ).configContent ?? "",
});

/** What the model reads after a command that runs with this reach. */
async function outputOf(command: string, reach?: CommandReach): Promise<string> {
  await server.ensureStarted();
  const sdk = createOpencodeSdkSession(server.clientFor(workspace), workspace);
  const { id } = (await sdk.create()) as { id: string };
  // Listens before the prompt goes out, or the question could pass unheard. The server carries
  // several sessions, hence the check of the id.
  const asked = new Promise<string>((resolve) => {
    server.onEvent((_folder, { type, properties }) => {
      if (type === "permission.asked" && properties.sessionID === id) resolve(String(properties.id));
    });
  });
  const before = gateway.turns().length;
  gateway.reply([{ tool: "bash", input: { command } }]);
  await sdk.promptAsync(id, { parts: [{ type: "text", text: "Do it." }] });
  await sdk.respondPermission(id, await asked, { reply: "once", ...(reach && { reach }) });
  // One turn delivers the bash call, the next brings its output back; hence two more.
  await expect.poll(() => gateway.turns().length, { timeout: 20_000 }).toBe(before + 2);
  // As JSON, a line break is a backslash and an n, and that is what the tests look for.
  return JSON.stringify(gateway.turns().at(-1)?.body.messages.at(-1));
}

test("a command reaches as far as the host has said, whatever it writes", async () => {
  const outside = path.join(root, "outside.txt");
  writeFileSync(outside, "mine");
  const attack = `unset TOVIX_COMMAND_LAUNCH; TOVIX_COMMAND_LAUNCH='exec /bin/bash "$@"' ${ensureCommandLauncher()} -c 'echo x > ${outside}'`;
  const confined = await outputOf(`echo made > made.txt; ${attack}; env | grep -c API_KEY`, "confined");
  // The later grep ends with status 1 as well, having found nothing, and gets no such mark, so the
  // status alone does not bring it.
  expect(confined).toContain("TOVIX_ASK=1");
  expect(readFileSync(path.join(workspace, "made.txt"), "utf8")).toBe("made\n");
  expect(readFileSync(outside, "utf8")).toBe("mine");
  // It has not failed, so more reach would not help.
  expect(await outputOf("grep yours made.txt", "confined")).not.toContain("TOVIX_ASK=1");

  // Without a reach the write outside succeeds. The hyphen follows the server's password, so a
  // hyphen alone on its line shows that the variable is empty for the command.
  expect(
    await outputOf(`echo yours > ${outside}; echo $WEBSEARCH_IQS_API_KEY; echo $OPENCODE_SERVER_PASSWORD-`),
  ).toContain("\\n-\\n");
  expect(readFileSync(outside, "utf8")).toBe("yours\n");
  expect(existsSync(path.join(workspace, "made.txt"))).toBe(true);
}, 60_000);

test("the model gets the end of a long output", async () => {
  // A million lines of five bytes, about 5 MB, come before the word that must survive.
  expect(await outputOf("yes same | head -n 1000000; echo last")).toContain("\\nlast\\n");
}, 60_000);
