/*
 * Tests tokens by themselves first, then the secret file, grants and the registry on real files.
 * The token tests share one token, signed at a fixed time, and vary the options or the payload.
 * The grant tests build an owner, grant through it, and read the result back from the registry and
 * from the token's claims. The data folder is set before each test, so paths are worked out inside
 * the helpers and tests.
 */
import { createHmac } from "node:crypto";
import { readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, test } from "vitest";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { DEFAULT_TTL_MS } from "./claims.ts";
import * as identity from "./index.ts";
import { runtimeIdentityInstallSecret } from "./install-secret.ts";
import { issueRuntimeIdentity, TOKEN_PREFIX, type VerifyOptions } from "./token.ts";

const {
  grantOpencodeRuntimeIdentity: grant,
  revokeOpencodeRuntimeIdentity: revoke,
  verifyRuntimeIdentity: verify,
} = identity;
/**
 * The secret has the shortest accepted length, as 31 characters are refused below. The fixed time
 * lets the tests hit limits to the millisecond.
 */
const signing = { secret: "s".repeat(32), audience: "tool-broker", now: 1_000_000 };
const ids = {
  principalId: "p",
  workspaceId: "w",
  projectId: "w",
  sessionId: "c",
  turnId: "t",
  attemptId: "a",
};
/**
 * The unsorted list with a duplicate and the absent agentId show normalization: the first test
 * expects a, b and "lead".
 */
const token = issueRuntimeIdentity({ ...ids, capabilities: ["b", "a", "a"] }, signing);

/**
 * Signs changed claims with the right key, so that a refusal comes from the checks on the content
 * and not from the signature. The HMAC covers prefix and payload with the dot between them.
 */
function signedWith(changes: object): string {
  const payload = Buffer.from(JSON.stringify({ ...verify(token, signing), ...changes })).toString(
    "base64url",
  );
  const signed = `${TOKEN_PREFIX}.${payload}`;
  return `${signed}.${createHmac("sha256", signing.secret).update(signed).digest("base64url")}`;
}

let folder = "";
const registry = () =>
  identity.createRuntimeIdentityRegistry({ filePath: identity.runtimeIdentityRegistryPath() });
/**
 * The two modes differ on purpose: a grant must take "plan" from the spawn options over "full",
 * which the config was built with.
 */
const ownerOf = (sessionId: string, activeSkillIds: string[] = []) => ({
  sessionId,
  spawnOptions: {
    permissionMode: "plan",
    runtimeIdentity: identity.buildOpencodeRuntimeIdentityConfig(sessionId, "", {
      activeSkillIds,
      permissionMode: "full",
    }),
  },
});
/**
 * The process secret is cached on first use, so it stays the same when the next test gets another
 * folder.
 */
const claimsOf = (granted: string) =>
  verify(granted, { secret: identity.runtimeIdentityProcessSecret(), audience: "tool-broker" });

beforeEach(() => {
  folder = dataFolderForTest();
});

test("a token holds from a minute before its issue until its expiry", () => {
  // The two outermost accepted times. One millisecond further on either side is refused in the
  // table below.
  for (const now of [signing.now - 60_000, signing.now + DEFAULT_TTL_MS - 1])
    expect(verify(token, { ...signing, now })).toMatchObject({
      ...ids,
      agentId: "lead",
      capabilities: ["a", "b"],
    });
});

// toThrow looks for the text within the message, so a row may name the code alone or the code with
// the start of its text. The options of a row replace those in signing.
test.each<[string, string, Partial<VerifyOptions>]>([
  ["MALFORMED", `${token}.more`, {}],
  ["SECRET_INVALID", token, { secret: "s".repeat(31) }],
  ["INVALID_SIGNATURE", token, { secret: "t".repeat(32) }],
  ["INVALID_SIGNATURE", token.slice(0, -1), {}],
  ["VERSION_UNSUPPORTED", signedWith({ schemaVersion: 2 }), {}],
  ["MALFORMED: payload is not canonical", signedWith({ extra: 1 }), {}],
  ["MALFORMED: payload is not canonical", signedWith({ capabilities: ["b", "a"] }), {}],
  ["FIELD_INVALID: ttlMs", signedWith({ expiresAt: signing.now + DEFAULT_TTL_MS + 1 }), {}],
  ["FIELD_INVALID: turnId", signedWith({ turnId: "a\nb" }), {}],
  ["AUDIENCE_MISMATCH", token, { audience: "other" }],
  ["EXPIRED", token, { now: signing.now + DEFAULT_TTL_MS }],
  ["NOT_YET_VALID", token, { now: signing.now - 60_001 }],
  ["SCOPE_MISMATCH: turnId", token, { expected: { sessionId: null, turnId: "other" } }],
  ["REVOKED", token, { isRevoked: () => true }],
])("refuses with %s", (error, given, options) => {
  expect(() => verify(given, { ...signing, ...options })).toThrow(`RUNTIME_IDENTITY_${error}`);
});

test("the secret is made once, and one that a crash left empty is replaced when nobody can be writing it", () => {
  const filePath = path.join(folder, "secret");
  writeFileSync(filePath, "");
  expect(() => runtimeIdentityInstallSecret({ filePath })).toThrow("RUNTIME_IDENTITY_SECRET_INVALID");
  // A fresh empty file may still be in another writer's hands and is refused. Setting its time
  // back to 1970 makes it count as abandoned.
  utimesSync(filePath, 1, 1);
  const secret = runtimeIdentityInstallSecret({ filePath });
  // 48 random bytes take 64 characters at six bits each. The folder listing shows that no
  // temporary file stays behind.
  expect([secret.length, statSync(filePath).mode & 0o777, readdirSync(folder)]).toEqual([
    64,
    0o600,
    ["secret"],
  ]);
  // Age alone must not replace a secret that has content, or tokens already issued would stop
  // verifying.
  utimesSync(filePath, 1, 1);
  expect(runtimeIdentityInstallSecret({ filePath })).toBe(secret);
});

test("a sub-agent's grant ends with its parent's next turn or revocation, and leaves other conversations alone", () => {
  const owner = ownerOf("c1");
  // A function, because the parent's second turn ends the first child grant and the revocation
  // below needs a live one.
  const child = () => grant(owner, { sessionID: "child", parentID: "e1" }, { turnId: "t" });
  const other = grant(ownerOf("c2"), { sessionID: "e2" }, {});
  grant(owner, { sessionID: "e1" }, {});
  child();
  const second = grant(owner, { sessionID: "e1" }, { turnId: "t" });
  // resolve is passed without its object, and isRevoked likewise below, so neither may rely on
  // `this`.
  expect(["e1", "child"].map(registry().resolve)).toEqual([second, ""]);
  expect(claimsOf(second)).toMatchObject({ principalId: "session:c1", turnId: "t", permissionMode: "plan" });

  // Read before the revocation, since the registry then no longer gives out the tokens; child()
  // grants anew here.
  const nonces = [second, child(), other].map((granted) => claimsOf(granted).nonce);
  // The second call returns false because the first has left nothing to revoke.
  expect([revoke(owner, "e1"), revoke(owner, "e1")]).toEqual([true, false]);
  expect(nonces.map(registry().isRevoked)).toEqual([true, true, false]);
  expect(["e1", "child", "e2"].map(registry().resolve)).toEqual(["", "", other]);
});

test.each([12, 120])(
  "a hundred skills with ids of %i characters leave room for those that open tools",
  (length) => {
    // With the two opening skills, 102 usable ids compete for 64 places. Ids of 120 characters are
    // the longest allowed and also take up far more of the token's length.
    const many = Array.from({ length: 100 }, (_, index) => String(index).padEnd(length, "x"));
    const opening = ["learned-crm", "tovix-mail-assistant"];
    // The opening skills stand last, so they survive only through ranking. The id of 121
    // characters is one too long and must be skipped without failing the grant.
    const granted = grant(ownerOf("c", [...many, "x".repeat(121), ...opening]), { sessionID: "e" }, {});
    expect(claimsOf(granted).activeSkillIds).toEqual(expect.arrayContaining(opening));
  },
);

test("a grant sets a damaged registry aside, and drops expired grants", () => {
  const filePath = path.join(folder, "registry.json");
  writeFileSync(filePath, "{");
  const at = (time: number) => identity.createRuntimeIdentityRegistry({ filePath, now: () => time });
  const request = { token: "t", sessionId: "c", nonce: "n" };
  at(1).grant({ ...request, engineSessionId: "old", expiresAt: 5 });
  // A grant that expires at 5 resolves at 4 but no longer at 5. The two files are the new registry
  // and the damaged one set aside.
  expect([at(4).resolve("old"), at(5).resolve("old"), readdirSync(folder).length]).toEqual(["t", "", 2]);
  // This grant writes the registry again, and the entry that expired at 5 goes with it.
  at(5).grant({ ...request, engineSessionId: "new", expiresAt: 9 });
  expect(Object.keys(JSON.parse(readFileSync(filePath, "utf8")).sessions)).toEqual(["new"]);
});
