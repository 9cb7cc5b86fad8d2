/*
 * Checks scope tokens at the edges of their lifetime and against altered parts, then how a turn's
 * token travels through a shortened guide, and how the secret file recovers from a crash. The
 * token cases share one grant and a fixed clock, so the results do not depend on when the tests
 * run.
 */
import { statSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { truncateSystemGuidance } from "../engine-text/index.ts";
import { openJobBench, SCOPE } from "../store/long-tasks/jobs-fixture.ts";
import {
  appendProcessJobProtocolGuidance,
  buildProcessJobTurnGuidance,
  ensureLongTaskSecret,
  issueTurnScopeToken,
} from "./index.ts";
import { issueScopeToken, verifyScopeToken } from "./scope-token.ts";

/**
 * 43 base64url characters decode to 32 bytes, the least that issuing accepts.
 */
const secret = "s".repeat(43);
const ISSUED = 1_000_000;
const grant = { secret, scope: SCOPE, operations: ["start"], ttlMs: 5000, now: () => ISSUED };
const token = issueScopeToken(grant);
const [body, signature] = token.split(".");
/**
 * A valid body for another session. Joined to the first token's signature, it shows that the
 * signature is bound to the scope.
 */
const [otherBody] = issueScopeToken({ ...grant, scope: { ...SCOPE, sessionId: "other" } }).split(".");

test.each([
  ["at its last moment", token, { now: () => ISSUED + 5000 }, undefined],
  ["a moment later", token, { now: () => ISSUED + 5001 }, "SCOPE_TOKEN_EXPIRED"],
  ["from a clock that is 59 s ahead", token, { now: () => ISSUED - 59_000 }, undefined],
  ["from one that is 61 s ahead", token, { now: () => ISSUED - 61_000 }, "INVALID_SCOPE_TOKEN"],
  ["for another operation", token, { operation: "stop" }, "SCOPE_OPERATION_FORBIDDEN"],
  ["under another secret", token, { secret: "t".repeat(43) }, "INVALID_SCOPE_TOKEN"],
  ["with another conversation's body", `${otherBody}.${signature}`, {}, "INVALID_SCOPE_TOKEN"],
  ["with padding", `${token}=`, {}, "INVALID_SCOPE_TOKEN"],
  ["with a third part", `${token}.more`, {}, "INVALID_SCOPE_TOKEN"],
  ["without a signature", `${body}.`, {}, "INVALID_SCOPE_TOKEN"],
])("a token %s", (_case, given, check, error) => {
  // The row's fields come last and so replace the defaults; each row changes only what it tests.
  const verdict = verifyScopeToken(given, { secret, operation: "start", now: () => ISSUED, ...check });
  expect(verdict).toMatchObject(error ? { ok: false, error } : { ok: true, scope: SCOPE });
});

// In turn: a secret that is too short, a capital letter that the name pattern rejects, and a blank
// project id.
test.each([{ secret: "short" }, { operations: ["Start"] }, { scope: { ...SCOPE, projectId: " " } }])(
  "no token is issued for %j",
  (fault) => expect(() => issueScopeToken({ ...grant, ...fault })).toThrow(TypeError),
);

test("a turn's token reaches also a model whose guide is cut, and serves all operations for three days", () => {
  // Forty sections of 190 characters make 7600, well over the 4000 that the cut below leaves.
  const guide = appendProcessJobProtocolGuidance(`Head\n${`## Skill\n${"words ".repeat(30)}\n`.repeat(40)}`);
  expect(appendProcessJobProtocolGuidance(guide)).toBe(guide);
  const cut = truncateSystemGuidance(
    `${guide}\n\n${buildProcessJobTurnGuidance(issueTurnScopeToken(grant))}`,
    4000,
  );
  const given = /scopeToken: `(.+)`/.exec(cut)?.[1] ?? "";
  // The grant named only "start" and five seconds, yet the turn's token allows five operations for
  // 72 hours.
  expect(verifyScopeToken(given, { secret, operation: "logs", now: () => ISSUED })).toMatchObject({
    operations: ["list", "logs", "start", "status", "stop"],
    expiresAt: ISSUED + 72 * 3_600_000,
  });
});

test("a secret file that a crash left empty is refused while it is new, and then replaced for good", () => {
  const filePath = path.join(openJobBench().folder, "scope.key");
  const ensure = () => ensureLongTaskSecret({ envSecret: "", filePath });
  writeFileSync(filePath, "");
  // A modification time one minute ahead keeps the file new, however slowly the test runs.
  utimesSync(filePath, new Date(), new Date(Date.now() + 60_000));
  expect(ensure).toThrow("LONG_TASK_SECRET_INVALID");
  utimesSync(filePath, 0, 0);
  // The second call must return the secret that the first one stored, not make another.
  expect(ensure()).toBe(ensure());
  expect(statSync(filePath).mode & 0o777).toBe(0o600);
});
