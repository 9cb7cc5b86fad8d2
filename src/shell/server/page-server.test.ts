/*
 * Starts a real page server on a folder made for these tests and checks over HTTP whom it answers,
 * which files it withholds and how it sends media. The tests share one server and one count of
 * sockets. `ask` reads the port and the secret from that server, so it works only after
 * `beforeAll` is done.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { type IncomingHttpHeaders, request } from "node:http";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { folderForFile } from "../../shared/testing/folders.ts";
import { SOCKET_PATH } from "../connection/frame.ts";
import { mediaPath } from "../media-address.ts";
import { MediaSchemes } from "./media.ts";
import { type PageServer, startPageServer } from "./page-server.ts";

const folder = folderForFile();
const ORIGIN = "http://workbench.localhost";
let server: PageServer;
let sockets = 0;

beforeAll(async () => {
  const pageDir = path.join(folder, "page");
  mkdirSync(pageDir);
  writeFileSync(path.join(pageDir, "index.html"), "the page");
  // Lies beside the page's folder and does exist, so a 404 for it means that it was withheld, not
  // that it was absent.
  writeFileSync(path.join(folder, "private.txt"), "private");
  symlinkSync(path.join(folder, "private.txt"), path.join(pageDir, "link.txt"));
  const schemes = new MediaSchemes();
  // Answers with the type that the address asks for, so each case can pick its own. In the ten
  // bytes each digit equals its offset, which makes ranges easy to read.
  schemes.handle("app-file", async (url) => ({
    status: 200,
    bytes: Buffer.from("0123456789"),
    mime: url.searchParams.get("mime") ?? "",
  }));
  server = await startPageServer({
    pageDir,
    schemes,
    onError: () => undefined,
    // Counts the sockets that the server let through; none is needed any longer than that.
    onSocket: (socket) => {
      sockets += 1;
      socket.terminate();
    },
  });
});

afterAll(async () => {
  await server.close();
});

interface Answer {
  status: number;
  headers: IncomingHttpHeaders;
  body: string;
}

/**
 * Sends a request that would be accepted, except for what the caller overrides. A header given as
 * undefined is left out altogether, which is how a case drops the cookie.
 */
function ask(
  address: string,
  headers: Record<string, string | undefined> = {},
  method = "GET",
): Promise<Answer> {
  // The other cookie in front makes the server find its own among several.
  const own = { host: "workbench.localhost", cookie: `a=b; shell-secret=${server.secret}` };
  const given = Object.entries({ ...own, ...headers }).filter(([, value]) => value !== undefined);
  return new Promise((resolve, reject) => {
    // The path is sent as written. A URL parser would first shorten `/../private.txt` to
    // `/private.txt`, and the case would test nothing.
    const asked = request({
      port: server.port,
      host: "127.0.0.1",
      path: address,
      method,
      agent: false,
      headers: Object.fromEntries(given) as Record<string, string>,
    });
    asked.on("response", async (response) => {
      let body = "";
      for await (const text of response.setEncoding("utf8")) body += text;
      resolve({ status: response.statusCode ?? 0, headers: response.headers, body });
    });
    // Node reports a 101 through this event and not as a response, so without it an accepted
    // socket would never give its status.
    asked.on("upgrade", (response, socket) => {
      socket.destroy();
      resolve({ status: response.statusCode ?? 0, headers: response.headers, body: "" });
    });
    asked.on("error", reject);
    asked.end();
  });
}

test("only the shell's own page gets an answer", async () => {
  const port = `127.0.0.1:${server.port}`;
  const upgrade = {
    connection: "Upgrade",
    upgrade: "websocket",
    "sec-websocket-version": "13",
    "sec-websocket-key": "dGhlIHNhbXBsZSBub25jZQ==",
  };
  const socket = `${SOCKET_PATH}?page=1`;
  // Each case holds the expected status, the address, the headers that differ and the method. A
  // page load may come without an origin, as in the first case; a socket may not.
  const cases: [number, string, Record<string, string | undefined>?, string?][] = [
    [200, "/"],
    [200, "/?theme=dark", { origin: ORIGIN }],
    [403, "/", { cookie: undefined }],
    [403, "/", { cookie: `shell-secret=${server.secret.slice(1)}` }],
    [403, "/", { host: port }],
    [403, "/", { host: `workbench.localhost:${server.port}` }],
    [403, "/", { origin: "http://evil.example" }],
    [403, "/", { origin: "null" }],
    [405, "/", { origin: ORIGIN }, "POST"],
    [101, socket, { ...upgrade, origin: ORIGIN }],
    [403, socket, upgrade],
    [403, socket, { ...upgrade, origin: "http://evil.example" }],
    [403, socket, { ...upgrade, origin: ORIGIN, cookie: undefined }],
    [404, "/elsewhere", { ...upgrade, origin: ORIGIN }],
  ];
  for (const [status, address, headers, method] of cases) {
    const answer = await ask(address, headers, method);
    // The inputs stand on both sides so that a failure shows which case it was.
    expect([answer.status, address, headers, method]).toEqual([status, address, headers, method]);
    if (status >= 400) expect(answer.body).toBe("");
  }
  // Of the five upgrade requests above only the one answered with 101 may reach `onSocket`.
  expect(sockets).toBe(1);
});

test("nothing outside the page's folder is served", async () => {
  // The cases fail at different steps: `%2f` becomes a slash only on decoding, `link.txt` leads
  // outside once its real path is known, `%00` decodes to a null character, and a lone `%` cannot
  // be decoded at all.
  for (const address of [
    "/../private.txt",
    "/..%2fprivate.txt",
    "/link.txt",
    "/%00",
    "/%",
    "//private.txt",
  ]) {
    expect([address, (await ask(address)).status]).toEqual([address, 404]);
  }
});

test("media cannot act as documents and come in ranges", async () => {
  // The type is encoded because a bare plus sign in a query reads as a space, which would spoil
  // `image/svg+xml`. Without a range, `ask` sends no such header.
  const media = (mime: string, range?: string) =>
    ask(mediaPath(`app-file://local/x?mime=${encodeURIComponent(mime)}`), { range });
  // SVG counts as an image and keeps its type, yet it can carry scripts, so the policy has to hold
  // it back.
  const picture = await media("image/svg+xml");
  expect(picture.headers).toMatchObject({
    "content-type": "image/svg+xml",
    "x-content-type-options": "nosniff",
    "content-security-policy": expect.stringContaining("sandbox"),
  });
  expect((await media("text/html; charset=utf-8")).headers["content-type"]).toBe("application/octet-stream");

  // Both ends of a range are inclusive. Of 10 bytes, `-2` means the last two, 8 to 9; `5-100` is
  // cut at 9; `10-` starts past the end and gets 416. Several ranges at once are ignored, so the
  // whole body comes with a plain 200.
  const ranges: [string, number, string, string | undefined][] = [
    ["bytes=0-3", 206, "0123", "bytes 0-3/10"],
    ["bytes=7-", 206, "789", "bytes 7-9/10"],
    ["bytes=-2", 206, "89", "bytes 8-9/10"],
    ["bytes=5-100", 206, "56789", "bytes 5-9/10"],
    ["bytes=10-", 416, "", "bytes */10"],
    ["bytes=1-2,4-5", 200, "0123456789", undefined],
  ];
  for (const [range, status, body, contentRange] of ranges) {
    const answer = await media("video/mp4", range);
    expect([range, answer.status, answer.body, answer.headers["content-range"]]).toEqual([
      range,
      status,
      body,
      contentRange,
    ]);
  }
  // No handler is registered for `file`, so the address is turned down before anything is read.
  expect((await ask(mediaPath("file:///etc/passwd"))).status).toBe(400);
});
