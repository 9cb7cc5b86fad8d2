/*
 * Runs one recorded request through the whole chain: HarWriter puts it into a file, and
 * learnAuthRecipe and harToContracts then read that same file. Secrets stand in the address, the
 * headers and both bodies, so the test shows at once that none reaches the disk and that what is
 * left is enough to learn from.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { scratchFolder } from "../../../base/testing/index.ts";
import { learnAuthRecipe } from "../recipe/auth-recipe.ts";
import { secretHider } from "../scan/session-secrets.ts";
import { BASE } from "../testing/index.ts";
import { secretParametersOf } from "./har.ts";
import { harToContracts } from "./har-to-contracts.ts";
import { HarWriter } from "./har-writer.ts";

const SCOPE = { baseUrl: BASE, allowedDomains: ["example.test"] };
const TOKEN = "0b1c2d3e-aaaa-4bbb-8ccc-123456789abc";

it("writes no secret, and still gives the recipe and a contract for any record", async () => {
  const lastPage = {
    name: "back",
    value: "%2Fapi%2F2%2Forders%2F7%2Flist",
    domain: "example.test",
    path: "/",
  };
  // The cookie holds the request's own path in encoded form. The endpoint expected below shows
  // that hiding the session's values leaves this path readable.
  const session = {
    cookies: [lastPage],
    origins: [{ origin: BASE, localStorage: [{ name: "jwt", value: TOKEN }] }],
  };
  const file = path.join(scratchFolder(), "scan.har");
  const json = (value: object) => ({ text: JSON.stringify(value), mimeType: "application/json" });
  const [url, requestBody] = [
    `${BASE}/api/2/orders/7/list?access_token=hush-1&sid=${TOKEN}`,
    json({ kind: "lines", password: "hush-3", token: TOKEN }),
  ];
  const writer = new HarWriter(file, secretHider(session, BASE));
  writer.add({
    ...{ method: "POST", url, status: 200, secretParameters: secretParametersOf(url, requestBody) },
    headers: [
      { name: "X-Who", value: `Token ${TOKEN}` },
      { name: "X-CSRF", value: "hush-2" },
    ],
    requestBody,
    responseBody: json({ data: TOKEN, refreshToken: "hush-4" }),
    ...{ isBase64: false, resourceType: "xhr" },
  });
  // Writes the closing brackets, without which the file is no whole JSON for the readers below.
  writer.close();

  expect(readFileSync(file, "utf8")).not.toMatch(/hush|0b1c2d3e/);
  // Arrays must match in length too, so the password may not turn up among the unresolved
  // parameters.
  expect(await learnAuthRecipe(session, file, SCOPE)).toMatchObject({
    headerRules: [{ name: "X-Who", key: "jwt", format: "Token {{value}}" }],
    parameterRules: [
      { name: "sid", in: "query", source: "localStorage", key: "jwt" },
      { name: "token", in: "body" },
    ],
    unresolvedHeaders: [{ name: "X-CSRF" }],
    unresolvedParameters: [{ name: "access_token" }],
  });
  // The 7 in the path has become {id}, and password and token give no field.
  expect((await harToContracts(file, SCOPE)).contracts).toMatchObject([
    {
      endpoint: `${BASE}/api/2/orders/{id}/list`,
      requestFields: [{ name: "id" }, { name: "kind", examples: ["lines"] }],
    },
  ]);
});
