import { utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { noteWritten } from "../../../skill-scripts/office/made-files.ts";
import { folderOfPictures } from "../../../skill-scripts/office/pdf/shown-pages.ts";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { findTurnedPictures } from "../../documents/index.ts";
import { contractOfType } from "../../evidence/evidence-fixture.ts";
import type { PermissionReply } from "../server/index.ts";
import { makeRunner, WORKSPACE } from "./runner-fixture.ts";

// With `spy`, the module keeps its real functions and they can still be replaced one at a time, as
// the test of the photo does with `findTurnedPictures`.
vi.mock(import("../../documents/index.ts"), { spy: true });

it("has the model look at a letter before it is mailed, and tells it when a command changes that afterwards", async () => {
  dataFolderForTest();
  // Without a vision key, or a turn that allows image parts, the search for unseen pages ends with
  // an empty list and the first mail would not be refused.
  const { runner, begin, later, draftsOf } = makeRunner({ buildEnv: () => ({ VISION_API_KEY: "key" }) });
  const at = (name: string) => path.join(WORKSPACE, name);
  const make = (name: string, content: string, isEarlier = false) => {
    writeFileSync(at(name), content);
    // `utimesSync` takes seconds, hence the division. A file counts as the turn's own when its
    // time is later than the turn's start: one second ahead makes sure of that, and sixty seconds
    // back keeps the price list out.
    const time = Date.now() / 1000 + (isEarlier ? -60 : 1);
    utimesSync(at(name), time, time);
    noteWritten(at(name), Buffer.from(content));
  };
  make("price list.pdf", "%PDF-1.7 prices %%EOF", true);
  const view = await begin("Write Li a letter and mail it with the price list");
  const call = (tool: string, callID: string, input: object, output = "") =>
    view.message("assistant", [
      { type: "tool", tool, callID, state: { status: "completed", input, output } },
    ]);
  // The running call goes into the history before its permission is asked, under the same call id,
  // as the search for an earlier warning passes over the message that holds the call itself. The
  // input is handed back so that later calls can repeat it.
  const send = (id: string, ...names: string[]) => {
    const metadata = { to: "li@a.test", attachments: names.map((name) => ({ path: at(name) })) };
    const [tool, callID] = ["mail_send_mail", `call_${id}`];
    view.message("assistant", [
      { type: "tool", tool, callID, state: { status: "running", input: metadata } },
    ]);
    view.engineSays("permission.asked", { id, permission: tool, metadata, tool: { callID } });
    return metadata;
  };
  const cards = () => draftsOf("permission.requested").map(({ payload }) => payload);
  const letter = "%PDF-1.7 letter %%EOF";
  make("letter.pdf", letter);

  send("per_1", "letter.pdf", "price list.pdf");
  // The pattern wants "yet" right after the letter's name. Were the older price list held against
  // the mail too, its name would stand between them and the match would fail.
  const message = expect.stringMatching(/^Nothing was sent.*not looked at the pages of "letter\.pdf" yet/);
  await later(() =>
    expect(view.respondPermission.mock.calls).toEqual([
      ["per_1", { reply: "reject", message }, expect.anything()],
    ]),
  );
  expect(cards()).toEqual([]);

  // The folder is found from the letter's bytes and not from its name, so the pictures belong to
  // this content.
  const page = path.join(folderOfPictures(Buffer.from(letter), WORKSPACE), "page-1.png");
  call(
    "bash",
    "call_1",
    { command: "node render_document.cjs letter.pdf" },
    `{"pages":1,"images":["${page}"]}`,
  );
  call("read", "call_2", { filePath: page });
  // No message played so far carries the text of the refusal, so this mail passes because the page
  // was drawn and read, not because the model was told before.
  const mail = send("per_2", "letter.pdf", "price list.pdf");
  await later(() => expect(cards()).toMatchObject([{ requestId: "per_2" }]));
  runner.respondPermission("per_2", { allow: true });

  // Its error holds the words by which an earlier warning is recognised, and it sits under another
  // call id than the next mail. So "letter 2.pdf" gets its card though nobody has looked at it:
  // per turn, one warning is enough.
  const refused = {
    status: "error",
    input: mail,
    error: 'You have not looked at the pages of "letter.pdf" yet.',
  };
  view.message("assistant", [{ type: "tool", tool: "mail_send_mail", callID: "call_0", state: refused }]);
  make("letter 2.pdf", "%PDF-1.7 second %%EOF");
  send("per_told", "letter 2.pdf");
  await later(() => expect(cards()).toHaveLength(2));

  // The stamps of mailed files are taken before the command is allowed. The work therefore has to
  // wait for the reply, and `tellAfter` has to come after the work; a change made earlier would
  // already be in the stamps and go unnoticed.
  const toldAfter = async (id: string, work: () => void) => {
    const metadata = { command: "node fill.js" };
    view.engineSays("permission.asked", { id, permission: "bash", patterns: ["node"], metadata });
    const answer = await later(() => {
      const calls = view.respondPermission.mock.calls as unknown as [string, PermissionReply][];
      // Replies to earlier requests are in the same list, so this one is picked by its id. Until
      // it is there, the throw below keeps `later` waiting.
      const [, reply] = calls.find(([request]) => request === id) ?? [];
      if (!reply) throw new Error("not answered");
      return reply;
    });
    work();
    return (await answer.tellAfter?.()) ?? "";
  };
  // The one mail call that has ended by now is the failed "call_0", and failed calls count as
  // nothing sent. Changing the letter is still no news to its recipients.
  expect(await toldAfter("per_3", () => make("letter.pdf", `${letter} `))).toBe("");
  call("mail_send_mail", "call_3", mail, '{"ok":true}');
  // The same text as the letter's under another name: what counts is the path that was attached,
  // and "other.pdf" was not.
  expect(await toldAfter("per_4", () => make("other.pdf", letter))).toBe("");
  expect(await toldAfter("per_5", () => make("letter.pdf", "%PDF-1.7 mended %%EOF"))).toMatch(
    /changed "letter\.pdf", which went out by mail.*Unless the user has asked for that, tell them/,
  );
});

it("tells the model of a photographed page that lies on its side before the user is asked, and lets it send the photo all the same", async () => {
  dataFolderForTest();
  const { begin, later, draftsOf } = makeRunner();
  const view = await begin("Mail Li the signed letter");
  const photo = path.join(WORKSPACE, "signed.jpg");
  // Decides by path alone, so the photo need not exist. As it is never written, it has no time
  // later than the turn's start either, and the check for unseen pages leaves it out.
  vi.mocked(findTurnedPictures).mockImplementation(async (files) => files.filter((file) => file === photo));
  const metadata = { to: "li@a.test", attachments: [{ path: photo }] };
  const send = (id: string) =>
    view.engineSays("permission.asked", { id, permission: "mail_send_mail", metadata });
  send("per_1");
  const message = expect.stringMatching(/^Nothing was sent.*not stand upright in "signed\.jpg".*`merge`/);
  await later(() =>
    expect(view.respondPermission.mock.calls).toEqual([
      ["per_1", { reply: "reject", message }, expect.anything()],
    ]),
  );
  expect(draftsOf("permission.requested")).toEqual([]);
  // The picture is still reported as turned. This goes through because it is the same call again,
  // with the same input, which is taken for meant.
  send("per_2");
  await later(() =>
    expect(draftsOf("permission.requested")).toMatchObject([{ payload: { requestId: "per_2" } }]),
  );
});

it("counts the pages that a sub-agent or whoever has sent it has looked at, and wants no look at what came by mail", async () => {
  dataFolderForTest();
  const { runner, views, later, draftsOf } = makeRunner({ buildEnv: () => ({ VISION_API_KEY: "key" }) });
  const taskContract = contractOfType("document_work", []);
  runner.sendUserMessage({ text: "Write two letters and have them mailed with Wang's", taskContract });
  const view = await later(() => {
    const [one] = views;
    if (!one?.works) throw new Error("not sent");
    return one;
  });
  // Wang's file gets the same late time as the two letters. It thus counts as new in this turn,
  // and has to be let through for having come by mail, not for its age.
  const time = Date.now() / 1000 + 1;
  const files = ["first.pdf", "second.pdf", "Wang.pdf"].map((name) => {
    const [file, content] = [path.join(WORKSPACE, name), Buffer.from(`%PDF-1.7 ${name} %%EOF`)];
    writeFileSync(file, content);
    utimesSync(file, time, time);
    const page = path.join(folderOfPictures(content, WORKSPACE), "page-1.png");
    return { name, file, page, size: content.length };
  });
  const step = (tool: string, input: object, output = "") => {
    const part = { type: "tool", tool, callID: "call_1", state: { status: "completed", input, output } };
    view.message("assistant", [part]);
  };
  const saved = { ok: true, path: files[2]?.file, size: files[2]?.size };
  step("mail_save_attachment", { uid: 1 }, JSON.stringify(saved));
  for (const { name, page } of files.slice(0, 2)) {
    step("bash", { command: `node render_document.cjs ${name}` }, `{"pages":1,"images":["${page}"]}`);
    step("read", { filePath: page });
  }
  // The sub-agent has looked at the first one, and drawn the second one for whoever has sent it.
  const ofChild = view.history.splice(-3, 2);
  vi.spyOn(view, "messages").mockImplementation(async (...[range]: { subagent?: string }[]) => ({
    data: range?.subagent === "ses_child" ? ofChild : view.history,
    response: undefined,
  }));
  const metadata = { to: "li@a.test", attachments: files.map(({ file }) => ({ path: file })) };
  const properties = { sessionID: "ses_child", id: "per_1", permission: "mail_send_mail", metadata };
  view.emit("event", { type: "permission.asked", properties, __tovixSubagentSessionID: "ses_child" });
  await later(() => expect(draftsOf("permission.requested")).toHaveLength(1));
  // A refusal would have answered the engine. With one card and no reply, the request is waiting
  // for the user.
  expect(view.respondPermission).not.toHaveBeenCalled();
});

it("counts the look at a blackened copy whose pages the same command has drawn", async () => {
  dataFolderForTest();
  const { begin, later, draftsOf } = makeRunner({ buildEnv: () => ({ VISION_API_KEY: "key" }) });
  const view = await begin("Black out the names and mail it");
  const [file, content] = [path.join(WORKSPACE, "black.pdf"), Buffer.from("%PDF-1.7 black %%EOF")];
  writeFileSync(file, content);
  utimesSync(file, Date.now() / 1000 + 1, Date.now() / 1000 + 1);
  noteWritten(file, content);
  const page = path.join(folderOfPictures(content, WORKSPACE), "page-2.jpg");
  const step = (tool: string, input: object, output = "") =>
    view.message("assistant", [
      { type: "tool", tool, callID: "call_1", state: { status: "completed", input, output } },
    ]);
  // Here the drawn page is listed under `look` in the answer of the command that also wrote the
  // file, with no separate drawing step as in the other tests.
  const answer = JSON.stringify({ ok: true, output: file, pages: 2, look: [page] });
  step("bash", { command: "node edit_pdf.cjs blacken scan.pdf Li black.pdf" }, answer);
  const mail = (id: string) => {
    // The same call once more would be taken for meant.
    const metadata = { to: "li@a.test", text: id, attachments: [{ path: file }] };
    view.engineSays("permission.asked", { id, permission: "mail_send_mail", metadata });
  };
  mail("unseen");
  // The refusal must be in before the page is read, or the look could already count for the first
  // mail.
  await later(() => expect(view.respondPermission).toHaveBeenCalledOnce());
  step("read", { filePath: page });
  mail("seen");
  await later(() =>
    expect(draftsOf("permission.requested")).toMatchObject([{ payload: { requestId: "seen" } }]),
  );
});
