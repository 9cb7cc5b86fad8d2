import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { normalizePlaybookSpec } from "./playbook.ts";
import { createConnectorStore } from "./playbook-store.ts";

const CRM = {
  ...{
    id: " CRM ",
    name: "Sales",
    baseUrl: "https://app.crm.test/#top",
    allowedDomains: ["https://crm.test/x"],
  },
  connector: {
    id: "crm",
    name: "CRM",
    kind: "web",
    capabilities: ["web.save"],
    metadata: { accessToken: "t" },
  },
  actions: [{ action: "web.save", title: "Save", risk: "submit" }],
  apiContracts: [{ endpoint: "https://crm.test/save", method: "post" }],
};

test("stores the normal form, lists it redacted, and passes over what is no playbook", async () => {
  const folder = folderForTest();
  const store = createConnectorStore(folder);
  expect(store.savePlaybook(CRM)).toMatchObject({
    ...{ id: "crm", baseUrl: "https://app.crm.test/", allowedDomains: ["crm.test"] },
    actions: [{ confirmation: "review", connectorKind: "web" }],
    apiContracts: [{ id: "api-1", method: "POST", risk: "submit" }],
  });
  writeFileSync(path.join(folder, "broken.json"), "{");
  expect(await store.listPlaybooksPublic()).toMatchObject([
    { connector: { metadata: { accessToken: "[redacted]" } } },
  ]);
  expect(() => store.removePlaybook("../crm")).toThrow("connector playbook id is invalid");
  expect([store.removePlaybook("crm"), store.removePlaybook("crm")]).toEqual([true, false]);
});

test.each([
  [{ id: "../x" }, "id must start with a lowercase letter"],
  [{ name: " " }, "name is required"],
  [
    { baseUrl: "https://evilcrm.test" },
    "allowedDomains must include baseUrl host or parent domain: evilcrm.test",
  ],
  [
    { actions: [{ ...CRM.actions[0], confirmation: "none" }] },
    "web.save requires review or explicit confirmation",
  ],
  [
    { actions: [{ ...CRM.actions[0], risk: "destructive" }] },
    "destructive actions require explicit confirmation",
  ],
  [
    { apiContracts: [{ endpoint: "https://other.test" }] },
    "apiContracts[0].endpoint is outside allowedDomains",
  ],
])("refuses %j", (change, message) => {
  expect(() => normalizePlaybookSpec({ ...CRM, ...change })).toThrow(message);
});
