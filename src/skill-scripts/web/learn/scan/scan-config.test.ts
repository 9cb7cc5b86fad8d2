/*
 * Drives the scan command from its flags to its exit status and printed JSON, without a browser
 * being launched in these tests. Either validation refuses the flags, or `--dry-run` prints the
 * settled configuration in place of a scan.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { runCommand, scratchFolder } from "../../../base/testing/index.ts";
import { BASE, jsonFile } from "../testing/index.ts";
import { scanWebSystem } from "./scan-web-system.ts";

/**
 * User, password, port, path and capitals are there to be stripped: the second test expects plain
 * `example.test`.
 */
const SCOPE = ["--base-url", BASE, "--allowed-domain", "https://ann:pw@Example.test:8443/x"];

// Checks run in the order scope, policy, source map, so a row for a later check needs flags that
// pass the earlier ones. `ample.test` is a mere string ending of `example.test`, which must not
// count as a match.
it.each<[string, string[]]>([
  ["INVALID_BASE_URL", ["--base-url", "ftp://oa.example.test"]],
  ["ALLOWLIST_REQUIRED", ["--base-url", BASE]],
  ["BASE_DOMAIN_NOT_ALLOWED", ["--base-url", BASE, "--allowed-domain", "ample.test"]],
  ["INVALID_LEARNING_MODE", [...SCOPE, "--learning-mode", "bold"]],
  ["TEST_LAB_CONFIRMATION_REQUIRED", [...SCOPE, "--learning-mode", "test-lab", "--allow-mutating-learning"]],
  ["MUTATING_LEARNING_REQUIRES_TEST_LAB", [...SCOPE, "--allow-mutating-learning"]],
  ["INVALID_FRONTEND_SOURCE", [...SCOPE, "--frontend-source", "absent.json"]],
])("refuses with %s before a browser starts", async (code, args) => {
  const { status, stderr } = await runCommand(scanWebSystem, { args });
  expect([status, JSON.parse(stderr).code]).toEqual([2, code]);
});

it("clamps its limits, and takes its seeds from a source map beside its output", async () => {
  const cwd = scratchFolder();
  // Two routes have parameters and one is a duplicate, so a single seed remains while the hint
  // count stays 4.
  const routeHints = ["/orders", "/orders/:id", "/files/*", "/orders"].map((route) => ({ path: route }));
  writeFileSync(
    path.join(cwd, "frontend-source-map.json"),
    JSON.stringify({ ok: true, kind: "frontend-source-map", routeHints }),
  );
  const args = [
    ...SCOPE,
    "--max-pages",
    "120",
    "--timeout-ms",
    "500",
    "--out",
    path.join(cwd, "scan.json"),
    "--dry-run",
  ];
  expect(JSON.parse((await runCommand(scanWebSystem, { args })).stdout)).toMatchObject({
    allowedDomains: ["example.test"],
    maxPages: 100,
    timeoutMs: 1000,
    seedRoutes: ["/orders"],
    routeHintCount: 4,
  });
  // The named file wins over the valid map beside the output, so its missing `kind` is refused.
  const otherKind = await runCommand(scanWebSystem, {
    args: [...args, "--frontend-source", jsonFile({ ok: true })],
  });
  expect(otherKind.status).toBe(2);
});
