/*
 * Puts pictures, a film and documents into folders on disk and checks what the running page gets
 * when it asks for them. write stores a file and gives its address, while widthOf and read hand
 * that address to code running inside the page, so what they return has passed through the page's
 * own loading rules. The tests share one application and one workspace, both filled in by
 * beforeAll, so the helpers work only from within a test.
 */
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { endRun, type RunningApplication, startApplication } from "../bench/application.ts";

const PIXEL =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

let app: RunningApplication;
let workspace: string;

beforeAll(async () => {
  app = await startApplication();
  workspace = path.join(app.folders.home, "Tovix Workbench");
  mkdirSync(workspace, { recursive: true });
});
afterAll(() => endRun(app));

/**
 * The default folder is looked up at each call, so it finds the workspace though beforeAll sets it
 * later. The whole path is encoded, separators too: "50% #1.png" ends as "50%25%20%231.png", where
 * a bare # would cut the address short.
 */
const write = (name: string, content: string | Uint8Array, folder = workspace) => {
  writeFileSync(path.join(folder, name), content);
  return `app-file://media/${encodeURIComponent(path.join(folder, name))}`;
};

/** The width of a picture as the page shows it; 0 when it doesn't. */
const widthOf = (address: string) =>
  app.page.evaluate(async (src) => {
    const image = new Image();
    image.src = src;
    // decode rejects for a picture that can't be loaded. Swallowing that lets the width be read as
    // 0 instead of failing the call.
    await image.decode().catch(() => undefined);
    return image.naturalWidth;
  }, address);

/**
 * Only plain values can leave the page, so the answer is boiled down there. A missing header comes
 * back as null, and the length counts the bytes received.
 */
const read = (address: string, headers: Record<string, string> = {}) =>
  app.page.evaluate(
    async ([url, sent]) => {
      const answer = await fetch(globalThis.assistantClient.loopbackAddress(url), { headers: sent });
      const names = ["content-type", "content-range", "x-content-type-options", "content-security-policy"];
      const [type, range, sniffing, policy] = names.map((name) => answer.headers.get(name));
      return {
        status: answer.status,
        length: (await answer.arrayBuffer()).byteLength,
        type,
        range,
        sniffing,
        policy,
      };
    },
    [address, headers] as const,
  );

test("the page shows a picture of a workspace, and none from elsewhere", async () => {
  const picture = Buffer.from(PIXEL, "base64");
  expect(await widthOf(write("50% #1.png", picture))).toBe(1);
  // The same bytes in another folder, so the place alone makes the difference.
  expect(await widthOf(write("secret.png", picture, app.folders.root))).toBe(0);
});

test("a picture on the web is asked for without a word about the page", async () => {
  const asked: unknown[] = [];
  const web = createServer((request, response) => {
    asked.push([request.headers.referer, request.headers.cookie]);
    response.setHeader("Content-Type", "image/png").end(Buffer.from(PIXEL, "base64"));
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system choose, and the number is known only once the server listens.
  await once(web, "listening");
  const { port } = web.address() as AddressInfo;
  expect(await widthOf(`http://127.0.0.1:${port}/picture.png`)).toBe(1);
  expect(asked).toEqual([[undefined, undefined]]);
  web.close();
});

test("a film can be skipped through", async () => {
  const film = write("film.mp4", Buffer.alloc(9_000, 7));
  // Both ends of a range count: 4099 - 4000 + 1 = 100 bytes.
  const part = await read(film, { Range: "bytes=4000-4099" });
  expect(part).toMatchObject({ status: 206, length: 100, type: "video/mp4", range: "bytes 4000-4099/9000" });
});

test("a web page or drawing of a workspace never acts as a part of the application", async () => {
  // The title of the outer page is the witness: it changes only if the script runs and can reach
  // its parent.
  const script = "<script>parent.document.title = 'taken over'</script>";
  const page = write("page.html", `<!doctype html>${script}`);
  const drawing = write("drawing.svg", `<svg xmlns="http://www.w3.org/2000/svg">${script}</svg>`);
  expect(await read(page)).toMatchObject({ type: "application/octet-stream", sniffing: "nosniff" });
  expect(await read(drawing)).toMatchObject({
    type: "image/svg+xml",
    policy: expect.stringMatching(/default-src 'none'.*sandbox/),
  });
  const titles = await app.page.evaluate(
    async (addresses) => {
      const before = document.title;
      for (const address of addresses) {
        const frame = document.createElement("iframe");
        frame.src = globalThis.assistantClient.loopbackAddress(address);
        document.body.append(frame);
        // A frame may never report a load, so each gets 1.5 seconds at most.
        await Promise.race([
          new Promise((resolve) => frame.addEventListener("load", resolve)),
          new Promise((resolve) => setTimeout(resolve, 1500)),
        ]);
        frame.remove();
      }
      return [before, document.title];
    },
    [page, drawing],
  );
  expect(titles[1]).toBe(titles[0]);
});
