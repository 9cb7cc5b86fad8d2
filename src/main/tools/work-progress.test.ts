import { describe, expect, it } from "vitest";
import { formatWorkProgressDetail, inferWorkProgressFromCommand, latestWorkProgress } from "./index.ts";

const KIB = 1024;

describe("progress in a tool's output", () => {
  it.each([
    ['loading [tovix-progress] {"label":"Index","current":2,"total":5}', "Index: 2/5"],
    ["download 40%\rdownload 45%\rdownload 50%", "Progress: 50%"],
    ['Extracting 50%\n[tovix-progress] {"label":"x"} and more', "Progress: 50%"],
    ["[tovix-progress] [1]\n3 files changed", ""],
    ["A meta-analysis of 12 trials (95% CI 0.4 to 0.9)", ""],
    [
      "[#2089b0 400.0KiB/33.2MiB(1%) CN:1 DL:115.7KiB ETA:4m51s]",
      "Download: 1% · 400 KB / 33 MB · 116 KB/s · ETA 4m51s",
    ],
    [
      "100 1234k  100 1234k    0     0   512k      0  0:00:02  0:00:02 --:--:--  512k",
      "Download: 100% · 1.2 MB / 1.2 MB · 512 KB/s",
    ],
    ["100 1234k  100 1234k 0:00:02", ""],
    ["root     7  8.3  0.0   3896  2320 ?        S    22:21   0:00 node server.js", ""],
    ["  50K .......... .......... .......... 12% 1.2M 3s", "Download: 12%"],
    ["tests/test_orders.py ......                    [ 45%]", ""],
    ["file.zip  42%[===>      ]  1.50M  2.0MB/s", "Download: 42% · 2.0 MB/s"],
  ])("reads %j", (output, detail) => {
    const progress = latestWorkProgress(output);
    expect(progress ? formatWorkProgressDetail(progress) : "").toBe(detail);
  });

  it("reads sizes as powers of 1024", () => {
    expect(latestWorkProgress("[#2 400.0KiB/33.2MiB(1%) DL:115.7KiB ETA:1s]")).toMatchObject({
      writtenBytes: 400 * KIB,
      totalBytes: Math.round(33.2 * KIB * KIB),
      speedBytesPerSecond: Math.round(115.7 * KIB),
    });
  });
});

it.each([
  [{ percent: 150 }, "work: 100%"],
  [{ percent: 0 }, "work"],
  [{ label: "Pages", current: 0, total: 10 }, "Pages: 0/10"],
  [{ message: " almost there " }, "almost there"],
  [{ percent: 0, status: "queued", queued: 3 }, "work: 0% · queued 3 · queued"],
  [{ bytesDone: 1023, bytesTotal: KIB * KIB - 1 }, "work: 1023 B / 1024 KB"],
  [{ url: "https://files.example/a/b.zip?x=1#top" }, "work: /a/b.zip?x=1"],
  [{ path: `/${"x".repeat(80)}` }, `work: ...${"x".repeat(69)}`],
])("tells %j in a line", (progress, line) => {
  expect(formatWorkProgressDetail(progress)).toBe(line);
});

it.each([
  ["curl https://a.example/x", "linux", null],
  ["curl https://a.example/x -o /dev/null", "linux", null],
  ["curl https://a.example/x -o NUL", "win32", null],
  ["curl https://a.example/x -o NUL", "linux", { domain: "download", path: "NUL" }],
  ["curl -O https://a.example/x", "linux", { domain: "download", path: "" }],
  ["curl https://a.example/x 2> errors.txt", "linux", null],
  ["curl 'https://a.example/>' 2>&1 >> 'my file.txt'", "linux", { domain: "download", path: "my file.txt" }],
  ["scp a.txt host:", "linux", { domain: "upload", path: "" }],
  ["ls", "linux", null],
] as const)("guesses from %j on %s what begins", (command, platform, expected) => {
  const progress = inferWorkProgressFromCommand(command, { platform });
  if (expected) expect(progress).toMatchObject(expected);
  else expect(progress).toBeNull();
});

it("keeps logins and signatures out of what is shown and stored", () => {
  const address = "https://me:pass1@a.example/f.zip?part=2&X-Goog-Signature=abc123&Expires=9";
  const clean = "https://a.example/f.zip?part=2&X-Goog-Signature=[redacted]&Expires=9";
  expect(inferWorkProgressFromCommand(`wget "${address}"`)).toMatchObject({ fromUrl: clean });
  expect(latestWorkProgress(`[tovix-progress] ${JSON.stringify({ url: address })}`)).toEqual({ url: clean });
});
