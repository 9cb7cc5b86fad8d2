/*
 * Builds small forms by hand, passes them through formRecord and buildApiContract, and compares
 * the resulting contract. contractAt does this for all the tests, and contractOf fixes the page to
 * /orders/3/edit without HTML. That matters because only a form found written out in the HTML can
 * be opened for any record; without it the contract can at most be marked oneRecord.
 */
import { expect, it } from "vitest";
import { BASE } from "../testing/index.ts";
import { buildApiContract, formRecord } from "./form-records.ts";

const POLICY = { learningMode: "read-only", testEnvironment: "", allowMutatingLearning: false } as const;

type Field = [type: string, name: string, more?: object];

const contractOf = (action: string, ...fields: Field[]) => contractAt("/orders/3/edit", action, fields);

function contractAt(address: string, action: string, fields: Field[], copies = 1, html = "") {
  const plain = { label: "", tag: "input", placeholder: "", autocomplete: "", options: [] };
  const states = { required: false, disabled: false, readonly: false, place: 0, isShown: true };
  const inputs = fields.map(([type, name, more]) => ({ ...plain, ...states, type, name, ...more }));
  const page = { url: BASE + address, baseUri: BASE + address, html };
  // Every field is sent as "1" except one called "empty". A text field with a value makes the form
  // count as showing a record.
  const sent = fields.map(([, name]) => ({ name, value: name === "empty" ? "" : "1" }));
  const form = formRecord(
    { label: "", action, method: "POST", submitButtons: ["Save"], pressed: [], fields: inputs, sent },
    page,
    ["example.test"],
  );
  // The first must be the very same object, since twins are sought among the forms that are not
  // identical to it. The copies stand for the other rows of a list.
  const forms = Array.from({ length: copies }, (_, at) => (at === 0 ? form : { ...form }));
  return buildApiContract({ url: page.url, forms }, form, POLICY);
}

// The arrays must also match in length, so a leftover hidden "private" would fail the test.
it("takes hidden fields from the page, but not the one that switches a checkbox off", () => {
  expect(
    contractOf("", ["hidden", "form_token"], ["hidden", "private"], ["checkbox", "private"]).requestFields,
  ).toMatchObject([
    { name: "form_token", fromPage: true, sensitive: true },
    { name: "private", type: "checkbox" },
  ]);
});

it("takes a value for each line where a field stands in several", () => {
  const lines = contractOf("/orders/3", TITLE, ["text", "qty"], ["text", "qty"]).requestFields;
  expect(lines.map(({ name, type }) => [name, type])).toEqual([
    ["title", "text"],
    ["qty", "lines"],
  ]);
});

it("keeps no value of a box that stands in a line, since it would name that line of that order", () => {
  const inLine = { isInLine: true, options: [{ label: "", value: "71" }] };
  // The box becomes "line-boxes" only because qty beside it stands in a line, and its value 71 is
  // then left out.
  const order = contractOf("", ["text", "qty", { isInLine: true }], ["checkbox", "remove", inLine]);
  expect(order.requestFields.at(-1)).toMatchObject({ name: "remove", type: "line-boxes", options: [] });
});

it.each([
  ["", `${BASE}/orders/3/edit`],
  ["../3;jsessionid=A1?tab=2&csrf_token=x", `${BASE}/orders/3?tab=2`],
  ["https://elsewhere.test/collect", ""],
])("a form with the action %j is sent to %j", (action, endpoint) => {
  expect(contractOf(action)).toMatchObject({ endpoint, needsSubmitProbe: endpoint === "" });
});

/**
 * Has to stand above the next table, which reads it while the file loads. The test further up
 * reads it only when it runs.
 */
const TITLE: Field = ["text", "title"];

// The first two rows are no record: "kind" chooses nothing, and a sign-in token does not count as
// a hidden field, nor the 2 in the path as a record. The others each have one reason: a shown
// field filled in by the link, a record in the action, one in the page's address, a "_method"
// field, nothing but unseen fields, and a twin in another row.
it.each<[page: string, action: string, hidden: string, shown: Field[], copies: number, oneRecord: boolean]>([
  ["/orders/new", "/orders", "kind", [TITLE], 1, false],
  ["/orders/3", "/api/2/search", "csrf_token", [TITLE], 1, false],
  ["/orders/new?order[parent]=3&tab=1", "/orders", "kind", [TITLE, ["text", "order[parent]"]], 1, true],
  ["/orders/3/edit", "/orders/3", "csrf_token", [TITLE], 1, true],
  ["/edit.do?orderId=3", "/save.do", "orderNo", [TITLE], 1, true],
  ["/projects/sales/settings", "/projects/sales", "_method", [TITLE], 1, true],
  ["/orders", "/orders/ship", "no", [], 1, true],
  ["/orders", "/orders/rename", "no", [TITLE], 2, true],
])(
  "knows whether a form on %s, sent to %s, acts on one record",
  (page, action, hidden, shown, copies, oneRecord) => {
    expect(contractAt(page, action, [["hidden", hidden], ...shown], copies).oneRecord ?? false).toBe(
      oneRecord,
    );
  },
);

it("takes no number for a record where an empty form creates one", () => {
  // The HTML matches what is sent, so the missing formPage comes from the empty text field: the
  // form shows no record, and the 1 of "queue" is not taken for an id.
  const html = "<form method=post><input type=hidden name=queue value=1><input name=empty></form>";
  const fields: Field[] = [
    ["hidden", "queue"],
    ["text", "empty"],
  ];
  expect(contractAt("/ticket/create?queue=1", "", fields, 1, html).formPage).toBeUndefined();
});

// In the first row the action names the record itself, so both addresses get an open place. In the
// second the action has no number; the hidden "no" repeats the 1 of the page's address, so the
// caller fills in that field and only the form page is opened.
it.each<[page: string, action: string, hidden: Field[], endpoint: string, formPage: string]>([
  ["/edit.do?id=1", "/edit.do?id=1", [], "/edit.do?id=%7Bid%7D", "/edit.do?id=%7Bid%7D"],
  ["/job.do?cmd=edit&no=1", "/save.do", [["hidden", "no"]], "/save.do", "/job.do?cmd=edit&no=%7Bno%7D"],
])(
  "of a record that only a parameter names, as on %s, changes the one that the caller names",
  (page, action, hidden, endpoint, formPage) => {
    const inputs = hidden.map(([type, name]) => `<input type=${type} name=${name} value=1>`);
    const html = `<form method=post action="${action}">${inputs}<input name=title value=1></form>`;
    const learned = contractAt(page, action, [...hidden, TITLE], 1, html);
    expect(learned).toMatchObject({ endpoint: BASE + endpoint, formPage: BASE + formPage });
    expect(learned.requestFields.filter(({ required }) => required).map(({ name }) => name)).toEqual([
      "record-name",
      ...hidden.map(([, name]) => name),
    ]);
  },
);

it.each([
  ["/orders/3/edit", "/orders/3", 1, "/orders/%7Bid%7D"],
  ["/orders/3", "/orders/3/lines/5", 1, undefined],
  ["/orders/3/edit", "/orders/3", 2, undefined],
])(
  "of a form on %s, sent to %s, with the value %i on the page, learns the endpoint %s",
  (page, action, value, endpoint) => {
    // The form is sent with title "1". A 2 in the HTML means the page does not give the record's
    // own values, and an action with both 3 and 5 names two records; either way the contract stays
    // with one record.
    const html = `<form method=post action="${action}"><input name=title value=${value}></form>`;
    const learned = contractAt(page, action, [TITLE], 1, html);
    // The endpoint is set in either case, so formPage decides whether it was opened for any
    // record.
    expect(learned.formPage && learned.endpoint).toBe(endpoint && BASE + endpoint);
    expect(learned.oneRecord).toBe(endpoint ? undefined : true);
  },
);
