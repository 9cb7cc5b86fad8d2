/*
 * Drives the whole shell with a real page and checks what passes between page and main process:
 * requests, pushes, media, navigation, crashes and stored data. Each test gets a bench of its own
 * and plays both sides. Functions given to `page.evaluate` run in the browser, reach the shell
 * through `globalThis.shell` and see no variables of the test, while the test itself serves
 * channels and schemes in the main process. Requests get no answer before `channels.open()`, so
 * tests that use them have to call it.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type ShellBench, startShellBench } from "./bench/window.ts";
import { listenOnLoopback } from "./loopback/index.ts";

const PIXEL = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);

let bench: ShellBench;

beforeEach(async () => {
  bench = await startShellBench();
});

afterEach(() => bench?.stop());

test("requests wait for open(), then get what their handler gives, bytes included", async () => {
  const { page, shell, faults } = bench;
  // Not awaited here: the answers can only come after `open()` further down, so waiting at this
  // point would never end.
  const early = page.evaluate(() =>
    Promise.all([
      globalThis.shell.invoke("echo", new Uint8Array([1, 2, 255]), undefined, { text: "é" }),
      globalThis.shell.invoke("fails"),
      globalThis.shell.invoke("nobody"),
    ]).then(([echo, ...rest]) => {
      const { bytes, isBytes, ...plain } = echo as { bytes: Uint8Array; isBytes: boolean };
      return [{ ...plain, isBytes, bytes: [...bytes] }, ...rest];
    }),
  );
  // A second round trip to the page. Once it is back, the three requests above have been made,
  // while no handler exists yet.
  await page.evaluate(() => 1);
  // The default for `missing` applies only if the page's `undefined` arrives as `undefined`; a
  // null would show up in the answer.
  shell.channels.handle("echo", (bytes, missing = "default", record) => ({
    isBytes: bytes instanceof Uint8Array,
    bytes,
    missing,
    record,
  }));
  shell.channels.handle("fails", () => {
    throw new Error("with a path that the page must not see");
  });
  shell.channels.open();
  // A handler that throws and a channel without a handler both resolve to a plain record with a
  // code. The text of the error stays in the main process, where only the handler that threw is
  // told as a fault.
  expect(await early).toEqual([
    { isBytes: true, bytes: [1, 2, 255], missing: "default", record: { text: "é" } },
    { ok: false, error: "INTERNAL_ERROR" },
    { ok: false, error: "UNKNOWN_CHANNEL" },
  ]);
  expect(faults).toEqual(["fails"]);
});

test("a socket that breaks under way loses, doubles and reorders nothing", async () => {
  const { page, shell } = bench;
  shell.channels.open();
  const sent: unknown[] = [];
  let calls = 0;
  shell.channels.receive("note", (value) => sent.push(value));
  // The push goes out before the wait, so pushes follow the order of the requests. The wait keeps
  // requests under way when the socket breaks, and `calls` would exceed 100 if one of them were
  // run again after a reconnect.
  shell.channels.handle("count", async (value) => {
    calls += 1;
    shell.channels.push("counted", value);
    await new Promise((resolve) => setTimeout(resolve, 5));
    return value;
  });
  const { answers, pushes, sockets } = await page.evaluate(async () => {
    const pushes: unknown[] = [];
    globalThis.shell.on("counted", (value) => pushes.push(value));
    const answers: Promise<unknown>[] = [];
    const pause = () => new Promise((resolve) => setTimeout(resolve, 5));
    for (let index = 0; index < 100; index++) {
      answers.push(globalThis.shell.invoke("count", index));
      globalThis.shell.send("note", index);
      // True for 10, 40 and 70, so the socket is broken three times. The loop below waits for more
      // than 0, 1 and 2 opened sockets in turn; at 70 a third one must have been opened, which is
      // why the count ends above two.
      if (index % 30 === 10) {
        // A busy machine takes its time to close the socket before, and only then is there one to break.
        while (globalThis.socketsOpened <= Math.floor(index / 30)) await pause();
        globalThis.breakSocket();
      }
      if (index % 3 === 0) await pause();
    }
    return { answers: await Promise.all(answers), pushes, sockets: globalThis.socketsOpened };
  });
  expect(sockets).toBeGreaterThan(2);
  const all = Array.from({ length: 100 }, (_, index) => index);
  // `Promise.all` keeps the order of the requests by itself; the order of delivery is proved by
  // `pushes` and `sent`, which are filled as values arrive.
  expect({ answers, pushes, sent, calls }).toEqual({ answers: all, pushes: all, sent: all, calls: 100 });
});

test("media of the application's own schemes reach elements and readers of bytes", async () => {
  const { page, shell, folder } = bench;
  const file = path.join(folder, "long.wav");
  writeFileSync(file, Buffer.alloc(5_000, 7));
  shell.schemes.handle("app-blob", async (url) => {
    if (url.pathname.endsWith("/dot")) return { status: 200, bytes: PIXEL, mime: "image/png" };
    return { status: 404, reason: "gone" };
  });
  shell.schemes.handle("app-file", async () => ({ status: 200, filePath: file, mime: "audio/wav" }));
  const seen = await page.evaluate(async () => {
    const width = (src: string) =>
      new Promise<number>((resolve) => {
        const image = new Image();
        image.onload = () => resolve(image.naturalWidth);
        // A failed load gives -1 rather than a rejection, so that the image which must not load
        // can be compared like the other.
        image.onerror = () => resolve(-1);
        image.src = src;
      });
    // `fetch` gets the loopback address in place of the scheme's own. The range asks for the last
    // 100 bytes: of 5000 these are 4900 to 4999, answered with status 206.
    const part = await fetch(globalThis.shell.loopbackAddress("app-file://local/a%20b?c#d"), {
      headers: { Range: "bytes=-100" },
    });
    return {
      widths: [await width("app-blob://store/dot"), await width("app-blob://store/none")],
      part: [part.status, (await part.arrayBuffer()).byteLength, part.headers.get("Content-Range")],
    };
  });
  expect(seen).toEqual({ widths: [1, -1], part: [206, 100, "bytes 4900-4999/5000"] });
});

test("no request for the page's host or its subdomains leaves on another port", async () => {
  const asked: unknown[] = [];
  const stranger = await listenOnLoopback(
    createServer(({ headers }, response) => {
      asked.push([headers.host, headers.cookie]);
      response.end(PIXEL);
    }),
  );
  // The first three are the page's host in other spellings and a subdomain of it. The last one has
  // to get through: it shows that the server can be reached, so the silence of the others means
  // something.
  const hosts = ["workbench.localhost", "WORKBENCH.localhost.", "a.b.workbench.localhost", "127.0.0.1"];
  // Resolves on failure as well, since a request that is held back ends in `onerror`.
  const load = (src: string) =>
    new Promise((resolve) => Object.assign(new Image(), { onload: resolve, onerror: resolve, src })).then(
      () => undefined,
    );
  for (const host of hosts) await bench.page.evaluate(load, `http://${host}:${stranger.port}/x.png`);
  await stranger.close();
  expect(asked).toEqual([[`127.0.0.1:${stranger.port}`, undefined]]);
});

test("the window stays on its page and hands every other address on", async () => {
  const { page, shell, foreignLinks } = bench;
  await page.evaluate(() => {
    document.body.innerHTML =
      '<a id="link" href="https://a.example/?q=1">a</a><a id="tab" target="_blank" href="mailto:b@example.com">b</a>';
  });
  const ways: [string, () => Promise<unknown>][] = [
    ["https://a.example/?q=1", () => page.click("#link")],
    ["mailto:b@example.com", () => page.click("#tab")],
    ["https://a.example/?q=1", () => page.click("#link", { modifiers: ["Control"] })],
    ["https://c.example/", () => page.evaluate(() => void window.open("https://c.example/"))],
    ["https://d.example/", () => page.evaluate(() => void location.assign("https://d.example/"))],
  ];
  // One after the other: a navigation that has just begun gives way to the next.
  for (const [index, [, leave]] of ways.entries()) {
    await leave();
    // Waiting for exactly one more address after each step also catches a way out that is told
    // twice before the next begins.
    await expect.poll(() => foreignLinks).toHaveLength(index + 1);
  }
  expect(foreignLinks).toEqual(ways.map(([address]) => address));
  expect(page.url()).toBe("http://workbench.localhost/");
  expect(await page.evaluate(() => document.cookie)).toBe("");
  expect(page.context().pages()).toHaveLength(1);
  // A last request shows that the page still has its connection after five attempts to leave.
  shell.channels.handle("still-there", () => true);
  shell.channels.open();
  expect(await page.evaluate(() => globalThis.shell.invoke("still-there"))).toBe(true);
});

test("a page that crashed comes back, and closing the window is told once", async () => {
  const { page, shell, window } = bench;
  // `onPageReady` also tells of the load that came before the listener. That one brings the count
  // to 0, and the return after the crash brings it to 1.
  let loads = -1;
  let closes = 0;
  window.onPageReady(() => loads++);
  window.onClosed(() => closes++);
  // The navigation cannot finish in a page that dies, so its rejection is expected and not waited
  // for.
  page.goto("chrome://crash").catch(() => undefined);
  await expect.poll(() => loads).toBe(1);
  await shell.close();
  expect([closes, window.isDestroyed]).toEqual([1, true]);
});

test("what the page has stored and removed outlasts a browser that crashed", async () => {
  const { page, shell, window, folder } = bench;
  await page.evaluate(() => {
    localStorage.setItem("draft", "Dear Ms Møller, …");
    localStorage.setItem("sent", "Hello");
    localStorage.removeItem("sent");
  });
  const file = path.join(folder, "browser-profile", "page-storage.json");
  // The browser may crash only after the file holds the final state, with the removed key gone;
  // otherwise the test would depend on timing.
  await expect.poll(() => JSON.parse(readFileSync(file, "utf8"))).toEqual([["draft", "Dear Ms Møller, …"]]);
  // Registered before the crash, so that the end of the browser cannot be missed.
  const closed = new Promise<void>((resolve) => window.onClosed(resolve));
  const browser = await page.context().browser()?.newBrowserCDPSession();
  browser?.send("Browser.crash").catch(() => undefined);
  await closed;
  await shell.close();

  // Starts on the same folder with a new browser. Taking the place of the old bench in the
  // variable lets `afterEach` stop this one.
  bench = await startShellBench(folder);
  const stored = () => bench.page.evaluate(() => ({ ...localStorage }));
  expect(await stored()).toEqual({ draft: "Dear Ms Møller, …" });
  // After a reload the page's newer text must win over the one that was restored at the start.
  await bench.page.evaluate(() => localStorage.setItem("draft", "Dear Kari, …"));
  await bench.page.reload();
  expect(await stored()).toEqual({ draft: "Dear Kari, …" });
});
