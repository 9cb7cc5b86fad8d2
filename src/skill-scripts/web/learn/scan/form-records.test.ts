import { expect, it } from "vitest";
import { BASE } from "../testing/index.ts";
import { buildApiContract, formRecord } from "./form-records.ts";

const POLICY = { learningMode: "read-only", testEnvironment: "", allowMutatingLearning: false } as const;

function contractOf(action: string, ...fields: [type: string, name: string][]) {
  const plain = { label: "", tag: "input", placeholder: "", autocomplete: "", options: [] };
  const states = { required: false, disabled: false, readonly: false };
  const inputs = fields.map(([type, name]) => ({ ...plain, ...states, type, name }));
  const page = { url: `${BASE}/orders/3/edit`, baseUri: `${BASE}/orders/3/edit` };
  const form = formRecord(
    { label: "", action, method: "POST", submitButtons: ["Save"], fields: inputs },
    page,
    ["example.test"],
  );
  return buildApiContract(page.url, form, POLICY);
}

it("takes hidden fields from the page, but not the one that switches a checkbox off", () => {
  expect(
    contractOf("", ["hidden", "form_token"], ["hidden", "private"], ["checkbox", "private"]).requestFields,
  ).toMatchObject([
    { name: "form_token", fromPage: true, sensitive: true },
    { name: "private", type: "checkbox" },
  ]);
});

it.each([
  ["", `${BASE}/orders/3/edit`],
  ["../3;jsessionid=A1?tab=2&csrf_token=x", `${BASE}/orders/3?tab=2`],
  ["https://elsewhere.test/collect", ""],
])("a form with the action %j is sent to %j", (action, endpoint) => {
  expect(contractOf(action)).toMatchObject({ endpoint, needsSubmitProbe: endpoint === "" });
});
