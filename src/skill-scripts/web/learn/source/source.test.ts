import { expect, it } from "vitest";
import { RawAnswer, runCommand, startService } from "../../../base/testing/index.ts";
import type { FrontendSourceMap } from "../../model/index.ts";
import { BASE, harEntry, harFile, jsonFile } from "../testing/index.ts";
import { analyzeFrontendSource } from "./source-intelligence.ts";

const script = (url: string, answer = "", content = {}) =>
  harEntry(`GET ${url}`, { type: "script", answer, content });

async function mapOf(entries: object[], ...args: string[]): Promise<FrontendSourceMap> {
  const scope = ["--base-url", BASE, "--allow-domain", "example.test", "--allow-domain", "127.0.0.1"];
  const { stdout } = await runCommand(analyzeFrontendSource, {
    args: ["--har", harFile(...entries), ...scope, ...args],
  });
  return JSON.parse(stdout);
}

it("reads routes and calls with their methods out of the system's own scripts", async () => {
  const { apiHints, routeHints, assets } = await mapOf([
    script(
      "/a.js",
      `a("/api/users?page=2"); b('/static/logo.png', "/", "https://x.test/api/y"); routes = [{ path: "/settings/profile" }];
       fetch("/orders", { method: "POST" }); this.$http.get(\`/api/orders/$\{order.id}\`);
       request({ url: "/api/stock", method: "delete" }); axios.get("/api/users");
       e.a.post("/api/ship"); s({url:"/api/pass",method:"put"}); s({method:"post",url:"/api/sync"}); api("/api/bye","POST")`,
    ),
    script("/b.js", `$axios.post("/api/users")`),
    script("/b.js", `$axios.post("/api/users")`),
    script("https://cdn.test/c.js", `fetch("/api/foreign")`),
  ]);
  expect(Object.fromEntries(apiHints.map(({ path, methods }) => [path, methods]))).toEqual({
    "/api/users": ["GET", "POST"],
    "/api/stock": ["DELETE"],
    "/orders": ["POST"],
    ...{ "/api/ship": ["POST"], "/api/pass": ["PUT"], "/api/sync": ["POST"], "/api/bye": ["POST"] },
    "/api/orders/{id}": ["GET"],
  });
  expect(apiHints[0]).not.toHaveProperty("method");
  expect(apiHints[0]?.sources).toEqual([`${BASE}/a.js`, `${BASE}/b.js`]);
  expect(routeHints.map(({ path }) => path)).toEqual(["/settings/profile", "/orders"]);
  expect(assets).toHaveLength(2);
});

it("keeps to its limits, and says so", async () => {
  const routes = Array.from({ length: 30 }, (_, index) => `"/page${index}"`).join();
  const entries = [
    script("/0.js", "AAAA", { encoding: "base64" }),
    script("/1.js", `${routes}${"中".repeat(500)}`),
    script("/2.js", "x"),
  ];
  const { assets, routeHints, warnings } = await mapOf(
    entries,
    "--max-assets",
    "1",
    "--max-asset-bytes",
    "5",
    "--max-hints",
    "10",
  );
  expect(assets).toMatchObject([{ byteSize: 1789, analyzedBytes: 1024, truncated: true }]);
  expect(routeHints).toHaveLength(10);
  expect(warnings).toEqual([`SKIPPED_BASE64:${BASE}/0.js`, "ASSET_LIMIT_REACHED"]);
});

it("fetches a missing script with the session, and follows no redirect to a sign-out", async () => {
  const { base, requests } = await startService({
    "GET /app.js": new RawAnswer(200, `fetch("/api/found")`),
    "GET /moved.js": new RawAnswer(302, "", { location: "/logout" }),
  });
  const session = jsonFile({ cookies: [{ name: "sid", value: "s3", domain: "127.0.0.1" }] });
  const map = await mapOf([script(`${base}/app.js`), script(`${base}/moved.js`)], "--storage-state", session);
  expect(map).toMatchObject({
    apiHints: [{ path: "/api/found" }],
    coverage: { fetchedAssetCount: 1 },
    warnings: [`FETCH_JS_STATUS:302:${base}/moved.js`],
  });
  expect(requests.map(({ route, headers }) => `${route} ${headers.cookie}`)).toEqual([
    "GET /app.js sid=s3",
    "GET /moved.js sid=s3",
  ]);
});
