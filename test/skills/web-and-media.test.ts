/*
 * Runs the commands of the search, page and picture guides against local servers and a real searx.
 * One provider serves as the search source, the picture maker and the picture's host, while a
 * second server with its own certificate holds the page. A first turn runs all three commands and
 * shows the picture. A second hides the picture's output from the model, to see where the picture
 * ends up once the user has moved to another conversation.
 */
import { spawn } from "node:child_process";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { writeJsonFileAtomic } from "../../src/main/base/index.ts";
import { generatedMediaPaths } from "../../src/shared/generated-media/index.ts";
import {
  makeCertificate,
  PNG,
  RawAnswer,
  scratchFolder,
  startService,
} from "../../src/skill-scripts/base/testing/index.ts";
import { freePort } from "../bench/ports.ts";
import { lacksPrograms } from "../bench/programs.ts";
import { channelMessages } from "../bench/story.ts";
import { examplesOf, startScriptBench } from "./script-bench.ts";

/** Those that a turn has among its results. */
const generatedPictures = (message: unknown) => [
  ...new Set(JSON.stringify(message).match(/generated-assets\/[\w-]+\.png/g)),
];

/** A real searx, whose only source is the address given. */
async function startSearx(source: string): Promise<string> {
  const port = await freePort();
  // The engine maps the provider's short names to a result: u is the address, t the title and c
  // the snippet.
  const engine = `{name: local, shortcut: l, engine: json_engine, categories: general, enable_http: true, timeout: 25,
    search_url: "${source}/?q={query}", url_query: u, title_query: t, content_query: c}`;
  // The first pattern replaces everything from the engines line up to the locales line, which
  // leaves the local engine as the only one. The other two need the exact text of the example
  // file: if the port line differed, searx would listen elsewhere and the poll below would run
  // out.
  const settings = readFileSync("/usr/share/doc/searx/examples/settings.yml", "utf8")
    .replace(/^engines:.*?^(?=locales:)/ms, `engines: [${engine}]\n`)
    .replace("ultrasecretkey", "test")
    .replace("port : 8888", `port : ${port}`);
  const file = path.join(scratchFolder(), "settings.yml");
  writeFileSync(file, settings);
  const searx = spawn("searx-run", { env: { ...process.env, SEARX_SETTINGS_PATH: file }, stdio: "ignore" });
  onTestFinished(() => void searx.kill("SIGKILL"));
  const base = `http://127.0.0.1:${port}`;
  // Until searx listens, fetch rejects; the poll counts that as one more failed try and goes on.
  await expect.poll(() => fetch(base).then(({ ok }) => ok), { timeout: 90_000 }).toBe(true);
  return base;
}

test.skipIf(lacksPrograms("searx-run", "openssl"))(
  "the guides' commands search, read a page, and put a picture once into the conversation that asked (needs searx)",
  { timeout: 300_000 },
  async () => {
    const certificate = makeCertificate();
    const article = `<html><head><title>Tea prices</title></head><body><p>绿茶 costs <a href="/four">four</a>.</p></body></html>`;
    const site = await startService(
      { "GET /tea": new RawAnswer(200, article, { "Content-Type": "text/html" }) },
      certificate,
    );
    const provider = await startService({
      "GET /": new RawAnswer(
        200,
        JSON.stringify([{ u: `${site.base}/tea`, t: "Tea prices", c: "Dearer & dearer" }]),
      ),
      "POST /image/generate": { url: "$BASE/a.png" },
      "GET /a.png": new RawAnswer(200, PNG),
    });
    const searx = await startSearx(provider.base);
    // Should the local instance fail, the closed port keeps the search from going to public ones.
    const bench = await startScriptBench({
      HTTPS_PROXY: "http://127.0.0.1:1",
      NODE_EXTRA_CA_CERTS: certificate.file,
    });
    const { app, sessionId, workspace, guideOf, runInTurn } = bench;
    const settingsFile = path.join(app.folders.userData, "tovix-config", "settings.json");
    const { env } = JSON.parse(readFileSync(settingsFile, "utf8"));
    // The variables that were in the file are carried over and the provider's address is added, so
    // this has to follow the start of the application, which supplies the file.
    writeFileSync(settingsFile, JSON.stringify({ env: { ...env, TOVIX_MEDIA_BASE_URL: provider.base } }));
    await app.client("setSearchProvider", "searxng");
    await app.client("setSearxngUrl", searx);

    // Takes the first inline command of a guide that begins with echo. WORDS and ADDRESS are the
    // guide's own placeholders, filled in below.
    const commandOf = (id: string) => /`(echo [^`]+)`/.exec(guideOf(id))?.[1] ?? "";
    const generate = examplesOf(guideOf("tovix-image-generation"))[0]?.text ?? "";
    // Three plain strings are three steps, run one after the other, so the results come back in
    // this order. The final answer is built from them, because the picture's path is known only
    // after the third.
    const [found, page, picture] = await runInTurn(
      [
        commandOf("websearch").replace("WORDS", "绿茶 price"),
        commandOf("webfetch").replace("ADDRESS", `${site.base.replace("https", "http")}/tea`),
        generate,
      ],
      (results) => `![A cat](<${generatedMediaPaths(results.join())[0]}>)`,
    );
    // The provider sent a bare ampersand, and the result is marked up, so it has to arrive as
    // &amp;.
    expect(found).toContain(`<url>${site.base}/tea</url>\n    <snippet>Dearer &amp; dearer</snippet>`);
    // The command was given an http address, yet the relative link /four comes out under the
    // site's https base.
    expect(page).toContain(`# Tea prices\n\n绿茶 costs [four](${site.base}/four).`);
    expect(picture).toContain('<generated_media type="image">');
    const pictures = app.page.locator("img[src*='image-1-']:visible");
    const widths = () =>
      pictures.evaluateAll((all) => all.map((one) => (one as HTMLImageElement).naturalWidth));
    // A picture that has not loaded has a natural width of 0, and the list has one entry for each
    // visible one. [1] thus means loaded, and shown once.
    await expect.poll(widths).toEqual([1]);

    // The model never sees this picture, and the user has gone on to another conversation.
    await runInTurn([`${generate} > /dev/null`]);
    const other = await app.client("createSession");
    const results = path.join(workspace, "generated-assets", ".tovix-results");
    // Sets the creation time of each waiting result far into the past, so that the test need not
    // wait for it to age. The atomic write keeps the running application from reading a
    // half-written file.
    for (const file of readdirSync(results).map((name) => path.join(results, name)))
      writeJsonFileAtomic(file, { ...JSON.parse(readFileSync(file, "utf8")), createdAt: 1 });
    // An empty folder shows that the results have been dealt with; only then does it mean
    // something that no message was posted.
    await expect.poll(() => readdirSync(results), { timeout: 60_000 }).toEqual([]);
    const postsIn = async (id: string) =>
      (await channelMessages(app, id)).filter(({ content }) => String(content).includes("Image generated"));
    // The turn shows what it has changed in the folder, so no message of its own is needed.
    const last = (await channelMessages(app, sessionId)).at(-1);
    // Paths are gathered in a set, so a picture that the message names several times counts once.
    expect(generatedPictures(last)).toHaveLength(1);
    for (const id of [sessionId, other.ok ? other.session.id : sessionId])
      expect(await postsIn(id)).toEqual([]);
  },
);
