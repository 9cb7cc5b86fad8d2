import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { describe, expect, test } from "vitest";
import { RawAnswer, runCommand, scratchFolder, startService } from "../base/testing/index.ts";
import { fetchPage } from "./fetch/index.ts";
import { pageAsMarkdown } from "./fetch/markdown.ts";
import { requestPage } from "./fetch/request-page.ts";
import { searchDDG } from "./search/duckduckgo.ts";
import { searchWeb } from "./search/index.ts";
import { searchWithSearXNG } from "./search/searxng.ts";

const log = () => undefined;
const html = (body: string | Buffer, type = "text/html") =>
  new RawAnswer(200, body, { "Content-Type": type });

describe("search", () => {
  const search = { query: "a & b", allowed: [], blocked: [], timeoutMs: 30_000, env: {}, log };
  const links = ["https://docs.example.org/?a&b", "https://notexample.org/", "no address"];

  test.each([
    [
      { allowed_domains: ["https://www.Example.org/x"] },
      { includeSites: "example.org" },
      ["https://docs.example.org/?a&amp;b"],
    ],
    [{ blocked_domains: ["example.org", 7] }, { excludeSites: "example.org" }, ["https://notexample.org/"]],
    [{ allowed_domains: ["else.org"] }, {}, []],
  ])("keeps to %j, and drops an address that is none", async (domains, advancedParams, urls) => {
    const { base, requests } = await startService({
      "POST /": { pageItems: links.map((link) => ({ title: " <T> ", link })) },
    });
    const env = { WEBSEARCH_PROVIDER: "unknown", WEBSEARCH_IQS_API_KEY: "key", WEBSEARCH_IQS_API_URL: base };
    const { status, stdout } = await runCommand(searchWeb, { input: { query: " ab ", ...domains }, env });
    const results = urls.map(
      (url) =>
        `  <result>\n    <title>&lt;T&gt;</title>\n    <url>${url}</url>\n    <snippet></snippet>\n  </result>\n`,
    );
    expect({ status, stdout }).toEqual({
      status: 0,
      stdout: `<search_results>\n${results.join("")}</search_results>`,
    });
    expect(requests).toMatchObject([
      { headers: { authorization: "Bearer key" }, body: { query: "ab", advancedParams } },
    ]);
  });

  test.each([
    ["", "No input received on stdin."],
    [{ query: " a " }, "Query must be at least 2 characters."],
    [{ query: "ab", allowed_domains: ["a"], blocked_domains: ["b"] }, "Cannot specify both"],
    [{ query: "ab" }, "阿里 IQS 未就绪"],
  ])("fails for %j", async (input, told) => {
    const stderr = expect.stringContaining(`Z] [error:websearch] ${told}`);
    expect(await runCommand(searchWeb, { input })).toMatchObject({ status: 1, stdout: "", stderr });
  });

  test("SearXNG goes on to the next instance, and an empty one does not hide a failure", async () => {
    const { base, requests } = await startService({
      "GET /empty/search": { results: [] },
      "GET /full/search": { results: [{ title: "T", url: "u", content: "c" }, { url: "untitled" }] },
    });
    const [down, empty, full] = [`${base}/down`, `${base}/empty`, `${base}/full`];
    const withOwn = { ...search, env: { WEBSEARCH_SEARXNG_URL: `${down}/` } };
    expect(await searchWithSearXNG(withOwn, [empty, down, full])).toEqual([
      { title: "T", url: "u", snippet: "c" },
    ]);
    expect(requests.map(({ url }) => url)).toEqual(
      ["down", "empty", "full"].map((name) => `/${name}/search?q=a%20%26%20b&format=json`),
    );
    await expect(searchWithSearXNG(withOwn, [empty])).rejects.toThrow(`SearXNG ${down} returned HTTP 404`);
  });

  test("DuckDuckGo's links are read in either order of their attributes, and its block page is no empty result", async () => {
    const page = `<a href="/about">About</a>
      <a rel="nofollow" href="//duckduckgo.com/l/?uddg=https%3A%2F%2Fa.org%2F%3Fq%3Dx%2526y&amp;rut=1" class='result-link'><b>R</b>&amp;D</a>
      <a class="result-link" href="https://b.org/">B</a>`;
    const { base } = await startService({ "GET /": [html(page), html("DDG.deep.anomalyDetectionBlock")] });
    expect(await searchDDG(search, `${base}/`)).toMatchObject([
      { title: "R&D", url: "https://a.org/?q=x%26y" },
      { url: "https://b.org/" },
    ]);
    await expect(searchDDG(search, `${base}/`)).rejects.toThrow("rate-limited");
  });
});

describe("fetch", () => {
  const moved = (location: string) => new RawAnswer(302, "", { Location: location });
  const gbk = (head: string) => Buffer.concat([Buffer.from(head), Buffer.from("d6d0cec4", "hex")]);
  const request = async (answers: RawAnswer[]) =>
    requestPage(new URL((await startService({ "GET /": answers })).base), log);

  test.each<[string, RawAnswer[], object]>([
    [
      "nine redirections",
      [...Array(9).fill(moved("/?next")), html("中文")],
      { html: "中文", url: expect.stringMatching(/\?next$/) },
    ],
    ["another host", [moved("http://localhost:1/")], { leavesTo: "http://localhost:1/" }],
    ["the header's charset", [html(gbk(""), "text/html; charset=GBK")], { html: "中文" }],
    [
      "the page's charset",
      [html(gbk('<meta charset="gb2312">'), "text/html;charset=odd")],
      { html: expect.stringMatching(/中文$/) },
    ],
    ["no charset", [html(gbk(""), "text/html")], { html: "中文" }],
  ])("reads through %s", async (_, answers, fetched) => {
    expect(await request(answers)).toMatchObject(fetched);
  });

  test.each<[RawAnswer[], string]>([
    [[...Array(10).fill(moved("/")), html("")], "Too many redirects (>10)"],
    [[new RawAnswer(304)], "Redirect (304) without Location header"],
    [[new RawAnswer(403)], "HTTP 403 at"],
    [[html("%PDF", "application/pdf")], "Unsupported content type: application/pdf"],
    [[html("%PDF-1.7")], "This is a file and no page"],
    [[html(Buffer.alloc(11 << 20))], "larger than"],
  ])("refuses what is no page: %#", async (answers, message) => {
    await expect(request(answers)).rejects.toThrow(message);
  });

  test("a page that exists only over plain HTTP is read, and its reader is warned", async () => {
    const { base } = await startService({ "GET /": html("Router settings") });
    const { stdout, stderr, status } = await runCommand(fetchPage, { input: { url: base, prompt: "x" } });
    expect([stdout, status]).toEqual(["Router settings", 0]);
    expect(stderr).toContain("over plain HTTP only");
  });

  test("a page without words and a sign-in page are not taken for what was wanted", async () => {
    const { base } = await startService({
      "GET /app": html(
        "<title>Prices</title><div id=root></div><noscript>Enable scripts</noscript><script>1</script>",
      ),
      "GET /report": moved("/login"),
      "GET /login": html("<form><input name=user><input type=password></form>Welcome back"),
    });
    const read = (page: string) => runCommand(fetchPage, { input: { url: `${base}${page}`, prompt: "x" } });
    expect(await read("/app")).toMatchObject({
      stdout: "",
      status: 1,
      stderr: expect.stringContaining("has no text of its own"),
    });
    expect(await read("/report")).toMatchObject({
      stdout: "Welcome back",
      stderr: expect.stringMatching(/\/report -> .*\/login\n.*\/login asks for a login/s),
    });
  });

  test.each([
    // Below the ports that the system gives to other tests.
    ["https://127.0.0.1:1443/", "The server takes no connections there"],
    ["https://no-such-host.invalid/", /No server has this name|could not be looked up/],
  ])("says why %s could not be read", async (url, reason) => {
    const { stderr, status } = await runCommand(fetchPage, { input: { url, prompt: "x" } });
    expect([stderr, status]).toEqual([expect.stringMatching(reason), 1]);
  });

  test("an article keeps its heading, tables, code and links, and loses what stands around it", () => {
    const page = `<!doctype html><html><head><title>Prices of tea in the year 2026</title><script>track()</script></head><body>
      <nav><a href="/">Menu</a></nav><article><h1>Prices of tea in the year 2026</h1>
      <p>${"Tea has become dearer, and here is why. ".repeat(20)}<a href="../more">More</a></p>
      <table><thead><tr><th>Kind</th><th>Price</th></tr></thead><tbody><tr><td>Green</td><td>4</td></tr></tbody></table>
      <pre><code class="language-js">let a;</code></pre></article></body></html>`;
    const markdown = pageAsMarkdown(page, "https://a.org/news/tea/");
    for (const piece of [
      "# Prices of tea",
      "[More](https://a.org/news/more)",
      "| Green | 4 |",
      "```js\nlet a;",
    ])
      expect(markdown).toContain(piece);
    expect(markdown).not.toMatch(/Menu|track/);
    expect(pageAsMarkdown("Only <b>this</b>", "https://a.org/")).toBe("Only **this**");
  });

  test("what is raised or lowered stays apart from what stands beside it", () => {
    const page = `7,9<sup><a href="#f">12</a></sup> t, 10<sup>-3</sup> kg, CO<sub>2</sub>, 5<span style="vertical-align: super">1</span>,
      <math><msup><mn>10</mn><mn>6</mn></msup></math>, the 21<sup>st</sup>, 2<sup>n+1</sup>, so<sup>[<a href="#g">3</a>]</sup>`;
    expect(pageAsMarkdown(page, "https://a.org/")).toBe(
      "7,9[¹²](https://a.org/#f) t, 10⁻³ kg, CO₂, 5¹, 10⁶, the 21st, 2ⁿ⁺¹, so\\[[3](https://a.org/#g)\\]",
    );
  });

  test("each figure of a table stands below its own heading, also beside merged cells", () => {
    const table = `<table><thead><tr><th rowspan="2">Area</th><th colspan="2">Tonnes</th></tr><tr><th>2016</th><th>2020</th></tr></thead>
      <tbody><tr><td colspan="3">Measured</td></tr><tr><td>South</td><td rowspan="2">31.0</td><td><p>14.1</p><p>a|b</p></td></tr>
      <tr><td>West</td><td>18.7</td></tr><tr><td>East</td><td>1</td><td>2</td></tr></tbody></table>`;
    expect(pageAsMarkdown(table, "https://a.org/").split("\n")).toEqual([
      ...[
        "| Area | Tonnes | Tonnes |",
        "| --- | --- | --- |",
        "| Area | 2016 | 2020 |",
        "| --- | --- | --- |",
      ],
      ...[
        "| Measured |",
        "| South | 31.0 (merged cell) | 14.1 a\\|b |",
        "| West | 31.0 (merged cell) | 18.7 |",
      ],
      "| East | 1 | 2 |",
    ]);
    const overlapping = `<table><tr><th>A</th><th>B</th><th>C</th></tr><tr><td>1</td><td>2</td><td rowspan="2">3</td></tr>
      <tr><td colspan="3">4</td></tr></table>`;
    expect(pageAsMarkdown(overlapping, "https://a.org/")).toMatch(/\| 4 \| 4 \| 3 \(merged cell\) \|$/);
  });

  test("an article comes with its authors, dates and corrections, wherever the page has them", () => {
    const page = `<html><head><title>Wet bogs</title><meta name="citation_author" content="Ortega, Lucía"><meta name="citation_author" content="Haas, Tim">
      <meta name="citation_doi" content="10.5555/jm.77"><meta name="citation_reference" content="Other work">
      <script type="application/ld+json">{"@graph":[{"@type":"Article","publisher":{"name":"Mires"},"dateModified":"2024-05-05"}]}</script></head><body>
      <nav><a href="/">Menu</a></nav><div class="header"><p>Volume 9, pages 77–91</p></div>
      <article><h1>Wet bogs</h1><time datetime="2019-05-02T08:00">7 years ago</time><p>${"Bogs were measured, and stayed wet. ".repeat(30)}</p></article>
      <aside class="related"><p>Retracted on 12 March 2025.</p><p hidden>Unseen</p></aside>
      <div class="comment">${"Very long. ".repeat(200)}</div></body></html>`;
    const markdown = pageAsMarkdown(page, "https://a.org/");
    for (const piece of [
      ...["citation_author: Ortega, Lucía; Haas, Tim", "citation_doi: 10.5555/jm.77", "publisher: Mires"],
      ...[
        "dateModified: 2024-05-05",
        "Volume 9, pages 77–91",
        "7 years ago (2019-05-02)",
        "Retracted on 12 March",
      ],
    ])
      expect(markdown).toContain(piece);
    expect(markdown).not.toMatch(/Menu|Unseen|Other work|Very long/);
  });

  test("a page of thousands of nested elements is converted without the search for its article", () => {
    const page = `${"<div>".repeat(3000)}<p>Deep down</p>${"</div>".repeat(3000)}`;
    expect(pageAsMarkdown(page, "https://a.org/")).toBe("Deep down");
  });

  test("wrong settings are told and passed over, wrong input fails", async () => {
    const HOME = scratchFolder();
    mkdirSync(path.join(HOME, ".config", "websearch"), { recursive: true });
    writeFileSync(path.join(HOME, ".config", "websearch", "config.json"), '{"retry":{"timeout":-1}}');
    const env = { HOME, WEBSEARCH_RETRY_TIMEOUT: "soon", WEBSEARCH_LOGGING_LEVEL: "warn" };
    const { stderr } = await runCommand(fetchPage, {
      env,
      input: { url: "file:///etc/passwd", prompt: "x" },
    });
    expect(stderr).toMatch(
      /ignored\n.*Invalid config at retry.timeout.*\n.*TIMEOUT: "soon"\n.*error:webfetch\] Unsupported URL scheme: file:\./,
    );
    const wrong = await runCommand(fetchPage, { env, input: { url: "a", more: 1 } });
    expect(wrong).toMatchObject({
      status: 1,
      stderr: expect.stringMatching(/Invalid URL format; Prompt is required; .*more/),
    });
  });
});
