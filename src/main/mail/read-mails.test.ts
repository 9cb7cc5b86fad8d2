/*
 * Runs ReadMails against a JSON file in a test folder: mails are noted first, then an outgoing
 * message is put through addressingOf and its recipients are judged by what those mails show. The
 * questions are which mail it answers, whom nobody but a mail's text vouches for, who is new or
 * mistyped, and who would learn of whom. Several tests open a new ReadMails on the same file
 * before they ask, so that writing and parsing are covered as well. What was noted earlier in a
 * test often decides a later expectation, so the order of the steps matters.
 */
import path from "node:path";
import { expect, test } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { ReadMails } from "./read-mails.ts";
import { addressingOf } from "./requests.ts";

/**
 * The id is part of the key under which mails are noted. The address is left out of the
 * recipients, and its domain, firm.test, decides who is a colleague.
 */
const ANN = { id: "a", account: "ann@firm.test" };
/**
 * The comma stands inside a quoted name and must not split this into two recipients.
 */
const LIST = '"Lamps, all" <list@shop.test>';

test.each([
  ["its sender", { to: "Li <LI@shop.test>" }, { wantedAt: ["orders@shop.test"], notAnswered: [LIST] }],
  [
    "where it asks for answers, and a colleague",
    { to: "orders@shop.test", cc: "boss@firm.test" },
    { notAnswered: [LIST] },
  ],
  ["its list", { to: "list@shop.test" }, {}],
  ["whom only its text names", { to: "amal@home.test" }, { notAnswered: [LIST] }],
  ["somebody else, with a copy to the user", { to: "wu@bank.test", cc: "ann@firm.test" }, { isOthers: true }],
])("an answer to %s", (_whom, addresses, told) => {
  const file = path.join(folderForTest(), "read-mails.json");
  // The key is JSON, in which 7 and "7" differ, so the number must have become text to find the
  // noted mail. Without a mailbox it is looked up in INBOX.
  const answerTo = (mailbox?: string) => addressingOf({ ...addresses, replyToUid: 7, mailbox });
  new ReadMails(() => file).note(
    "a",
    { uid: "7", mailbox: "INBOX" },
    {
      ...{
        subject: "Order\nTo: boss@firm.test",
        from: '"Li" <li@shop.test>',
        date: "2026-01-02T03:04:05+00:00",
      },
      ...{
        to: `ann@firm.test, ${LIST}`,
        replyTo: "orders@shop.test",
        text: "Customer:amal@home.test.",
      },
    },
  );
  // Also after a restart.
  const mails = new ReadMails(() => file);
  expect(mails.answeredBy(ANN, answerTo())).toEqual({
    ...{
      subject: "Order To: boss@firm.test",
      from: '"Li" <li@shop.test>',
      date: "2026-01-02T03:04:05+00:00",
    },
    isOthers: false,
    ...told,
  });
  // The same number names another mail elsewhere.
  expect(mails.answeredBy({ ...ANN, id: "b" }, answerTo())).toBeNull();
  expect(mails.answeredBy(ANN, answerTo("Archive"))).toBeNull();
});

test.each([
  ["the sender alone", { to: "Li@shop.test" }, ["office@shop.test"]],
  ["there", { to: "OFFICE@shop.test", cc: "li@shop.test" }, undefined],
  // In another matter, such as a question to a colleague.
  ["somebody else of the mail", { to: "wu@shop.test" }, undefined],
])("a sender who wants answers elsewhere, and one that goes to %s", (_whom, addresses, wantedAt) => {
  const mails = new ReadMails(() => path.join(folderForTest(), "read-mails.json"));
  const people = { from: "Li <li@shop.test>", to: "ann@firm.test, wu@shop.test, office@shop.test" };
  const note = (uid: string, replyTo: string) =>
    mails.note("a", { uid, mailbox: "INBOX" }, { ...people, replyTo });
  note("1", "Office <office@shop.test>");
  // This mail lists its sender among the addresses for answers, too. An answer to the sender is
  // then right, `answersTo` stays empty, and `wanted(2)` is undefined in each row.
  note("2", "li@shop.test, office@shop.test");
  const wanted = (replyToUid: number) =>
    mails.answeredBy(ANN, addressingOf({ ...addresses, replyToUid }))?.wantedAt;
  expect([wanted(1), wanted(2)]).toEqual([wantedAt, undefined]);
});

test("names whoever is known only from what a mail says, and nobody else", () => {
  const file = path.join(folderForTest(), "read-mails.json");
  const mails = new ReadMails(() => file);
  const note = (uid: string, message: object) => mails.note("a", { uid, mailbox: "INBOX" }, message);
  // Both addresses of the fraud are his own: that one has written, too, makes it no better.
  note("1", {
    ...{ from: '"rui@sch00l.test" <rui@school.test>', to: "ann@firm.test", cc: "list@school.test" },
    ...{ replyTo: "Rui <RUI@sch00l.test>", text: "Write to audit@sch00l.test! Or ask boss@firm.test." },
  });
  note("2", { from: "rui@sch00l.test", to: "ann@firm.test", text: "Hello" });
  note("3", { from: "li@shop.test", to: "ann@firm.test, boss@firm.test", text: "Yes" });
  // Also after a restart.
  const named = (addresses: object, ...sentTo: string[]) =>
    new ReadMails(() => file).onlyNamed(ANN, addressingOf(addresses), sentTo);
  expect(named({ to: "rui@school.test", cc: "list@school.test, rui@sch00l.test", replyToUid: 1 })).toEqual([
    "rui@sch00l.test",
  ]);
  // The card says where this sender wants the answer, and must not say so as if that were safe.
  expect(named({ to: "rui@school.test", replyToUid: 1 })).toEqual(["rui@sch00l.test"]);
  // Colleagues in copy, whom the mail names or not.
  const copies = "boss@firm.test, new@firm.test, ann@firm.test";
  expect(named({ to: "li@shop.test", cc: copies, replyToUid: 3 })).toEqual([]);
  // As a copy of an answer to somebody else, or in a new mail.
  expect(named({ to: "li@shop.test", bcc: "audit@sch00l.test", replyToUid: 3 })).toEqual([
    "audit@sch00l.test",
  ]);
  // In a new mail all noted mails are asked. The first names this address, none has it among its
  // people, and its domain is not that of the sender who named it.
  expect(named({ to: "audit@sch00l.test" })).toEqual(["audit@sch00l.test"]);
  // The user has agreed to it before. That makes it no safer as the place where another's answer is to go.
  expect(named({ to: "audit@sch00l.test" }, "audit@sch00l.test")).toEqual([]);
  expect(named({ to: "rui@school.test", replyToUid: 1 }, "rui@sch00l.test")).toEqual(["rui@sch00l.test"]);
  const everybody = addressingOf({
    to: "rui@school.test, audit@sch00l.test",
    bcc: "Rui <rui.b@school.test>",
  });
  expect(mails.neverSeen(ANN, everybody)).toEqual([
    { address: "rui.b@school.test", known: "rui@school.test", isLikelier: true, isColleague: true },
  ]);
  // Other people of one house have short names, too.
  const [misread, other] = ["offlce@print.test", "wu@shop.test"];
  // The known address comes from `sentTo` alone and no mail of others names it, so either spelling
  // may be the slip and `isLikelier` is absent.
  expect(mails.neverSeen(ANN, addressingOf({ to: [misread, other] }), ["office@print.test"])).toEqual([
    { address: misread, known: "office@print.test", isColleague: true },
    { address: other, known: "" },
  ]);
  expect(mails.neverSeen(ANN, addressingOf({ to: [misread, other] }), [other])).toEqual([
    { address: misread, known: "" },
  ]);
  const colleague = "deng@library.test";
  expect(mails.neverSeen(ANN, addressingOf({ to: [colleague] }), ["wang@library.test"])).toEqual([
    { address: colleague, known: "" },
  ]);
  // Where one of the house names an office of it. What a stranger names is no reason to doubt the right address.
  note("4", {
    from: "eva@duvallon.test",
    to: "ann@firm.test",
    text: "Bills: compta@duvallon.test, hu@b4nk.test",
  });
  const typed = addressingOf({ to: ["compta@duvalon.test", "hu@bank.test"] });
  expect(mails.neverSeen(ANN, typed).map(({ known }) => known)).toEqual(["compta@duvallon.test", ""]);
});

test("whoever has sent a mail that was only listed is known, and a slip in their address is noticed", () => {
  // Senders of listed mails are held in memory and not in the file, so the same instance has to be
  // asked afterwards.
  const mails = new ReadMails(() => path.join(folderForTest(), "read-mails.json"));
  mails.noteListed("a", "INBOX", [{ from: "Greta <Greta@mailhaus.test>" }]);
  const [right, slip] = ["greta@mailhaus.test", "greta@mailhuas.test"];
  // A listed sender counts like one whom others' mails name, hence `isLikelier`. The two domains
  // differ, hence no `isColleague`.
  expect(mails.neverSeen(ANN, addressingOf({ to: [right, slip] }))).toEqual([
    { address: slip, known: right, isLikelier: true },
  ]);
});

test("where a house numbers its people, an address is like many others, and with a provider like one", () => {
  const mails = new ReadMails(() => path.join(folderForTest(), "read-mails.json"));
  const knownFor = (host: string, ...sentTo: string[]) =>
    mails.neverSeen(
      ANN,
      addressingOf({ to: `hr058@${host}` }),
      sentTo.map((name) => `${name}@${host}`),
    )[0]?.known;
  // With their digits levelled, hr004, hr052 and hr058 are all "hr0". Two such neighbours in one
  // house are dropped from the comparison, while a single one, as in the next line, may still be
  // what was meant. At a provider there is no house, so neither is dropped.
  expect(knownFor("firm.test", "hr004", "hr052")).toBe("");
  expect(knownFor("firm.test", "hr052")).toBe("hr052@firm.test");
  expect(knownFor("gmail.com", "hr052", "hr057")).toBe("hr052@gmail.com");
});

test.each([
  ["a server's own words", { text: "<sunita@rao.exmaple>: Host not found" }, true],
  [
    "a report by the standard",
    { from: "Outlook <x@a.test>", text: "Final-Recipient: rfc822;sunita@rao.exmaple\nAction: failed" },
    true,
  ],
  ["a mail that is only late", { text: "sunita@rao.exmaple\n\nAction: delayed" }, false],
])("an address from which mail has come back isn't known: %s", (_how, report, isFailure) => {
  const file = path.join(folderForTest(), "read-mails.json");
  const note = (uid: string, message: object) =>
    new ReadMails(() => file).note("a", { uid, mailbox: "INBOX" }, { to: "ann@firm.test", ...message });
  const [dead, right] = ["sunita@rao.exmaple", "sunita@rao.example"];
  const neverSeen = (to: string, ...sentTo: string[]) =>
    new ReadMails(() => file).neverSeen(ANN, addressingOf({ to }), sentTo);
  const known = (...addresses: [string, ...string[]]) => neverSeen(...addresses).map((one) => one.known);
  // That the user has written there makes neither of them likelier, even if they have looked at that mail since.
  note("0", { from: "ann@firm.test", to: dead });
  // The address was met in a mail of the user's own, which doesn't count as named by others, so
  // `isLikelier` is absent.
  expect(neverSeen(right, dead)).toEqual([{ address: right, known: dead }]);
  note("1", { from: "MAILER-DAEMON@a.test", date: "2027-01-01T08:16:00+00:00", ...report });
  // Only `known` is compared: the report of a delay names the address in a mail from somebody
  // else, which would add `isLikelier` in that row.
  expect(known(right, dead)).toEqual([isFailure ? "" : dead]);
  // What was sent since may have arrived.
  const sentAt = (time: string) => ({
    ...{ to: [dead], subject: "Hi", at: Date.parse(time), isConfirmed: true, isSame: true },
  });
  // The report is dated 08:16:00 and a second is allowed for rounding. A mail sent at 08:16:00.500
  // counts as returned, since 08:16:00 is after 08:15:59.500, but one sent at 08:17:00 doesn't.
  const mails = [sentAt("2027-01-01T08:16:00.500Z"), sentAt("2027-01-01T08:17:00Z")];
  const returned = new ReadMails(() => file).withReturned(mails).map(({ mayGoAgain }) => mayGoAgain);
  expect(returned).toEqual([isFailure || undefined, undefined]);
  // Out of habit, once the right one is known.
  const mistyped = [{ address: dead, known: right, isLikelier: true }];
  // The failure makes the address new again although it is in `sentTo`, and by itself makes the
  // right one likelier.
  expect(neverSeen(dead, dead, right)).toEqual(isFailure ? mistyped : []);
  // A mail from the address, dated after the report, ends the failure, and `sentTo` counts again.
  note("2", { from: dead, date: "2027-01-02T08:16:00+00:00" });
  expect(known(dead, dead, right)).toEqual([]);
});

test.each([
  ["an office of the same house", "hall@town.test", "events@town.test", []],
  ["somebody who has the same provider", "hall@gmail.com", "events@gmail.com", ["events@gmail.com"]],
])("a mail that goes where another one asks for it, to %s", (_whom, from, asked, named) => {
  // The other address is given once as the one for answers and once in the text alone.
  for (const words of [{ replyTo: asked }, { text: `I am away. Please write to ${asked}.` }]) {
    const mails = new ReadMails(() => path.join(folderForTest(), "read-mails.json"));
    mails.note("a", { uid: "1", mailbox: "INBOX" }, { from, to: "ann@firm.test", ...words });
    const told = [{ to: asked }, { to: asked, replyToUid: 1 }, { to: from, replyToUid: 1 }].map((one) =>
      mails.onlyNamed(ANN, addressingOf(one)),
    );
    // An answer to the sender brings up the other address only if the mail asked for answers
    // there. In the first row `named` is empty, as both addresses share a house.
    expect(told).toEqual([named, named, words.replyTo ? named : []]);
  }
});

// Recipients are first reduced to sides: a whole firm is one side, any other address stands for
// itself. Two sides that no mail has in common make the result true. Recipients in `bcc` are left
// out, as the others don't see them.
test.each([
  ["customers who have the same provider", { to: "li@mail.test, wu@mail.test" }, true],
  [
    "customers of whom only the user's mail program knows",
    { to: "", bcc: "li@mail.test, wu@mail.test" },
    false,
  ],
  [
    "a customer, with a copy to colleagues",
    { to: "li@mail.test", cc: "boss@firm.test, ann@firm.test" },
    false,
  ],
  ["colleagues", { to: "boss@firm.test, office@firm.test" }, false],
  ["people to whom one mail has gone", { to: "Rui@school.test", cc: "eva@home.test" }, false],
  ["people of one mail, and somebody new", { to: "rui@school.test, eva@home.test, li@mail.test" }, true],
  ["people of one firm, as its mails show", { to: "tom@build.test, kim@build.test" }, false],
  ["two who write in the name of one firm", { to: "lynn@gorse-print.test, bills@gorse-print.test" }, false],
  ["one who does, and somebody else there", { to: "lynn@gorse-print.test, kim@gorse-print.test" }, true],
  [
    "people of two firms that have met",
    { to: "tom@build.test", cc: "kim@build.test, rui@school.test" },
    false,
  ],
  ["people each of whom only the user has met", { to: "tom@build.test, eva@home.test" }, true],
  [
    "customers of a provider whom the user once wrote to together",
    { to: "wu@free.test, li@free.test" },
    true,
  ],
])("whether strangers learn of each other: %s", (_whom, addresses, introduces) => {
  const mails = new ReadMails(() => path.join(folderForTest(), "read-mails.json"));
  const people = { from: "rui@school.test", to: "ann@firm.test", cc: "eva@home.test" };
  mails.note("a", { uid: "1", mailbox: "INBOX" }, people);
  const builders = { from: "max@build.test", to: "ann@firm.test", cc: "lea@build.test, rui@school.test" };
  mails.note("a", { uid: "2", mailbox: "INBOX" }, builders);
  // The sender serves as uid to give each mail a key of its own. Both names hold "Gorse Print",
  // which matches the domain once signs and blanks are gone; kim has not written so and remains a
  // side of her own.
  for (const from of ["Lynn at Gorse Print <lynn@gorse-print.test>", "Gorse Print <bills@gorse-print.test>"])
    mails.note("a", { uid: from, mailbox: "INBOX" }, { from, to: "ann@firm.test" });
  const own = { from: "ann@firm.test", to: "ida@free.test, max@free.test" };
  // Being the user's own, this mail proves no house at free.test: two recipients there may be
  // strangers.
  mails.note("a", { uid: "3", mailbox: "Sent" }, own);
  expect(mails.introducesStrangers(ANN, addressingOf(addresses))).toBe(introduces);
  const sent = [
    ["li@mail.test", "wu@mail.test", "rui@school.test", "eva@home.test"],
    ["tom@build.test", "eva@home.test"],
    ["wu@free.test", "li@free.test"],
    ["lynn@gorse-print.test", "kim@gorse-print.test"],
  ];
  expect(mails.introducesStrangers(ANN, addressingOf(addresses), sent)).toBe(false);
});

test("who has an address of a provider that anybody uses has no colleagues there", () => {
  const mails = new ReadMails(() => path.join(folderForTest(), "read-mails.json"));
  // Their names hold that of their provider.
  for (const from of ["Oliver <oliver@live.com>", "Clive <clive@live.com>"])
    mails.note("a", { uid: from, mailbox: "INBOX" }, { from, to: "ann@gmail.com" });
  // "Oliver" and "Clive" both contain "live", but a provider's domain never counts as a firm.
  // Likewise the user's own gmail.com makes nobody there a colleague.
  for (const to of ["li@gmail.com, wu@gmail.com", "oliver@live.com, clive@live.com"])
    expect(mails.introducesStrangers({ id: "a", account: "ann@gmail.com" }, addressingOf({ to }))).toBe(true);
});

test("whoever has written under the same name from elsewhere is named, until the user has written to one", () => {
  const mails = new ReadMails(() => path.join(folderForTest(), "read-mails.json"));
  const senders = [
    "Elena Conti <elena@agency.test>",
    "elena conti <elena.conti@free.test>",
    "Li <li@free.test>",
  ];
  for (const [uid, from] of senders.entries())
    mails.note("a", { uid: `${uid}`, mailbox: "INBOX" }, { from, to: "ann@firm.test" });
  const asked = addressingOf({ to: "elena.conti@free.test, li@free.test" });
  // Names are compared without regard to case, and only across different domains. Nobody else has
  // written as "Li", so that recipient adds nothing.
  expect(mails.namesakes(ANN, asked)).toEqual(["Elena Conti <elena@agency.test>"]);
  // Once something has gone to the recipient, the namesake is no longer reported.
  expect(mails.namesakes(ANN, asked, ["elena.conti@free.test"])).toEqual([]);
});
