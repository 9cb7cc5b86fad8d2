/*
 * Drives the tool broker through a connected client, as a caller would, and checks which tools it
 * offers, which calls it serves and what its two reports say. Identity does not come from the
 * connection: a signed token travels among the arguments of each call, and its claims set the
 * session, the permission mode and the active skills. Each test connects a broker of its own, so
 * start-up context and replaced dependencies do not leak from one test to the next.
 */
import { expect, test, vi } from "vitest";
import { capabilityMapOf } from "../../../shared/web-systems/index.ts";
import { createCapabilities } from "../../capabilities/index.ts";
import { issueRuntimeIdentity } from "../../runtime-identity/token.ts";
import { loadBundledRegistry } from "../../skills/index.ts";
import { connectTo } from "../client-fixture.ts";
import { readStartUpContext } from "./context.ts";
import type { BrokerDependencies } from "./registry.ts";
import { createToolBrokerMcpServer } from "./server.ts";

const secret = "s".repeat(32);
const COMMIT = "tovix_intent_contract_commit";
const REMEMBER = "tovix_remember";
const REPORTS = ["tovix_capability_list", "tovix_capability_status"];
const ids = {
  principalId: "p",
  workspaceId: "w",
  projectId: "w",
  sessionId: "c",
  turnId: "t",
  attemptId: "a",
};
/**
 * Claims are laid over `ids`, so a test names only what differs, such as a permission mode or a
 * nonce. The result is spread into the arguments of a call, next to those of the tool itself.
 */
const as = (claims: object = {}) => ({
  __tovixRuntimeToken: issueRuntimeIdentity({ ...ids, ...claims }, { secret, audience: "tool-broker" }),
});

/**
 * With `identified` false the broker gets no `runtimeIdentity` at all, which is different from a
 * call that merely lacks its token. Only the nonce "revoked" counts as withdrawn. `more` replaces
 * single registry dependencies.
 */
const broker = ({ context = "", identified = true, more = {} as Partial<BrokerDependencies> } = {}) =>
  connectTo(
    createToolBrokerMcpServer({
      context: readStartUpContext(context),
      registryDeps: { capabilities: createCapabilities({ loadBundledRegistry }), ...more },
      runtimeIdentity: identified ? { secret, isRevoked: ({ nonce }) => nonce === "revoked" } : null,
    }),
  );

test("offers what it can run itself, and without identity only what needs no conversation", async () => {
  const names = async (identified: boolean) =>
    (await (await broker({ identified })).tools()).map(({ name }) => name);
  // `toEqual` also fixes the order in which the tools are listed.
  expect(await names(true)).toEqual([COMMIT, ...REPORTS, REMEMBER]);
  expect(await names(false)).toEqual(REPORTS);
});

test("a call is served by its token alone", async () => {
  const { call } = await broker();
  const refused = { ok: false, error: "TOOL_NOT_AVAILABLE_FOR_SESSION", sessionId: null };
  expect(await call(COMMIT, { objective: "x", ...as() })).toMatchObject({
    intentContract: { objective: "x", deliverables: [], riskLevel: "low" },
    verificationPlan: null,
  });
  // A token of blanks counts as none. Such a call still resolves, with `ok: false` and no session,
  // whereas arguments that break the schema and a revoked token make the call reject.
  expect(await call(COMMIT, { objective: "x", __tovixRuntimeToken: " " })).toMatchObject(refused);
  await expect(
    call(COMMIT, { objective: "x", verificationPlan: { claimKinds: ["1a"] }, ...as() }),
  ).rejects.toThrow("claimKinds");
  await expect(call("tovix_capability_status", as({ nonce: "revoked" }))).rejects.toThrow(
    "RUNTIME_IDENTITY_REVOKED",
  );

  // "42" is valid JSON but no object. The broker still starts, and the token alone is enough to
  // give the call its session "c".
  const damaged = await broker({ context: "42" });
  expect(await damaged.call("tovix_capability_status")).toMatchObject(refused);
  expect(await damaged.call("tovix_capability_status", as())).toMatchObject({ ok: true, sessionId: "c" });
});

test("the reports say why a tool is missing, and which skills fit", async () => {
  // `browserAvailable` is the text "true" here, not the boolean, and the browser tools are still
  // reported as unavailable.
  const { call } = await broker({ context: '{"platformOnly":true,"runtime":{"browserAvailable":"true"}}' });
  const status = await call("tovix_capability_status", as({ activeSkillIds: ["tovix-browser-qa"] }));
  expect(status).toMatchObject({
    tools: ["tovix_capability_list", COMMIT, REMEMBER],
    activeSkillGraph: [{ id: "tovix-browser-qa" }],
  });
  expect(status.unavailableTools.slice(-2)).toMatchObject([
    { name: "playwright_browser_click", reason: "BROWSER_RUNTIME_UNAVAILABLE" },
    { name: "playwright_browser_type", reason: "BROWSER_RUNTIME_UNAVAILABLE" },
  ]);
  // Neither the query nor the other arguments name the format; only the file's ending does, in
  // capitals. A query or a file is also what makes the report evaluate runtime packs.
  const list = await call("tovix_capability_list", { query: "fill in the form", files: [{ path: "A.PDF" }] });
  expect([list.skillGraph[0].id, list.runtimePacks.evaluated]).toEqual(["tovix-pdf-form", true]);
});

test("in plan mode a tool that changes something does not run", async () => {
  // A spy in place of the real installer, so nothing is installed and the calls that reach it can
  // be counted.
  const startRuntimePackInstall = vi.fn(() => ({ ok: true }));
  const runtimePackInstaller = {
    PACK_SPECS: {},
    installedRuntimePackIds: () => new Set<string>(),
    runtimePackJob: () => null,
    startRuntimePackInstall,
  };
  const { call } = await broker({ more: { runtimePackInstaller } });
  const install = (permissionMode: string) =>
    call("runtime_pack_install", { packId: "ffmpeg", repair: true, ...as({ permissionMode }) });
  expect(await install("plan")).toMatchObject({ ok: false, error: "TOOL_NOT_ALLOWED_IN_PLAN_MODE" });
  expect(await call("runtime_pack_list", as({ permissionMode: "plan" }))).toEqual({ ok: true, packs: [] });
  expect(await install("ask")).toEqual({ ok: true });
  // Exactly one call: the attempt in plan mode was refused before it reached the installer. The
  // argument `repair: true` arrives as both `repair` and `force`.
  expect(startRuntimePackInstall.mock.calls).toEqual([["ffmpeg", { repair: true, force: true }]]);
});

test("the reports name the tools of the learned systems that are active, as the engine names them", async () => {
  const capability = { id: "web.query-status", execution: { apiContractRefs: ["status"] } };
  const map = capabilityMapOf({ systemId: "crm", capabilities: [capability] }, "");
  // Answers the system only when its skill id is asked for, so the tool can appear only if the
  // broker passes on the active skills of the token.
  const readLearnedSystems = (ids: readonly string[] = []) =>
    map && ids.includes("learned-crm") ? [{ ...map, folder: "/skills/learned-crm" }] : [];
  const { call } = await broker({ more: { readLearnedSystems } });
  const toolsWith = async (activeSkillIds: string[]) =>
    (await call("tovix_capability_status", as({ activeSkillIds }))).tools;
  // The expected name joins the folder name, the system id and the capability id without its
  // "web." prefix, with hyphens turned into underscores.
  expect(await toolsWith(["learned-crm"])).toContain("web_learned_crm_crm__query_status");
  expect(await toolsWith([])).not.toContain("web_learned_crm_crm__query_status");
});
