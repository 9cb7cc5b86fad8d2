/*
 * Tests both mail commands from their arguments to their output and exit status. The connector
 * action talks to a small local service that records requests, and the playbook command works on
 * real files in a scratch folder.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { RawAnswer, runCommand, scratchFolder, startService } from "../base/testing/index.ts";
import { runMailConnectorAction } from "./connector-action.ts";
import { createMailPlaybook } from "./create-playbook.ts";

test("a command line becomes one request, and each failure has its own words and status", async () => {
  const { base, requests } = await startService({
    "POST /v1/mail/read": { ok: false, error: "READ_FAILED" },
    "POST /v1/mail/send": new RawAnswer(401, '{"error":"UNAUTHORIZED"}'),
  });
  const env = { TOVIX_CONNECTOR_BRIDGE_URL: base, TOVIX_CONNECTOR_BRIDGE_TOKEN: "token" };
  // Nothing is expected to listen on this port, so the request fails before any answer.
  const gone = { ...env, TOVIX_CONNECTOR_BRIDGE_URL: "http://127.0.0.1:1" };
  // Lines are split at single spaces, so JSON inside one must hold none.
  const run = (line: string, given: object = env) =>
    runCommand(runMailConnectorAction, { args: line.split(" "), env: { ...given } });
  // `constructor` is inherited by every plain object, so this fails if the command check stops
  // looking at own members only.
  expect(await run("constructor", {})).toMatchObject({ status: 2, stderr: expect.stringMatching(/^usage:/) });
  expect((await run("accounts", {})).stderr).toContain("bridge is not available");
  expect(await run("search")).toMatchObject({ status: 1, stderr: "--account is required\n" });
  expect(await run("read --account a --uid 7")).toMatchObject({
    status: 0,
    stdout: expect.stringContaining("READ_FAILED"),
  });
  expect(await run('send --confirmed yes --account a --body {"to":"x"}')).toMatchObject({
    status: 1,
    stderr: "UNAUTHORIZED\n",
  });
  // A lost answer to `send` must not look like a failed send, hence status 0.
  expect(await run("send --confirmed --account a --body {}", gone)).toMatchObject({
    status: 0,
    stdout: expect.stringContaining("SEND_UNCONFIRMED"),
  });
  // Just two requests arrive: the other runs stop before sending or go to the dead address.
  expect(requests.map(({ body }) => body)).toEqual([
    { accountId: "a", query: { uid: 7 } },
    { accountId: "a", message: { to: "x" }, confirmed: false },
  ]);
});

/**
 * `change` overrides a valid spec. A member set to undefined vanishes in the JSON, which is how a
 * row removes `provider`. The folder `made` does not exist beforehand, so the command has to
 * create it.
 */
async function build(change: object) {
  const cwd = scratchFolder();
  const spec = {
    id: "Work",
    provider: "gmail",
    account: "ann@example.test",
    secretRefs: ["work"],
    ...change,
  };
  writeFileSync(path.join(cwd, "spec.json"), JSON.stringify(spec));
  return runCommand(createMailPlaybook, { cwd, args: ["--out", "made/mail.json", "--spec", "spec.json"] });
}

test("writes a playbook in which sending needs the user's word", async () => {
  const { out } = JSON.parse((await build({ imap: { host: "imap.example.test" } })).stdout);
  expect(JSON.parse(readFileSync(out, "utf8"))).toMatchObject({
    connector: { id: "work-mail", auth: { type: "oauth2" }, metadata: { imap: { port: 993 }, smtp: null } },
    actions: expect.arrayContaining([
      expect.objectContaining({ action: "mail.send", confirmation: "explicit" }),
    ]),
  });
});

test.each([
  [{ token: "t", id: "1" }, "Do not store token; use secretRefs instead"],
  [{ provider: undefined }, "imap-smtp provider requires imap and smtp settings"],
  [{ smtp: { host: "a", port: 70_000 } }, "smtp.port is invalid"],
])("refuses the spec %j", async (change, error) => {
  const { status, stderr } = await build(change);
  expect([status, JSON.parse(stderr)]).toEqual([1, { ok: false, error }]);
});
