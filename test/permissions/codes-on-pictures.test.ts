/*
 * Checks that a code which was hidden from the model in a document's text is also covered on
 * pictures of that page. The test writes a PDF with a code at a known place, lets the scripted
 * model extract the text, render the page, copy the picture under another name and read both
 * pictures. It then takes the pictures out of the model's request and measures how dark the code's
 * place is.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import sharp from "sharp";
import { expect, onTestFailed, onTestFinished, test } from "vitest";
import { endRun, startApplication } from "../bench/application.ts";
import { bash, type ModelRequest, startGateway } from "../bench/gateway.ts";
import { pdfFile } from "../documents/samples.ts";

/** In points. */
const CODE = { left: 100, top: 200, width: 70, height: 24 };
/**
 * Turns the PDF's measures into those of the rendered picture, and has to agree with the scale at
 * which the page is rendered.
 */
const PIXELS_PER_POINT = 1.5;

/** The pictures that the model was sent, and how often it was told of covers. */
function shownIn({ body }: ModelRequest) {
  const sent = JSON.stringify(body.messages);
  const pictures = Array.from(sent.matchAll(/data:image\/\w+;base64,([\w+/=]+)/g), ([, data = ""]) =>
    Buffer.from(data, "base64"),
  );
  // Undefined if the words do not occur at all, so the comparison with 2 fails then as well.
  return { pictures, notes: sent.match(/Grey boxes/g)?.length };
}

async function darkestInCode(picture: Buffer): Promise<number> {
  // In pixels: 100, 200, 70 and 24 points become 150, 300, 105 and 36. Rounded, since sharp takes
  // whole numbers.
  const [left, top, width, height] = [CODE.left, CODE.top, CODE.width, CODE.height].map((points) =>
    Math.round(points * PIXELS_PER_POINT),
  ) as [number, number, number, number];
  // Written to a buffer first, because `stats` measures the picture it was given and ignores steps
  // such as `extract` that are still pending.
  const part = await sharp(picture).extract({ left, top, width, height }).greyscale().toBuffer();
  return (await sharp(part).stats()).channels[0]?.min ?? 0;
}

test("a code that the model was not shown is covered on pictures of its page, also on a copy that a command has made", async () => {
  const gateway = await startGateway();
  const modelSettings = { TOVIX_MODEL_VISION: "1" };
  const app = await startApplication({ gatewayUrl: gateway.url, modelSettings });
  onTestFailed(() => console.error(app.output().slice(-3000)));
  onTestFinished(() => endRun(app, gateway));
  const workspace = path.join(app.folders.home, "Tovix Workbench");
  const pdf = await pdfFile((page) => {
    page.fontSize(20).text("The back gate has a lock. Its code is", 100, 150);
    page.text("2291", CODE.left, CODE.top).text("The bins are emptied on Fridays.", 100, 300);
  });
  writeFileSync(path.join(workspace, "Gate.pdf"), pdf);
  // Answers the questions asked beside the conversation. The first value is said to open
  // something, which makes it one to hide.
  gateway.replyAside(({ userText }) => (userText.includes("⟦1") ? '{"opening":[1]}' : "A gate"));
  const render = path.resolve("dist/skill-scripts/render_document.cjs");
  const copy = path.join(workspace, "copy.jpg");
  let seen: ReturnType<typeof shownIn> | undefined;
  gateway.reply(
    [bash('node "$TOVIX_EXTRACT_SCRIPT" --text Gate.pdf')],
    [bash(`node "${render}" Gate.pdf`)],
    ({ body }) => {
      // The picture's path is known only from the render command's output, so this reply is worked
      // out when the request comes.
      const [page = ""] = /[^"\s][^"]*page-1\.png/.exec(String(body.messages.at(-1)?.content)) ?? [];
      const made = bash(`node -e 'require("sharp")(process.argv[1]).toFile("copy.jpg")' "${page}"`);
      return [{ tool: "read", input: { filePath: page } }, made];
    },
    [{ tool: "read", input: { filePath: copy } }],
    (request) => {
      seen = shownIn(request);
      return "The gate is described.";
    },
  );
  await app.say("What stands in Gate.pdf?");
  await app.page.locator(".assistant-turn-article").getByText("The gate is described.").waitFor();
  expect(seen?.notes).toBe(2);
  expect(seen?.pictures).toHaveLength(2);
  // Black digits on white would bring the darkest pixel close to 0. Above 120 nothing of them
  // shows through, on the page or on the copy.
  for (const picture of seen?.pictures ?? []) expect(await darkestInCode(picture)).toBeGreaterThan(120);
});
