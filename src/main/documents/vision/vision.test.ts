import path from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { buildLayeredEngineText } from "../../engine-text/index.ts";
import { createVisionTranslator } from "./vision-translator.ts";

const folder = folderForFile();

const KEY = "open-sesame";
const said = (content: unknown) => Response.json({ choices: [{ message: { content } }] });

/**
 * The background is fully transparent, which lets a test see what colour a conversion to JPEG puts
 * beneath it. The extension in `name` decides the file format.
 */
async function picture(name: string, width = 30, height = 20) {
  const file = path.join(folder, name);
  await sharp({ create: { width, height, channels: 4, background: "#0000" } }).toFile(file);
  return { path: file };
}

/**
 * Replies are used up in order, one for each request, and "A cat" answers once they run out.
 * `settings` is spread last, so it can replace the default key, even with an empty one.
 */
async function translate(files: { path: string }[], replies: Response[], userText = "", settings = {}) {
  const values: Record<string, string> = { DASHSCOPE_API_KEY: KEY, ...settings };
  const sent: { model: string; image: string; prompt: string }[] = [];
  const translator = createVisionTranslator({
    livePathOf: (file) => file.path ?? "",
    settingOf: (keys) =>
      [keys]
        .flat()
        .map((key) => values[key])
        .find(Boolean) ?? "",
    async fetch(_, { body }) {
      const { model, messages } = JSON.parse(String(body));
      sent.push({ model, image: messages[0].content[0].image_url.url, prompt: messages[0].content[1].text });
      return replies.shift() ?? said("A cat");
    },
  });
  return { answer: await translator.translateImages(files, { userText, onProgress: () => undefined }), sent };
}

test("a large picture is sent smaller and on white, a small one as it is", async () => {
  const files = [await picture("large.png", 3000, 2000), await picture("small.png")];
  // The edge of 100 is below the lowest allowed value and is raised to 512. The model name is
  // looked up in lower case, so "Qwen3.7-Flash" finds its entry.
  const { sent } = await translate(files, [], "", { VISION_MAX_EDGE: "100", VISION_MODEL: "Qwen3.7-Flash" });
  expect(sent.map(({ model, image }) => `${model} ${image.split(";")[0]}`)).toEqual([
    "qwen3-vl-flash data:image/jpeg",
    "qwen3-vl-flash data:image/png",
  ]);
  const jpeg = sharp(Buffer.from(sent[0]?.image.split(",")[1] ?? "", "base64"));
  const { data, info } = await jpeg.raw().toBuffer({ resolveWithObject: true });
  // 3000 by 2000 shrinks to 512 wide and 2000 × 512 / 3000 ≈ 341 high. The first byte is the red
  // of the top left pixel: 255 for white, where a dropped alpha channel would leave black.
  expect([info.width, info.height, data[0]]).toEqual([512, 341, 255]);
});

test.each([
  ["error.png", "", "bug_screenshot"],
  ["a.png", "这个布局好看吗", "design_review"],
  ["a.png", "What is that?", "general"],
])(
  "%s with the words %j is asked about as %s, whatever the other layers say",
  async (name, userText, mode) => {
    // The platform layer speaks of an error on purpose: if it leaked into the question, the second
    // and third rows could be taken for a bug report.
    const layered = buildLayeredEngineText({ userText, platformContext: "An error in the console" });
    const [{ prompt = "" } = {}] = (await translate([await picture(name)], [], layered)).sent;
    expect(prompt).toContain(`Inferred image type: ${mode}`);
    // For a picture of another kind than the words let expect.
    expect(prompt).toContain("Key objects / regions:");
    expect(prompt).not.toContain("tovix_layer");
  },
);

test("pictures that fail are named, and stay attached", async () => {
  const [good, mute, gone] = [
    await picture("good.png"),
    await picture("mute.png"),
    { path: path.join(folder, "gone.png") },
  ];
  // Two replies are enough for three files, as the missing one is never sent. The second reply has
  // a part without `text` or `content`, which leaves no readable text and makes that picture fail.
  const replies = [said([{ text: " A cat " }, { content: "on a mat" }]), said([{ type: "image_url" }])];
  // `gone.png` comes first although it was given last, because unreadable files are listed before
  // any request is made.
  expect((await translate([good, mute, gone], replies)).answer).toMatchObject({
    text: '[Image: gone.png]\n\n[Image recognition result: "good.png"]\nA cat\non a mat\n\n[Image: mute.png]',
    keepOriginal: true,
    recognizedCount: 1,
    failedFiles: [gone, mute],
  });
});

test("without a key nothing is sent, and a refusal does not repeat the key", async () => {
  const files = [await picture("a.png")];
  expect(await translate(files, [], "", { DASHSCOPE_API_KEY: "" })).toEqual({
    answer: { ok: false, reason: "NO_KEY" },
    sent: [],
  });
  expect(
    (await translate(files, [new Response(`No such key as ${KEY}`, { status: 401 })])).answer,
  ).toMatchObject({
    reason: "API_FAILED",
    detail: expect.stringContaining("Cause: Vision API 401: No such key as [redacted]."),
  });
});

test("the key of the media page serves too, at its own provider only", async () => {
  const sentTo: string[] = [];
  const translator = createVisionTranslator({
    livePathOf: (file) => file.path ?? "",
    // The relay address is set but no vision key is, since the key lookup passes a list and gets
    // "". The address therefore has to be ignored.
    settingOf: (keys) => (keys === "DASHSCOPE_BASE_URL" ? "https://relay.example" : ""),
    mediaKey: () => KEY,
    async fetch(url) {
      sentTo.push(new URL(url).hostname);
      return said("A cat");
    },
  });
  const files = [await picture("cat.png")];
  const answer = await translator.translateImages(files, { userText: "", onProgress: () => undefined });
  expect([answer?.ok, sentTo]).toEqual([true, ["dashscope.aliyuncs.com"]]);
});
