/*
 * Runs the `send` action against a small Graph service held in memory, to see what becomes of a
 * mail whose files are too large for one request. The service keeps drafts, uploads and sent
 * mails, and sending moves a draft from the first to the last. Each test of a failure names the
 * requests that go wrong, then compares what the user is told with what the service still holds.
 * The last test is about a mail so large that it has to fail before approval is asked for.
 */
import { truncateSync } from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import { fieldsOf, parseJson, textOf } from "../../../shared/values/index.ts";
import { mailFixture } from "../mail-fixture.ts";
import { canBeSent } from "../requests.ts";

const MIB = 1024 * 1024;
const LETTER = { to: "li@example.test", subject: "Plans", text: "Here they are." };

/**
 * "lost before" fails before the service sees the request, "lost after" once it has acted on it.
 * The sender gets the same error for both, while "refused" is a proper answer with an error
 * status.
 */
type Fault = "lost before" | "lost after" | "refused";

/** Takes files as Microsoft documents it. `faults` holds what goes wrong, by the beginning of the request. */
function graphService(faults: Map<string, Fault>) {
  const drafts = new Map<string, { message: object; files: Map<string, Buffer> }>();
  const sent: { message: object; files: Map<string, Buffer> }[] = [];
  const uploads: { draft: string; name: string; size: number; content: Buffer }[] = [];
  const refuse = (status: number, message: string) => Response.json({ error: { message } }, { status });

  function answer(method: string, url: URL, headers: Headers, body: Buffer): Response {
    // `/v1.0/me/messages/d%3D1/attachments/createUploadSession` gives the id `d%3D1` and the step
    // `attachments/createUploadSession`. The bare address of the messages leaves the id empty.
    const [, id = "", , step] = /^\/v1\.0\/me\/messages(?:\/([^/]+)(\/(.*))?)?$/.exec(url.pathname) ?? [];
    // Comes before the check for a token, because an upload address must be used without one.
    if (url.host === "upload.test") {
      const upload = uploads[Number(url.pathname.slice(1))];
      // A part has to begin where the content so far ends. With 1,638,400 of 7,340,032 bytes
      // there, the next full part must say `bytes 1638400-3276799/7340032`.
      const range = `bytes ${upload?.content.length}-${(upload?.content.length ?? 0) + body.length - 1}/${upload?.size}`;
      if (!upload || headers.has("authorization") || headers.get("content-range") !== range)
        return refuse(400, "Invalid range or token");
      if (body.length >= 4_000_000) return refuse(413, "The part is too large");
      upload.content = Buffer.concat([upload.content, body]);
      // The draft gets the file only with the last part, so a broken upload leaves none in it.
      if (upload.content.length < upload.size) return Response.json({ nextExpectedRanges: [] });
      drafts.get(upload.draft)?.files.set(upload.name, upload.content);
      return new Response(null, { status: 201 });
    }
    if (!headers.get("authorization")) return refuse(401, "No token");
    // In base64, 3 MiB of files take 4,194,304 bytes, which leaves 5,696 for the rest of the
    // request.
    if (body.length > 4_200_000) return refuse(413, "The request is too large");
    const given = fieldsOf(parseJson(String(body)));
    if (method === "GET") {
      // Finds a draft by its message id, the only way left to a sender who never heard the id of
      // the draft.
      const isAsked = ([, { message }]: [string, { message: object }]) =>
        url.searchParams.get("$filter") === `internetMessageId eq '${fieldsOf(message).internetMessageId}'`;
      return Response.json({ value: [...drafts].filter(isAsked).map(([id]) => ({ id })) });
    }
    if (method === "POST" && !id) {
      // The `=` in the id has to be escaped in a path, so the id is decoded before the lookup
      // below.
      drafts.set("d=1", { message: given, files: new Map() });
      return Response.json({ id: "d=1" }, { status: 201 });
    }
    const key = decodeURIComponent(id);
    const draft = drafts.get(key);
    if (!draft) return refuse(404, "Not found");
    if (method === "DELETE") drafts.delete(key);
    else if (step === "attachments")
      draft.files.set(textOf(given.name), Buffer.from(textOf(given.contentBytes), "base64"));
    else if (step === "attachments/createUploadSession") {
      const { name, size } = fieldsOf(given.AttachmentItem);
      // Exactly 3 MiB still has to go in a single request, in line with `MOST_AT_ONCE`.
      if (Number(size) <= 3 * MIB) return refuse(400, "The file is too small");
      uploads.push({ draft: key, name: textOf(name), size: Number(size), content: Buffer.alloc(0) });
      return Response.json({ uploadUrl: `https://upload.test/${uploads.length - 1}` }, { status: 201 });
    } else if (step === "send") {
      drafts.delete(key);
      sent.push(draft);
      return new Response(null, { status: 202 });
    }
    return new Response(null, { status: 204 });
  }

  async function fetch(address: string, { method = "GET", headers, body }: RequestInit = {}) {
    const url = new URL(address);
    const name = `${method} ${url.pathname.split("/").at(-1)}`;
    // A fault applies to each request whose name begins with its key: `PUT` meets every part of a
    // file, `POST createUpload` the opening of an upload. The map is read anew each time, so a
    // test can clear it to bring the network back.
    const fault = [...faults].find(([start]) => name.startsWith(start))?.[1];
    if (fault === "lost before") throw new Error("fetch failed");
    if (fault === "refused") return refuse(413, "The mailbox takes no mail of this size");
    const bytes = Buffer.from((body ?? "") as string);
    const response = answer(method, url, new Headers(headers), bytes);
    if (fault === "lost after") throw new Error("fetch failed");
    return response;
  }
  return { drafts, sent, fetch };
}

async function connected(faults: Readonly<Record<string, Fault>> = {}) {
  const open = new Map(Object.entries(faults));
  const service = graphService(open);
  const { accounts, run, write, mail, sentMails } = mailFixture({ fetch: service.fetch });
  await accounts.saveAccount({
    id: "a",
    account: "ann@example.test",
    provider: "outlook",
    oauth: { clientId: "c" },
  });
  // An hour ahead is well beyond the margin for expiry, so no refresh is asked of the service.
  const expiresAt = Date.now() + 3_600_000;
  const token = { accessToken: "token", refreshToken: "", tokenType: "Bearer", scope: "", expiresAt };
  await accounts.saveOAuthToken("a", token);
  // Goes up in five parts, four of 1,638,400 bytes and one of 786,432. The 14 bytes of the pattern
  // do not divide a part evenly, so swapped parts would show in the comparison.
  const plan = Buffer.alloc(7 * MIB, "wall and door ");
  const attachments = [write("plan.pdf", plan), write("note.txt", "Mind the stairs")];
  const send = () => run("send", { message: { ...LETTER, attachments } });
  return { ...service, faults: open, mail, write, plan, send, sentMails };
}

test("Graph: a mail with a large plan goes out whole, and leaves no draft", async () => {
  const { send, sent, drafts, plan } = await connected();
  expect(await send()).toMatchObject({ ok: true, accepted: [LETTER.to] });
  expect(sent).toMatchObject([{ message: { subject: "Plans", body: { content: LETTER.text } } }]);
  // The small file takes a single request and the large one an upload, yet both land in the same
  // draft in the order given.
  expect([...(sent[0]?.files.keys() ?? [])]).toEqual(["plan.pdf", "note.txt"]);
  expect(sent[0]?.files.get("plan.pdf")?.equals(plan)).toBe(true);
  expect(drafts.size).toBe(0);
});

// In the first case the draft exists but its id never arrived, so it has to be looked up before it
// can be removed.
test.each<[string, Record<string, Fault>, string]>([
  ["the draft is made, and nobody hears of it", { "POST messages": "lost after" }, "fetch failed"],
  ["a part of a file is lost", { PUT: "lost before" }, "fetch failed"],
  ["a file is refused", { "POST createUpload": "refused" }, "takes no mail of this size"],
  ["the whole mail is refused", { "POST send": "refused" }, "takes no mail of this size"],
])("Graph: nothing goes out and no draft stays where %s", async (_what, faults, reason) => {
  const { send, sent, drafts, sentMails } = await connected(faults);
  // The `$` makes the message end with the reason, so a hint at a draft left behind would fail the
  // test.
  expect(await send()).toEqual({
    ok: false,
    error: "SEND_FAILED",
    message: expect.stringMatching(new RegExp(`${reason}$`)),
  });
  expect([sent.length, drafts.size, sentMails.recipients()]).toEqual([0, 0, []]);
});

test("Graph: a draft that can't be removed without a network is told, and removed once there is one", async () => {
  const { send, drafts, faults } = await connected({ PUT: "lost before", DELETE: "lost before" });
  // Only `setTimeout` is faked, and only after the account is set up, so the pauses between
  // attempts can be skipped.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  expect(await send()).toMatchObject({
    error: "SEND_FAILED",
    message: expect.stringContaining("not sent, but its unfinished draft may still lie"),
  });
  // The first new attempt comes after 10 seconds and fails as well, which sets the next one 60
  // seconds later.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(drafts.size).toBe(1);
  faults.clear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(drafts.size).toBe(0);
});

// The number is how many mails have really gone out. The draft is still there in the first case
// and gone in the second, and the sender can't tell which it is.
test.each<[Fault, number]>([
  ["lost before", 0],
  ["lost after", 1],
])("Graph: nobody says that a mail has gone or not whose last answer was %s", async (fault, arrived) => {
  const { send, sent, drafts } = await connected({ "POST send": fault });
  expect(await send()).toMatchObject({
    error: "SEND_UNCONFIRMED",
    message: expect.stringContaining("While it lies in the folder Drafts, it has not gone out"),
  });
  expect([sent.length, drafts.size]).toEqual([arrived, 1 - arrived]);
});

test("nobody is asked about a mail that its provider takes from no one", async () => {
  const { mail, write, sent } = await connected();
  const film = write("film.mov", "");
  // Stretches the empty file to its size without writing any content.
  truncateSync(film, 112_000_001);
  const message = { ...LETTER, attachments: [{ path: film }] };
  // The limit belongs to the provider: the same mail may go out over SMTP.
  expect(canBeSent(message, { provider: "outlook" })).toBe(false);
  expect(canBeSent(message, { provider: "imap-smtp" })).toBe(true);
  const approve = vi.fn(async () => true);
  const result = await mail.runMailAction("send", { accountId: "a", confirmed: true, message }, approve);
  expect(result).toMatchObject({ error: "SEND_FAILED", message: expect.stringMatching(/112 MB.*film\.mov/) });
  // `approve` would have said yes, so an empty list of calls shows that the size is checked first.
  expect([approve.mock.calls, sent]).toEqual([[], []]);
});
