/*
 * Pins down which pairs are sent for a form, taken from its page's markup and overlaid with what a
 * caller gives, and how the resulting changes are told to a person. The tests pass small pages to
 * filledForm or changesOfForm, with a `known` that holds the method and the field names. Where
 * `known` has a record, a missing form or field must throw instead of being sent. For fields that
 * repeat in table rows, values come as lists matched by position, and null in a list leaves that
 * line as it stands.
 */
import { expect, it } from "vitest";
import { changesOfForm, filledForm } from "./fill-form.ts";

const URL = "https://help.example.test/ticket/create";
/**
 * Has the method and address of FORM but none of its fields, and stands before it on the page, so
 * taking the first form that matches the address would fail the test.
 */
const BUTTON_OF_MENU = '<form method=post action="/ticket/create"><input type=submit value=New></form>';
/**
 * Holds one case per field: an entity in a value, a hidden 0 beside a box of the same name, a box
 * that is off, a disabled field, a list with and one without a selected option, a multiple list
 * with nothing chosen, a line break that opens a textarea, and a button. Its action has a query
 * that URL lacks, and the two must still match.
 */
const FORM = `<form method="post" action="/ticket/create?new=1">
  <input type=hidden name=token value="a&amp;b"><input type="hidden" name="notify" value="0">
  <input type=checkbox name=notify value=1 checked><input type=checkbox name=urgent value=1>
  <input name=subject value=""><input name=locked value=1 disabled>
  <select name=queue><option value=3>General<option value="4" selected>Sales</select>
  <select name=priority><option>Low</option><option>High</option></select>
  <select name=tags multiple><option>a</select><textarea name=text>
Dear &lt;all&gt;</textarea>
  <input type=submit name=cancel value=Cancel>
</form>`;

/**
 * Encodes nothing but spaces, to keep the expected texts readable: "token=a&b" is one pair whose
 * value is "a&b".
 */
const sentBy = (pairs: [string, string][]) =>
  pairs
    .map((pair) => pair.join("="))
    .join("&")
    .replaceAll(" ", "+");

it("gives a search the fields that its form hides", () => {
  const html = '<form action="/wiki"><input type=hidden name=do value=search><input name=q></form>';
  const known = { method: "get", names: ["q"], hidden: ["do"] };
  const filled = filledForm({ html, url: URL }, "https://help.example.test/wiki?q=vpn", known, {
    q: ["vpn"],
  });
  expect(sentBy(filled)).toBe("do=search&q=vpn");
  const twice = html.replace("<input name=q>", "<input class=wide name=q><input class=narrow name=q>");
  // Two fields share the name q here, yet the one given value must be sent once.
  const ofBoth = filledForm({ html: twice, url: URL }, "https://help.example.test/wiki", known, {
    q: ["vpn"],
  });
  expect(sentBy(ofBoth)).toBe("do=search&q=vpn");
});

it("sends the form as its page shows it, in its order, with what the caller changes", () => {
  const page = { html: BUTTON_OF_MENU + FORM, url: URL };
  const known = { method: "post", names: ["subject", "queue"], hidden: ["token"] };
  const filled = (given: object) => sentBy(filledForm(page, URL, known, { ...given }));
  const rest = "priority=Low&text=Dear+<all>";
  expect(filled({})).toBe(`token=a&b&notify=0&notify=1&subject=&queue=4&${rest}`);
  // A null unticks the box, so notify=1 goes while the hidden notify=0 stays. The list tags had
  // nothing chosen and so no place among the pairs, which is why tags=a comes last.
  expect(filled({ subject: "VPN", notify: null, urgent: null, queue: "3", tags: ["a"] })).toBe(
    `token=a&b&notify=0&subject=VPN&queue=3&${rest}&tags=a`,
  );
  const elsewhere = { html: FORM.replaceAll("/ticket/create", "/other"), url: URL };
  // No form on this page leads to URL. The known hidden token is still read from the page, but
  // fields such as notify and queue, which nobody gave, are left out.
  expect(sentBy(filledForm(elsewhere, URL, known, { subject: "VPN" }))).toBe("token=a&b&subject=VPN");
});

it("changes a record only by a form that has its fields", () => {
  const record = { chosenBy: [], buttons: ["Cancel"] };
  const known = { method: "post", names: ["id", "subject"], hidden: ["id"], record };
  // Shares the address and the id with the record but has no subject, so a change of the subject
  // must pass it over and use FORM.
  const deletion =
    '<form method=post action="/ticket/create"><input type=hidden name=id value=7><button name=commit>';
  const filled = (html: string, given: object) =>
    sentBy(filledForm({ html, url: URL }, URL, known, { ...given }));
  expect(filled(deletion + FORM, { subject: "VPN" })).toContain("subject=VPN&queue=4");
  expect(() => filled(FORM, { subject: "VPN", due: "1" })).toThrow("no form with due, so nothing was sent");
  expect(() => filled(deletion, { commit: "Save" })).toThrow("no such form for this record");
});

it("presses the button of the record that is meant, and only when the user has read its true name", () => {
  const row = (id: number, name: string) =>
    ["Approve", "Delete"].map(
      (button) =>
        `<tr><td>${name}<td><form method=post action="/orders"><input type=hidden name=id value=${id}><input type=hidden name=do value=${button}><button>${button}</button></form>`,
    );
  // Four forms with one address, two for each record. The hidden id and the words of the button
  // tell them apart: id 2 with "delete" must pass three of them and take the last, whatever the
  // case of the letters.
  const html = `<table>${[...row(1, "Ann"), ...row(2, "Bo &amp; Co")].join("")}</table>`;
  const url = "https://help.example.test/orders";
  const known = { method: "post", names: ["record-name", "id", "do"], hidden: ["do"] };
  const pressed = (id: string, name: string, button = "delete") => {
    const record = { chosenBy: ["id"], buttons: [button] };
    return sentBy(filledForm({ html, url }, url, { ...known, record }, { id, "record-name": name }));
  };
  // The name is compared after its entity is decoded, and it serves as a check alone: record-name
  // is not among the pairs sent.
  expect(pressed("2", "Bo & Co")).toBe("id=2&do=Delete");
  expect(() => pressed("2", "Ann")).toThrow('does not call this record "Ann", so nothing was sent');
  expect(() => pressed("3", "Ann")).toThrow("no such form for this record");
  expect(() => pressed("1", "Ann", "Pay")).toThrow("no such form for this record");
});

/** An order, with a hidden value for each of its lines. */
const orderOf = (lines: [item: string, quantity: string][], hidden = "") =>
  `<form method=post action="/ticket/create"><input name=due value=May><table><tr><th>Item<th>Quantity</tr>${lines
    .map(
      ([item, quantity]) =>
        `<tr><td><select name=item><option value="">-<option value=A${item === "A" ? " selected" : ""}>Bolt<option value=B${item === "B" ? " selected" : ""}>Nut</select><td><input name=qty value="${quantity}"><input type=hidden name=line value="${hidden}"></tr>`,
    )
    .join("")}</table><textarea name=note></textarea></form>`;
const TWO = orderOf(
  [
    ["A", "5"],
    ["B", "7"],
  ],
  "31",
);

// Lists may come as arrays or as JSON text. With lines A/5 and B/7, [null, 8] changes the second
// quantity alone. Empty lines at the end are filled before any is added, and a line beyond the
// last is built like the empty one, with its own empty hidden value. The note stands outside the
// table, so "[1,2]" remains plain text there.
it.each<[about: string, html: string, given: object, sent: string]>([
  [
    "nothing of them is changed",
    TWO,
    { due: "June" },
    "due=June&item=A&qty=5&line=31&item=B&qty=7&line=31&note=",
  ],
  ["one is named", TWO, { qty: [null, 8] }, "due=May&item=A&qty=5&line=31&item=B&qty=8&line=31&note="],
  [
    "learning has seen only one",
    TWO,
    { qty: "[6,null]" },
    "due=May&item=A&qty=6&line=31&item=B&qty=7&line=31&note=",
  ],
  [
    "the page ends with empty ones",
    orderOf([
      ["A", "5"],
      ["", ""],
      ["", ""],
    ]),
    { item: [null, "B"], qty: "[6,7]" },
    "due=May&item=A&qty=6&line=&item=B&qty=7&line=&item=&qty=&line=&note=",
  ],
  [
    "there are more than the page has",
    orderOf([["", ""]]),
    { item: ["A", "B"], qty: ["1", "2"], note: "[1,2]" },
    "due=May&item=A&qty=1&line=&item=B&qty=2&line=&note=[1,2]",
  ],
])("keeps each line of an order as it is when %s", (_, html, given, sent) => {
  const known = { method: "post", names: ["item", "qty", "due"], hidden: [] };
  expect(sentBy(filledForm({ html, url: URL }, URL, known, { ...given }))).toBe(sent);
});

// One value for two lines is ambiguous, a list shorter than the lines could mean a removal, and
// lists of unequal length leave half a line. In the last case the existing line has the hidden
// value 31, unlike the empty one that could be extended above.
it.each<[about: string, html: string, given: object, told: string[]]>([
  [
    "one value for two lines",
    TWO,
    { qty: "8" },
    ["1. item: Bolt | qty: 5\n2. item: Nut | qty: 7", '[null,"new value"]'],
  ],
  ["one line of two", TWO, { item: ["B"], qty: ["8"] }, ["To take a line away"]],
  [
    "half a new line",
    orderOf([["", ""]]),
    { item: ["A", "B"], qty: ["1"] },
    ["Give item, qty as JSON lists of the same length"],
  ],
  [
    "a line beside one that the system knows by a number",
    orderOf([["A", "5"]], "31"),
    { item: [null, "B"], qty: [null, 1] },
    ["in the browser"],
  ],
])("sends nothing for %s, and says what stands there", (_, html, given, told) => {
  const known = { method: "post", names: ["item", "qty", "due"], hidden: [] };
  const fill = () => filledForm({ html, url: URL }, URL, known, { ...given });
  for (const text of ["nothing was sent", ...told]) expect(fill).toThrow(text);
});

/** An order whose page ends with an empty line. Its boxes have values of their own, as has the button that copies it. */
const boxedOrder = (lines: [id: number, item: string, state?: string][]) =>
  `<form method=post action="/ticket/create"><input type=radio name=place value=1 checked>Main store<input type=radio name=place value=2>Harbour
  <table><tr><th>Item<th>Name<th>Urgent<th>Remove</tr>${[...lines, ["", ""]]
    .map(
      ([id, item, state = ""], at) =>
        `<tr><td>${at + 1}<td><input name=item value="${item}"><td>${item && `Brass ${item}`}<td><input type=checkbox name=urgent value=${at + 1} ${state}><td>${id && `<input type=checkbox name=remove value=${id}>`}</tr>`,
    )
    .join("")}</table><button name=copy value=${lines[0]?.[0]}>Copy</button></form>`;
/**
 * The helper adds a third, empty line, which has an urgent box with the value 3 but no remove box.
 * The remove boxes carry 71 and 72, and the copy button carries the first id, 71.
 */
const BOXED = boxedOrder([
  [71, "A"],
  [72, "B", "checked"],
]);

// Callers say true or false, and the page supplies the value: [null, true] for remove sends 72,
// from the second line. Likewise the copy button sends the page's 71 and not the given 30158.
// Boxes of one name outside a table are a group instead, so ["tu"] replaces the ticked "mo".
it.each<[about: string, html: string, given: object, sent: string]>([
  ["its only line", boxedOrder([[71, "A"]]), { remove: true }, "place=1&item=A&remove=71&item="],
  ["one of two", BOXED, { remove: [null, true] }, "place=1&item=A&item=B&urgent=2&remove=72&item="],
  ["another one", BOXED, { urgent: "[true,false]" }, "place=1&item=A&urgent=1&item=B&item="],
  ["none", BOXED, { remove: false, place: "2" }, "place=2&item=A&item=B&urgent=2&item="],
  [
    "none, by a button",
    BOXED,
    { copy: "30158", "pressed-button": "COPY" },
    "place=1&item=A&item=B&urgent=2&item=&copy=71",
  ],
  [
    "one of a group beside two fields of one name",
    `<form method=post action="/ticket/create"><input name=item value=1><input name=item value=2>
      <input type=checkbox name=remove value=mo checked><input type=checkbox name=remove value=tu><button>Copy</button></form>`,
    { remove: ["tu"] },
    "item=1&item=2&remove=tu",
  ],
  [
    "none, by one of two buttons without words",
    `<form method=post action="/ticket/create"><input name=item value=1>
      <button name=move value=up><i></i></button><button name=move value=down><i></i></button></form>`,
    { move: "down" },
    "item=1&move=down",
  ],
])("ticks %s by the value that the page itself has for it", (_, html, given, sent) => {
  const record = { chosenBy: [], buttons: ["Copy"] };
  const known = { method: "post", names: ["item", "remove"], hidden: [], record };
  expect(sentBy(filledForm({ html, url: URL }, URL, known, { ...given }))).toBe(sent);
});

// The first two cases give the same input and check different parts of one message: two lines have
// a remove box, so a single true does not say which is meant.
it.each<[about: string, given: object, told: string]>([
  ["yes for one of several lines", { remove: true }, "2. item: B | Brass B | remove: false\n3."],
  ["the same by a tool that takes no list", { remove: true }, "Only on the page in the browser"],
  ["a value where a line is meant", { urgent: [null, "1"] }, "true or false for each line"],
  ["a box that the line lacks", { remove: [null, null, true] }, "remove: no such box"],
  ["a choice of another record", { place: "7" }, "It offers 1 (Main store), 2 (Harbour)"],
  ["a button that this record lacks", { copy: "9", "pressed-button": "Approve" }, "no such button"],
])("sends nothing for %s, and says what the page has", (_, given, told) => {
  const record = { chosenBy: [], buttons: ["Copy"] };
  const known = { method: "post", names: ["item", "remove"], hidden: [], record };
  const fill = () => filledForm({ html: BOXED, url: URL }, URL, known, { ...given });
  for (const text of ["nothing was sent", told]) expect(fill).toThrow(text);
});

it("tells the line of a box, and choices and buttons by their words", () => {
  const known = { method: "post", names: ["item", "remove"], hidden: [] };
  const given = { remove: [null, true], place: "2", copy: "30158", "pressed-button": "Copy" };
  // A person gets words in place of values: the captions of the radio buttons, the texts in the
  // row of the ticked box, and the button's label without the number that was given for it.
  expect(changesOfForm({ html: BOXED, url: URL }, URL, known, given)).toEqual([
    { name: "place", values: [{ was: "Main store", is: "Harbour" }] },
    { name: "remove", values: [{ line: "B Brass B", was: "", is: "✓" }] },
    { name: "Copy", values: [{ was: "", is: "✓" }] },
  ]);
});

it("tells what changes against what is there, with each line that a changed field stands in", () => {
  const known = { method: "post", names: ["item", "qty", "due"], hidden: [] };
  const given = { due: "May", note: "Soon", qty: [null, 8, 1], item: [null, null, "A"] };
  // Without the hidden numbers a third line may be added. The given due equals what is there and
  // is not reported, whereas item and qty list their unchanged lines too, so that the new values
  // can be read in place.
  const html = TWO.replaceAll("31", "");
  expect(changesOfForm({ html, url: URL }, URL, known, given)).toEqual([
    {
      name: "item",
      values: [
        { was: "Bolt", is: "Bolt" },
        { was: "Nut", is: "Nut" },
        { was: "", is: "Bolt" },
      ],
    },
    {
      name: "qty",
      values: [
        { line: "Bolt", was: "5", is: "5" },
        { line: "Nut", was: "7", is: "8" },
        { line: "Bolt", was: "", is: "1" },
      ],
    },
    { name: "note", values: [{ was: "", is: "Soon" }] },
  ]);
});

it("tells of a box and a choice that are set, though a hidden value says that they may be empty", () => {
  const html = `<form method=post action="/ticket/create"><input name=qty value=3>
    <input type=hidden name=paid value=0><input type=checkbox name=paid value=1>
    <input type=hidden name=tags value=""><select multiple name=tags><option value=1>Urgent<option value=2>Export</select></form>`;
  const known = { method: "post", names: ["qty", "paid", "tags"], hidden: [] };
  const changes = (given: object) => changesOfForm({ html, url: URL }, URL, known, { ...given });
  // The hidden 0 and the hidden empty value must not count as what was there before: both fields
  // start as "" and show the tick or the option's text.
  expect(changes({ qty: "4", paid: "1", tags: ["2"] })).toEqual([
    { name: "qty", values: [{ was: "3", is: "4" }] },
    { name: "paid", values: [{ was: "", is: "✓" }] },
    { name: "tags", values: [{ was: "", is: "Export" }] },
  ]);
  // The box was off already and the quantity is the same, so nothing is reported.
  expect(changes({ qty: "3", paid: null })).toEqual([]);
});
