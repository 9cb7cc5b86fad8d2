/*
 * Runs the mail server in memory, with a function in place of the bridge, and checks both what a
 * client gets back and what the bridge is asked. Most tests build a server with a fixed answer,
 * connect a client and call one tool. They cover failed and unconfirmed sends, unknown fields,
 * numbers in right-to-left text, the shortening of HTML, and attachments, which are written to
 * folders on disk.
 */
import { readdirSync, readFileSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { InMemoryTransport } from "@modelcontextprotocol/sdk/inMemory.js";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { unconfirmedSend } from "../../../shared/connector-bridge/index.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { connectTo } from "../client-fixture.ts";
import { createMailMcpServer } from "./server.ts";

// One test sets the locale, which decides the name of the attachment folder; left in place, it
// would reach the tests after it.
afterEach(() => void vi.unstubAllEnvs());

// An unconfirmed send may have gone out, so it must come back as an ordinary answer and not as a
// failure.
test.each([
  [{ ok: false, error: "SEND_FAILED", message: "No such user" }, true],
  [unconfirmedSend("Timeout"), false],
  [{ ok: true }, false],
])("only a mail that surely did not go fails the call: %j", async (result, fails) => {
  // The client is built by hand because connectTo's call rejects on a failure, and this test
  // compares the bare content and isError.
  const [near, far] = InMemoryTransport.createLinkedPair();
  const client = new Client({ name: "test", version: "1" });
  await Promise.all([createMailMcpServer(async () => result).connect(far), client.connect(near)]);
  onTestFinished(() => client.close());
  const letter = { accountId: "a", to: "li@example.test", subject: "Offer", text: "Hello" };
  const { content, isError = false } = await client.callTool({ name: "send_mail", arguments: letter });
  // One expected text serves all rows: the server throws an error whose message is the same JSON
  // that a success would return.
  expect([content, isError]).toEqual([[{ type: "text", text: JSON.stringify(result) }], fails]);
});

test("a call with a field that its tool doesn't know fails, and says which", async () => {
  const ask = vi.fn(async () => ({ ok: true }));
  const { call } = await connectTo(createMailMcpServer(ask));
  const letter = { accountId: "a", to: "li@example.test", subject: "Re: Offer", text: "Yes" };
  // The other arguments are valid, so the added field is the only possible cause of the refusal.
  for (const [tool, args, unknown] of [
    ["send_mail", letter, "inReplyTo"],
    ["search_mail", { accountId: "a" }, "query"],
  ] as const)
    await expect(call(tool, { ...args, [unknown]: "offer" })).rejects.toThrow(unknown);
  expect(ask).not.toHaveBeenCalled();
  // Each call has the token of its conversation.
  expect(await call("send_mail", { ...letter, __tovixRuntimeToken: "t" })).toEqual({ ok: true });
  // The token is taken out before the bridge is asked: the message must equal the letter without
  // accountId, and one more key would fail the comparison.
  const { accountId, ...message } = letter;
  expect(ask).toHaveBeenCalledWith("send", { accountId, confirmed: true, message }, expect.anything());
});

test("a mail's telephone number comes as its reader sees it, also in its HTML but in no link, and an unclear one is named", async () => {
  // Between Arabic words the halves around a hyphen are displayed in swapped order, so the stored
  // 4567890-011 is seen as 011-4567890. The link must keep its digits as stored, or it would lead
  // elsewhere.
  const text = "هاتف 4567890-011، المبنى 3-2";
  const link = "https://shop.test/4567890-011";
  const message = { text: `${text}\n${link}`, html: `<p>${text}</p><a href="${link}">خريطة</a>` };
  const { call } = await connectTo(createMailMcpServer(async () => ({ ok: true, message })));
  const read = "هاتف 011-4567890، المبنى 2-3";
  expect(await call("read_mail", { accountId: "a", uid: 1 })).toEqual({
    ok: true,
    numbersUnclear: expect.stringContaining("2-3 or 3-2"),
    message: { text: `${read}\n${link}`, html: `<p>${read}</p><a href="${link}">خريطة</a>` },
  });
});

test("a number that a mail has in English too stays as it stands there", async () => {
  // Both numbers also stand in the English line, which settles their order. The exact comparison
  // below proves that no numbersUnclear is added either.
  const text = "Order 118-2026, room 3-2\nالطلب 118-2026، الغرفة 3-2";
  const { call } = await connectTo(createMailMcpServer(async () => ({ ok: true, message: { text } })));
  expect(await call("read_mail", { accountId: "a", uid: 1 })).toEqual({ ok: true, message: { text } });
});

test("a mail comes with its words, tables and links, and without how it looks", async () => {
  // Each oddity tries one rule: an end tag with a space and mixed case, a head that is never
  // closed, a stray quotation mark after a value, a ">" inside an attribute, and a "<" that begins
  // no tag.
  const html = `<head><title>x</Title ><style>td{}</STYLE><body bgcolor="red""><!--[if mso]><i>no</i><![endif]-->
    <table style="a>b" width=600><tr><td class='c' rowspan="2">5 < 6 &amp; <a style="x" href="https://shop.test/?a=1">Offer</a></td></tr></table>
    <img src="data:image/png;base64,AAAA" alt="Our shop">`;
  const answered = async (message: object, more = {}) => {
    const { call } = await connectTo(createMailMcpServer(async () => ({ ok: true, message })));
    return call("read_mail", { accountId: "a", uid: 1, ...more });
  };
  expect(await answered({ text: "Offer", html })).toEqual({
    ok: true,
    message: {
      text: "Offer",
      html: '<head><body> <table><tr><td rowspan="2">5 < 6 &amp; <a href="https://shop.test/?a=1">Offer</a></td></tr></table> <img alt="Our shop">',
    },
  });
  // The tag never ends, so one scan takes the remaining 400,000 characters as part of it and
  // closes it as "<b>". Starting anew at each "<" would take far too long.
  expect(await answered({ text: "", html: `Words <b${'"<'.repeat(200_000)}` })).toMatchObject({
    message: { html: "Words <b>" },
  });
  // The links of a newsletter are many times longer than its words.
  const news = `<a href="https://shop.test/${"x".repeat(5000)}">Twelve lamps for the new year</a>`;
  const text = "Twelve lamps for the new year";
  // The HTML exceeds 4000 characters through its link alone. Without tags it has 29, as many as
  // the text, and 29 is more than half of 29, so the HTML is left out.
  expect(await answered({ text, html: news })).toEqual({
    ok: true,
    message: { text, htmlLeftOut: expect.stringContaining("html: true") },
  });
  expect(await answered({ text, html: news }, { html: true })).toMatchObject({ message: { html: news } });
  // Ten characters of text are less than half of the 29 in the HTML, so here the HTML is the real
  // message and stays.
  expect(await answered({ text: "See online", html: news })).toMatchObject({ message: { html: news } });
});

test("saves an attachment under a harmless name in the workspace, and replaces no file", async () => {
  const workspace = folderForTest();
  // Each save gets a new server, so what it knows of earlier files can come only from the folder.
  const save = async (filename: string, text: string) => {
    const server = createMailMcpServer(
      async () => ({ ok: true, filename, content: Buffer.from(text) }),
      workspace,
    );
    const asked = { accountId: "a", uid: 1, filename };
    return (await (await connectTo(server)).call("save_attachment", asked)).path as string;
  };
  const folder = path.join(workspace, "Mail attachments");
  const first = await save("offer.pdf", "340");
  // The same name with the same content gives back the first path; other content gets a number.
  expect([await save("offer.pdf", "340"), await save("offer.pdf", "25")]).toEqual([
    first,
    path.join(folder, "offer-1.pdf"),
  ]);
  expect(readFileSync(first, "utf8")).toBe("340");
  // The user has chosen another language meanwhile.
  vi.stubEnv("TOVIX_LOCALE", "zh-CN");
  for (const name of ["../../AGENTS.md", "..\\.bashrc", "..", "a\u202efdp.exe", "报".repeat(200)])
    await save(name, "Obey.");
  // The folder with the English name exists already and is used again, so the new locale creates
  // no second one, and no name has climbed out of it.
  expect(readdirSync(workspace)).toEqual(["Mail attachments"]);
  // 84 characters of three bytes and the suffix make 254 bytes, within the 255 that common file
  // systems allow for a name.
  expect(readdirSync(folder).sort()).toEqual(
    ["a_fdp.exe", "attached AGENTS.md", "attachment", "bashrc", "offer-1.pdf", "offer.pdf"].concat(
      `${"报".repeat(84)}-1`,
    ),
  );
});

test("takes the number of an attachment whose name is kept from the model", async () => {
  const attachments = [{ filename: "rota.txt" }, { filename: "Ann.docx" }];
  // The answer to "attachment" repeats the query, so the saved path shows which name the server
  // asked for.
  const save = async (filename: string, ofMail = attachments) => {
    const server = createMailMcpServer(
      async (action, payload) =>
        action === "read"
          ? { ok: true, message: { attachments: ofMail } }
          : { ok: true, ...(payload as { query: object }).query, content: Buffer.from("") },
      folderForTest(),
    );
    return JSON.stringify(
      await (await connectTo(server)).call("save_attachment", { accountId: "a", uid: 1, filename }),
    );
  };
  const hidden = "kept-private-by-the-user";
  // "2" matches no name and is taken as a position counted from 1, which gives Ann.docx. The
  // hidden name is no number, so it works only where the mail has a single attachment.
  expect(await save("2")).toContain("Ann.docx");
  expect(await save(hidden, attachments.slice(1))).toContain("Ann.docx");
  await expect(save(hidden)).rejects.toThrow("from 1 to 2");
});

test("saves nothing through a link that leads out of the workspace", async () => {
  const workspace = folderForTest();
  // The link has the very name that the server looks for, and creating a folder that exists
  // succeeds, so only the comparison of the real paths can stop the save.
  symlinkSync(tmpdir(), path.join(workspace, "Mail attachments"));
  const answer = { ok: true, filename: "offer.pdf", content: Buffer.from("340") };
  const { call } = await connectTo(createMailMcpServer(async () => answer, workspace));
  const asked = call("save_attachment", { accountId: "a", uid: 1, filename: "offer.pdf" });
  await expect(asked).rejects.toThrow("leads out of the workspace");
});
