import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type PageBench, startPageBench } from "../../base/testing/bench.ts";

type Entry = typeof import("./testing/entry.ts");

let bench: PageBench;

beforeAll(async () => {
  const answers = {
    respondUserQuestion: { ok: true },
    respondPermission: { ok: false, error: "NOT_PENDING" },
    readFileContents: { ok: true, contents: null },
    getFileThumbnail: { ok: true, dataUrl: null },
  };
  bench = await startPageBench({
    entry: "live-turn/prompts/testing/entry.ts",
    answers,
  });
}, 60_000);
afterAll(() => bench?.stop());
beforeEach(() => bench.load('<main id="host"></main><textarea id="promptInput"></textarea>'));

/** Runs in the page, then draws the cards that wait. */
const change = <Given = undefined>(
  work: (base: Entry, host: HTMLElement, given: Given) => void,
  given?: Given,
) =>
  bench.page.evaluate(`{
    const host = document.getElementById("host");
    (${work})(globalThis.base, host, ${JSON.stringify(given)});
    globalThis.base.render(host);
  }`);
const card = (name: string | RegExp) => bench.page.getByRole("group", { name });
const button = (name: string) => bench.page.getByRole("button", { name, exact: true });
/** Of the card that answers for several mails. Each begins with a drawing, which has line ends of its own. */
const linesOfAll = async () => {
  const text = await card(/All mails above/)
    .locator("pre")
    .textContent();
  return text?.trim().split(/\s*\n\s*/);
};

test("a permission card shows the whole command as text, and nothing hides in it", async () => {
  await change((base) => {
    const command = `echo "<b>hi</b>"${"\n".repeat(60)}rm -r ~/Documents \u202Etxt.exe`;
    const facts = { decisionReason: "ends_jobs", endsJobs: ["npm run demo"] };
    base.askPermission("p1", "bash", { command, workdir: "/srv", description: "Says hi" }, facts);
  });
  await card("Allow this? Run a command").getByText("This stops: npm run demo").waitFor();
  const subjects = card("Allow this? Run a command").locator("pre");
  expect(await subjects.allTextContents()).toEqual([
    `echo "<b>hi</b>"${"\n".repeat(60)}rm -r ~/Documents \\u{202E}txt.exe`,
    "Folder: /srv",
  ]);
  await change((base) =>
    base.askPermission("p2", "external_directory", { filepath: "/srv/a/b.txt", parentDir: "/srv/a" }),
  );
  expect(
    await card(/outside/)
      .locator("pre")
      .allTextContents(),
  ).toEqual(["/srv/a/b.txt"]);
  const [height, whole] = await subjects.first().evaluate((pre) => [pre.clientHeight, pre.scrollHeight]);
  expect(height).toBeLessThan(whole ?? 0);
});

test("a card shows first what its reader can judge, and folds away only what that stands for", async () => {
  const seen = (name: string | RegExp) => card(name).locator("pre:visible").allTextContents();
  const unfolded = async (name: string | RegExp) => {
    await card(name).getByText("Technical details").click();
    return seen(name);
  };
  await change((base) => {
    const facts = { decisionReason: "changes_outside", changes: ["/letters/offer.docx"] };
    const command = "cp new.docx /letters/offer.docx";
    base.askPermission("p1", "bash", { command, description: "Puts in the new price" }, facts);
    // Nobody has said what this one does to the file.
    base.askPermission("p2", "tovix_process_jobs_job_start", { command }, facts);
    const page = "https://shop.test/cart";
    base.askPermission("p3", "playwright_browser_click", { element: "Button Order", target: "e12", page });
  });
  const [file, command] = ["/letters/offer.docx", "cp new.docx /letters/offer.docx"];
  expect([await seen(/Run a command$/), await seen(/background/)]).toEqual([[file], [file, command]]);
  expect(await unfolded(/Run a command$/)).toEqual([file, command]);
  const place = "On: Button Order\nPage: https://shop.test/cart";
  expect([await seen(/web page/), await unfolded(/web page/)]).toEqual([[place], [place, "target: e12"]]);

  const names = Array.from({ length: 22 }, (_, index) => `${index}.txt`);
  await change((base, _host, deletes) => {
    const input = { command: "git reset --hard", description: "Starts anew" };
    base.turn.permissions.clear();
    base.askPermission("many", "bash", input, { deletes });
  }, names);
  expect(await unfolded(/Run a command$/)).toEqual([
    [...names.slice(0, 20), "2 more"].join("\n"),
    "20.txt\n21.txt",
    "git reset --hard",
  ]);

  await change((base) => {
    base.turn.permissions.clear();
    const fields = [
      { name: "Street", type: "textbox", target: "e3", value: "Hill 5" },
      { name: "Gift", type: "checkbox", target: "e4", value: "true" },
    ];
    base.askPermission("p4", "playwright_browser_fill_form", { fields });
    const places = { deletes: ["/srv/a.jpg"], changes: ["/srv/1.doc", "/srv/\u202Eb/"] };
    const command = "mv /srv/1.doc /srv/2.doc; rm /srv/a.jpg";
    base.askPermission("p8", "bash", { command, description: "Sorts them" }, places);
    base.askPermission("p9", "show_secrets", { command: "cat a.txt", paths: ["a.txt"], secrets: "PIN: …" });
  });
  const read = "Files: a.txt\nLines in question (“…” stands for the value): PIN: …";
  expect([await seen(/passwords/), await unfolded(/passwords/)]).toEqual([[read], [read, "cat a.txt"]]);
  expect(await seen(/web page/)).toEqual(["Fills in:\nStreet: Hill 5\nGift: true"]);
  expect(await seen(/Run a command$/)).toEqual([
    "Deletes: /srv/a.jpg",
    "Changes:\n/srv/1.doc\nFiles in /srv/\\u{202E}b",
  ]);

  await change((base) => {
    const html = '<p>Hi <a href="https://a.test">Li</a></p><table><tr><td>Lamp<td>85</table><i hidden>x</i>';
    const attachments = [
      { path: "/srv/b/a.pdf", filename: "offer.pdf" },
      { path: "/b/a.pdf", filename: "a.pdf" },
    ];
    const letterToLi = { to: "li@a.test", attachments, text: "Hi Li", html };
    base.askPermission("p5", "mail_send_mail", letterToLi, {
      ...{
        misplaced: [{ fault: "unnamed", name: "li@a.test" }],
        isAskedAgain: true,
        filesRenewed: ["a.pdf"],
      },
      mailAnswered: { subject: "", from: "", date: "", isOthers: false, wantedAt: ["office@a.test"] },
    });
    const before = { to: ["wu@a.test"], subject: "Offer", at: Date.now() };
    const mailsBefore = [
      { ...before, isConfirmed: false },
      { ...before, subject: "Thanks", isConfirmed: true },
      { ...before, to: ["hu@a.test"], isConfirmed: true, answersSame: true },
      { ...before, to: ["eva@a.test"], isConfirmed: true, sameFiles: ["b.pdf"] },
      { ...before, to: ["rui@a.test"], isConfirmed: true, isFromElsewhere: true },
      { ...before, to: ["ida@a.test"], isConfirmed: true, isSame: true, mayGoAgain: true },
    ];
    const sale = { subject: "Sale", from: "news@b.test", date: "" };
    const mailAnswered = { ...sale, isOthers: true, notAnswered: ["Toby <toby@b.test>", "ruth@b.test"] };
    const bcc = 'eva＠a。test；"Hu, Xi" <hu@a.test>,amal@a.test';
    const readFromPicture = { to: "amal@a.test", known: "amel@a.test" };
    const letter = { to: "wu@a.test", bcc, replyToUid: 7, text: "Hi Wu", html: "<p>Hi</p> <p>Wu" };
    const beside = { attachments: [{ path: "b.pdf" }] };
    base.askPermission(
      "p6",
      "mail_send_mail",
      { ...letter, ...beside },
      {
        readFromPicture,
        mailsBefore,
        mailAnswered,
        noAddress: "ben(at)a.test",
        onlyNamed: "wu@a.test",
        misplaced: [{ fault: "strangers", name: "" }],
        changedCard: "Lena",
        blackened: [{ name: "b.pdf", copy: "b-black.pdf" }],
        outdated: [{ name: "b.pdf", source: "b.docx" }],
        isAskedAgain: true,
      },
    );
  });
  for (const warning of [
    "“Offer” may already have gone out to wu@a.test",
    "“Thanks” has already gone to wu@a.test",
    "An answer to the same email has already gone to hu@a.test",
    "Already sent to eva@a.test",
    "Another conversation has already written to rui@a.test",
    "Please check b.pdf: what was taken out of b-black.pdf",
    "b.pdf was made before b.docx was last changed",
    "None of the recipients",
    "nothing goes there: ben(at)a.test",
    "Please check wu@a.test",
    "“Lena” speaks here by an earlier version of its card",
    "Please check li@a.test: not found in what you have written",
    "asks for answers at office@a.test",
    "Written anew since you wrote: a.pdf",
    "the same as before you wrote",
    "see each other’s addresses",
    "Please check amal@a.test: read from a picture",
    "Your emails have a similar address: amel@a.test.",
  ])
    await expect.poll(() => card(/Send/).getByText(warning).count(), { message: warning }).toBe(1);
  // What is usual stands below what needs a look.
  const told = (await card(/Send/).last().locator("p").allTextContents()).join("\n");
  expect(told).toMatch(
    /“Offer” may.*see each other’s addresses.*“Thanks” has.*: b\.pdf\..*already sent this mail/s,
  );
  const mails = await card(/Send/).locator("pre:visible").allTextContents();
  const plain = "Plain text, which some mail programs show instead";
  expect(mails).toEqual([
    "To: li@a.test",
    "Attachments:\na.pdf → offer.pdf · /srv/b\na.pdf · /b",
    `Only in the formatted text: Lamp 85 x https://a.test\n${plain}: Hi Li`,
    'To: wu@a.test\nBcc (3): eva@a.test; "Hu, Xi" <hu@a.test>, amal@a.test\nAnswers: Sale · news@b.test\nHad it too, but won’t get this: Toby <toby@b.test>, ruth@b.test',
    "Attachments: b.pdf",
    `${plain}: Hi Wu`,
  ]);

  // A file that goes out in the user's name can be looked at before.
  for (const index of [0, 1]) await bench.page.getByRole("link", { name: "a.pdf" }).nth(index).click();
  await expect
    .poll(() => bench.calls("openLocalFile"))
    .toEqual([
      ["/srv/b/a.pdf", ""],
      ["/b/a.pdf", ""],
    ]);
});

test("one answer for several mails repeats what their cards warn of, and what may arrive twice has one of its own", async () => {
  const shownOn = (title: RegExp) => card(title).locator("p:visible").allTextContents();
  await change((base) => {
    globalThis.fakeMain.answer = (member) =>
      member === "readFileContents" ? { ok: true, contents: { comments, sheets, mailAddresses } } : undefined;
    const mailAddresses = ["li@a.test", "wu@a.test", "eva@a.test", "rui@a.test"];
    const comments = { count: 2, authors: ["Ann"] };
    const sheets = [
      { name: "Prices", rows: 4, columns: [{ name: "Lamp" }] },
      { name: "Debts", rows: 9, columns: [{ name: "Customer" }], isHidden: true },
    ];
    const mail = (id: string, input: object, facts: object = {}) =>
      base.askPermission(id, "mail_send_mail", { to: `${id}@a.test`, subject: "Dinner", ...input }, facts);
    const text = (name: string, sum: string) => `Hello ${name},\n\nyour fee is ${sum} EUR. Thank you!\n\nAnn`;
    const attachments = [{ path: "/b/offer.xlsx" }];
    mail(
      "li",
      { attachments, text: text("Li", "77.35") },
      { misplaced: [{ fault: "unnamed", name: "li@a.test" }] },
    );
    const renewal = { to: ["wu@a.test"], subject: "Renewal", isConfirmed: true, isFromElsewhere: true };
    const mailsBefore = [
      { ...renewal, at: new Date(2027, 0, 1, 9, 58).getTime() },
      { ...renewal, at: new Date(2027, 0, 1, 10, 3).getTime() },
    ];
    mail(
      "wu",
      { html: `<p>${text("Wu", "418.20")}</p>` },
      {
        misplaced: [
          { fault: "unnamed", name: "wu@a.test" },
          { fault: "strangers", name: "" },
        ],
        changedCard: "Lena",
        mailsBefore,
      },
    );
    mail(
      "xi",
      { to: "Li <LI@a.test>", text: text("Li", "5.00"), attachments: [{ path: "/c/offer.xlsx" }] },
      { changedCard: "Lena", misplaced: [{ fault: "unnamed", name: "li@a.test" }] },
    );
  });
  const changed =
    "“Lena” speaks here by an earlier version of its card. Please check what you have changed since, such as a price.";
  await expect
    .poll(() => shownOn(/All mails above/))
    .toEqual([
      "Several of these mails go to li@a.test.",
      "Please check li@a.test, wu@a.test: not found in what you have written, nor in the emails that Tovix has read or sent lately.",
      "wu@a.test: Recipients in “To” and “Cc” see each other’s addresses, and seem not to know each other.",
      `wu@a.test, Li <LI@a.test>: ${changed}`,
      expect.stringMatching(
        /^Another conversation has already written to wu@a\.test, last on .*10:03.*: “Renewal”\.$/,
      ),
      "li@a.test, Li <LI@a.test>: offer.xlsx: Debts (hidden, rows: 9): Customer · 3 email addresses of others at a.test · Comments: 2 (by Ann)",
    ]);
  expect(await linesOfAll()).toEqual([
    "li@a.test · Dinner · offer.xlsx · /b · Hello Li, your fee is 77.35 EUR.",
    "wu@a.test · Dinner · Hello Wu, your fee is 418.20 EUR.",
    "Li <LI@a.test> · Dinner · offer.xlsx · /c · Hello Li, your fee is 5.00 EUR.",
  ]);

  // After a crash. A press that was meant for the three sends nothing.
  await change((base, host) => {
    const before = { subject: "Dinner", at: Date.now() };
    for (const [id, facts] of Object.entries({
      eva: { isConfirmed: false },
      rui: { isConfirmed: false },
      amal: { isConfirmed: true, isSame: true },
      hu: { isConfirmed: true, sameFiles: ["menu.pdf"] },
    })) {
      const mailsBefore = [{ ...before, to: [`${id}@a.test`], ...facts }];
      base.askPermission(id, "mail_send_mail", { to: `${id}@a.test`, subject: "Dinner" }, { mailsBefore });
    }
    base.render(host);
    for (const button of host.querySelectorAll("button"))
      if (/^(?:Allow all|Send all)/.test(button.textContent)) button.click();
  });
  expect(await shownOn(/may arrive twice/)).toEqual([
    "eva@a.test, rui@a.test: May already have gone out: it was sent before, and nobody confirmed it.",
    "amal@a.test: You have already sent exactly this.",
  ]);
  const others = await shownOn(/The 4 other mails/);
  expect(others).toContain("The same file has already gone to hu@a.test.");
  expect(others.at(-1)).toBe(
    "Left out, so that nothing arrives twice by mistake: eva@a.test, rui@a.test, amal@a.test",
  );
  expect(await bench.calls("respondPermission")).toEqual([]);
  await button("Allow all (4)").click();
  const answered = () =>
    bench.calls("respondPermission").then((calls) => calls.map(([, id, allow]) => [id, allow]));
  const four = ["li", "wu", "xi", "hu"].map((id) => [id, true]);
  await expect.poll(answered).toEqual(four);
  await button("Send all anyway (3)").click();
  await expect.poll(answered).toEqual([...four, ...["eva", "rui", "amal"].map((id) => [id, true])]);
});

test("one press takes a mail out of the answer for all, and one in doubt stands first", async () => {
  await change((base) => {
    const unwilling = [{ fault: "unwilling" as const, name: "noah@a.test" }];
    for (const [id, facts] of Object.entries({
      li: {},
      wu: { onlyNamed: "wu@a.test" },
      noah: { misplaced: unwilling },
    }))
      base.askPermission(id, "mail_send_mail", { to: `${id}@a.test` }, facts);
  });
  expect(await linesOfAll()).toEqual(["noah@a.test", "wu@a.test", "li@a.test"]);
  await expect.poll(() => button("Allow all (3)").isEnabled()).toBe(true);
  await button("Refuse only this one: noah@a.test").click();
  await expect.poll(() => bench.calls("respondPermission")).toMatchObject([{ 1: "noah", 2: false }]);
  await change((base) => void base.turn.permissions.delete("noah"));
  expect(await linesOfAll()).toEqual(["wu@a.test", "li@a.test"]);
  expect(await card(/All mails above/).evaluate((all) => all === document.activeElement)).toBe(true);
});

test("a mail whose files nobody could check says so, and is allowed on its own card alone", async () => {
  await change((base) => {
    const unchecked = [{ fault: "unchecked" as const, name: "" }];
    for (const [id, misplaced] of Object.entries({ li: [], wu: [], dev: unchecked }))
      base.askPermission(id, "mail_send_mail", { to: `${id}@a.test` }, { misplaced });
  });
  expect(await card(/Send/).getByText("It could not be checked").count()).toBe(1);
  expect(
    await card(/The 2 other mails/)
      .locator("p:visible")
      .allTextContents(),
  ).toEqual(["Left out, since their files could not be checked: dev@a.test"]);
  await button("Allow all (2)").click();
  await expect
    .poll(() => bench.calls("respondPermission"))
    .toMatchObject(["li", "wu"].map((id) => ({ 1: id, 2: true })));
});

test("a card shows a photo and tells its size, and when a meeting was that it moves", async () => {
  await change((base) => {
    const dataUrl = "data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==";
    globalThis.fakeMain.answer = (member) =>
      ({
        readFileContents: { ok: true, contents: null, byteSize: 340 * 1024 },
        getFileThumbnail: { ok: true, dataUrl },
      })[member];
    const movedFrom = [{ title: "Board", start: "2027-01-14T19:00" }];
    base.askPermission(
      "li",
      "mail_send_mail",
      { to: "li@a.test", attachments: [{ path: "/b/cup.jpg" }] },
      { movedFrom },
    );
  });
  await expect.poll(() => card(/Send/).textContent()).toMatch(/cup\.jpg.*340\.0 KB/s);
  await expect.poll(() => card(/Send/).locator("img").isVisible()).toBe(true);
  expect(await card(/Send/).textContent()).toMatch(/calendars so far: Board · Thu, January 14, 2027/);
});

test("two mails on different matters may go to one person, and a list of recipients is told by its name and number", async () => {
  const html = '<p>Hi</p><img src="cid:cup.jpg">';
  await change(
    (base, _host, given) => {
      const mail = (id: string, input: object) =>
        base.askPermission(id, "mail_send_mail", { to: "yusuf@a.test", ...input });
      const bccList = { path: "/b/to.txt", lines: 5, repeated: 2 };
      mail("a", { to: "li@a.test, yusuf@a.test", subject: "Invitation to the board meeting" });
      mail("b", { subject: "Fwd: The grant of the town", text: "Hi", html: given.html });
      mail("c", { to: undefined, bcc: "li@a.test, wu@a.test", bccList, subject: "News" });
    },
    { html },
  );
  const told = async () =>
    (
      await card(/All mails above/)
        .locator("p:visible")
        .allTextContents()
    ).join();
  expect(await told()).not.toContain("yusuf");
  const shown = (await card(/Send/).locator("pre:visible").allTextContents()).join("\n");
  expect(shown).toContain(
    "Bcc (2): li@a.test, wu@a.test\nFrom the list to.txt (lines: 5) · Named more than once, and written to only once: 2",
  );
  expect(shown).not.toContain("cid:");
  expect(await card(/All mails above/).textContent()).toContain("Bcc: li@a.test, wu@a.test · News");
  // Letters of one mailing.
  await change((base) => {
    for (const name of ["Leo", "Tim"])
      base.askPermission(name, "mail_send_mail", { to: "yusuf@a.test", subject: `Certificate for ${name}` });
  });
  expect(await told()).toContain("Several of these mails go to yusuf@a.test.");
});

test("a mail's card says what it tells of private files, and which file of one customer another would get as well", async () => {
  const mails = async (files: Record<string, string[]>, facts: object = {}) => {
    await change(
      (base, _host, given) => {
        base.turn.permissions.clear();
        for (const [id, names] of Object.entries(given.files)) {
          const attachments = names.map((name) => ({ path: `/b/${name}` }));
          base.askPermission(id, "mail_send_mail", { to: `${id}@a.test`, attachments }, given.facts);
        }
      },
      { files, facts },
    );
    return bench.page.locator(".assistant-prompt-stake:visible").allTextContents();
  };
  const own = { omar: ["nordic.pdf", "terms.pdf"], emma: ["nordic.pdf", "terms.pdf"] };
  expect(await mails({ ...own, john: ["harbor.pdf", "terms.pdf"], thanks: [] })).toEqual([
    "Please check nordic.pdf: the same file also goes to emma@a.test.",
    "Please check nordic.pdf: the same file also goes to omar@a.test.",
    "Please check nordic.pdf: the same file goes to omar@a.test, emma@a.test.",
  ]);
  // A newsletter, also one in two languages.
  expect(await mails({ ...own, john: own.omar })).toEqual([]);
  expect(await mails({ a: ["en.pdf"], b: ["en.pdf"], c: ["es.pdf"], d: ["es.pdf"] })).toEqual([]);

  const toldPrivate = { of: ["costs.xlsx"], files: ["table.xlsx"], inWords: true };
  const mistypedTo = [{ address: "jon.mile@a.test", known: "jon.miles@a.test" }];
  const renewedFiles = ["table.xlsx"];
  const misplaced = [
    { fault: "forOthers", name: "Letter Dev.docx", why: "Dev’s hours" },
    { fault: "contradicts", name: "Invoice.pdf" },
    { fault: "inconsistent", name: "Report.pdf", why: "3.41, but 3.14 in the table" },
    { fault: "signed", name: "Manuscript.docx", why: "Farah Nasser" },
    { fault: "otherState", name: "Lease.docx", folder: "Leases" },
    { fault: "differ", name: "" },
    { fault: "missing", name: "" },
    { fault: "leftOut", name: "" },
    { fault: "namesake", name: "" },
    { fault: "unwilling", name: "lena@a.test, wu@a.test", why: "left in May" },
    { fault: "againstRule", name: "" },
    { fault: "private", name: "" },
    { fault: "weekday", name: "Friday, 9 January", day: "2027-01-09" },
  ];
  expect(await mails({ john: [] }, { toldPrivate, misplaced, mistypedTo, renewedFiles })).toEqual([
    "You keep costs.xlsx private, and some of that stands here: table.xlsx, the text of the mail.",
    "The file Letter Dev.docx seems to show something that these recipients aren’t meant to see. What is meant: Dev’s hours",
    "The mail and the file Invoice.pdf seem to contradict each other, perhaps in a sum, a date or a name.",
    "The file Report.pdf seems to contradict itself, perhaps in a sum, a date or a name. What is meant: 3.41, but 3.14 in the table",
    "The file Manuscript.docx seems to be meant to stay anonymous. If you refuse, Tovix can take out whom it still names where no page shows it, as in its properties. What is meant: Farah Nasser",
    "There are two different files called Lease.docx. The mail seems to mean the other one, in the folder Leases.",
    "Two of the attached files seem to contradict each other, perhaps in a sum, a date or a name.",
    "A file that should be attached seems to be missing.",
    "This mail seems to go to somebody whom you wanted to leave out.",
    "One of the recipients seems to be the wrong person, perhaps one of a like name.",
    "Please check lena@a.test, wu@a.test: your list seems to say something against writing to them. What is meant: left in May",
    "This mail seems to break a rule that you asked Tovix to remember.",
    "This mail seems to tell something that you keep private, perhaps in what it quotes or in a file.",
    "The weekday in “Friday, 9 January” is wrong: by the calendar, that date is a Saturday.",
    "Changed since you were asked: table.xlsx. The mail now brings the new version.",
    "Please check jon.mile@a.test: your emails know only jon.miles@a.test, which looks almost the same.",
  ]);
  // Whoever presses a button below a long mail doesn't see its top.
  expect(await bench.page.locator("pre ~ .assistant-prompt-stake").count()).toBe(16);
  const [unsure] = await mails(
    { amal: [] },
    { toldPrivate: { of: ["costs.xlsx"], files: [], inWords: false } },
  );
  expect(unsure).toContain("has read costs.xlsx, which you keep private. Please check");
});

test("in Arabic a warning stands on the right, also when it begins with an address", async () => {
  await bench.page.evaluate(() => globalThis.base.setLocale("ar"));
  await change((base) => {
    for (const id of ["ziad", "tarek"])
      base.askPermission(
        id,
        "mail_send_mail",
        { to: `${id}@a.test` },
        {
          misplaced: [{ fault: "forOthers", name: `شهادة ${id}.pdf` }],
        },
      );
  });
  const warnings = card(/كل الرسائل/).locator(".assistant-prompt-stake");
  expect(await warnings.first().textContent()).toMatch(/^\P{L}*ziad@a\.test/u);
  const gaps = await warnings.evaluateAll((lines) =>
    lines.map((line) => {
      const words = document.createRange();
      words.selectNodeContents(line);
      return Math.round(line.getBoundingClientRect().right - words.getBoundingClientRect().right);
    }),
  );
  expect(gaps).toEqual([0, 0]);
  // Only names are in it, and a label.
  await change((base) => {
    const sheets = [{ name: "الأصناف", rows: 40, columns: [{ name: "سعر الشراء", isHidden: true }] }];
    globalThis.fakeMain.answer = (member) =>
      member === "readFileContents" ? { ok: true, contents: { sheets } } : undefined;
    base.askPermission("p", "mail_send_mail", { to: "li@a.test", attachments: [{ path: "/stock.xlsx" }] });
  });
  const hidden = bench.page.locator(".assistant-prompt-stake", { hasText: "سعر الشراء" }).first();
  expect(await hidden.evaluate((line) => getComputedStyle(line).direction)).toBe("rtl");
});

test("a long mail is shown whole, and its many recipients stay in sight down to the buttons", async () => {
  await change((base) => {
    const to = Array.from({ length: 40 }, (_, index) => `Member ${index} <member.${index}@a.test>`).join(
      ", ",
    );
    base.askPermission("p1", "mail_send_mail", { to, subject: "News", text: "We are open.\n\n".repeat(60) });
  });
  await button("Allow once").scrollIntoViewIfNeeded();
  const [people, , letter] = await card(/Send/).locator("pre").all();
  const heights = await letter?.evaluate((pre) => [pre.clientHeight, pre.scrollHeight]);
  expect(heights?.[0]).toBe(heights?.[1]);
  const { y = -1, height = 0 } = (await people?.boundingBox()) ?? {};
  expect(y).toBeGreaterThanOrEqual(0);
  expect(height).toBeLessThan(120);
});

test("a formatted mail is shown as it will look, loads nothing, and says what only one of its parts has", async () => {
  const asked: string[] = [];
  await bench.page.route(/far\.test/, (route) => {
    asked.push(route.request().url());
    return route.abort();
  });
  await change((base) => {
    const html =
      '<body style="min-height: 100vh"><link rel="preload" as="image" href="https://far.test/a.png"><img src="https://far.test/b.png" alt="Logo">' +
      "<table><tr><td>Lamp<td><b>€85</b><tr><td>Total<td>€4,562</table><p style='font-size:0'>PIN 7731</p>";
    const text = "Lamp: 85 EUR\nTotal: 4,652 EUR";
    base.askPermission("p1", "mail_send_mail", { to: "li@a.test", subject: "Costs", text, html });
  });
  const frame = bench.page.locator("iframe");
  await frame.contentFrame().getByRole("cell", { name: "€4,562" }).waitFor();
  const height = () => frame.evaluate((element) => element.clientHeight);
  const needed = await frame
    .contentFrame()
    .locator("html")
    .evaluate((page) => page.getBoundingClientRect().height);
  await expect.poll(height).toBe(Math.ceil(needed));
  // In the order of the card.
  expect((await card(/Send/).locator("pre:visible, iframe").allTextContents()).slice(2)).toEqual([
    "Subject: Costs",
    "",
    [
      "Only in the formatted text: €4,562 PIN 7731 https://far.test/a.png https://far.test/b.png",
      "Only in the plain text: EUR 4,652",
      "Plain text, which some mail programs show instead:\nLamp: 85 EUR\nTotal: 4,652 EUR",
    ].join("\n"),
  ]);
  expect(asked).toEqual([]);
});

test("a formatted Arabic mail stands on its card with the signs and the direction that it is sent with", async () => {
  await change((base) => {
    const html = "<p>هاتف 06-5341200</p>";
    base.askPermission("p1", "mail_send_mail", { to: "li@a.test", subject: "الرسوم", text: "", html });
  });
  const letter = bench.page.locator("iframe").contentFrame().locator("body > div[dir=rtl] > p");
  expect(await letter.textContent()).toBe("هاتف \u200e06-5341200");
});

test("cards stand in the order of their calls, and one that comes between gets no press that was meant for another", async () => {
  await change((base, host) => {
    for (const id of ["first", "second"]) base.turn.tools.set(id, { id, name: "mail_send_mail" });
    for (const callId of ["of a helper", "second", "first"]) {
      base.askPermission(callId, "mail_send_mail", { to: `${callId}@a.test` }, { callId });
      base.render(host);
    }
    for (const answer of host.querySelectorAll("button")) answer.click();
  });
  const recipients = card(/Send/).locator("pre").filter({ hasText: "To:" });
  expect(await recipients.allTextContents()).toEqual(
    ["first", "second", "of a helper"].map((name) => `To: ${name}@a.test`),
  );
  expect(await bench.calls("respondPermission")).toEqual([]);
  await button("Allow once").first().click();
  await expect.poll(() => bench.calls("respondPermission")).toMatchObject([{ 1: "first", 2: true }]);
});

test("open cards of mails say that what these were written from has changed, before a press that knew nothing of it", async () => {
  const ask = (facts: object) =>
    change((base, host, given: object) => {
      for (const id of ["li", "wu"]) base.askPermission(id, "mail_send_mail", { to: `${id}@a.test` }, given);
      base.render(host);
      for (const answer of host.querySelectorAll("button")) answer.click();
    }, facts);
  await ask({});
  await expect.poll(() => button("Allow all (2)").isEnabled()).toBe(true);
  const before = await bench.calls("respondPermission");
  await ask({ changedSources: ["payments.xlsx"], renewedAt: 1 });
  const told = bench.page.getByText("payments.xlsx changed after being read.");
  expect(await told.count()).toBe(3);
  expect(await bench.calls("respondPermission")).toEqual(before);
  await button("Allow all (2)").click();
  await expect.poll(() => bench.calls("respondPermission")).toHaveLength(before.length + 2);
});

test("a card says what an attached file holds, and how many files a deletion costs outside the workspace", async () => {
  await change((base) => {
    const columns = [{ name: "Lamp" }, { name: "Cost", isHidden: true }];
    const sheets = [
      { name: "Prices", rows: 40, columns },
      { name: "Debts", rows: 9, columns: [{ name: "Customer" }], isHidden: true },
    ];
    // The mail names all but one.
    // A letterhead's, beside the recipient's own.
    const mailAddresses = ["li.hu@a.test", "office@b.test", "sale@b.test"];
    const people = ["Li Hu", "Riba & Sons", "Wu, Ann"];
    globalThis.fakeMain.answer = (member, [path]) => {
      if (member !== "readFileContents") return undefined;
      if (path === "/damaged.pdf") throw new Error("damaged");
      if (path === "/Interview.ics") {
        const entry = { title: "Interview", place: "Room B3", start: "2027-01-13T11:00", end: "" };
        const declined = { title: "Lunch", place: "", start: "2027-01-14", end: "", answer: "DECLINED" };
        return { ok: true, contents: { entries: [entry, declined] } };
      }
      if (String(path).endsWith(".txt")) return { ok: true, contents: null };
      if (path === "/all.zip") {
        const comments = { count: 1, authors: ["Ann"] };
        const packed = [
          { name: "costs.xlsx", contents: { sheets, comments } },
          { name: "old.zip", contents: { isUnread: true } },
          { name: "plan.txt", contents: { properties: ["Plan"] } },
        ];
        return { ok: true, contents: { packed } };
      }
      if (path === "/talk.pptx") return { ok: true, contents: { slides: 10, slidesWithNotes: 9 } };
      if (String(path).endsWith(".jpg")) return { ok: true, contents: { hasPlace: true } };
      const listed = ["li.hu@a.test", "eva@a.test", "rui@a.test", "wu@a.test"];
      if (path === "/staff.csv") return { ok: true, contents: { mailAddresses: listed } };
      const members = { mailAddresses: [...listed, "bo@b.test"] };
      if (path === "/letters.pdf") return { ok: true, contents: { pages: 39, ...members } };
      if (path === "/members.csv")
        return {
          ok: true,
          contents: { sheets: [{ name: "", rows: 5, columns: [{ name: "Mail" }] }], ...members },
        };
      if (path === "/guests.csv")
        return { ok: true, contents: { sheets: [{ name: "", rows: 80, columns }], mailAddresses } };
      return {
        ok: true,
        contents:
          path === "/a.xlsx"
            ? { sheets }
            : { pages: 3, comments: { count: 2, authors: ["Ann", "Bo"] }, hasChanges: true, people },
      };
    };
    const names = [
      "a.xlsx",
      "damaged.pdf",
      "b.docx",
      "marked.docx",
      "comment.docx",
      "talk.pptx",
      "guests.csv",
      "staff.csv",
      "members.csv",
      "letters.pdf",
      "Interview.ics",
      "hall.jpg",
      "bike.jpg",
      "all.zip",
    ];
    const copy = { path: "/w/.tovix-work/given/e1cd.txt", ownName: "1042.txt" };
    const attachments = [
      ...names.map((name) => ({ path: `/${name}` })),
      { ...copy, filename: "1042.txt" },
      { ...copy, filename: "Yours.txt" },
    ];
    const mail = { to: "li.hu@a.test", text: "Hi,\nAnn Wu", attachments };
    base.askPermission("p1", "mail_send_mail", mail, {
      knownMarks: [
        { file: "/marked.docx", code: "FILE_COMMENTS" },
        { file: "/marked.docx", code: "FILE_CHANGES" },
        { file: "/comment.docx", code: "FILE_CHANGES" },
        { file: "/talk.pptx", code: "FILE_NOTES" },
      ],
    });
    const deletes = {
      decisionReason: "publishes",
      removedOutside: 23,
      atRiskOutside: ["/desk/2019"],
      alsoDoes: ["deletes"],
      deletesOnServers: ["main", "old"],
      lostOnServers: [{ author: "Mira", count: 2, subject: "The fee is 2 euros" }],
      publishes: ["own.txt"],
      publishesUnclear: ["list.json"],
      publishesSecret: [".env"],
      publishesUnfinished: [{ file: "price.ts", title: "Insure parcels" }],
      publishesConflicts: ["vat.ts"],
    };
    base.askPermission("p2", "bash", { command: "rm -r /desk/2019" }, deletes);
  });
  const files = card(/Send/).locator("pre").nth(1);
  await expect
    .poll(() => files.innerText())
    .toBe(
      [
        "Attachments:\na.xlsx",
        "Prices (rows: 40): Lamp\ndamaged.pdf\nb.docx\nPages: 3\nmarked.docx\nPages: 3\ncomment.docx\nPages: 3\ntalk.pptx\nSlides: 10\nguests.csv\nRows: 80. Columns: Lamp\nstaff.csv\nmembers.csv\nRows: 5. Columns: Mail\nletters.pdf\nPages: 39\nInterview.ics\nhall.jpg\nbike.jpg",
        "all.zip\nContains: costs.xlsx, old.zip, plan.txt\n1042.txt\n1042.txt → Yours.txt",
      ].join("\n"),
    );
  // What its sender does not see stands out alike, and beside the buttons.
  const besideButtons = card(/Send/).locator("pre:last-of-type ~ div .assistant-prompt-stake");
  const unseen = await besideButtons.evaluateAll((lines) =>
    lines.map(({ className, textContent }) => [textContent, className.includes("is-grave")]),
  );
  expect(unseen).toEqual([
    ["a.xlsx: Debts (hidden, rows: 9): Customer · Hidden columns: Cost", true],
    // Of the second one, the mail speaks of the changes alone.
    [
      "b.docx, comment.docx: Comments: 2 (by Ann, Bo) · Tracked changes · In its properties: Riba & Sons",
      true,
    ],
    // The user has asked this conversation for the comments and changes.
    ["marked.docx: Comments: 2 (by Ann, Bo) · Tracked changes · In its properties: Riba & Sons", false],
    ["talk.pptx: Slides with speaker notes: 9", false],
    ["guests.csv: Hidden columns: Cost", true],
    ["staff.csv: 3 email addresses of others at a.test", false],
    ["members.csv: 4 email addresses of others", true],
    // Mostly those of who wrote them. Whether they are a list, the model judges.
    ["letters.pdf: 4 email addresses of others", false],
    [
      "Interview.ics: In the calendar: Interview · Wed, January 13, 2027 at 11:00 AM · Room B3 · Declines: Lunch · Thu, January 14, 2027",
      false,
    ],
    ["hall.jpg, bike.jpg: Shows where it was taken", false],
    ["costs.xlsx: Debts (hidden, rows: 9): Customer · Comments: 1 (by Ann) · Hidden columns: Cost", true],
    ["old.zip: Contents that could not be checked", false],
  ]);
  await card(/Run a command/)
    .getByText("outside the workspace")
    .and(bench.page.getByText("Files: 23"))
    .and(
      card(/Run a command/)
        .locator(".assistant-prompt-stake")
        .first(),
    )
    .waitFor();
  for (const stake of [
    "with your own work in own.txt",
    "This publishes to a server",
    "Outside the workspace, this may change or delete: /desk/2019",
    "Deleted on the server: main, old",
    "The server would lose commits: 2 by Mira (latest: “The fee is 2 euros”)",
    "may not be the assistant’s: list.json",
    "passwords or keys: .env",
    "Another task, “Insure parcels”, is writing in price.ts right now",
    "unsettled conflict, with both sides and git’s marks: vat.ts",
  ])
    await card(/Run a command/)
      .getByText(stake)
      .waitFor();
});

test("a press that comes before a card names a file's comments sends nothing", async () => {
  await change((base) => {
    const contents = { comments: { count: 1, authors: [] } };
    const read = new Promise((resolve) =>
      globalThis.addEventListener("read", () => resolve({ ok: true, contents })),
    );
    globalThis.fakeMain.answer = (member) => (member === "readFileContents" ? read : undefined);
    base.askPermission("p1", "mail_send_mail", { to: "li@a.test", attachments: [{ path: "/b.docx" }] });
  });
  await button("Allow once").click();
  const reason = bench.page.getByText("still being read");
  await reason.waitFor();
  await bench.page.evaluate(() => globalThis.dispatchEvent(new Event("read")));
  await bench.page.getByText("Not sent yet").waitFor();
  expect(await reason.count()).toBe(0);
  await card(/Send/).getByText("Comments: 1").waitFor();
  expect(await bench.calls("respondPermission")).toEqual([]);
  await button("Allow once").click();
  await expect.poll(() => bench.calls("respondPermission")).toMatchObject([{ 1: "p1", 2: true }]);
});

test("a page is asked about by its address, unless the command does more, and a mail says when nothing was found", async () => {
  const skills = "/data/tovix-config/skills/webfetch/scripts";
  const address = "https://a.test/hours";
  const command = `echo '{"url":"${address}"}' | "/data/runtime-bin/node" "${skills}/webfetch.cjs"`;
  const mail = { to: "rana@a.test", text: "It opens at 2 pm." };
  await change(
    (base, _host, { command, mail }) => {
      const search = { id: "s", name: "websearch", status: "failed" };
      base.turn.tools.set("s", search);
      base.askPermission("p1", "bash", { command });
      base.askPermission("p2", "bash", { command: `${command}; rm a.txt` });
      // Of two addresses the script opens the last.
      const other = command.replace('{"url"', '{"url":"https://b.test","url"');
      base.askPermission("p5", "bash", { command: other });
      base.askPermission("p3", "mail_send_mail", mail);
    },
    { command, mail },
  );
  const seen = (name: RegExp) => card(name).locator("pre:visible").allTextContents();
  expect([await seen(/Open a web page$/), await seen(/Run a command$/)]).toEqual([
    [address, address],
    [`${command}; rm a.txt`],
  ]);
  const warning = card(/Send/).getByText("Nothing could be found on the web");
  expect(await warning.count()).toBe(1);

  // One page that was read may hold it all.
  await change(
    (base, _host, { command, mail }) => {
      base.turn.permissions.clear();
      base.turn.tools.set("f", { id: "f", name: "bash", status: "done", input: { command } });
      base.askPermission("p4", "mail_send_mail", mail);
    },
    { command, mail },
  );
  expect(await warning.count()).toBe(0);
});

test.each([
  ["en", "اجتماع السائقين", ["calendar", "السائقين", "January", "10:00", "11:30", "قاعة"]],
  ["ar", "Board", ["التقويم", "Board", "يناير", "قاعة", "2-"]],
])("a card in '%s' shows the parts of an invitation to %s in their order", async (locale, title, words) => {
  await bench.page.evaluate((wanted) => globalThis.base.setLocale(wanted), locale);
  await change((base, _host, given) => {
    const times = { start: "2027-01-10T10:00", end: "2027-01-10T11:30" };
    const entries = [{ title: given, place: "قاعة 2-1", ...times }];
    globalThis.fakeMain.answer = (member) =>
      member === "readFileContents" ? { ok: true, contents: { entries } } : undefined;
    base.askPermission("p", "mail_send_mail", { to: "li@a.test", attachments: [{ path: "/a.ics" }] });
  }, title);
  const line = bench.page.locator(".assistant-prompt-stake", { hasText: title });
  const places = await line.evaluate((shown, wanted) => {
    const texts = document.createTreeWalker(shown, NodeFilter.SHOW_TEXT);
    const found: Record<string, number> = {};
    while (texts.nextNode()) {
      const text = texts.currentNode as Text;
      for (const word of wanted.filter((one) => text.data.includes(one))) {
        const range = document.createRange();
        range.setStart(text, text.data.indexOf(word));
        range.setEnd(text, text.data.indexOf(word) + word.length);
        found[word] = range.getBoundingClientRect().left;
      }
    }
    return found;
  }, words);
  const fromLeft = words.toSorted((one, other) => (places[one] ?? 0) - (places[other] ?? 0));
  expect(locale === "ar" ? fromLeft.reverse() : fromLeft).toEqual(words);
});

test("the Arabic words of a mail run from the right, and a command never does", async () => {
  await change((base) => {
    // As it is quoted from a mail that came with signs.
    const text = "الفاتورة \u200e2027-003\nموافق.\nMOT-118 مركبة\n050 123 4567";
    base.askPermission("p1", "mail_send_mail", { to: "amal@a.test", subject: "Re", text });
    base.askPermission("p2", "bash", { command: "ملف.sh && ls" });
  });
  const endsLeftOfStart = (subject: Element, line: string) => {
    const text = [...subject.childNodes].find(({ textContent }) => textContent?.includes(line)) as Text;
    const leftOf = (at: number) => {
      const range = document.createRange();
      range.setStart(text, at);
      range.setEnd(text, at + 1);
      return range.getBoundingClientRect().left;
    };
    const start = text.data.indexOf(line);
    return leftOf(start + line.length - 1) < leftOf(start);
  };
  const subject = (words: string) => bench.page.locator("pre").filter({ hasText: words });
  expect(await subject("موافق.").evaluate(endsLeftOfStart, "موافق.")).toBe(true);
  expect(await subject("موافق.").textContent()).toContain("الفاتورة 2027-003\n");
  // Lines that begin with a number stand on the side of the others.
  const ends = await subject("موافق.").evaluate((block) =>
    ["موافق", "MOT", "4567"].map((words) => {
      const texts = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
      while (texts.nextNode() && !texts.currentNode.textContent?.includes(words));
      const range = document.createRange();
      range.selectNodeContents(texts.currentNode);
      return Math.round(range.getBoundingClientRect().right);
    }),
  );
  expect(new Set(ends).size).toBe(1);
  expect(await subject("ملف.sh").evaluate(endsLeftOfStart, "ملف.sh && ls")).toBe(false);
});

test.each([
  {
    ...{ tool: "bash", input: { command: "cp /home/التنزيلات/عقود/عقد.pdf /media" } },
    fromTheLeft: ["/home", "التنزيلات", "عقود", "عقد", "/media"],
  },
  {
    ...{ tool: "show_secrets", input: { paths: ["a.txt", "فواتير/رحلات 2027-001.pdf"] } },
    fromTheLeft: ["2027", "001", "pdf", "رحلات", "فواتير"],
  },
  {
    ...{ tool: "mail_send_mail", input: { to: "خالد العامري <khaled@oasis.test>" } },
    fromTheLeft: ["To:", "العامري", "خالد", "<khaled"],
  },
  {
    ...{
      tool: "mail_send_mail",
      input: { text: "Thank you, this is your booking.\nPeriod: من 05/01/2027 الى 12/01/2027" },
    },
    fromTheLeft: ["Period", "12/01/2027", "الى", "05/01/2027", "من"],
  },
  ...["", "\nشكرًا لكم"].map((more) => ({
    ...{ tool: "mail_send_mail", input: { text: `المدفوع: 200.00 درهم من 2,400.00${more}` } },
    fromTheLeft: ["2,400.00", "من", "200.00", "المدفوع"],
  })),
])("names stand in their order for $tool, and can be copied as they are", async (asked) => {
  await change((base, _host, { tool, input }) => base.askPermission("p1", tool, input), asked);
  const text = Object.values(asked.input).flat().at(-1) ?? "";
  const subject = bench.page.locator("pre", { hasText: text.split("\n")[0] });
  expect(await subject.textContent()).toContain(text);
  const lefts = await subject.evaluate(
    (pre, names) =>
      names.map((name) => {
        const texts = document.createTreeWalker(pre, NodeFilter.SHOW_TEXT);
        while (texts.nextNode() && !texts.currentNode.textContent?.includes(name));
        const start = texts.currentNode.textContent?.indexOf(name) ?? 0;
        const range = document.createRange();
        range.setStart(texts.currentNode, start);
        range.setEnd(texts.currentNode, start + name.length);
        return range.getBoundingClientRect().left;
      }),
    asked.fromTheLeft,
  );
  expect(lefts).toEqual(lefts.toSorted((one, other) => one - other));
});

test("a card says what is at stake and why, and warns of what nothing brings back", async () => {
  await change((base) => {
    const facts = { decisionReason: "wipes_disk_or_home" };
    base.askPermission("p1", "bash", { command: "rm -rf ~", description: "Clears old files" }, facts);
    base.askPermission(
      "p2",
      "playwright_browser_navigate",
      { url: "https://a.test/?q=1" },
      {
        decisionReason: "opens_unnamed_address",
        always: { kind: "site", names: ["a.test"] },
      },
    );
    const keptSkill = { name: "Daily sales", description: "Compares two days" };
    base.askPermission("p3", "write", { content: "{}" }, { decisionReason: "keeps_skill", keptSkill });
  });
  const wipe = card("Allow this? Run a command");
  expect(await wipe.locator("p").allTextContents()).toEqual([
    "Run a command",
    "This deletes a whole disk or your home folder. Nothing brings it back.",
    "The assistant’s reason: Clears old files",
  ]);
  expect(await wipe.getByRole("button").allTextContents()).toEqual(["Allow once", "Refuse"]);
  expect(await wipe.locator(".btn-grave").textContent()).toBe("Allow once");
  expect(
    await card(/web page/)
      .getByRole("button")
      .allTextContents(),
  ).toEqual(["Allow this site", "Refuse"]);
  const skill = card("Allow this? Keep the skill “Daily sales”");
  expect(await skill.locator("pre").allTextContents()).toEqual(["Compares two days"]);
});

test("a write that opens what is private names it, and what the user has never called private", async () => {
  await change((base) =>
    base.askPermission(
      "p1",
      "write",
      { filePath: ".ignore", content: "# private\nDiary\n" },
      {
        ...{ decisionReason: "ends_private", opened: ["Letters", "Slides.pptx"] },
        closedByTovix: ["Slides.pptx"],
      },
    ),
  );
  await bench.page.getByText("every conversation can read it from now on: Letters, Slides.pptx").waitFor();
  await bench.page
    .getByText("Tovix closed this itself: Slides.pptx. It may hold something that you keep private.")
    .waitFor();
});

test("a card for several private files names each once, on a line of its own", async () => {
  await change((base) =>
    base.askPermission(
      "p1",
      "read_private",
      { paths: ["/home/Clients/ليلى.docx", "/home/Clients/سامي.docx"] },
      { decisionReason: "opens_private", opened: ["Clients/ليلى.docx", "Clients/سامي.docx"] },
    ),
  );
  const card = await bench.page.locator(".assistant-prompt-card").last().innerText();
  for (const name of ["ليلى", "سامي"])
    expect(card.split("\n").filter((line) => line.includes(name))).toHaveLength(1);
});

test("an answer that failed says so once, and the card can be answered again", async () => {
  const { page } = bench;
  await change((base) =>
    base.askPermission(
      "p1",
      "write",
      { filePath: "/letters/a.md", content: "Dear Anna" },
      {
        decisionReason: "changes_outside",
        always: { kind: "folder", names: ["/letters"] },
      },
    ),
  );
  await button("Refuse").click();
  await button("Allow in “letters” for this conversation").click();
  await page.getByText("This was already answered").waitFor();
  expect(await page.locator(".toast-warning").count()).toBe(1);
  expect(await bench.calls("respondPermission")).toEqual([
    ["session", "p1", false, undefined],
    ["session", "p1", true, { remember: true }],
  ]);
  await change((base) => base.turn.hooks.set("h1", { requestId: "h1", hookName: "" }));
  await card("Allow this tool? A control program of yours (hook) asks first")
    .getByRole("button", { name: "Allow" })
    .click();
  await page.locator(".toast-error").waitFor();
});

test("caret and half-typed words outlive other cards; a draft outlives its own, and the page", async () => {
  const { page } = bench;
  const ask = () =>
    change((base) =>
      base.askQuestions(
        "q1",
        { question: "Why?" },
        { question: "Who?", options: ["Ana", "Bo"], multiSelect: true },
      ),
    );
  await ask();
  await button("Bo").click();
  await page.getByRole("textbox", { name: "Why?" }).pressSequentially("Because it is late");
  await page.keyboard.press("Home");
  await change((base) => base.askPermission("p1", "read", { filePath: "/etc/hosts" }));
  await page.keyboard.type("Just ");
  await change((base, host) => {
    base.turn.permissions.clear();
    base.renderStoredTurn(base.addHost());
    base.render(host);
    host.replaceWith(base.addHost());
    document.body.lastElementChild?.setAttribute("id", "host");
  });
  await change(() => undefined);
  await bench.load('<main id="host"></main>');
  await ask();
  expect(await page.getByRole("textbox", { name: "Why?" }).inputValue()).toBe("Just Because it is late");
  expect(await button("Bo").getAttribute("aria-pressed")).toBe("true");
  await button("Send answers").click();
  expect(await bench.calls("respondUserQuestion")).toEqual([
    ["session", "q1", { "Why?": "Just Because it is late", "Who?": ["Bo"] }, "Just Because it is late\nBo"],
  ]);
});

test("what was being written in answer to a question that ends is given back, and nothing that was sent", async () => {
  const { page } = bench;
  const answerField = page.getByRole("textbox", { name: "Why?" });
  await change((base) => {
    base.onUnsentAnswer((sessionId, text) => base.announce(`${sessionId}: ${text}`));
    base.askQuestions("q1", { question: "Why?" });
  });
  await answerField.fill("It is late");
  await button("Send answers").click();
  await change((base) => {
    base.turn.questions.clear();
    base.askQuestions("q2", { question: "Why?" });
  });
  await answerField.fill("It is dark");
  await change((base) => base.turn.questions.clear());
  const told = await page.getByRole("log").locator("p").allInnerTexts();
  expect(told.filter((text) => text.startsWith("session"))).toEqual(["session: It is dark"]);
});

test("new cards are announced but leave the focus where it is; who answers by keyboard goes on to the next", async () => {
  const { page } = bench;
  await change(() => undefined);
  await page.locator("#promptInput").focus();
  await change((base) => {
    base.askQuestions("q1", { question: "Tea?", options: ["Yes", "No"] });
    base.askQuestions("q2", { question: "Milk?", options: ["Sure", "Never"] });
  });
  expect(await page.getByRole("log").innerText()).toContain("A question for you Tea?");
  await page.keyboard.type("My words");
  expect(await page.locator("#promptInput").inputValue()).toBe("My words");

  await button("Yes").focus();
  await page.keyboard.press("Enter");
  await page.keyboard.press("Enter");
  await change((base) => base.turn.questions.delete("q1"));
  await page.keyboard.press("Enter");
  expect(await card("for you Milk?").evaluate((next) => next === document.activeElement)).toBe(true);
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  expect((await bench.calls("respondUserQuestion")).map(([, id, answers]) => [id, answers])).toEqual([
    ["q1", { "Tea?": "Yes" }],
    ["q2", { "Milk?": "Sure" }],
  ]);
  await change((base) => base.turn.questions.delete("q2"));
  expect(await page.evaluate(() => document.activeElement?.id)).toBe("promptInput");
});

test("a permission card shows above its buttons what the user has written since, for as long as that waits", async () => {
  await change((base) => {
    base.askPermission("p1", "mail_send_mail", { to: "li@a.test", text: "It costs 12." });
    base.askQuestions("q1", { question: "Tea?", options: ["Yes"] });
  });
  const note = bench.page.getByText("hasn’t read what you have written since");
  const aboveButtons = () =>
    note.evaluateAll((notes) => {
      const rest = notes.flatMap(({ parentElement }) => [...(parentElement?.children ?? [])]);
      return rest.slice(rest.indexOf(notes[0] as Element) + 1).map(({ textContent }) => textContent);
    });
  for (const waiting of [[], ["It costs 14", "Delivery is free"], ["Delivery is free"], []]) {
    await change((base, _host, texts) => base.queueMessages(...texts), waiting);
    expect(await aboveButtons()).toEqual(waiting.length > 0 ? [...waiting, "Allow onceRefuse"] : []);
  }
});

test("a double click answers one card, and a request that comes back can be answered again", async () => {
  await change((base) => {
    base.askQuestions("q1", { question: "One?", options: ["Yes"] });
    base.askQuestions("q2", { question: "Two?", options: ["Yes"] });
  });
  await bench.page.evaluate(`{
    const [first, second] = document.querySelectorAll("#host button");
    first.dispatchEvent(new MouseEvent("click", { detail: 1 }));
    second.dispatchEvent(new MouseEvent("click", { detail: 2 }));
  }`);
  await change((base) => base.askQuestions("q1", { question: "One?", options: ["Yes"] }));
  await card(/One/).getByRole("button").click();
  expect((await bench.calls("respondUserQuestion")).map(([, id]) => id)).toEqual(["q1", "q1"]);
});
