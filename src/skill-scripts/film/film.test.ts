/*
 * Runs the film commands end to end in scratch folders, with real ffmpeg but a small script in
 * place of the generators. `openStudio` makes a tiny clip and tone and returns `shoot`, which runs
 * one storyboard and reports the orders placed since the last call. The film tests check those
 * orders, the messages and the decoded film. The others cover a cache key, line breaking and the
 * download of ffmpeg.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  copyFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { generatedMediaPaths } from "../../shared/generated-media/index.ts";
import { writeWhole } from "../base/index.ts";
import {
  lacksPrograms,
  makeCertificate,
  RawAnswer,
  runCommand,
  scratchFolder,
  startService,
} from "../base/testing/index.ts";
import { audioKey, lockFile, videoKey } from "./asset-cache.ts";
import { generateFilm } from "./generate-film.ts";
import { setupFfmpeg } from "./setup-ffmpeg.ts";
import { parseStoryboard } from "./storyboard.ts";
import { breakLines } from "./subtitle.ts";

/** Stands in for all three generation scripts. It notes each order, and fails while a file "refuse-<kind>" exists. */
const GENERATION_SCRIPT = `
const fs = require("fs"), path = require("path");
const kind = path.basename(__filename, ".cjs"), near = (name) => path.join(__dirname, name);
const request = JSON.parse(fs.readFileSync(0, "utf8"));
if (fs.existsSync(near("refuse-" + kind))) { console.error("quota used up"); process.exit(1); }
fs.appendFileSync(near("orders"), JSON.stringify({ kind, ...request }) + "\\n");
const sample = kind === "speech" ? "tone.wav" : "clip.mp4";
const file = path.join(request.output_dir, kind + process.pid + sample);
fs.copyFileSync(near(sample), file);
console.log('<file path="' + file.replaceAll("&", "&amp;") + '" />');`;

/**
 * Decoded films come back on standard output. Two shots of 0.2 s at 30 frames a second are about
 * 12 grey frames of 921,600 bytes, some 11 MB, which Node's default buffer would not hold.
 */
const ffmpeg = (cwd: string, ...args: string[]) =>
  execFileSync("ffmpeg", ["-v", "error", ...args], { cwd, maxBuffer: 2 ** 24 });

async function openStudio() {
  const cwd = scratchFolder();
  const near = (name: string) => path.join(cwd, name);
  // The tone is longer than the clip, 0.3 s against 0.2 s, so a narrated shot has to be cut. The
  // clip has no sound of its own.
  ffmpeg(
    cwd,
    ..."-f lavfi -i color=black:32x18:d=0.2 -f lavfi -i sine=d=0.3 -map 0 clip.mp4 -map 1 tone.wav".split(
      " ",
    ),
  );
  const env: Record<string, string | undefined> = { PATH: process.env.PATH, HOME: cwd };
  for (const kind of ["image", "video", "speech"]) {
    writeFileSync(near(`${kind}.cjs`), GENERATION_SCRIPT);
    env[`TOVIX_${kind.toUpperCase()}_SCRIPT`] = near(`${kind}.cjs`);
  }
  // Counts the orders already returned. It is read and moved on with no await between, so two runs
  // at once do not report the same order twice.
  let seen = 0;
  const shoot = async (input: unknown, more = {}) => {
    const ran = await runCommand(generateFilm, { input, cwd, env: { ...env, ...more } });
    const lines = existsSync(near("orders")) ? readFileSync(near("orders"), "utf8").trim().split("\n") : [];
    const orders = lines.slice(seen).map((line) => JSON.parse(line));
    seen = lines.length;
    return {
      ...ran,
      orders,
      kinds: orders.map(({ kind }) => kind),
      film: generatedMediaPaths(ran.stdout)[0] ?? "",
    };
  };
  const { font } = JSON.parse((await runCommand(setupFfmpeg, { env })).stdout);
  return { cwd, near, shoot, font };
}

describe.skipIf(lacksPrograms("ffmpeg"))("a film (needs ffmpeg)", { timeout: 240_000 }, () => {
  test("has every shot, sound, and a subtitle that stays inside an upright frame", async () => {
    const { cwd, near, shoot, font } = await openStudio();
    copyFileSync(font, near("font.ttc"));
    // The apostrophe, colon, backslash, percent sign and braces can all mean something to ffmpeg's
    // filters, and must come through as text.
    const narration = "全场 50%: it's C:\\茶 %{pts}，清晨五点山雾还没有散，采茶的人已经上山了。";
    // The first shot has no id and is reported as shot 1; the second has an unusable duration and
    // is ordered with 5.
    const shots = [
      { keyframe: "hills", prompt: "mist", narration },
      { id: 1, prompt: "tea", duration: "abc" },
    ];
    const board = { aspectRatio: "9:16", style: "ink", character: "a monk", musicUrl: "tone.wav", shots };
    const { film, orders, stderr } = await shoot(board, { SUBTITLE_FONT: near("font.ttc") });

    // A shot orders its keyframe, clip and narration in that order; the second needs a clip alone.
    // `%20` shows that a space in the path was encoded for the file address.
    expect(orders).toMatchObject([
      { kind: "image", prompt: "ink, a monk; hills", size: "720*1280" },
      {
        kind: "video",
        ratio: "9:16",
        media: [{ type: "first_frame", url: expect.stringMatching(/^file:.*%20/) }],
      },
      { kind: "speech", text: narration, format: "wav" },
      { kind: "video", prompt: "ink, a monk; tea", duration: 5 },
    ]);
    expect(stderr).toContain("shot 1: narration of 0.3s is cut at 0.2s");
    expect(stderr).not.toContain("mix failed");
    // The bytes are read as unsigned, so 128 and above are negative samples. One between 3 and 127
    // proves that the film is not silent.
    expect(ffmpeg(cwd, "-i", film, "-f", "s8", "-").some((sample) => sample > 2 && sample < 128)).toBe(true);

    const frames = ffmpeg(cwd, "-i", film, "-f", "rawvideo", "-pix_fmt", "gray", "-");
    // One byte is one pixel, so the remainder by 720 is its column: index 1450 is column 10 of the
    // third row.
    const whiteColumns = (frame: Buffer) =>
      [...frame.keys()].filter((at) => Number(frame[at]) > 200).map((at) => at % 720);
    // The first frame is from the narrated shot: its text must fill over 400 columns, yet leave
    // those below 20 and above 700 free.
    const columns = new Set(whiteColumns(frames.subarray(0, 720 * 1280)));
    expect(columns.size).toBeGreaterThan(400);
    expect([...columns].filter((column) => column < 20 || column > 700)).toEqual([]);
    // The last frame belongs to the shot without narration, so no text may show.
    expect(whiteColumns(frames.subarray(-720 * 1280))).toEqual([]);
    expect(readdirSync(path.dirname(film)).filter((name) => name.startsWith("."))).toEqual([".film-cache"]);
  });

  test("orders nothing twice: not after a failure, a new voice, a move of the folder or its removal", async () => {
    const { near, shoot } = await openStudio();
    const board = { shots: [{ prompt: "one" }, { keyframe: "cup", prompt: "two", narration: "Hello" }] };
    const [first, second] = board.shots;

    writeFileSync(near("refuse-video"), "");
    // The keyframe is stored before the clip fails, which is why the next run orders no image.
    expect(await shoot({ shots: [second] })).toMatchObject({ status: 1, stdout: "", kinds: ["image"] });
    renameSync(near("refuse-video"), near("refuse-speech"));
    const broken = await shoot(board);
    expect(broken).toMatchObject({ status: 1, stdout: "", kinds: ["video", "video"] });
    // Only the first clip is listed, since the second shot failed before `produceShot` returned.
    // Its clip is cached all the same.
    expect(broken.stderr).toMatch(
      /成片中断：speech.cjs failed: quota used up\n {2}已生成的分镜片段：\n {2}.*clip.mp4\n$/,
    );

    renameSync(near("refuse-speech"), near("refuse-nothing"));
    const resumed = await shoot({ ...board, musicUrl: "missing.mp3" });
    // The speech is the one piece left to order, and music that cannot be found does not fail the
    // film.
    expect(resumed).toMatchObject({ status: 0, kinds: ["speech"] });
    expect(resumed.stderr).toMatch(
      /2 reused \(free\), 0 to generate.*no subtitles are drawn.*music mix failed/s,
    );

    renameSync(near("generated-assets"), near("moved"));
    // The voice is part of the narration's key, so that alone is ordered again; the order of the
    // shots and the folder's name do not matter.
    const moved = await shoot({ voice: "eric", shots: [second, first] }, { FILM_OUTPUT_DIR: "moved" });
    expect(moved).toMatchObject({ status: 0, orders: [{ kind: "speech", voice: "eric" }] });

    rmSync(near("moved"), { recursive: true });
    // With the output folder deleted, the pieces must be found outside it. No keyframe is needed,
    // because a cached clip ends `obtainClip` before one is asked for.
    const again = await shoot({ voice: "eric", shots: [second, first] });
    expect(again).toMatchObject({ status: 0, orders: [] });
    expect(again.stderr).toContain("2 reused (free)");
    // Both clips, the narration and the film stand there as before.
    expect(readdirSync(path.dirname(again.film)).filter((name) => !name.startsWith("."))).toHaveLength(4);
  });

  test("two runs at once pay once, also where a killed run has left its lock", async () => {
    const { near, shoot } = await openStudio();
    const board = { shots: [{ prompt: "one" }] };
    const parsed = parseStoryboard(JSON.stringify(board));
    for (const shot of parsed.shots) {
      const lock = lockFile(near("generated-assets"), videoKey(parsed, shot, {}));
      await writeWhole(lock, "");
      // A time of zero makes the lock look long abandoned, so the run reports a wait and then goes
      // on.
      utimesSync(lock, 0, 0);
    }
    expect((await shoot(board)).stderr).toContain("waiting for another run");

    const other = { shots: [{ prompt: "two" }] };
    const runs = await Promise.all([shoot(other), shoot(other)]);
    expect([runs.map(({ status }) => status), runs.flatMap(({ kinds }) => kinds)]).toEqual([
      [0, 0],
      ["video"],
    ]);
  });

  test("is refused before anything is ordered", async () => {
    const { shoot } = await openStudio();
    const board = { shots: [{ prompt: "one" }] };
    // Each case breaks one thing: empty input, a null shot, no ffmpeg on the path, no video
    // script.
    for (const [input, env, said] of [
      ["", {}, "storyboard 解析失败。\n  storyboard.shots must be a non-empty array"],
      [{ shots: [{ prompt: "one" }, null] }, {}, "storyboard 解析失败。"],
      [board, { PATH: "/nowhere" }, "ffmpeg not found"],
      [board, { TOVIX_VIDEO_SCRIPT: "" }, "找不到视频生成脚本"],
    ] as const)
      expect(await shoot(input, env)).toMatchObject({
        status: 1,
        orders: [],
        stderr: expect.stringContaining(said),
      });
  });
});

test("the key of a cache entry is the one that stored caches have", () => {
  const board = parseStoryboard('{"shots":[{"narration":" Hello "}]}');
  // The key holds 16 hex digits of a digest over this exact text, so another field order or an
  // untrimmed narration would miss the stored entries.
  const digest = createHash("sha256")
    .update('{"provider":"tts","voice":"","narration":"Hello"}')
    .digest("hex");
  expect(board.shots.map((shot) => audioKey(board, shot))).toEqual([`a-${digest.slice(0, 16)}`]);
});

// Lines break after punctuation where there is some, a newline in the text becomes a space, and 30
// digits with no place to break are halved into 15 and 15.
test.each([
  ["清晨五点，山雾还没有散。", ["清晨五点，", "山雾还没有散。"]],
  ["Come and\nsit down, the tea is ready.", ["Come and sit down,", "the tea is ready."]],
  ["0".repeat(30), ["0".repeat(15), "0".repeat(15)]],
])("a subtitle breaks into even lines: %j", (text, lines) => {
  expect(breakLines(text, 11)).toEqual(lines);
});

test.skipIf(lacksPrograms("openssl"))(
  "a downloaded ffmpeg is kept only with the right digest (needs openssl)",
  async () => {
    // Lets Node accept the certificate made for this test; the stub is undone when the test ends.
    vi.stubEnv("NODE_TLS_REJECT_UNAUTHORIZED", "0");
    onTestFinished(() => void vi.unstubAllEnvs());
    const program = "#!/bin/sh\nexit 0\n";
    const routes = {
      "GET /ffmpeg": new RawAnswer(302, "", { Location: "/file" }),
      "GET /plain": new RawAnswer(302, "", { Location: "http://127.0.0.1:1/file" }),
      "GET /file": new RawAnswer(200, program),
    };
    const { base, requests } = await startService(routes, makeCertificate());
    const HOME = scratchFolder();
    // Node writes digests in lower case, so upper case here requires a comparison that ignores
    // case.
    const digest = createHash("sha256").update(program).digest("hex").toUpperCase();
    // With the empty folder as `PATH`, no installed ffmpeg can be found there in place of the
    // download.
    const setUp = (route: string, sha256: string) =>
      runCommand(setupFfmpeg, {
        env: { HOME, PATH: HOME, TOVIX_FFMPEG_URL: base + route, TOVIX_FFMPEG_SHA256: sha256 },
      });

    // In turn: no digest, a wrong one, a redirect that leaves HTTPS, and a route that does not
    // exist.
    for (const [route, sha256, said] of [
      ["/ffmpeg", "", "未配置下载源"],
      ["/ffmpeg", "0".repeat(64), `${base}/ffmpeg`],
      ["/plain", digest, "Not an HTTPS address"],
      ["/gone", digest, "HTTP 404"],
    ] as const)
      expect(await setUp(route, sha256)).toMatchObject({
        status: 1,
        stdout: "",
        stderr: expect.stringContaining(said),
      });
    expect(readdirSync(HOME)).toEqual([]);

    const { stdout } = await setUp("/ffmpeg", digest);
    expect(JSON.parse(stdout).ffmpeg).toBe(path.join(HOME, ".tovix/video-creation/bin/ffmpeg"));
    const asked = requests.length;
    // A second run gives the same answer without another request.
    expect([(await setUp("/ffmpeg", digest)).stdout, requests.length]).toEqual([stdout, asked]);
  },
);
