/*
 * Checks reading, searching, sending and filing of mail against a Dovecot mailbox, small servers
 * made on the spot and a local proxy. `signedIn` gives a test its own fixture with the account
 * saved anew, and requests go through its `run`, which answers failures with `error`, `reason` and
 * `message` instead of throwing. The mailbox and the list of received mails are shared by the
 * whole block, so the order of the tests matters: mails 1 to 3 are delivered before the first
 * test, and 4 and 5 by the tests that ask for these numbers.
 */
import { once } from "node:events";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer as createProxy } from "node:http";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import path from "node:path";
import { ImapFlow } from "imapflow";
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import { needsUpgrade } from "../../src/main/mail/imap-smtp/connection.ts";
import { UnfiledCopies } from "../../src/main/mail/imap-smtp/unfiled-copies.ts";
import { mailFixture } from "../../src/main/mail/mail-fixture.ts";
import { mailTime } from "../../src/shared/calendar/index.ts";
import { folderForTest } from "../../src/shared/testing/folders.ts";
import { fieldsOf, recordsOf } from "../../src/shared/values/index.ts";
import { lacksMailServer, type MailServer, messageWithFile, startMailServer } from "../bench/mail-server.ts";

/** This machine, by an address that neither the proxy's exceptions nor those of STARTTLS know. */
const OUTSIDE = "0.0.0.0";
/**
 * The 2,000,000 bytes of the attachment are the size that reading has to list, and fetching must
 * give them back unchanged.
 */
const OFFER = messageWithFile("年度报价", "请查收", Buffer.alloc(2_000_000));
/**
 * A message that is fit to be sent. The tests spread it and change only the field that they are
 * about.
 */
const LETTER = { to: "li@example.test", subject: "Offer", text: "Hello" };

test("only this machine may be given a password without TLS", () => {
  // The third host begins like the address of this machine but is a name that may lead anywhere. A
  // check of the beginning alone would let the password out without TLS.
  const hosts = ["localhost", "127.0.0.1", "127.0.0.1.example.test", "mail.example.test"];
  expect(hosts.map((host) => needsUpgrade({ host, port: 143, secure: false }))).toEqual([
    false,
    false,
    true,
    true,
  ]);
});

describe.skipIf(lacksMailServer())("with Dovecot (package dovecot-imapd)", () => {
  let server: MailServer;
  beforeAll(async () => {
    server = await startMailServer();
    // Arrives at 23:59 on January 1 by Shanghai time, but was sent in March 2025. Searches by day
    // can thus be tried against both dates.
    server.deliver(
      "Date: Wed, 12 Mar 2025 10:00:00 +0100\r\nFrom: amal@example.test\r\nSubject: Lunch\r\n\r\nAt noon?\r\n",
      {
        isSeen: true,
        receivedAt: new Date("2026-01-01T15:59:00Z"),
      },
    );
    // Two minutes later than the first mail, which in Shanghai is already January 2. In UTC both
    // would fall on the same day.
    server.deliver(OFFER, {
      receivedAt: new Date("2026-01-01T16:01:00Z"),
    });
    // A date that is none, a boundary without a value and a broken ending. Such a mail must still
    // be listed and read, with an empty subject.
    server.deliver("Date: never\r\nContent-Type: multipart/mixed; boundary=\r\n\r\n--\r\n=?broken");
  });
  // The server is missing here if `beforeAll` failed. Without the question mark, an error from
  // this line would come on top of the real one.
  afterAll(() => server?.stop());

  // Each parameter overrides one layer: `change` the saved account, `connection` the settings for
  // reaching the servers, `options` the rest of the fixture. Passing `ca: undefined` therefore
  // takes away the trust in the server's certificate.
  async function signedIn(change: object = {}, connection: object = {}, options: object = {}) {
    const fixture = mailFixture({
      ...options,
      connection: { timeoutMs: 30_000, ca: server.ca, filingMs: 0, ...connection },
    });
    await fixture.accounts.saveAccount({ id: "a", ...server.account, ...change });
    return fixture;
  }

  test("reads without marking as read, and searches newest first", async () => {
    // The days in a search are those of the local time zone, so the zone has to be fixed for the
    // two mails around midnight to fall on different days.
    vi.stubEnv("TZ", "Asia/Shanghai");
    onTestFinished(() => void vi.unstubAllEnvs());
    const { run } = await signedIn();
    // The uid is given as text here and as a number further down. Both must find the message.
    expect(await run("read", { query: { uid: "2" } })).toMatchObject({
      message: {
        ...{ subject: "年度报价", date: mailTime("2026-01-02T03:04:05Z"), text: "请查收" },
        from: expect.stringContaining("li@example.test"),
        attachments: [{ filename: "报价.pdf", contentType: "application/pdf", size: 2_000_000 }],
      },
    });
    expect(await run("read", { query: { uid: 3 } })).toMatchObject({ ok: true, message: { subject: "" } });
    // Each row is a query, the uids in the expected order and, where it differs from their number,
    // the total. Messages 2 and 3 were read just above and must still be found as unread. A limit
    // of -3 counts as 1: one message is listed, and the total stays 3.
    const searches: [query: object, uids: number[], total?: number][] = [
      [{}, [3, 2, 1]],
      [{ limit: -3 }, [3], 3],
      [{ unread: true }, [3, 2]],
      [{ subject: "报价" }, [2]],
      [{ from: "Li Wei <li@example.test>" }, [2]],
      [{ since: "2026-01-02", limit: 2 }, [3, 2]],
      [{ until: "2026-01-01" }, [1]],
      [{ since: "2026-01-01", until: "2026-01-02" }, [2, 1]],
      // It was sent then, and copied into this mailbox today.
      [{ since: "2025-03-01", until: "2025-03-31" }, [1]],
    ];
    for (const [query, uids, total = uids.length] of searches) {
      const answer = await run("search", { query });
      // The empty places would not fail by themselves, so the uids are compared as a whole list.
      // This also checks that the newest message comes first.
      expect(answer).toMatchObject({ total, messages: uids.map((uid) => ({ uid })) });
      // Only one of them leaves out something that it was asked for.
      expect("more" in answer).toBe("limit" in query && query.limit === -3);
    }
    // Something else of the same sender may be here, and what is looked for in another folder.
    for (const from of ["li@example.test", "nobody"])
      expect(await run("search", { query: { from } })).toMatchObject({ folders: ["INBOX", "Gesendet"] });
  });

  test("a search names attached files, and one is fetched without the rest of its message", async () => {
    const { run } = await signedIn();
    // The empty objects stand for the other two messages and match whatever they contain. Only
    // message 2 has to name a file.
    expect(await run("search")).toMatchObject({ messages: [{}, { uid: 2, attachments: ["报价.pdf"] }, {}] });
    // The spy sits on the prototype because the connections are made inside the code under test.
    // It still calls the real method, and is there only to show that the file is fetched without
    // it.
    const download = vi.spyOn(ImapFlow.prototype, "download");
    onTestFinished(() => download.mockRestore());
    const { content } = fieldsOf(await run("attachment", { query: { uid: 2, filename: "报价.pdf" } }));
    expect(Buffer.alloc(2_000_000).equals(content as Buffer)).toBe(true);
    expect(download).not.toHaveBeenCalled();
    // Without a name, it is the mail itself.
    const mail = fieldsOf(await run("attachment", { query: { uid: 2 } }));
    // The file name comes from the subject, and the content is the source of the mail exactly as
    // it was delivered.
    expect([mail.filename, String(mail.content)]).toEqual(["年度报价.eml", OFFER]);
  });

  test("says why it failed, and never repeats the password", async () => {
    const { run } = await signedIn();
    expect((await run("read", { query: { uid: 9 } })).message).toBe("message not found: 9");
    // A fraction cannot be the number of a message, so it is treated like a missing one and not
    // rounded.
    expect((await run("read", { query: { uid: 1.5 } })).message).toBe("message uid is required");
    // The answer to a wrong folder lists those that exist, so that the caller can choose one
    // without asking again.
    expect((await run("search", { query: { mailbox: "Gone" } })).message).toMatch(
      /doesn.t exist.* The folders are: INBOX/,
    );
    const wrong = await signedIn({ secret: "mistyped" });
    // Both servers are tried with the wrong password. The failed login is also kept with the
    // account, where it shows as its status.
    expect(await wrong.run("search")).toMatchObject({ reason: "login", message: "Authentication failed." });
    expect(wrong.accounts.getAccount("a")?.status).toBe("failed");
    // The outgoing server's reply speaks of the password. What reaches the caller has "[redacted]"
    // in that place.
    expect(await wrong.run("send", { message: LETTER })).toMatchObject({
      reason: "login",
      message: expect.stringContaining("[redacted] is wrong"),
    });
    // Without the test authority the certificate cannot be verified. This must be told apart from
    // a wrong password, as the user has to do something else about it.
    const distrusting = await signedIn({}, { ca: undefined });
    expect(await distrusting.run("test")).toMatchObject({ reason: "certificate" });
  });

  test("the test also tries the outgoing server", async () => {
    // Greets in plain text and hangs up. `resume` throws away what the client sends, so that the
    // connection can come to its end.
    const plain = createServer((socket) => socket.resume().end("220 ready\r\n")).listen(0, "127.0.0.1");
    await once(plain, "listening");
    // `secure: true` expects TLS from the first byte, which the plain greeting is not, hence the
    // reason "tls".
    const smtp = { host: "127.0.0.1", port: (plain.address() as AddressInfo).port, secure: true };
    const { run, accounts } = await signedIn({ smtp });
    expect(await run("test")).toMatchObject({ reason: "tls" });
    // Waits until the port is really free. After that nobody listens there, and the same account
    // fails with "unreachable" instead.
    await once(plain.close(), "close");
    expect(await run("test")).toMatchObject({ reason: "unreachable" });
    expect(accounts.getAccount("a")?.status).toBe("failed");
    const right = await signedIn();
    // Saving an account does not test it. The status changes only with the first use of the
    // servers.
    expect(right.accounts.getAccount("a")?.status).toBe("untested");
    expect(await right.run("test")).toEqual({ ok: true, mailbox: "INBOX" });
    expect(right.accounts.getAccount("a")?.status).toBe("connected");
  });

  test("without TLS from the first byte, STARTTLS comes before the password", async () => {
    // With an address that does not count as this machine, the password may go out only after the
    // connection has been upgraded.
    const imap = { host: OUTSIDE, port: server.startTlsPort, secure: false };
    expect(await (await signedIn({ imap })).run("search")).toMatchObject({ ok: true });
    // The same connection without the test authority fails at the certificate. So TLS is really
    // negotiated, and its result is checked before the login.
    const distrusting = await signedIn({ imap }, { ca: undefined });
    expect(await distrusting.run("search")).toMatchObject({ reason: "certificate" });
  });

  test("gives up on a silent server", async () => {
    // The connections are collected because closing a server does not end those that are open.
    // They have to be destroyed one by one.
    const sockets: Socket[] = [];
    const silent = createServer((socket) => sockets.push(socket)).listen(0, "127.0.0.1");
    await once(silent, "listening");
    onTestFinished(() => {
      for (const socket of sockets) socket.destroy();
      silent.close();
    });
    const endpoint = { host: "127.0.0.1", port: (silent.address() as AddressInfo).port, secure: false };
    // A tenth of a second replaces the 30 seconds of the other tests. The server accepts the
    // connection and then says nothing, so only this limit can end the wait.
    const { run } = await signedIn({ imap: endpoint, smtp: endpoint }, { timeoutMs: 100 });
    expect(await run("search")).toMatchObject({ error: "SEARCH_FAILED", reason: "unreachable" });
    expect(await run("send", { message: LETTER })).toMatchObject({
      error: "SEND_FAILED",
      reason: "unreachable",
    });
  });

  test("sends one message, names who did not get it, and sends none that is unfit", async () => {
    const { run, write } = await signedIn();
    const file = write("offer.txt", "price");
    // Each row spoils one thing. The text "true" is not the boolean that confirms a sending, a
    // text of blanks counts as none, and 21 files are one more than allowed.
    const unfit: [request: object, message: string][] = [
      [{ message: LETTER, confirmed: "true" }, "Sending mail requires explicit confirmation"],
      [{ message: { ...LETTER, to: ["sales"] } }, "at least one recipient is required"],
      [{ message: { ...LETTER, text: " " } }, "message text is required"],
      [{ message: { ...LETTER, attachments: `${file}x` } }, `attachment not found: ${file}x`],
      [
        { message: { ...LETTER, attachments: "package.json" } },
        "attachment path must be absolute: package.json",
      ],
      [{ message: { ...LETTER, attachments: Array(21).fill(file) } }, "too many attachments (max 20)"],
    ];
    // `toEqual` compares the whole answer, so a `reason` or a list of recipients would make it
    // fail too.
    for (const [request, message] of unfit)
      expect(await run("send", request)).toEqual({ ok: false, error: "SEND_FAILED", message });

    // Three recipients, not four: the comma inside the quotation marks belongs to the name, while
    // the semicolon and the other comma separate addresses.
    const to = '"Wei, Li" <li@example.test>; nobody@example.test, sales';
    const attachments = [file, write("冬.png", "picture")];
    // The page refers to the picture by its file name. On sending, both the reference and the
    // attached part get the same new id, picture-2 for the second attachment. If they differed,
    // the picture would not show.
    const html = '<img src="cid:冬.png">';
    // The mail goes to those who can get it, and the others are named. "sales" is no address at
    // all, and the other rejected one is well formed but not accepted.
    expect(
      await run("send", { message: { ...LETTER, html, to, bcc: "boss@example.test", attachments } }),
    ).toMatchObject({
      accepted: ["li@example.test", "boss@example.test"],
      rejected: ["sales", "nobody@example.test"],
    });
    // One message for two recipients, and none from the unfit requests above.
    expect(server.received).toHaveLength(1);
    expect(server.received[0]?.source).toContain('To: "Wei, Li" <li@example.test>');
    expect(server.received[0]?.source).toContain("offer.txt");
    for (const line of ['<img src="cid:picture-2@mail">', "Content-ID: <picture-2@mail>"])
      expect(server.received[0]?.source).toContain(line);
    // The hidden recipient has got the mail, but must not be visible to the other one in its
    // source.
    expect(server.received[0]?.source).not.toContain("boss@");
  });

  test("a message that the server took before it hung up is not called failed, and goes once", async () => {
    const { run } = await signedIn();
    // The name in front of the @ decides how the exchange with the server ends. "nobody" and
    // "spam" are turned down, while "cut" loses the connection after the message was taken.
    const sendTo = (name: string) => run("send", { message: { ...LETTER, to: `${name}@example.test` } });
    const before = server.received.length;
    expect(await sendTo("nobody")).toMatchObject({ error: "SEND_FAILED" });
    expect(await sendTo("spam")).toMatchObject({ error: "SEND_FAILED" });
    // The server has the message but its confirmation did not arrive. Calling this a failure would
    // invite a second sending, so it gets an error of its own that advises against it.
    expect(await sendTo("cut")).toMatchObject({
      error: "SEND_UNCONFIRMED",
      message: expect.stringMatching(/do not send it again.*even if the folder for sent mail has no copy/),
    });
    // Only the "cut" message is there, and only once, so the code did not try it again by itself.
    expect(server.received.slice(before)).toHaveLength(1);
  });

  test("gives an attachment by the name that reading lists, also where the sender wrote none or one twice", async () => {
    const { run } = await signedIn();
    // Builds one attached part. `more` adds the file name, and without it the part has none.
    const part = (type: string, text: string, more = "") =>
      `--b\r\nContent-Type: ${type}\r\nContent-Disposition: attachment${more}\r\n\r\n${text}\r\n`;
    const parts = [
      part("text/plain", "one", '; filename="a.txt"'),
      part("text/plain", "two", '; filename="a.txt"'),
      part("application/pdf", "three"),
    ];
    const head = "Subject: Files\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n";
    server.deliver(`${head}${parts.join("")}--b--\r\n`);
    const { message } = await run("read", { query: { uid: 4 } });
    const names = recordsOf(fieldsOf(message).attachments).map(({ filename }) => filename);
    // The second "a.txt" gets a number, and the part without a name gets an ending that fits its
    // type. Each name is thus unique within the message.
    expect(names).toEqual(["a.txt", "a-2.txt", "attachment.pdf"]);
    // Reading and fetching work out these names separately, so they must agree. Otherwise
    // "a-2.txt" could bring the content of the first file.
    for (const [index, text] of ["one", "two", "three"].entries()) {
      const fetched = fieldsOf(await run("attachment", { query: { uid: 4, filename: names[index] } }));
      expect(String(fetched.content)).toBe(text);
    }
    // The answer repeats the names that would have worked, in the order of the message.
    expect(await run("attachment", { query: { uid: 4, filename: "b.txt" } })).toMatchObject({
      error: "ATTACHMENT_FAILED",
      message: 'the message has no attachment "b.txt". It has: a.txt, a-2.txt, attachment.pdf',
    });
  });

  test("an answer stays in its thread, bears the user's name, and lies once among the sent messages", async () => {
    const { run, sentMails } = await signedIn({ senderName: "Ann Harbour" });
    const head = ["From: li@example.test", "Cc: Sam <sam@example.test>", "Message-ID: <two@example.test>"];
    head.push("In-Reply-To: <one@example.test>");
    // Notes a mail as begun without saying that it went out, as it would stand after a crash. Its
    // id is the one that the next delivered mail answers.
    sentMails.begin(LETTER, null, { messageId: "<one@example.test>" });
    // The header is folded over two lines and offers a mail address first. Reading has to pass
    // over that and give the web address.
    head.push(
      "List-Unsubscribe:\r\n <mailto:leave@example.test?subject=stop>, <https://example.test/leave?id=7>",
    );
    server.deliver([...head, "References: <one@example.test>", "Subject: Lamps", "", "Hello"].join("\r\n"));
    expect(await run("read", { query: { uid: 5 } })).toMatchObject({
      message: { cc: "Sam <sam@example.test>", unsubscribe: "https://example.test/leave?id=7" },
    });
    // Whoever has answered a mail has got it, which a crash had left in doubt.
    expect(sentMails.before(LETTER)).toMatchObject([{ isConfirmed: true }]);
    // The uid is that of the mail just delivered. From it come the headers that keep the answer in
    // its thread.
    const message = { ...LETTER, subject: "Re: Lamps", replyToUid: 5, bcc: "boss@example.test" };
    const sent = fieldsOf(await run("send", { message }));
    expect(sent).toMatchObject({ ok: true, sentFolder: "Gesendet" });
    // `In-Reply-To` names the answered mail alone, while `References` takes over its chain and
    // adds its id at the end: one, then two.
    expect(server.received.at(-1)?.source).toMatch(
      /^From: Ann Harbour <ann@example\.test>[\s\S]*In-Reply-To: <two@example\.test>\r\nReferences: <one@example\.test> <two@example\.test>/,
    );
    // Else nobody could say later who has got it.
    expect(await run("read", { query: { mailbox: "Gesendet", uid: 1 } })).toMatchObject({
      message: { bcc: "boss@example.test" },
    });
    const listed = () => run("search", { query: { mailbox: "Gesendet", subject: "lamps" } });
    // One that a crash had left in doubt lies among the sent messages.
    const shades = { ...LETTER, subject: "Shades" };
    // Uses the id of the mail that really lies in the folder. When the search lists that message,
    // the doubtful entry with the same id has to become confirmed.
    sentMails.begin(shades, null, { messageId: String(sent.messageId) });
    expect(await listed()).toMatchObject({ messages: [{ messageId: sent.messageId }] });
    expect(sentMails.before(shades)).toMatchObject([{ isConfirmed: true }]);
    const found = (unread: boolean) => run("search", { query: { subject: "lamps", unread } });
    expect(await found(false)).toMatchObject({ messages: [{ uid: 5, answered: true }] });
    // Whoever has answered it has read it.
    expect(await found(true)).toMatchObject({ messages: [] });

    // An answer to a message that does not exist is not sent as an ordinary mail instead.
    const gone = await run("send", { message: { ...message, replyToUid: 99 } });
    expect(gone).toMatchObject({ error: "SEND_FAILED", message: "message not found: 99" });
    // The number of a message that was found in another account or folder.
    const count = server.received.length;
    // Message 2 exists, but its subject does not fit "Re: Lamps". The refusal names what was found
    // under that number, so that a mix-up shows.
    const other = { message: { ...message, replyToUid: 2 } };
    expect(await run("send", other)).toMatchObject({
      ...{
        error: "SEND_FAILED",
        message: expect.stringContaining('2 in INBOX of ann@example.test is "年度报价"'),
      },
    });
    expect(server.received).toHaveLength(count);
    // The same request again goes through. The first refusal is a question to the caller and not a
    // ban, since a changed subject may be intended.
    expect(await run("send", other)).toMatchObject({ ok: true });
  });

  test("a mail has gone out as soon as the server has it, and after the next start its copy is filed, once", async () => {
    const sockets: Socket[] = [];
    // Takes connections but says nothing, so that filing the copy hangs while the outgoing server
    // works as usual.
    const silent = createServer((socket) => sockets.push(socket)).listen(0, "127.0.0.1");
    await once(silent, "listening");
    const imap = { host: "127.0.0.1", port: (silent.address() as AddressInfo).port, secure: false };
    const folder = folderForTest();
    // A new object over the same folder each time, like the one that a restarted application would
    // have. What is known about the copies must therefore come from the files.
    const unfiled = () => ({ unfiled: new UnfiledCopies(() => folder) });
    const closed = await signedIn({ imap }, {}, unfiled());
    const letter = { ...LETTER, subject: "Leave left" };
    // Not awaited, because it cannot finish while the filing hangs. Its result is checked at the
    // end of the test.
    const sending = closed.run("send", { message: letter });
    // The mail already counts as sent while the one open connection, the one for filing, still
    // waits for an answer.
    await expect
      .poll(() => [closed.sentMails.before(letter), sockets.length])
      .toMatchObject([[{ isConfirmed: true }], 1]);
    // Taken while the copy is still waiting on the disk, so that the loop can put the same file
    // back.
    const [name = ""] = readdirSync(folder);
    const source = readFileSync(path.join(folder, name));
    // The second time as if the application had ended just before it forgot the copy.
    for (const _start of [1, 2]) {
      writeFileSync(path.join(folder, name), source);
      const { mail, run } = await signedIn({}, {}, unfiled());
      // The first round files the copy. In the second the mailbox already has it, so the file must
      // go without a second message being added, and the total stays 1.
      await mail.fileLeftCopies();
      expect(readdirSync(folder)).toEqual([]);
      const query = { mailbox: "Gesendet", subject: letter.subject };
      expect(await run("search", { query })).toMatchObject({ total: 1 });
    }
    // Breaks off the filing that still hangs. The sending then ends well all the same, and only
    // says that there is no copy.
    for (const socket of sockets) socket.destroy();
    silent.close();
    expect(await sending).toMatchObject({ ok: true, sentCopy: expect.stringMatching(/^none: /) });
  });

  test("takes the environment's proxy, and does without one that leads to web servers only", async () => {
    // Collects the targets in the order in which the proxy was asked for them, including those
    // that it turned down.
    const asked: (string | undefined)[] = [];
    let leads = true;
    const proxy = createProxy().on("connect", ({ url }, client) => {
      asked.push(url);
      if (!leads) return client.end("HTTP/1.1 403 Forbidden\r\n\r\n");
      const tunnel = connect(Number(url?.split(":")[1]), "127.0.0.1", () => {
        client.write("HTTP/1.1 200 OK\r\n\r\n");
        client.pipe(tunnel).pipe(client);
      });
      // An error on a socket that nobody listens for would end the test process. Here either end
      // simply takes the tunnel down.
      for (const end of [client, tunnel]) end.on("error", () => tunnel.destroy());
    });
    await once(proxy.listen(0, "127.0.0.1"), "listening");
    onTestFinished(() => {
      vi.unstubAllEnvs();
      proxy.close();
    });
    vi.stubEnv("https_proxy", `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`);
    // Exceptions inherited from the environment could exempt the target and lead past the proxy.
    for (const name of ["no_proxy", "NO_PROXY"]) vi.stubEnv(name, "");
    const [imap, smtp] = [server.account.imap, server.account.smtp].map((at) => ({ ...at, host: OUTSIDE }));
    const { run } = await signedIn({ imap, smtp });
    const before = server.received.length;
    // The loop assigns the outer variable that the proxy reads, so the first round goes through
    // the tunnel and the second is refused and has to connect directly.
    for (leads of [true, false]) {
      expect(await run("test")).toEqual({ ok: true, mailbox: "INBOX" });
      expect(await run("send", { message: LETTER })).toMatchObject({ ok: true });
    }
    const [imapAddress, smtpAddress] = [imap, smtp].map((at) => `${OUTSIDE}:${at?.port}`);
    // The last one is for the copy among the sent messages.
    const round = [imapAddress, smtpAddress, smtpAddress, imapAddress];
    // The second round has the same list, so the proxy is asked again for each connection and a
    // refusal is not remembered.
    expect(asked).toEqual([...round, ...round]);
    expect(server.received.slice(before)).toHaveLength(2);
    // Here no proxy answers at all, unlike the refusal before. The servers still have to be
    // reached without it.
    vi.stubEnv("https_proxy", "http://127.0.0.1:1");
    expect(await run("test")).toEqual({ ok: true, mailbox: "INBOX" });
  });

  test("reads what an old program wrote without naming its charset, and dates it by its arrival", async () => {
    // In latin1 each byte is one character, so raw bytes can be put together as text. Only the
    // same encoding at the delivery turns them back into the bytes given here.
    const bytes = (hex: string) => Buffer.from(hex, "hex").toString("latin1");
    const [subject, file] = [bytes("b7c5bcd9cda8d6aa"), bytes("b1a8bcdbb5a5")];
    // The sender's name goes in as raw UTF-8, next to a subject whose bytes are given directly.
    // Each has to be read on its own.
    const name = Buffer.from("人事部").toString("latin1");
    // The date could mean May 12 or December 5. Instead of choosing one, the mail has to take the
    // time of its arrival.
    const head = `From: ${name} <hr@example.test>\r\nSubject: ${subject}\r\nDate: 05/12/2026 17:05\r\n`;
    // The first part claims a charset that its bytes do not fit, and the file name has none
    // declared at all. Both must come out readable.
    const parts = [
      `Content-Type: text/plain; charset=us-ascii\r\n\r\n${subject}`,
      `Content-Type: application/pdf\r\nContent-Disposition: attachment; filename="${file}.pdf"\r\n\r\nx`,
    ].map((part) => `--b\r\n${part}\r\n`);
    const source = `${head}MIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n${parts.join("")}--b--\r\n`;
    const receivedAt = new Date("2026-01-05T09:00:00Z");
    server.deliver(Buffer.from(source, "latin1"), { receivedAt });
    const { run } = await signedIn();
    const readable = {
      ...{ subject: "放假通知", from: expect.stringContaining("人事部"), date: mailTime(receivedAt) },
    };
    const found = await run("search", { query: { limit: 1 } });
    expect(found).toMatchObject({ messages: [{ ...readable, hasAttachments: true }] });
    // Taken from the answer and not counted, so this test does not depend on how many mails the
    // earlier ones delivered.
    const uid = recordsOf(fieldsOf(found).messages)[0]?.uid;
    expect(await run("read", { query: { uid } })).toMatchObject({
      message: { ...readable, text: "放假通知", attachments: [{ filename: "报价单.pdf" }] },
    });
    // The file is asked for by its readable name, although the mail holds only the raw bytes. Its
    // content is the single "x", hence size 1.
    const fetched = await run("attachment", { query: { uid, filename: "报价单.pdf" } });
    expect(fetched).toMatchObject({ ok: true, size: 1 });
  });

  test("a search finds names and subjects in other spellings, and says that other words may have some", async () => {
    // The form in which a header carries text beyond ASCII. Comparing the raw header with the
    // words searched for would find nothing.
    const encoded = (words: string) => `=?UTF-8?B?${Buffer.from(words).toString("base64")}?=`;
    // Delivered as seen, so that a search for unread mails has to miss it further down.
    server.deliver(
      `From: ${encoded("إدارة التعليم")} <edu@example.test>\r\nSubject: ${encoded("Größe für José")}\r\n\r\n055`,
      { isSeen: true },
    );
    const { run } = await signedIn();
    const edu = { total: 1, messages: [{ from: expect.stringContaining("إدارة التعليم") }] };
    // The mail writes the first letter of this name with a sign that is left out here. The two
    // spellings count as the same name.
    const [name, since] = ["ادارة التعليم", "2026-01-03"];
    // "grosse" has to find "Größe", which takes the capital, the umlaut and the ß. The last query
    // combines it with a sender and a day, so the looser comparison must not cost the other
    // conditions.
    for (const query of [{ from: name }, { text: name }, { subject: "grosse", from: name, since }])
      expect(await run("search", { query })).toMatchObject(edu);
    const nothing = { total: 0, messages: [] };
    // Sender and name fit, but the mail has been read. The empty answer comes with the hint that
    // another spelling may help.
    expect(await run("search", { query: { from: name, unread: true } })).toMatchObject({
      ...nothing,
      nothingFound: expect.stringContaining("other spelling"),
    });
    // An address is written in one way only, so the hint would send the caller on a useless search
    // and has to be missing.
    expect(await run("search", { query: { from: "no@example.test" } })).not.toHaveProperty("nothingFound");
  });
});
