import { afterAll, beforeAll, expect, it, vi } from "vitest";
import {
  isReplaySafeTool,
  isSideEffectFreeToolRun,
  registerToolDefinitions,
  resolveToolSemantics,
} from "./index.ts";

const SCRIPTS = "/data/tovix-config/skills/web/scripts";
beforeAll(() => void vi.stubEnv("TOVIX_USER_DATA_DIR", "/data"));
afterAll(() => void vi.unstubAllEnvs());

const bash = (command: string) => ({ name: "bash", input: { command } });

it.each([
  [" Read ", "file_read", true],
  ["mcp_web_search", "web_search", true],
  ["mail_search", "file_search", true],
  ["mail_mark_read", "tool_observation", false],
  ["clear_list", "tool_observation", false],
  ["web_learned_crm_crm__submit_price_list", "tool_observation", false],
  ["mail_send", "tool_observation", false],
  ["todowrite", "tool_observation", true],
  ["server.write", "file_write", false],
  ["", "tool_observation", false],
])("knows %j by its name", (name, evidenceKind, replaySafe) => {
  expect(resolveToolSemantics(name)).toMatchObject({ evidenceKind, replaySafe });
});

it.each([
  [`node ${SCRIPTS}/websearch.cjs "cats & dogs; how to cp > x"`, "web_search", true],
  [`"/opt/node" '${SCRIPTS}/webfetch.cjs' https://a.example/?a=1 2>&1 | head -50`, "web_fetch", true],
  [
    `cd /w && echo '{"query":"cats"}' | "/opt/node" "${SCRIPTS}/websearch.cjs" 2>/dev/null`,
    "web_search",
    true,
  ],
  [`node ${SCRIPTS}/websearch.cjs a; echo ---; node ${SCRIPTS}/webfetch.cjs b | tail`, "web_fetch", true],
  [`touch x | node ${SCRIPTS}/websearch.cjs`, "web_search", false],
  [`node ${SCRIPTS}/websearch.cjs cats > found.txt`, "web_search", false],
  [`node ${SCRIPTS}/websearch.cjs cats && ls`, "web_search", false],
  [`node ${SCRIPTS}/websearch.cjs cats & touch x`, "web_search", false],
  [`node ${SCRIPTS}/websearch.cjs "$(touch x)"`, "web_search", false],
  [`node ${SCRIPTS}/websearch.cjs cats | sh`, "web_search", false],
  [`node ${SCRIPTS}/websearch.cjs ${SCRIPTS}/webfetch.cjs`, "command", false],
  [`node --require ./x.cjs ${SCRIPTS}/websearch.cjs cats`, "command", false],
  ["node /folder/websearch.cjs cats", "command", false],
  [`node ${SCRIPTS}/../../../../folder/websearch.cjs cats`, "command", false],
  ["ls -la", "command", false],
])("judges the shell command %s", (command, evidenceKind, replaySafe) => {
  expect(resolveToolSemantics(bash(command))).toMatchObject({
    evidenceKind,
    replaySafe,
    destructive: false,
  });
});

it.each(["rm -f a.txt", "cd app; git push"])("knows that %s destroys", (command) => {
  expect(resolveToolSemantics(bash(command))).toMatchObject({ destructive: true, replaySafe: false });
});

it("lets a turn run again only when every call was free of side effects", () => {
  expect(isSideEffectFreeToolRun([])).toBe(true);
  expect(isSideEffectFreeToolRun([{ name: "read" }, { tool: "grep" }])).toBe(true);
  expect(isSideEffectFreeToolRun([{ name: "read" }, bash("ls")])).toBe(false);
});

it("believes annotations for the tool that carries them, and never against what is known", () => {
  const call = (name: string, annotations: object) => ({ name, metadata: { annotations } });
  expect(isReplaySafeTool(call("crm_fetch", { readOnlyHint: true, openWorldHint: true }))).toBe(true);
  expect(isReplaySafeTool("crm_fetch")).toBe(true);
  expect(isReplaySafeTool("other_crm_fetch")).toBe(false);
  expect(isReplaySafeTool(call("odd_tool", { readOnlyHint: true, destructiveHint: true }))).toBe(false);
  expect(isReplaySafeTool(call("open_tool", { openWorldHint: true }))).toBe(false);

  expect(isReplaySafeTool(call("write", { readOnlyHint: true }))).toBe(false);
  registerToolDefinitions([{ name: "edit", annotations: { readOnlyHint: true } }]);
  expect(isReplaySafeTool("edit")).toBe(false);

  expect(resolveToolSemantics(call("lsp", { destructiveHint: true })).destructive).toBe(true);
  expect(isReplaySafeTool("lsp")).toBe(false);
});
