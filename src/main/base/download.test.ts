/*
 * Runs the downloads against a real server on the loopback address that plays a fixed list of
 * answers. One test shows that a broken connection is retried, the others that a failed download
 * leaves the former file and nothing else in the folder.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { listenOnLoopback } from "../../shell/loopback/index.ts";
import { downloadArtifactToFile, fetchArtifactBuffer } from "./download.ts";

type Answer = (response: ServerResponse) => void;

/** Each answer takes one request. */
async function serve(...answers: Answer[]): Promise<string> {
  // Answers are used up in order; a request beyond the last one gets no reply.
  const { port, close } = await listenOnLoopback(createServer((_, response) => answers.shift()?.(response)));
  onTestFinished(close);
  return `http://127.0.0.1:${port}/`;
}

const whole: Answer = (response) => response.end("abc");
/**
 * Destroys the connection only once the first bytes are written, so it breaks in the middle of a
 * body.
 */
const brokenOff: Answer = (response) => response.write("xx", () => response.destroy());

test("a connection that breaks is tried again from the start", async () => {
  // The "xx" of the broken attempt must not turn up in the result.
  expect(String(await fetchArtifactBuffer(await serve(brokenOff, whole), { fetch }))).toBe("abc");
});

test.each<[string, Answer, object, string]>([
  ["a refusal", (response) => response.writeHead(503).end(), {}, "HTTP 503"],
  [
    "a declared excess",
    (response) => response.writeHead(200, { "Content-Length": 9 }).write("x"),
    {},
    "TOO_LARGE",
  ],
  ["an undeclared excess", (response) => response.write("x".repeat(9)), {}, "TOO_LARGE"],
  ["silence", (response) => response.write("x"), { attempts: 1, stallMs: 50 }, "timed out"],
])("%s ends the download, and the former file stays", async (_, answer, options, message) => {
  const folder = folderForTest();
  const file = path.join(folder, "pack.zip");
  writeFileSync(file, "former");
  // The second answer would succeed, so a refusal or an excess that was wrongly retried would
  // replace the file and fail the test. Silence does count as worth a retry, hence its single
  // attempt.
  const url = await serve(answer, whole);
  await expect(downloadArtifactToFile(url, file, { fetch, maxBytes: 8, ...options })).rejects.toThrow(
    message,
  );
  expect([readdirSync(folder), readFileSync(file, "utf8")]).toEqual([["pack.zip"], "former"]);
});
