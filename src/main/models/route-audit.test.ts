import { expect, test } from "vitest";
import { classifyModelRoute } from "./route-audit.ts";

test.each([
  ["", "", { route: "unconfigured", keyKind: "missing", warnings: [] }],
  ["", "hidden", { route: "direct", warnings: ["direct-route-missing-base-url"] }],
  ["/llm/qwen/v1?key=hidden", "", { route: "gateway", provider: "qwen", baseUrl: "/llm/qwen/v1" }],
  [
    "https://u:hidden@h.example:8/v1?k=hidden",
    "sk-hidden",
    { route: "direct", baseUrl: "https://h.example:8/v1" },
  ],
  [
    "https://h.example",
    "tovixgw.hidden.b",
    { route: "gateway", warnings: ["gateway-provider-not-explicit"] },
  ],
  ["https://h.example/llm/x", "sk-hidden", { warnings: ["gateway-route-has-provider-key-shape"] }],
  ["//u:hidden@h.example", "tovixgw.a.b", { route: "invalid", markers: ["gateway-token"] }],
  ["u:hidden@h.example", "", { route: "invalid", baseUrl: "invalid-url" }],
])("tells the route of %s with %s, and no secret", (TOVIX_API_BASE_URL, TOVIX_API_KEY, expected) => {
  const summary = classifyModelRoute({ TOVIX_API_BASE_URL, TOVIX_API_KEY });
  expect(summary).toMatchObject(expected);
  expect(JSON.stringify(summary)).not.toContain("hidden");
});
