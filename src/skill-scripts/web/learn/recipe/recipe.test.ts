import { readFileSync, statSync } from "node:fs";
import { expect, it } from "vitest";
import { runCommand } from "../../../base/testing/index.ts";
import { BASE, harEntry, harFile, jsonFile } from "../testing/index.ts";
import { writeAuthRecipe } from "./auth-recipe.ts";

it("names where each sign-in header comes from, holds no value, and offers only harmless refreshes", async () => {
  const localStorage = [
    { name: "token", value: "secret-1" },
    { name: "user", value: JSON.stringify({ auth: { access: "secret-2" } }) },
    { name: "tab", value: "4" },
  ];
  const session = jsonFile({
    origins: [{ origin: BASE, localStorage }],
    cookies: [
      { name: "copy", value: "secret-1", domain: "oa.example.test" },
      { name: "XSRF", value: "secret-3%3D", domain: "oa.example.test" },
    ],
  });
  const har = harFile(
    harEntry("GET /api/session", { headers: { Authorization: "Bearer secret-1", Cookie: "copy=secret-1" } }),
    harEntry("GET /api/session", {
      headers: { authorization: "Bearer secret-1", "X-Access-Token": "secret-2" },
    }),
    harEntry("POST /auth/logout", { headers: { "X-XSRF-TOKEN": "secret-3=", "X-CSRF": "secret-4" } }),
    harEntry("DELETE /api/session"),
    harEntry("POST /api/token/revoke"),
    harEntry("POST /auth/refresh?now=1"),
    harEntry("POST https://elsewhere.test/refresh", { headers: { "csrf-token": "secret-1" } }),
  );
  const { stdout } = await runCommand(writeAuthRecipe, {
    args: ["--storage-state", session, "--har", har, "--base-url", BASE],
  });
  const { out } = JSON.parse(stdout);
  expect(out).toBe(session.replace(".json", ".auth-recipe.json"));
  expect(statSync(out).mode & 0o777).toBe(0o600);
  const text = readFileSync(out, "utf8");
  expect(text).not.toContain("secret-");
  expect(JSON.parse(text)).toMatchObject({
    headerRules: [
      {
        name: "Authorization",
        source: "localStorage",
        key: "token",
        origin: BASE,
        format: "Bearer {{value}}",
      },
      { name: "X-Access-Token", key: "user", jsonPath: "auth.access", format: "{{value}}" },
      { name: "X-XSRF-TOKEN", source: "cookie", key: "XSRF", decode: true },
    ],
    unresolvedHeaders: [{ name: "X-CSRF" }],
    refreshCandidates: [
      { method: "POST", endpoint: `${BASE}/auth/refresh` },
      { method: "GET", endpoint: `${BASE}/api/session` },
    ],
  });
});
