import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { describeLearnedWrite } from "./learned-write.ts";

test("the card names each line of an order by the page's own words, with what it had before", () => {
  const folder = path.join(dataFolderForTest(), "tovix-config", "skills", "learned-crm");
  mkdirSync(folder, { recursive: true });
  const save = (name: string, content: object) =>
    writeFileSync(path.join(folder, name), JSON.stringify(content));
  const properties = { qty: { name: "qty", label: "Quantity" }, name: { name: "record-name" } };
  const capability = { id: "web.save", title: "Change Order", risk: "submit", params: { properties } };
  save("web-system-playbook.json", {});
  save("capability-map.json", {
    systemId: "crm",
    systemName: "CRM",
    capabilities: [{ ...capability, execution: { apiContractRefs: ["save"] } }],
  });
  const requestFields = [{ name: "qty" }, { name: "record-name" }];
  const endpoint = "https://crm.test/save";
  save("api-map.json", { contracts: [{ id: "save", method: "POST", endpoint, requestFields }] });
  const changes = [
    {
      name: "qty",
      values: [
        { line: "Bolt", was: "5", is: "5" },
        { line: "Nut", was: "7", is: "8" },
      ],
    },
  ];
  const told = describeLearnedWrite("web_learned_crm_crm__save", { qty: "[null,8]", name: "A-17" }, changes);
  expect(told.webWrite).toMatchObject({
    title: "Order: A-17",
    body: { Quantity: ["Bolt: 5", "Nut: 7 → 8"] },
  });
});
