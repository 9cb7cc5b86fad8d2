/*
 * Runs the media commands whole against a small local service and judges them by the requests that
 * arrive, the files on the disk and the exit status. The helper generate starts the service with a
 * table of routes, puts its address into the variables and gives back the run with the orders it
 * caused. Tests in which several runs share one folder start the service themselves, since their
 * orders have to be counted across the runs.
 */
import { createHmac } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { describe, expect, test } from "vitest";
import { generatedMediaPaths } from "../../shared/generated-media/index.ts";
import type { Command } from "../base/index.ts";
import { PNG, RawAnswer, runCommand, scratchFolder, startService } from "../base/testing/index.ts";
import { generateImage } from "./image/index.ts";
import { buildMediaContractRequest } from "./media-contract.ts";
import { generateSpeech } from "./speech/index.ts";
import { generateVideo } from "./video/index.ts";
import { describeImage } from "./vision.ts";

/**
 * The address of the service is known only once it runs. The tests fill in $BASE in the variables,
 * and startService has to do so in the answers.
 */
const FILE = "$BASE/file";
const BASE64 = PNG.toString("base64");
const DATA_URL = `data:image/png;base64,${BASE64}`;
const IMAGE_ORDER = "POST /services/aigc/multimodal-generation/generation";
/**
 * One address ends in a slash and the other does not. The routes are written with a single slash,
 * so both forms have to lead to them.
 */
const DASHSCOPE = {
  DASHSCOPE_API_KEY: "key",
  DASHSCOPE_IMAGE_BASE_URL: "$BASE/",
  DASHSCOPE_VIDEO_BASE_URL: "$BASE",
};
/**
 * The tovix set holds the DashScope keys as well, so it also shows that the gateway is preferred
 * when both are configured. The blanks around its key have to be gone in the header, and the blank
 * in the group id has to arrive encoded.
 */
const ENV = {
  dashscope: { ...DASHSCOPE, DASHSCOPE_TTS_BASE_URL: "$BASE" },
  tovix: { ...DASHSCOPE, TOVIX_MEDIA_BASE_URL: "$BASE", TOVIX_GPU_API_KEY: " key " },
  volcengine: { ARK_API_KEY: "key", VOLCENGINE_BASE_URL: "$BASE" },
  kling: { KLING_API_KEY: "key", KLING_BASE_URL: "$BASE" },
  minimax: { MINIMAX_API_KEY: "key", MINIMAX_BASE_URL: "$BASE", MINIMAX_GROUP_ID: "a b" },
  zhipu: { BIGMODEL_API_KEY: "key", ZHIPU_BASE_URL: "$BASE" },
};
type Routes = Record<string, unknown>;

/**
 * Each call has a service of its own, so no order of an earlier call is counted. The folder is new
 * as well unless a test passes one in which it has prepared something.
 */
async function generate(
  command: Command,
  env: object,
  routes: Routes,
  request: object = {},
  cwd = scratchFolder(),
) {
  // The routes are spread last, so a test can put a failure in the place of the picture.
  const service = await startService({ "GET /file": new RawAnswer(200, PNG), ...routes });
  // The way through JSON fills in the address at any depth and leaves the shared ENV as it was.
  const filled = JSON.parse(JSON.stringify(env).replaceAll("$BASE", service.base));
  // The blanks around the words show that they are trimmed: the expected bodies say "a cat". A
  // prompt in the request replaces these words.
  const ran = await runCommand(command, { cwd, env: filled, input: { prompt: " a cat ", ...request } });
  const files = generatedMediaPaths(ran.stdout);
  // Cuts the time and the six hex digits out of each name, which leaves image-1.png.
  const names = files.map((file) => path.basename(file).replace(/-2026-01-02T[\d-]+Z-[\da-f]{6}/, ""));
  // Only orders are POST requests here; polls and downloads are GET requests and do not count.
  const orders = service.requests.filter(({ route }) => route.startsWith("POST"));
  return { ...ran, ...service, files, names, orders };
}

/**
 * The file is called frame.png whatever it holds, so a test with other content shows that the
 * bytes decide and not the name.
 */
function localFile(content: Buffer | string): string {
  const file = path.join(scratchFolder(), "frame.png");
  writeFileSync(file, content);
  return pathToFileURL(file).href;
}

// No row names its provider, so the variables alone have to lead to the right adapter. DashScope's
// answer gives the same address in two places, and Volcengine's gives one picture both as an
// address and as base64. Each must still end as one file.
test.each<[keyof typeof ENV, Routes, object]>([
  [
    "dashscope",
    {
      [IMAGE_ORDER]: {
        output: { choices: [{ message: { content: [{ image: FILE }] } }], results: [{ url: FILE }] },
      },
    },
    { input: { messages: [{ content: [{ text: "a cat" }] }] }, parameters: { size: "2048*2048", n: 1 } },
  ],
  [
    "tovix",
    { "POST /image/generate": { data: [{ image_base64: DATA_URL }] } },
    { model: "flux-kontext", steps: 0 },
  ],
  [
    "volcengine",
    { "POST /images/generations": { data: [{ url: FILE, b64_json: BASE64 }] } },
    { size: "2K", image: DATA_URL },
  ],
  [
    "kling",
    {
      "POST /v1/images/generations": { data: { task_id: "t/1" } },
      "GET /v1/images/generations/t%2F1": {
        data: { task_status: "succeed", task_result: { images: [{ url: FILE }] } },
      },
    },
    { model_name: "kling-v1-5", aspect_ratio: "16:9", image: BASE64 },
  ],
  [
    "minimax",
    { "POST /v1/image_generation": { base_resp: { status_code: "0" }, data: { image_base64: [BASE64] } } },
    { aspect_ratio: "1:1", prompt_optimizer: true },
  ],
  [
    "zhipu",
    { "POST /images/generations": { data: [{ url: FILE }] } },
    { prompt: "a cat", size: "1024x1024" },
  ],
])("%s, found by its variables, makes one picture from one order", async (provider, routes, body) => {
  // The same request goes to each provider. A row lists only the fields worth checking, and
  // toMatchObject passes over the rest of the body.
  const { stderr, status, files, orders } = await generate(generateImage, ENV[provider], routes, {
    steps: 0,
    image: localFile(PNG),
  });
  expect(status, stderr).toBe(0);
  // The lists must be equally long, so this also proves that there was exactly one order.
  expect(orders).toMatchObject([{ body, headers: { authorization: "Bearer key" } }]);
  expect(files.map((file) => readFileSync(file))).toEqual([PNG]);
});

// The rows differ in how the first frame has to arrive: as a data URL at DashScope, Volcengine and
// MiniMax, as plain base64 at Kling and Zhipu, and as the untouched file: address at the gateway.
// At MiniMax the finished task gives only a file id, and one more request turns that into an
// address.
test.each<[keyof typeof ENV, Routes, object]>([
  [
    "dashscope",
    {
      "POST /services/aigc/video-generation/video-synthesis": { output: { task_id: "7" } },
      "GET /tasks/7": [{}, { output: { task_status: "succeeded", video_url: FILE } }],
    },
    {
      headers: { "x-dashscope-async": "enable" },
      body: { model: "wan2.7-i2v-2026-04-25", input: { media: [{ url: DATA_URL }] } },
    },
  ],
  [
    "tovix",
    { "POST /video/generate": { id: "7", data: { video_url: FILE } } },
    { body: { duration: 10, media: [{ url: expect.stringMatching(/^file:/) }] } },
  ],
  [
    "volcengine",
    {
      "POST /contents/generations/tasks": { id: "7" },
      "GET /contents/generations/tasks/7": { status: "succeeded", content: { video_url: FILE } },
    },
    {
      body: {
        content: [
          { text: "a cat --resolution 720p --duration 10 --seed 0" },
          { image_url: { url: DATA_URL } },
        ],
      },
    },
  ],
  [
    "kling",
    {
      "POST /v1/videos/image2video": { data: { task_id: "7" } },
      "GET /v1/videos/image2video/7": {
        data: { task_status: "succeed", task_result: { videos: [{ url: FILE }] } },
      },
    },
    { body: { duration: "10", cfg_scale: 0.5, image: BASE64 } },
  ],
  [
    "minimax",
    {
      "POST /v1/video_generation": { task_id: "7" },
      "GET /v1/query/video_generation": { status: "Success", file_id: 8 },
      "GET /v1/files/retrieve": { file: { download_url: FILE } },
    },
    { url: "/v1/video_generation?GroupId=a%20b", body: { first_frame_image: DATA_URL } },
  ],
  [
    "zhipu",
    {
      "POST /videos/generations": { id: "7" },
      "GET /async-result/7": { task_status: "SUCCESS", video_result: [{ url: FILE }] },
    },
    { body: { model: "cogvideox-3", image_url: BASE64 } },
  ],
])(
  "%s makes a clip, and gets the first frame in a form that it can read",
  async (provider, routes, order) => {
    // The zero is there because a plain test for truth would lose it: Volcengine's row expects
    // --seed 0 in the text.
    const request = { duration: 10, seed: 0, media: [{ type: "first_frame", url: localFile(PNG) }] };
    const { stdout, stderr, names, orders } = await generate(generateVideo, ENV[provider], routes, request);
    // The service sends the bytes of a PNG for the clip as well, so the ending mp4 cannot come
    // from the content.
    expect(names, stderr).toEqual(["video-1.mp4"]);
    expect(stdout).toContain("<task_id>7</task_id>");
    expect(orders).toMatchObject([order]);
  },
);

describe("a paid order", () => {
  // With a task id in its answer the order is placed, and whatever goes wrong afterwards concerns
  // something that was paid for.
  const created = { [IMAGE_ORDER]: { output: { task_id: "7" } } };
  const task = (task_status: string, more = {}) => ({ output: { task_status, ...more } });
  const done = task("SUCCEEDED", { url: FILE });
  // The first is an answer that reports trouble; the second breaks the connection off without any
  // answer.
  const [busy, cut] = [new RawAnswer(503), new RawAnswer(null)];

  test("outlasts failed polls and downloads, and is told as a block and a record", async () => {
    // A list gives its entries to one request after another: four polls in a row fail here, and
    // the first download does too.
    const routes = {
      ...created,
      "GET /tasks/7": [task("RUNNING"), busy, cut, new RawAnswer(429), busy, task("RUNNING"), done],
      "GET /file": [cut, new RawAnswer(200, PNG)],
    };
    // An interval of 10 is asked for, but the pauses below show that 50 is used.
    const env = { ...ENV.dashscope, TOVIX_MEDIA_POLL_INTERVAL_MS: "10", TOVIX_ENGINE_SESSION_ID: "ses_1" };
    const { stdout, stderr, pauses, orders, files, cwd } = await generate(generateImage, env, routes);
    expect(orders).toHaveLength(1);
    // RUNNING is followed by the plain interval of 50. The four failed polls then wait 500, 1000,
    // 2000 and 10000, and the next RUNNING sets the count back, so 50 comes again. The last 500
    // belongs to the failed download, which counts for itself.
    expect(pauses).toEqual([50, 500, 1000, 2000, 10_000, 50, 500]);
    // RUNNING is answered twice but told once: only a change of the status is reported.
    expect(stderr.match(/Task status: \w+/g)).toEqual(["Task status: RUNNING", "Task status: SUCCEEDED"]);
    // A path with R&D's in it has to be escaped in the block, and this builds the expected form.
    const written = files[0]?.replace("R&D's", "R&amp;D&apos;s");
    expect(stdout).toBe(
      `<generated_media type="image">\n  <task_id>7</task_id>\n  <file path="${written}" bytes="${PNG.length}" />\n</generated_media>\n`,
    );
    // The record's content is compared with the whole standard output, so the two must be the same
    // block.
    const folder = path.join(cwd, "generated-assets", ".tovix-results");
    expect(
      readdirSync(folder).map((name) => JSON.parse(readFileSync(path.join(folder, name), "utf8"))),
    ).toMatchObject([
      { type: "image", provider: "dashscope", taskId: "7", content: stdout, engineSessionId: "ses_1" },
    ]);
  });

  // The rows go through the stages at which an order can fail: the order itself, the polling, the
  // end of the task and the download. A login page with status 200 is a failure too, since its
  // content is no picture. Where only the download failed, the text must say that the order is
  // paid for and can be fetched by another run.
  test.each<[string, Routes, RegExp]>([
    ["is refused", { [IMAGE_ORDER]: new RawAnswer(503, '{"message":"No credit"}') }, /No credit/],
    ["loses its answer", { [IMAGE_ORDER]: cut }, /The server broke the connection off/],
    ["fails", { ...created, "GET /tasks/7": task("CANCELED") }, /Task failed: CANCELED/],
    ["never ends", { ...created, "GET /tasks/7": task("RUNNING") }, /timed out, task_id=7/],
    ["cannot be asked about", { ...created, "GET /tasks/7": busy }, /503 .*\ntask_id=7/],
    ["ends empty", { ...created, "GET /tasks/7": task("SUCCESS") }, /no image URL was returned.\n\{/],
    [
      "cannot be fetched",
      { ...created, "GET /tasks/7": done, "GET /file": new RawAnswer(404) },
      /Download failed: 404 Not Found\ntask_id=7\nurl=http.*\/file\n.*paid for.*run once more/,
    ],
    [
      "comes as a login page",
      { ...created, "GET /tasks/7": done, "GET /file": new RawAnswer(200, "<!DOCTYPE html>Sign in") },
      /Download failed: .*Sign in/,
    ],
  ])("that %s is not repeated, and reads as a failure", async (_, routes, detail) => {
    // The limit gives the task that never ends something to run into.
    const { status, stdout, stderr, orders, cwd } = await generate(generateImage, ENV.dashscope, routes, {
      timeout_ms: 7000,
    });
    // One order in each row, even where the service refused it or broke off: an order is not sent
    // twice by itself, unlike a poll. Standard output stays empty, so nothing can be taken for a
    // result.
    expect({ status, stdout, orders: orders.length }).toEqual({ status: 1, stdout: "", orders: 1 });
    // Takes only what follows the general line, so a progress line cannot satisfy the pattern by
    // chance.
    expect(stderr.split("[tovix-image-generation] Image generation failed.\n")[1]).toMatch(detail);
    expect(existsSync(path.join(cwd, "generated-assets", ".tovix-results"))).toBe(false);
  });

  test("succeeds also when its record cannot be written", async () => {
    const cwd = scratchFolder();
    mkdirSync(path.join(cwd, "generated-assets"));
    // A plain file in the place of the folder for records makes the writing fail, at a time when
    // the picture is saved and told.
    writeFileSync(path.join(cwd, "generated-assets", ".tovix-results"), "");
    expect(await generate(generateImage, ENV.dashscope, { [IMAGE_ORDER]: done }, {}, cwd)).toMatchObject({
      status: 0,
      names: ["image-1.png"],
    });
  });
});

// No service is started here, since each row has to fail before it orders. An access key without
// its secret does not count as configured. The provider Zhipu in the request beats kling in the
// variable, as the missing key in the message shows. The voice Aiden is refused where aiden is
// supported, so voices are compared with their case.
test.each<[Command, unknown, Record<string, string>, string]>([
  [generateImage, "{", {}, "stdin must be JSON.\n"],
  [generateVideo, "", { TOVIX_LOCALE: "zh-CN" }, "[tovix-video-generation] 缺少 prompt。\n"],
  [generateSpeech, { text: " ", input: "x" }, {}, "Missing text.\n"],
  [
    generateImage,
    { prompt: "x" },
    { KLING_ACCESS_KEY: "half" },
    "No image generation provider is configured.",
  ],
  [
    generateSpeech,
    { input: "x", provider: "MiniMax" },
    {},
    "provider: minimax\navailable: dashscope, tovix\n",
  ],
  [
    generateImage,
    { prompt: "x", provider: "Zhipu" },
    { TOVIX_IMAGE_PROVIDER: "kling" },
    "failed.\nMissing ZHIPU_API_KEY.",
  ],
  [
    generateSpeech,
    { text: "x", voice: "Aiden" },
    { TOVIX_GPU_TTS_ENDPOINT: "http://127.0.0.1:1" },
    "voice: Aiden\nsupported: aiden",
  ],
])("refuses before it orders: %#", async (command, input, env, told) => {
  expect(await runCommand(command, { input, env })).toMatchObject({
    status: 1,
    stdout: "",
    stderr: expect.stringContaining(told),
  });
});

test("keys and files of this machine go only where they belong", async () => {
  // Has the same path as the gateway but another origin. It must be asked for its picture without
  // the key.
  const stranger = await startService({ "GET /llm/media/tovix/a": new RawAnswer(200, PNG) });
  // One address at the gateway with an upper-case ending and a query, one at the stranger without
  // an ending, and one on this machine.
  const images = ["$BASE/llm/media/tovix/a.JPEG?x=1", `${stranger.base}/llm/media/tovix/a`, localFile(PNG)];
  const own = await generate(generateImage, ENV.tovix, {
    "POST /image/generate": { b64_json: `data:image/jpeg;base64,${BASE64}`, images },
    "GET /llm/media/tovix/a.JPEG": new RawAnswer(200, PNG),
  });
  // Pictures save their downloads before inline data, so the inline one comes last. Its bytes are
  // a PNG, but the data URL calls it a JPEG and that gives the ending. The stranger's address has
  // no ending and falls back to png.
  expect(own.names).toEqual(["image-1.jpg", "image-2.png", "image-3.png", "image-4.jpg"]);
  // The gateway's first request is the order, so the second is the download.
  expect([own.requests[1], stranger.requests[0]].map((request) => request?.headers.authorization)).toEqual([
    "Bearer key",
    undefined,
  ]);

  // Called frame.png but holding text, so only a look at the content can refuse it.
  const secret = localFile("PRIVATE KEY");
  // Three ways to a local file: the gateway names one that is no picture, another provider names a
  // real picture on this machine, and a request would send out a file that is no media. The second
  // shows that only the gateway may name local files at all.
  const refused = [
    await generate(generateImage, ENV.tovix, { "POST /image/generate": { url: secret } }),
    await generate(generateImage, ENV.zhipu, {
      "POST /images/generations": { data: [{ url: localFile(PNG) }] },
    }),
    await generate(generateVideo, ENV.kling, {}, { media: [{ url: secret }] }),
  ];
  const mediaIn = (cwd: string) => readdirSync(path.join(cwd, "generated-assets"));
  // The folder exists, since it is made before the adapter runs, but nothing may have been saved
  // in it.
  for (const { status, cwd } of refused) expect([status, mediaIn(cwd)]).toEqual([1, []]);
  // The file is read while the body is built, so the order never left.
  expect(refused[2]?.requests).toEqual([]);
});

test("Kling's pair of keys signs a token, and the secret stays here", async () => {
  const env = { KLING_BASE_URL: "$BASE", KLING_ACCESS_KEY: "access", KLING_SECRET_KEY: "secret" };
  // Without a route for it the order cannot succeed. Only the header with which it arrives matters
  // here.
  const { orders } = await generate(generateVideo, env, {});
  // The token is a JWT: header, claims and signature, joined by dots. The defaults only satisfy
  // the types when no order arrived.
  const [header, claims = "", signature] =
    orders[0]?.headers.authorization?.slice("Bearer ".length).split(".") ?? [];
  // Fixed numbers are possible because the time comes from the terminal and not from the system.
  // From nbf to exp the token is valid for 1805 seconds. No further claim is allowed, so the
  // secret cannot stand among them.
  expect(JSON.parse(Buffer.from(claims, "base64url").toString())).toEqual({
    iss: "access",
    exp: 1767324845,
    nbf: 1767323040,
  });
  // Signing the first two parts again with the secret has to give the third, which proves both the
  // key and the method.
  expect(signature).toBe(createHmac("sha256", "secret").update(`${header}.${claims}`).digest("base64url"));
});

describe("speech", () => {
  const SYNTHESIZE = "POST /services/audio/tts/SpeechSynthesizer";
  // Holds audio both inline and behind an address. The providers differ in this: DashScope's row
  // saves one file from it, the gateway's row saves both.
  const inline = { audio_base64: "data:audio/mpeg;base64,SUQz", output: { audio: { url: FILE } } };

  // An answer that is the audio itself gives speech.pcm without a number, while audio found inside
  // JSON is numbered. An empty answer leaves no file and has to fail, although the service
  // reported success.
  test.each<[keyof typeof ENV, Routes, string[], object]>([
    [
      "dashscope",
      { [SYNTHESIZE]: new RawAnswer(200, "audio") },
      ["speech.pcm"],
      { input: { text: "Hi", voice: "longanyang" } },
    ],
    [
      "dashscope",
      { [SYNTHESIZE]: inline },
      ["speech-1.pcm"],
      { input: { format: "pcm", sample_rate: 24000 } },
    ],
    [
      "tovix",
      { "POST /speech/generate": inline },
      ["speech-1.mp3", "speech-2.pcm"],
      { input: "Hi", voice: "aiden" },
    ],
    ["tovix", { "POST /speech/generate": new RawAnswer(200) }, [], {}],
  ])("of %s is saved in the form in which it comes", async (provider, routes, names, body) => {
    // The format ends up as pcm in the name, so neither the dots nor the slash reach the path. The
    // voice is one of DashScope's, and the gateway's row expects aiden in its place.
    const ran = await generate(generateSpeech, ENV[provider], routes, {
      text: "Hi",
      format: "../PCM",
      voice: "longanyang",
    });
    expect(ran).toMatchObject({ names, orders: [{ body }], status: names.length ? 0 : 1 });
  });

  // The default of voice is itself an alias, so the test shows that a default is converted like a
  // supplied value.
  const params = {
    text: { required: true },
    voice: { default: "default", aliases: { default: "nova" }, enum: ["nova", "echo"] },
    sample_rate: { type: "number" },
    loud: { type: "boolean" },
  };
  // The same parameter stands alone in rate and inside a longer text in say, and only the first
  // keeps its type. Nobody supplies seed, so it has to vanish from the body.
  const template = {
    say: ["{{text}} at {{ sample_rate }}"],
    voice: "{{voice}}",
    rate: "{{sample_rate}}",
    loud: "{{loud}}",
    seed: "{{seed}}",
  };
  const contracts = {
    speech: { tovix: { endpointEnv: "WHERE", authEnv: "WHO", params, request: { template } } },
  };
  // The contract names the variables in which the address and the key stand, so WHERE and WHO mean
  // nothing to the code itself.
  const env = {
    TOVIX_MEDIA_CONTRACTS_JSON: JSON.stringify({ schemaVersion: 1, contracts }),
    WHERE: "$BASE/say",
    WHO: "token",
  };

  test("follows the service's contract in place of the built-in request", async () => {
    // Both values arrive as texts. The first has to become a number, and the second becomes false
    // because only lower-case true counts.
    const request = { provider: "tovix", text: "Hi", sample_rate: "8000", loud: "TRUE" };
    const { orders } = await generate(generateSpeech, env, {}, request);
    expect(orders).toMatchObject([{ route: "POST /say", headers: { authorization: "Bearer token" } }]);
    // A strict comparison, since a seed left over in the body would pass unseen with
    // toMatchObject.
    expect(orders[0]?.body).toEqual({ say: ["Hi at 8000"], voice: "nova", rate: 8000, loud: false });
  });

  // The second row gives its words as input, which satisfies the required text and lets the check
  // get as far as the voice. In the fourth both the words and the address are missing, and the
  // address is told.
  test.each([
    [{}, {}, "Missing required media contract parameter: text"],
    [{ input: "x", voice: "bob" }, {}, "voice: bob; supported: nova, echo"],
    [{ text: "x", sample_rate: "fast" }, {}, "Invalid number for media contract parameter sample_rate: fast"],
    [{}, { WHERE: " " }, "Missing WHERE for speech/tovix"],
    [{}, { TOVIX_MEDIA_CONTRACTS_JSON: "{" }, "Invalid TOVIX_MEDIA_CONTRACTS_JSON: "],
  ])("refuses %j %j by the contract", (input, changed, message) => {
    expect(() =>
      buildMediaContractRequest({
        env: { ...env, ...changed },
        modality: "speech",
        provider: "tovix",
        input,
      }),
    ).toThrow(message);
  });
});

describe("describing a picture", () => {
  const CHAT = "POST /chat/completions";
  const saying = (content: unknown) => ({ choices: [{ message: { content } }] });

  test("a folder's .env cannot send the user's key elsewhere, and serves with a key of its own", async () => {
    // The parts may be objects with a text or plain texts. They are trimmed and put on lines of
    // their own, which gives one and two below each other.
    const answer = { [CHAT]: saying([{ text: " one " }, " two "]) };
    // The first service belongs to the user's variables, the second to the .env file in the
    // folder.
    const [own, other, cwd] = [await startService(answer), await startService(answer), scratchFolder()];
    writeFileSync(path.join(cwd, "a.PNG"), PNG);
    // Quotes, a slash at the end and Windows line breaks all have to be coped with, or the second
    // run would not reach its service.
    writeFileSync(
      path.join(cwd, ".env"),
      `DASHSCOPE_BASE_URL="${other.base}/"\r\nVISION_API_KEY=theirs\r\nVISION_MODEL=QWEN3.7-FLASH`,
    );
    // The first word is the picture. The unknown flag and the --url without a value drop out, and
    // the words that remain make the question "what is it".
    const args = ["a.PNG", "what", "--odd", "is", "it", "--url"];
    const env = { DASHSCOPE_API_KEY: "mine", DASHSCOPE_BASE_URL: own.base };
    expect(await runCommand(describeImage, { cwd, args, env })).toMatchObject({
      status: 0,
      stdout: "one\ntwo\n",
    });
    // Without variables of the user the folder's address is used, together with the folder's key.
    await runCommand(describeImage, { cwd, args });
    const body = {
      model: "qwen3-vl-flash",
      messages: [{ content: [{ image_url: { url: DATA_URL } }, { text: "what is it" }] }],
    };
    // One request at each service: the user's key went only to the user's address, and the
    // folder's key only to the folder's.
    expect(own.requests).toMatchObject([{ headers: { authorization: "Bearer mine" }, body }]);
    expect(other.requests).toMatchObject([{ headers: { authorization: "Bearer theirs" } }]);
  });

  // The first answer can be parsed but holds no description, the second is no JSON, and the third
  // is an error whose text of 400 letters is cut to 300.
  test.each([
    [{}, "识图失败: API 返回了空的图片识别内容\n"],
    [new RawAnswer(200, "<html>"), "识图失败: API 返回了无法解析的识别响应\n"],
    [new RawAnswer(500, "x".repeat(400)), `识图失败: API 500: ${"x".repeat(300)}\n`],
  ])("an answer without a description is a failure: %#", async (answer, stderr) => {
    const { base } = await startService({ [CHAT]: answer });
    const env = { TOVIX_LOCALE: "zh-CN", VISION_API_KEY: "key", DASHSCOPE_BASE_URL: base };
    expect(
      await runCommand(describeImage, { args: ["--url", "https://a.example/a.png"], env }),
    ).toMatchObject({ status: 1, stderr });
  });
});

test("a clip whose run was killed is fetched by the next run, and ordered anew only after that", async () => {
  // One service for the whole test, so that the orders of the runs add up.
  const service = await startService({
    "POST /videos/generations": { id: "7" },
    "GET /async-result/7": { task_status: "SUCCESS", video_result: [{ url: FILE }] },
    "GET /file": new RawAnswer(200, PNG),
  });
  const cwd = scratchFolder();
  // Here the command keeps a note of an order while it is open.
  const folder = path.join(cwd, ".tovix-work", "orders");
  const env = { ...ENV.zhipu, ZHIPU_BASE_URL: service.base };
  const run = (command: Command) => runCommand(command, { cwd, env, input: { prompt: "a cat" } });
  const orders = () => service.requests.filter(({ route }) => route.startsWith("POST")).length;
  const notes = () => (existsSync(folder) ? readdirSync(folder) : []);

  let left = { file: "", note: {} };
  // Copies the note at the moment when the task is reported, because a run that ends well removes
  // it.
  const keepNote = (line: string) => {
    const file = path.join(folder, notes()[0] ?? "");
    if (line.includes("Task submitted")) left = { file, note: JSON.parse(readFileSync(file, "utf8")) };
  };
  // This run goes through to its end. The kill is staged afterwards by putting the note back.
  await run((terminal) => generateVideo({ ...terminal, report: keepNote }));
  // A note names the process that works on the order. 2 ** 30 is 1073741824, far too high for a
  // process that is likely to run, so the order looks abandoned and the next run may take it over.
  writeFileSync(left.file, JSON.stringify({ ...left.note, pid: 2 ** 30 }));

  const { stdout } = await run(generateVideo);
  // One file, still only one order, and no note left behind.
  expect([generatedMediaPaths(stdout).length, orders(), notes()]).toEqual([1, 1, []]);
  await run(generateVideo);
  // The note is gone, so the same request now counts as a new order.
  expect(orders()).toBe(2);
});

test.each<[string, Command, Routes]>([
  ["picture", generateImage, { [IMAGE_ORDER]: { output: { url: FILE } } }],
  ["narration", generateSpeech, { "POST /services/audio/tts/SpeechSynthesizer": { url: FILE } }],
])("a %s that could not be fetched is tried once more without an order", async (_, command, order) => {
  const [gone, there] = [new RawAnswer(404), new RawAnswer(200, PNG)];
  // Each run asks for the file once, since a 404 is not tried again within a run. So the entries
  // of the list belong to the five runs in turn.
  const service = await startService({ ...order, "GET /file": [gone, there, gone, gone, there] });
  const cwd = scratchFolder();
  const env = JSON.parse(JSON.stringify(ENV.dashscope).replaceAll("$BASE", service.base));
  const outcomes = [];
  for (let run = 0; run < 5; run++) {
    const { status, stderr } = await runCommand(command, { cwd, env, input: { prompt: "a", text: "a" } });
    const orders = service.requests.filter(({ route }) => route.startsWith("POST")).length;
    // The first number counts the orders so far, and the advice in the message stands for a failed
    // run.
    outcomes.push(`${orders} ${status ? /run once more|Do not order/.exec(stderr) : "saved"}`);
  }
  // The first run orders and fails, and the second fetches without an order. The third orders anew
  // and fails. The fourth fails to fetch a second time, and now the order is given up and the
  // advice changes. So the fifth has to order again.
  expect(outcomes).toEqual(["1 run once more", "1 saved", "2 run once more", "2 Do not order", "3 saved"]);
});

test.each<[string, Command, string, unknown]>([
  ["picture", generateImage, IMAGE_ORDER, { output: { url: FILE } }],
  ["narration", generateSpeech, "POST /services/audio/tts/SpeechSynthesizer", { url: FILE }],
])(
  "a %s whose caller is gone is finished, and the next run takes it or tells of it",
  async (_, command, order, answer) => {
    const cut = new RawAnswer(null);
    // Four orders are expected in the whole test, and the third gets no answer.
    const service = await startService({
      [order]: [answer, answer, cut, answer],
      "GET /file": new RawAnswer(200, PNG),
    });
    const cwd = scratchFolder();
    const env = JSON.parse(JSON.stringify(ENV.dashscope).replaceAll("$BASE", service.base));
    const orders = () => service.requests.filter(({ route }) => route.startsWith("POST")).length;
    // Runs the command for a caller who leaves once so many orders have arrived. With the default
    // of infinity nobody leaves.
    const run = async (leavesAfter = Number.POSITIVE_INFINITY) => {
      const caller = new AbortController();
      // Counts the orders whenever the command asks for the time or reports a line, so the caller
      // leaves at a moment that the test can foresee and not by a timer.
      const look = () => orders() >= leavesAfter && caller.abort();
      const ran = await runCommand(
        (terminal) =>
          command({
            ...terminal,
            callerGone: caller.signal,
            now: () => {
              look();
              return terminal.now();
            },
            report: (line) => {
              look();
              terminal.report(line);
            },
          }),
        { cwd, env, input: { prompt: "a", text: "a" } },
      );
      return { ...ran, orders: orders() };
    };
    // The caller leaves right after the first order, but the run still finishes and its block is
    // kept.
    const abandoned = await run(1);
    const taken = await run();
    // The same block as before and still one order: the second run only hands over what the first
    // has made.
    expect(taken).toMatchObject({ orders: 1, status: 0, stdout: abandoned.stdout });
    expect(taken.stderr).toContain("Nothing new is ordered or paid for.");
    // A finished order is handed over once. After that the same request is a new order.
    expect(await run()).toMatchObject({ orders: 2, status: 0 });

    // Nobody hears that the connection broke, nor does anybody know what became of the order.
    await run(3);
    // This run orders nothing. It only passes on what the caller of the last one could not hear.
    const told = await run();
    expect(told).toMatchObject({ orders: 3, status: 1, stdout: "" });
    expect(told.stderr).toMatch(
      /Nothing has been ordered now.*cannot be known whether the order was paid for/s,
    );
    // Once the loss has been told, the request may be ordered again.
    expect(await run()).toMatchObject({ orders: 4, status: 0 });
    // With zero the caller is gone before anything is ordered, and then no order may be placed:
    // the count stays at 4.
    expect(await run(0)).toMatchObject({ orders: 4, status: 1 });
  },
);
