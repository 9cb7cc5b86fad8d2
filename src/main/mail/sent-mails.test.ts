/*
 * Holds a record of sent mails to what it answers about those that went out, failed or were cut
 * off. A test opens an entry with `begin` and closes it with the function that this returns, or
 * leaves it open to play a sending whose end nobody knows; the first goes through `runMailAction`
 * instead. Queries such as `before` then get a new message and have to name the earlier ones that
 * it may repeat. Every test makes its own fixture, but within a test the entries pile up, so an
 * expectation that moves past a `begin` proves something else.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { Readable } from "node:stream";
import { expect, test, vi } from "vitest";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { copyForConversation } from "../files/index.ts";
import { parseMessage } from "./imap-smtp/parse-message.ts";
import { mailFixture } from "./mail-fixture.ts";
import { SentMails } from "./sent-mails.ts";

const ACCOUNT = { id: "a", provider: "outlook", account: "ann@example.test", oauth: { clientId: "client" } };
const LETTER = { to: "Li <li@example.test>", subject: "Offer", text: "Hello" };
/**
 * Shares with LETTER the subject and the address, though in capitals and without the name, while
 * the text differs. What finds one by the other can therefore rely neither on the words nor on how
 * the recipient is spelled.
 */
const REWORDED = { ...LETTER, to: "LI@example.test", text: "Hello again" };

/**
 * The conversation and the turn that a mail is sent from. Tests that leave it out of `begin` have
 * an entry that belongs to no conversation.
 */
const HERE = { sessionId: "here", turnId: "turn" };

// The lists hold, for LETTER and then for REWORDED, the `isConfirmed` of each mail that `before`
// finds. An empty one means that nothing was kept: a 403 leaves no trace, whereas a 504 leaves a
// mail in doubt, since it may have gone out all the same. In the last row the signal is aborted
// before the sending starts, and the mail still has to count as confirmed.
test.each([
  ["that was refused", 403, [[], []]],
  ["that nobody confirmed, also when it is worded anew", 504, [[false], [false]]],
  ["that went out, also when it is worded anew", 202, [[true], [true]]],
  ["that went out after its task was stopped", 202, [[true], [true]], AbortSignal.abort()],
])("tells of a mail %s", async (_case, status, isConfirmed, hangUp?: AbortSignal) => {
  const { accounts, answers, mail, sentMails } = mailFixture();
  await accounts.saveAccount(ACCOUNT);
  const token = {
    accessToken: "token",
    refreshToken: "",
    tokenType: "",
    scope: "",
    expiresAt: Date.now() * 2,
  };
  await accounts.saveOAuthToken("a", token);
  answers.push(new Response("", { status }));
  const request = { id: "a", confirmed: true, message: LETTER };
  await mail.runMailAction("send", request, async () => true, hangUp, HERE);
  const before = [LETTER, REWORDED].map((message) => sentMails.before(message));
  expect(before.map((found) => found.map((one) => one.isConfirmed))).toEqual(isConfirmed);
  // The subject and the text are those of the mail just sent, so without a common recipient even
  // equal words name nothing.
  expect(sentMails.before({ ...LETTER, to: "wu@example.test" })).toEqual([]);
  // `isLate` is expected just for the row that brings a signal. The refused mail must not be
  // listed for its conversation either.
  expect(sentMails.sentFrom("here").map(({ isLate }) => isLate)).toEqual(
    status === 403 ? [] : [hangUp !== undefined],
  );
});

test("a mail that a turn has not begun to send does not go once that has ended", async () => {
  const { accounts, mail, sentMails } = mailFixture();
  await accounts.saveAccount(ACCOUNT);
  const end = sentMails.begin(REWORDED, HERE);
  // The ends are asked for while REWORDED is still open and awaited after it is closed, so `endOf`
  // has to wait for the outcome. It also has to tell the two mails apart by their text, which
  // `before` does not: the one that was begun is done, the other is stopped.
  const outcomes = Promise.all([LETTER, REWORDED].map((one) => sentMails.endOf(one, HERE.turnId)));
  end("late");
  expect(await outcomes).toEqual(["stopped", "done"]);
  const request = { id: "a", confirmed: true, message: LETTER };
  // Asking for the end of LETTER has shut it out of this turn. The later attempt under the same
  // turn is confirmed in every way and still has to be answered with a refusal.
  const answer = await mail.runMailAction("send", request, async () => true, undefined, HERE);
  expect(JSON.stringify(answer)).toContain("stopped the turn");
});

test("after a crash a mail has gone out, has not, or nobody knows", async () => {
  const { sentMails, file } = mailFixture();
  // Three mails of one turn that differ in their subjects: the first is closed as sent, the second
  // is begun and left open, the third is not begun at all.
  const [sent, begun, waiting] = ["Rent", "Costs", "Keys"].map((subject) => ({ ...LETTER, subject }));
  sentMails.begin(sent, HERE)("sent");
  sentMails.begin(begun, HERE);
  // A second record over the file in the fixture's folder plays the restarted process. It shares
  // no memory with the first, so it can know of a mail just what `begin` and the closing function
  // have written down. Hence null for the one that was begun: the file cannot tell whether it
  // still went out.
  const restarted = new SentMails(() => path.join(path.dirname(file), "sent-mails.json"));
  const ends = [sent, begun, waiting].map((mail) => restarted.endOf(mail, HERE.turnId));
  expect(await Promise.all(ends)).toEqual(["done", null, "stopped"]);
});

test("an order that is done again names the mail of the same subject, for some days, and nothing else", () => {
  const { sentMails, write } = mailFixture();
  // The text, the name of the file and what is in it all come from `content`. Two letters with
  // different contents thus have neither words nor files in common, and the subject is all that
  // can link them.
  const letter = (subject: string, content: string) => ({
    ...{ to: LETTER.to, subject, text: content },
    attachments: [{ path: write(`${content}.pdf`, content) }],
  });
  const rent = letter("New rent", "820 from May");
  sentMails.begin({ ...rent, to: "li@example.test, wu@example.test" }, HERE)("sent");
  sentMails.begin(letter("Running costs", "95"), HERE)("sent");
  // A copied conversation has to know the mails of the one it was made from, while that keeps its
  // own.
  sentMails.noteCopy("here", "copy");
  expect(["here", "copy"].map((id) => sentMails.sentFrom(id).length)).toEqual([2, 2]);
  const again = letter("New rent", "From May on it is 820");
  const named = (more = {}, date = "") =>
    sentMails
      .before({ ...again, ...more }, date ? { date } : null)
      .map(({ to, subject }) => [subject, ...to]);
  // Of the two recipients this mail goes to one.
  expect(named()).toEqual([["New rent", "li@example.test"]]);
  expect(named({ subject: "Keys" })).toEqual([]);
  // A thread goes on under one subject.
  expect(named({ to: "li@example.test, wu@example.test", replyToUid: 7 }, "2999-01-01")).toEqual([]);
  // Seven days are too long for a mail that has just the subject and the recipient in common. One
  // that is repeated word for word is still named after 32 days, as a later test shows.
  vi.useFakeTimers({ now: Date.now() + 7 * 24 * 60 * 60_000 });
  expect(named()).toEqual([]);
  vi.useRealTimers();
});

test("mails that went to one after the other are named as one, with all whom this one goes to", () => {
  const { sentMails, write } = mailFixture();
  const people = ["eva", "hu", "li", "rui", "wu"].map((name) => `${name}@example.test`);
  const attachments = [{ path: write("menu.pdf", "menu") }];
  // Sends one letter to each of the five, with the address in the text, so no two are alike.
  // Without an outcome all five stay in doubt.
  const toEach = (subject: string, outcome?: "sent", more = {}) => {
    for (const to of people) {
      const end = sentMails.begin({ to, subject, text: `Dear ${to}`, ...more }, HERE);
      if (outcome) end(outcome);
    }
  };
  // The new mail goes to the last four of the five. Eva got the earlier letters too, but has to be
  // left out of what is named, as this mail does not go to her.
  const named = (mail: object, sessionId = "here") =>
    sentMails.before({ bcc: people.slice(1).join(), text: "Dear all", ...mail }, null, sessionId);
  const mailed = (subject: string) => ({ subject, to: people.slice(1) });
  toEach("Dinner", "sent");
  toEach("Menu", "sent", { attachments });
  expect(named({ subject: "Dinner" })).toMatchObject([mailed("Dinner")]);
  expect(named({ subject: "Our menu", attachments })).toMatchObject([
    { ...mailed("Menu"), sameFiles: ["menu.pdf"] },
  ]);
  // Ordered anew in another conversation, the letters and their subjects are others. In its own one, the user knows of them.
  expect(named({ subject: "At eight" })).toEqual([]);
  // Seen from another conversation, what was last sent to these people is named even under a
  // foreign subject: the menu, and not the dinner before it. An answer to a mail of theirs is
  // exempt, as the next check shows.
  expect(named({ subject: "Your invitation" }, "there")).toMatchObject([
    { ...mailed("Menu"), isFromElsewhere: true },
  ]);
  expect(named({ subject: "Re: Question", replyToUid: 7 }, "there")).toEqual([]);
  // After a bounce, one of them got it in a later turn. The next mail may be about either matter.
  const later = { to: "amal@example.test", subject: "Menu", text: "Dear Amal" };
  sentMails.begin(later, { ...HERE, turnId: "later" })("sent");
  sentMails.begin({ ...later, subject: "Trains" }, { ...HERE, turnId: "last" })("sent");
  const withAmal = { bcc: `amal@example.test, ${people[0]}`, subject: "Your invitation" };
  // Eva had the menu in the first turn and Amal in a later one, yet both stand under one entry,
  // because it has the same subject. The trains went to Amal alone and make an entry of their own.
  expect(named(withAmal, "there")).toMatchObject([
    { subject: "Menu", to: ["amal@example.test", people[0]] },
    { subject: "Trains", to: ["amal@example.test"] },
  ]);
  // Left open, these five are named in their own conversation and under another subject too, where
  // confirmed mails such as the dinner were passed over.
  toEach("Parking");
  expect(named({ subject: "Keys" })).toMatchObject([{ ...mailed("Parking"), isConfirmed: false }]);
});

test("an answer to the same mail is named, however it is worded", () => {
  const { sentMails } = mailFixture();
  const answer = { ...LETTER, replyToUid: 7 };
  sentMails.begin(answer, HERE)("sent");
  // The UID is a string here and was a number in the mail that was sent, and both have to count as
  // the same. With UID 8 the similar subject and the common recipient are not enough.
  const again = { ...REWORDED, subject: "Re: Offer", replyToUid: "7" };
  const named = (mail: object) =>
    sentMails.before(mail).map(({ subject, answersSame = false }) => [subject, answersSame]);
  expect(named(again)).toEqual([["Offer", true]]);
  expect(named({ ...again, replyToUid: 8 })).toEqual([]);
  expect(named({ ...again, to: "wu@example.test" })).toEqual([]);
});

test("one in doubt is named before any other mail to the same person, until the user has sent that", () => {
  const { sentMails } = mailFixture();
  // Closed by nobody and sent to two people, of whom the invoice shares one. That one is enough
  // for the doubt to be named.
  sentMails.begin({ ...LETTER, to: "wu@example.test, li@example.test" });
  const invoice = { ...LETTER, subject: "Invoice", text: "It is attached" };
  expect(sentMails.before(invoice)).toMatchObject([{ subject: "Offer", isConfirmed: false }]);
  // What answers a mail of theirs is hardly that one in other words.
  const answer = { ...invoice, replyToUid: 7 };
  expect(sentMails.before(answer)).toEqual([]);
  // An answer is let off just as long as it says something else. With the text of the doubtful
  // mail it may well be that mail again.
  expect(sentMails.before({ ...answer, text: LETTER.text })).toMatchObject([{ subject: "Offer" }]);
  sentMails.begin(answer)("sent");
  expect(sentMails.before(invoice)[0]).toMatchObject({ subject: "Offer", isConfirmed: false });
  // The answer sent above did not settle anything, but an ordinary mail to the same person does:
  // from here on the offer is no longer named before a mail with another subject and text. It
  // stays in doubt all the same, and the last check finds it by its own words, with the recipients
  // as a list and in another order.
  sentMails.begin(invoice)("sent");
  expect(sentMails.before({ ...invoice, subject: "Thanks" })).toEqual([]);
  // The same one again is still the second.
  const again = { ...LETTER, to: ["li@example.test", "wu@example.test"] };
  expect(sentMails.before(again)).toMatchObject([{ subject: "Offer", isConfirmed: false }]);
});

test("within a thread, an answer in other words to a mail that came since is another matter than the one in doubt", () => {
  const { sentMails, write } = mailFixture();
  const rider = { ...LETTER, subject: "Re: Festival", text: "Here is the rider", replyToUid: 1 };
  sentMails.begin(rider);
  // Dates for the mail that is being answered, a minute before and a minute after the rider was
  // begun. Only a mail that came after the rider can have raised a new matter, so with the earlier
  // date the rider is named although the text and the UID differ.
  const [earlier, later] = [-60_000, 60_000].map((by) => ({ date: new Date(Date.now() + by).toISOString() }));
  const three = { ...rider, text: "We are three", replyToUid: 2 };
  const isInDoubt = (mail: object, answered = later) =>
    sentMails.before(mail, answered).some(({ isConfirmed }) => !isConfirmed);
  expect(isInDoubt(three)).toBe(false);
  expect(isInDoubt({ ...three, text: rider.text })).toBe(true);
  expect(isInDoubt({ ...three, replyToUid: 1 })).toBe(true);
  expect(isInDoubt(three, earlier)).toBe(true);
  sentMails.begin(three, HERE, { answered: later ?? null })("sent");
  expect(isInDoubt({ ...three, text: "At eight", replyToUid: 3 })).toBe(false);
  // Also one that brings a file again.
  const [order, list] = ["order.pdf", "list.pdf"].map((name) => ({ path: write(name, name) }));
  const ordered = { ...LETTER, subject: "Re: Order", replyToUid: 4, attachments: [order] };
  sentMails.begin(ordered)("sent");
  const mended = { ...ordered, text: "With the list", replyToUid: 5, attachments: [order, list] };
  // With the later date the second file makes it a new answer, with the earlier one it is taken
  // for the first order again.
  expect([later, earlier].map((answered) => sentMails.before(mended, answered).length)).toEqual([0, 1]);
  // Nobody knows yet whether this one has gone.
  expect(isInDoubt(rider)).toBe(true);
});

test("one in doubt is named again before what it holds, under whichever subject, after other mails too", () => {
  const { sentMails, write } = mailFixture();
  const certificate = { ...LETTER, attachments: [{ path: write("Li.pdf", "passed") }] };
  const cancellation = { ...LETTER, subject: "Monday", text: "No class on Monday" };
  // The certificate is begun twice with the same content and must still be named once, so the list
  // below has two subjects for three open entries.
  for (const mail of [certificate, certificate, cancellation]) sentMails.begin(mail);
  const parking = { ...LETTER, subject: "Parking", text: "Use the yard" };
  const named = (mail: object) => sentMails.before(mail).map(({ subject }) => subject);
  expect(named(parking)).toEqual(["Offer", "Monday"]);
  sentMails.begin(parking)("sent");
  expect(named({ ...certificate, subject: "Yours", text: "Here it is" })).toEqual(["Offer"]);
  expect(named({ ...cancellation, subject: "Class" })).toEqual(["Monday"]);
  // Keeps the certificate's text and changes its file. Where the files differ, equal words are not
  // enough to call it the doubtful mail.
  const another = { ...certificate, subject: "Invoice", attachments: [{ path: write("May.pdf", "80") }] };
  expect(named(another)).toEqual([]);
});

test("a logo that stands in each mail doesn't make it the one in doubt once more", () => {
  const { sentMails, write } = mailFixture();
  const attachments = [{ path: write("logo.png", "logo") }];
  // The HTML shows the logo by its `cid:` name, which sets it apart from a file that is sent for
  // its own sake. The text is the subject, so two mails made here have nothing in common but the
  // logo and the recipient.
  const mail = (subject: string) => ({
    ...{ ...LETTER, subject, text: subject, attachments },
    html: `<img src="cid:logo.png">${subject}`,
  });
  sentMails.begin(mail("Offer"));
  sentMails.begin(mail("Parking"))("sent");
  expect(sentMails.before(mail("Keys"))).toEqual([]);
  // The subject is replaced after the text and the HTML were made from "Offer", and these still
  // give it away.
  expect(sentMails.before({ ...mail("Offer"), subject: "Yours" })).toMatchObject([{ subject: "Offer" }]);
});

test("a mail whose sending a crash cut off is in doubt until it is sent again, and that one is named for weeks", () => {
  const { sentMails } = mailFixture();
  sentMails.begin(LETTER);
  expect(sentMails.before(REWORDED)).toMatchObject([{ isConfirmed: false }]);
  // Or the next card would call the address unknown right below this mail.
  expect(sentMails.recipients()).toEqual(["li@example.test"]);
  // A failed second attempt says nothing of the first.
  sentMails.begin(REWORDED)("failed");
  expect(sentMails.before(REWORDED)).toMatchObject([{ isConfirmed: false }]);
  sentMails.begin(REWORDED)("sent");
  expect(sentMails.before(LETTER)[0]).toMatchObject({ isConfirmed: true });
  expect(sentMails.before(LETTER)[0]).not.toHaveProperty("isSame");
  expect(sentMails.before(REWORDED)).toMatchObject([{ isSame: true }]);
  vi.useFakeTimers({ now: Date.now() + 32 * 24 * 60 * 60_000 });
  expect(sentMails.before(REWORDED)).toMatchObject([{ isSame: true }]);
  // `Date.now()` is the mocked clock by now, so this adds up to 64 days after the sending. The
  // mail is still known at 32 days and forgotten at 64, and the limit may lie anywhere between.
  vi.setSystemTime(Date.now() + 32 * 24 * 60 * 60_000);
  expect(sentMails.before(REWORDED)).toEqual([]);
  vi.useRealTimers();
});

test("the same files are named before they go to the same person again, in whatever words, unless that person has asked since", () => {
  const { sentMails, write } = mailFixture();
  const invitation = (id: number, title: string, start: string) =>
    `BEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nUID:${id}\r\nDTSTART:${start}\r\nSUMMARY:${title}\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n`;
  const logo = write("logo.png", "logo");
  const mail = (subject: string, files: readonly string[], more = {}) => ({
    ...{ to: LETTER.to, subject, text: subject, html: '<img src="cid:logo.png">' },
    ...{ attachments: [logo, ...files].map((file) => ({ path: file })), ...more },
  });
  const offer = write("offer.pdf", "12,200");
  const terms = write("terms.pdf", "In 30 days");
  const call = write("call.ics", invitation(1, "Interview", "20270104T090000Z"));
  // The subjects are made of the file paths and match no later one, which leaves the files as the
  // only thing to find these two mails by.
  for (const files of [[offer, terms], [call]]) sentMails.begin(mail(String(files), files), HERE)("sent");
  const named = (files: readonly string[], more = {}, date = "") =>
    sentMails
      .before(mail("Your offer", files, more), date ? { date } : null)
      .map(({ sameFiles }) => sameFiles);
  const [earlier, later] = [-60_000, 60_000].map((by) => new Date(Date.now() + by).toISOString());
  // Files are compared by what they hold: the same content under a new name is found, and it is
  // reported under the name that it has in the new mail.
  expect(named([write("offer for Li.pdf", "12,200")])).toEqual([["offer for Li.pdf"]]);
  // A calendar file is compared by its meeting and not by its bytes. The UID and the title are new
  // here while the start is the same, so it counts as sent before. The last check turns this
  // round: the same UID and title with a start one day later is a different file.
  expect(named([write("again.ics", invitation(2, "Your interview", "20270104T090000Z"))])).toEqual([
    ["again.ics"],
  ]);
  expect(named([offer], { replyToUid: 1 }, earlier)).toEqual([["offer.pdf"]]);
  expect(named([offer], { replyToUid: 1 }, later)).toEqual([]);
  expect(named([offer], { to: "wu@example.test" })).toEqual([]);
  // What comes with each letter says nothing.
  expect(named([])).toEqual([]);
  // The terms have gone to this person before, but one file with new content makes it another
  // mail.
  expect(named([terms, write("new.pdf", "13,050")])).toEqual([]);
  expect(named([write("moved.ics", invitation(1, "Interview", "20270105T090000Z"))])).toEqual([]);
});

test("a meeting is moved or called off only under its own UID and by a higher SEQUENCE, and whoever has it as it was is named", () => {
  const { sentMails, write } = mailFixture();
  // So far ahead because an entry whose start has passed is no longer taken for a meeting that
  // might be moved, and the check for a second entry beside it would find nothing.
  const [monday, tuesday] = ["29990107T090000Z", "29990108T090000Z"];
  const mail = (to: string, uid: string, start: string, title = "Test rig", method = "REQUEST") => {
    // `sent#1` stands for the UID `sent` with SEQUENCE 1, and a UID without a number gets 0. The
    // whole string is also part of the file name, so that no version overwrites the file of
    // another.
    const [id, sequence = 0] = uid.split("#");
    const about = [`UID:${id}`, `SEQUENCE:${sequence}`, `DTSTART:${start}`, `SUMMARY:${title}`];
    const event = ["BEGIN:VEVENT", ...about, "END:VEVENT"];
    const lines = ["BEGIN:VCALENDAR", `METHOD:${method}`, ...event, "END:VCALENDAR"];
    return {
      to,
      subject: title,
      text: title,
      attachments: [{ path: write(`${uid} ${start} ${title} ${method}.ics`, lines.join("\r\n")) }],
    };
  };
  const cancel = (to: string, uid: string) => mail(to, uid, monday, "Test rig", "CANCEL");
  const both = { ...mail("grace@a.test", "sent", monday), cc: "mark@a.test" };
  expect(sentMails.strayEntries(both)).toEqual([]);
  sentMails.begin(both, HERE)("sent");
  // Null means that there is nothing to tell. All rows are judged against one sent mail with
  // SEQUENCE 0. A cancellation with 0 is passed over, since it changes the entry without a higher
  // number, while one with 1 is fine. The same invitation again with 0 is fine too, as it changes
  // nothing. Eva has got no invitation, so a cancellation to her has nothing to refer to and a new
  // meeting nothing to stand beside.
  for (const [message, told] of [
    [
      cancel("mark@a.test", "draft"),
      /would cancel nothing.*They have got "Test rig" \(2999-01-07T09:00:00Z, UID sent\)/,
    ],
    [cancel("eva@a.test", "sent"), /would cancel nothing.*in another way/],
    [cancel("grace@a.test", "sent#1"), null],
    [cancel("grace@a.test", "sent"), /pass over "Test rig".* SEQUENCE 0, .*it for 2999-01-07.* SEQUENCE 0/],
    [both, null],
    [
      mail("grace@a.test", "new", tuesday, "Moved: test rig"),
      /UID new\) would stand.* beside "Test rig".*UID sent/,
    ],
    [mail("grace@a.test", "new", tuesday, "Lunch"), null],
    [mail("eva@a.test", "new", tuesday), null],
    [mail("grace@a.test", "sent#1", tuesday), null],
  ] as const)
    expect(sentMails.strayEntries(message)).toEqual(told ? [expect.stringMatching(told)] : []);
  // The result is the meeting as Grace still has it, on the 7th, and not the new one on the 8th.
  // An unchanged start or a cancellation moves nothing, so the next check expects an empty list.
  expect(sentMails.movedFrom(mail("grace@a.test", "sent#1", tuesday))).toMatchObject([
    { title: "Test rig", start: "2999-01-07T09:00:00Z" },
  ]);
  expect([both, cancel("grace@a.test", "sent#1")].flatMap((one) => sentMails.movedFrom(one))).toEqual([]);
  // Grace is told first and Mark after her. In between, the newest entry that he has is still the
  // invitation, which is why he is the one named.
  const [toGrace, toMark] = ["grace@a.test", "mark@a.test"].map((to) => cancel(to, "sent#2"));
  sentMails.begin(toGrace, HERE)("sent");
  expect(sentMails.untoldOf(toGrace)).toEqual(["mark@a.test"]);
  sentMails.begin(toMark, HERE)("sent");
  expect(sentMails.untoldOf(toMark)).toEqual([]);
  // What is off is no meeting that the next one could be.
  expect(sentMails.strayEntries(mail("grace@a.test", "new", tuesday))).toEqual([]);
  // Whoever is invited again needs more than the file that lies there.
  expect(sentMails.strayEntries(mail("grace@a.test", "sent#1", monday))).toEqual([
    expect.stringMatching(/pass over.* SEQUENCE 1, .*its cancellation with SEQUENCE 2\. Write a higher one/),
  ]);
  // The cancellation had SEQUENCE 2. Inviting anew with 1 falls below it, and 3 is the first
  // number that calendars take.
  expect(sentMails.strayEntries(mail("grace@a.test", "sent#3", monday))).toEqual([]);
});

test("whoever got a copy is known, and has learned of the others, but for a hidden one", () => {
  const { sentMails } = mailFixture();
  sentMails.begin({ ...LETTER, cc: "Wu <WU@example.test>", bcc: "eva@example.test" })("sent");
  const others = ["li@example.test", "wu@example.test"];
  // The hidden recipient is absent here because the others never saw that address. It still counts
  // among the recipients, as the user has written to it. Addresses come back in lower case.
  expect(sentMails.acquainted()).toEqual([others]);
  expect(sentMails.recipients()).toEqual([...others, "eva@example.test"]);
});

test("what answers or returns a mail that tells something private is closed as that is, and other answers are open", async () => {
  const folder = dataFolderForTest();
  writeFileSync(path.join(folder, "projects.json"), JSON.stringify({ projects: [{ path: folder }] }));
  writeFileSync(path.join(folder, ".ignore"), "# private\nDonors.csv\n");
  const { sentMails } = mailFixture();
  const gift = { to: "ruth@example.test", subject: "Re: Your gift", text: "You gave us 4,800" };
  sentMails.begin(gift, { ...HERE, tellsPrivate: true }, { messageId: "<gift@a.test>" })("sent");
  sentMails.begin({ ...gift, text: "Thank you" }, HERE, { messageId: "<thanks@a.test>" })("sent");
  // An hour ahead, so that the mails below arrive after those just sent. The answer from 2020
  // stays open for this very reason: it cannot answer what was not yet written.
  const date = new Date(Date.now() + 60 * 60_000).toUTCString();
  // Quotes the private sentence unless told otherwise, also in the answer to the thank-you mail.
  // That one must stay open nevertheless, so the ids in the headers outweigh the quotation.
  const arrived = (headers: readonly string[], body = "> You gave us 4,800") =>
    parseMessage(Readable.from([[`Date: ${date}`, "To: ann@a.test", ...headers, "", body].join("\r\n")]));
  // A returned mail encloses the original, and its id stands in the enclosed headers, not in its
  // own. It is folded onto a second line there, as mail headers may be, and has to be found even
  // so.
  const returned = (id: string) =>
    arrived(
      ["From: MAILER-DAEMON@a.test", "Subject: Undelivered", "Content-Type: multipart/report; boundary=b"],
      [
        ...["--b", "Content-Type: text/plain", "", "<ruth@example.test>: unknown user"],
        ...["--b", "Content-Type: message/rfc822", "", `Message-ID:\r\n ${id}`, "", gift.text, "--b--"],
      ].join("\r\n"),
    );
  const fromRuth = { from: "Ruth <RUTH@example.test>", to: "ann@a.test", date };
  const failure = { from: "postmaster@a.test", date, subject: "Not delivered" };
  // Some of these have ids and the rest are plain objects without any, which are to be recognized
  // by the person, the subject and the date, or by quoted words. In the copy that is passed on, a
  // line break and a quote mark split the quotation, and it still has to be recognized.
  const closed = {
    answer: await arrived(["From: r@home.test", "Subject: Thanks", "In-Reply-To: <gift@a.test>"]),
    "answer to an answer": await arrived([
      ...["From: eva@a.test", "Subject: Thanks", "In-Reply-To: <2@a.test>"],
      "References: <gift@a.test> <2@a.test>",
    ]),
    "returned mail": await returned("<gift@a.test>"),
    "answer without ids": { ...fromRuth, subject: "AW: Your gift" },
    "answer of the user's": { from: "ann@a.test", to: fromRuth.from, date, subject: "Re: Your gift" },
    "copy that somebody else passes on": {
      ...{ from: "agent@b.test", to: "ann@a.test", date, subject: "FW: Gift" },
      text: "Shall we?\n\nFrom: Ann\n> You gave us\n> 4,800",
    },
    "returned mail without ids": { ...failure, snippet: "Ruth@example.test was not found" },
  };
  const open = {
    "answer to another mail": await arrived([
      ...["From: ruth@example.test", "Subject: Re: Your gift", "In-Reply-To: <thanks@a.test>"],
    ]),
    "another returned mail": await returned("<thanks@a.test>"),
    "answer about something else": { ...fromRuth, subject: "Re: Lunch" },
    "somebody else's answer": { ...fromRuth, from: "eva@a.test", subject: "Re: Your gift" },
    "earlier answer": { ...fromRuth, subject: "Re: Your gift", date: "2020-01-01T09:00:00Z" },
    "failure elsewhere": { ...failure, snippet: "eva@a.test was not found" },
  };
  const closedTo = (reader: string) =>
    Object.entries({ ...closed, ...open })
      .filter(([, mail]) => sentMails.closedTo(reader)?.(mail))
      .map(([name]) => name);
  // The closed mails are spread first, so the names come out in the order of their keys. To the
  // conversation that sent the private mail itself, none of them is closed.
  expect(closedTo("elsewhere")).toEqual(Object.keys(closed));
  expect(closedTo(HERE.sessionId)).toEqual([]);
  // Letting a conversation read one of these mails opens all that belong to the same private mail,
  // but to that reader alone: a third conversation finds them as closed as before.
  sentMails.letRead("elsewhere", closed["returned mail"]);
  expect(closedTo("elsewhere")).toEqual([]);
  expect(closedTo("a third")).toEqual(Object.keys(closed));
});

test("whoever may read all private files that a conversation knew reads what it told of them", async () => {
  const folder = dataFolderForTest();
  writeFileSync(path.join(folder, "projects.json"), JSON.stringify({ projects: [{ path: folder }] }));
  writeFileSync(path.join(folder, ".ignore"), "# private\nFees.csv\nHealth.csv\n");
  const letRead = (name: string, reader: string) => {
    writeFileSync(path.join(folder, name), name);
    return copyForConversation(folder, path.join(folder, name), reader);
  };
  const { sentMails } = mailFixture();
  const send = (subject: string) => {
    const mail = { to: "karl@example.test", subject, text: "She gets 925" };
    sentMails.begin(mail, { ...HERE, tellsPrivate: true }, { messageId: `<${subject}>` })("sent");
  };
  const closed = () =>
    ["Fee", "Both"].filter((subject) => sentMails.closedTo("elsewhere")?.({ inReplyTo: `<${subject}>` }));
  // The order counts here. "Fee" is sent when the conversation knows one private file, "Both" when
  // it knows two, and each mail is bound to the files known by then. If Health.csv were read
  // before the first mail, reading Fees.csv elsewhere would no longer open it.
  await letRead("Fees.csv", HERE.sessionId);
  send("Fee");
  await letRead("Health.csv", HERE.sessionId);
  send("Both");
  expect(closed()).toEqual(["Fee", "Both"]);
  await letRead("Fees.csv", "elsewhere");
  expect(closed()).toEqual(["Both"]);
  await letRead("Health.csv", "elsewhere");
  expect(closed()).toEqual([]);
});
