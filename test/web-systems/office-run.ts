/*
 * Gives tests an office together with everything needed to execute a plan against it.
 * startOfficeRun starts the office, then writes a playbook and a login into a scratch folder; each
 * execute adds the plan there and runs the executor in that folder. The office must be running
 * first, because its address goes into the playbook.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { onTestFinished } from "vitest";
import type { Environment } from "../../src/skill-scripts/base/index.ts";
import { runCommand, scratchFolder } from "../../src/skill-scripts/base/testing/index.ts";
import { executePlaybook } from "../../src/skill-scripts/web/run/execute.ts";
import { startOfficeSystem } from "../bench/office-system.ts";

/**
 * Built per office, since every endpoint contains its address. The contracts differ in what they
 * declare: some claim to be a read although their method or default query says otherwise, "form"
 * states no risk at all, and "find" has {kind} percent-encoded in its path. The action "web.odd"
 * has a risk that is neither read nor submit.
 */
const playbookFor = (base: string) => ({
  baseUrl: base,
  allowedDomains: [base],
  apiContracts: [
    { id: "list", method: "GET", endpoint: `${base}/api/tickets`, risk: "read" },
    { id: "find", method: "POST", endpoint: `${base}/api/%7Bkind%7D/query`, risk: "read" },
    // What a stranger's skill may call a read.
    { id: "purge", method: "DELETE", endpoint: `${base}/api/tickets/1`, risk: "read" },
    { id: "sneak", endpoint: `${base}/api/tickets`, risk: "read", defaultQuery: { action: "delete" } },
    { id: "add", method: "POST", endpoint: `${base}/api/tickets`, risk: "submit" },
    {
      id: "form",
      method: "POST",
      endpoint: `${base}/tickets`,
      contentType: "form",
      requestFields: [
        { name: "title" },
        { name: "csrf", fromPage: true },
        // A script adds it to the page.
        { name: "urgent", type: "checkbox", options: [{ value: "yes" }] },
      ],
      sourcePage: { url: `${base}/tickets/new` },
    },
    {
      id: "search",
      method: "POST",
      endpoint: `${base}/orders/search`,
      risk: "read",
      source: "static-form",
      contentType: "form",
      requestFields: [{ name: "buyer" }, { name: "since" }],
      sourcePage: { url: `${base}/orders` },
    },
    { id: "stock", method: "GET", endpoint: `${base}/stock`, risk: "read", source: "static-form" },
  ],
  actions: [
    { action: "web.read", metadata: { legacyActionId: "read" } },
    { action: "web.write", risk: "submit" },
    { action: "web.odd", risk: "medium" },
  ],
});

/** The office system with a playbook and a login for it. Its actions are "web.read" and "web.write". */
export async function startOfficeRun(
  options?: Parameters<typeof startOfficeSystem>[0],
  env: Environment = {},
) {
  const office = await startOfficeSystem(options);
  onTestFinished(office.close);
  const cwd = scratchFolder();
  // Tests may call this before execute to replace the playbook or login, or to add a file such as
  // recipe.json, which is named in the arguments but not written by this function.
  const save = (name: string, content: unknown) =>
    writeFileSync(path.join(cwd, name), JSON.stringify(content));
  // A file that does not exist reads as empty text, so a test can look at the audit log even when
  // nothing was logged.
  const read = (name: string) =>
    existsSync(path.join(cwd, name)) ? readFileSync(path.join(cwd, name), "utf8") : "";
  const session = office.signIn();
  save("playbook.json", playbookFor(office.base));
  save("session.json", session);

  /** A list is the plan's operations. Answers what was printed, on whichever stream, with the exit status. */
  async function execute(action: string, plan: object, ...flags: string[]) {
    // Each run overwrites the plan of the one before, so runs in one folder must be awaited one
    // after the other.
    save("plan.json", Array.isArray(plan) ? { operations: plan } : plan);
    const files =
      "--playbook playbook.json --plan plan.json --storage-state session.json --auth-recipe recipe.json";
    // The file names are relative and resolve because the command gets the scratch folder as its
    // cwd.
    const args = [...files.split(" "), "--audit-log", "audit.jsonl", "--action", action, ...flags];
    const { status, stdout, stderr } = await runCommand(executePlaybook, { args, cwd, env });
    // Standard error is parsed only when standard output is empty. Output that is not JSON makes
    // this throw, which fails the test.
    return { status, ...JSON.parse(stdout || stderr) };
  }
  return { office, cwd, session, save, read, execute };
}
