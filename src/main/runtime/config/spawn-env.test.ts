/*
 * Builds the environment in which the agent's commands run and checks it from two sides: by the
 * variables in it, and by running shells, git hooks, zip and Node scripts with it. Before each
 * test a fresh folder gets places for data, home, the application's programs and the user's, and
 * the process's own variables are stubbed to point there. Services with nothing to add fill in
 * whatever a test does not replace. The later tests hand a script to a child process and compare
 * the JSON that it prints, so they cover how packages behave for a script in this environment.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { platformBundleKey, setHostFacts } from "../../config/index.ts";
import { runtimeLocations } from "../../runtime-packs/index.ts";
import { buildAgentSpawnEnv, buildFallbackSpawnEnv, pickInheritedEnv } from "./index.ts";
import { engineConfigServices } from "./services-fixture.ts";
import type { SpawnEnvServices } from "./types.ts";

/**
 * None of these may reach the agent. The last one shows that the prefix alone lets nothing
 * through, while TOVIX_FFMPEG_URL below is kept.
 */
const SECRETS = { OPENAI_API_KEY: "s", NODE_OPTIONS: "--require /x", GIT_SSH_COMMAND: "x", TOVIX_OTHER: "x" };

let folder = "";
const at = (...segments: string[]) => path.join(folder, ...segments);
/**
 * A test's own services are spread last and so win over the neutral ones.
 */
const build = (services: Partial<SpawnEnvServices> = {}, tovixEnv = {}) =>
  buildAgentSpawnEnv({ ...engineConfigServices, ...services }, tovixEnv);

/** As JSON, by a script of the agent's. */
function printedBy(script: string): unknown {
  // The ending makes Node treat the script as CommonJS, so it can call require.
  writeFileSync(at("script.cjs"), script);
  // The whole output is parsed, so a script has to print exactly one JSON value. One that exits
  // with an error makes this call throw.
  return JSON.parse(execFileSync(process.execPath, [at("script.cjs")], { env: build(), encoding: "utf8" }));
}

beforeEach(() => {
  folder = folderForTest();
  for (const name of ["data", "home", "shim", "own-tools"]) mkdirSync(at(name));
  vi.stubEnv("TOVIX_USER_DATA_DIR", at("data"));
  vi.stubEnv("TOVIX_HOME", at("home"));
  // One folder that exists, one relative name and one absent folder: only the first may turn up in
  // the search path.
  vi.stubEnv("PATH", [at("own-tools"), "relative", at("missing")].join(path.delimiter));
  // The login shell has tests of its own.
  vi.stubEnv("SHELL", quietShell());
});
afterEach(() => {
  vi.unstubAllEnvs();
  // The facts about the host outlive a test, and one test below sets them. Left in place, they
  // would make the following tests run as a packaged application.
  setHostFacts(undefined);
});

function quietShell(): string {
  // It prints no path, so the stubbed PATH decides and not the profile of whoever runs the tests.
  writeFileSync(at("shell"), "#!/bin/sh\n");
  chmodSync(at("shell"), 0o755);
  return at("shell");
}

test("the application's own credentials and start-up options stay behind", () => {
  const kept = {
    HOME: "/h",
    SSH_AUTH_SOCK: "/s",
    LC_TIME: "C",
    XDG_RUNTIME_DIR: "/run",
    LANG: "",
    TOVIX_FFMPEG_URL: "u",
  };
  // An empty value such as LANG is still a value and is kept, whereas an undefined one is left out
  // altogether.
  expect(pickInheritedEnv({ ...SECRETS, ...kept, TZ: undefined }, "linux")).toEqual(kept);
  // On Windows the names keep their own spelling, and the inherited Path is not among those passed
  // on.
  expect(pickInheritedEnv({ SystemRoot: "C:\\W", ComSpec: "c", Path: "p" }, "win32")).toEqual({
    SystemRoot: "C:\\W",
    ComSpec: "c",
  });
  // Now the same names stand in the real process environment, and both ways of building have to
  // leave them out.
  for (const [name, value] of Object.entries(SECRETS)) vi.stubEnv(name, value);
  for (const env of [build(), buildFallbackSpawnEnv({})])
    expect(Object.keys(env).filter((name) => name in SECRETS)).toEqual([]);
});

test("programs are found in the order: bundle, ours, the user's; each folder once", () => {
  const runtime = ["bundles", platformBundleKey(), "runtime"];
  const nodeFolder = at(...runtime, "node", "bin");
  mkdirSync(nodeFolder, { recursive: true });
  // An empty file will do, as the test only looks at the search path and does not start this
  // program.
  writeFileSync(path.join(nodeFolder, process.platform === "win32" ? "node.exe" : "node"), "");
  mkdirSync(at(...runtime, "web", "browsers"), { recursive: true });
  setHostFacts({ folder: () => folder, appVersion: "", isPackaged: true, resourcesDir: folder });
  // Two services name the same folder, which is what the comparison with a Set further down relies
  // on: the folder may be listed only once.
  const env = build({ runtimeBinDir: () => at("shim"), getRuntimePathEntries: () => [at("shim")] });
  const search = env.PATH?.split(path.delimiter) ?? [];
  expect(search.slice(0, 2)).toEqual([nodeFolder, at("shim")]);
  expect(search).toContain(at("own-tools"));
  expect(search).not.toContain("relative");
  expect(search).not.toContain(at("missing"));
  expect(new Set(search).size).toBe(search.length);
  expect(env.PLAYWRIGHT_BROWSERS_PATH).toBe(at(...runtime, "web", "browsers"));
  expect(env).not.toHaveProperty("NODE_PATH");
});

test("a hook finds the user's own programs, and a command those of the application", () => {
  const program = (place: string, name: string, text: string) => {
    mkdirSync(at(place), { recursive: true });
    writeFileSync(at(place, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  };
  // "formatter" and "node" exist on both sides with different output, so the output tells which
  // one ran. "only-here" has no counterpart among the user's programs.
  program("shim", "formatter", "echo application");
  program("shim", "only-here", "echo application");
  program("own-tools", "formatter", "echo user");
  program("shim", "node", "echo 7");
  program("own-tools", "node", "echo user");
  program("repository/.git/hooks", "pre-commit", "formatter; only-here");
  program("repository/.git/hooks", "pre-push", "node");
  // PATH already holds the stubbed value at this point, so /usr/bin has to be added for git itself
  // to be found.
  vi.stubEnv("PATH", [at("own-tools"), process.env.PATH, "/usr/bin"].join(path.delimiter));
  // The neutral services have no launcher for git. This test needs the real one, since the
  // launcher is what gives hooks another order of folders.
  const { ensureGitLauncher } = runtimeLocations;
  const env = build({ ensureGitLauncher, getRuntimePathEntries: () => [at("shim")] });
  const run = (command: string) =>
    execFileSync("/bin/sh", ["-c", command], { cwd: at("repository"), env, encoding: "utf8" });
  // The command itself gets the application's formatter. The hook gets the user's, and still finds
  // "only-here" in the application's folder because the user has none. Git sends a hook's output
  // to the error stream, hence the redirection.
  expect(run("git init -q; formatter; git hook run pre-commit 2>&1")).toBe(
    "application\nuser\napplication\n",
  );
  // This path leads to git's own program without a search by name, and a hook started that way has
  // to find the user's programs too.
  const byPath = '"$(git --exec-path)"/git';
  expect(run(`node -p 7; git hook run pre-push 2>&1; ${byPath} hook run pre-push 2>&1`)).toBe(
    "7\nuser\nuser\n",
  );
  // Of several, the command has chosen one for itself.
  program("chosen", "formatter", "echo chosen");
  // An alias that starts with "!" runs in a shell. The folder that the command has put in front
  // stays in front there, ahead of the user's own.
  expect(run(`PATH=${at("chosen")}:$PATH; git -c alias.run='!formatter' run`)).toBe("chosen\n");
});

test.runIf(process.platform === "linux")(
  "zip marks Chinese names as UTF-8 and finds them again, to change a file or take it out",
  async () => {
    // The real zip, unzip and python3 are needed here, so the system's folders join the path.
    vi.stubEnv("PATH", `${at("own-tools")}:/usr/bin:/bin`);
    const { ensureZipLauncher, runtimeBinDir } = runtimeLocations;
    const env = build({ ensureZipLauncher, runtimeBinDir });
    const run = (command: string) => execFileSync("/bin/sh", ["-c", command], { cwd: folder, env });
    mkdirSync(at("高二"));
    for (const name of ["名单", "信"]) writeFileSync(at("高二", `${name}.txt`), "old");
    // A second archive from another writer, because names that zip has not written itself must be
    // found as well.
    const byOthers = new JSZip().file("高二/名单.txt", "old").file("高二/信.txt", "old");
    writeFileSync(at("marked.zip"), await byOthers.generateAsync({ type: "nodebuffer" }));
    run("zip -qr own.zip 高二");
    writeFileSync(at("高二", "名单.txt"), "changed");
    for (const archive of ["own.zip", "marked.zip"]) {
      // The first call has to replace the entry and the second to remove one. If zip did not
      // recognise a stored name, it would add a second copy or find nothing to delete.
      run(`zip -q ${archive} 高二/名单.txt; zip -qd ${archive} 高二/信.txt`);
      // Reads names that are not marked as another character set.
      const listed =
        "import sys, zipfile; print(*[f.filename for f in zipfile.ZipFile(sys.argv[1]).filelist])";
      // An archive made from a folder may list the folder as well, printed before the file with a
      // space between, so that part is cut away before comparing.
      expect(String(run(`python3 -c '${listed}' ${archive}`)).replace("高二/ ", "")).toBe("高二/名单.txt\n");
      // This prints the contents of all entries one after the other, so a leftover entry would
      // show as an extra "old".
      expect(String(run(`unzip -p ${archive}`))).toBe("changed");
    }
  },
);

test("the user's choices override the product's, and text is UTF-8 whatever the system says", async () => {
  const installed = 'case "$LC_ALL" in de_DE.utf8) echo UTF-8;; *) echo ANSI_X3.4-1968;; esac';
  writeFileSync(at("own-tools", "locale"), `#!/bin/sh\n${installed}\n`, { mode: 0o755 });
  vi.stubEnv("LANG", "de_DE.utf8");
  vi.stubEnv("LC_ALL", undefined);
  vi.stubEnv("TOVIX_LOCALE", "ar");
  // The saved preference competes with TOVIX_LOCALE, which says "ar", and has to win.
  writeFileSync(at("data", "app-preferences.json"), '{"locale":"zh-CN"}');
  // The language is read once in the life of a process.
  vi.resetModules();
  const fresh = await import("./index.ts");
  // The image provider is set on both sides: the service speaks for the user, the second argument
  // for the product.
  const env = fresh.buildAgentSpawnEnv(
    { ...engineConfigServices, getMediaProviderSpawnEnv: () => ({ TOVIX_IMAGE_PROVIDER: "user" }) },
    { TOVIX_IMAGE_PROVIDER: "product", TOVIX_API_KEY: "k", TOVIX_MODEL_CAPABILITY_GRADE: "lite" },
  );
  expect(env).toMatchObject({
    TOVIX_IMAGE_PROVIDER: "user",
    ANTHROPIC_AUTH_TOKEN: "k",
    LANG: "de_DE.utf8",
    LC_ALL: "de_DE.utf8",
    TOVIX_LOCALE: "zh-CN",
    TOVIX_USER_DATA_DIR: at("data"),
  });
  // The key has reached the agent under another name, as expected above, and must not appear under
  // this one too.
  expect(env).not.toHaveProperty("TOVIX_API_KEY");
  expect(env).not.toHaveProperty("TOVIX_MODEL_CAPABILITY_GRADE");
  for (const unfit of ["en_US", "ar_EG.UTF-8"]) {
    vi.stubEnv("LANG", unfit);
    expect(build()).toMatchObject({ LANG: "C.UTF-8", LC_ALL: "C.UTF-8" });
  }
});

test("only comforts may fail; the fallback still finds programs and keeps the engine to itself", () => {
  const fail = () => {
    throw new Error("broken");
  };
  // When the lookup of bundled packs throws, the environment is built all the same and merely
  // lacks this variable.
  expect(build({ bundledPacksRootCandidates: fail })).not.toHaveProperty("TOVIX_BUNDLED_RUNTIME_PACK_ROOTS");
  // Without the Node shim there is no usable environment, so this error has to reach the caller.
  expect(() => build({ ensureRuntimeNodeShim: fail })).toThrow("broken");
  const env = buildFallbackSpawnEnv({ TOVIX_API_KEY: "k" });
  // Unlike the full environment, the fallback passes the key on under its own name.
  expect(env).toMatchObject({ TOVIX_API_KEY: "k", OPENCODE_DISABLE_PROJECT_CONFIG: "1" });
  expect(env.PATH?.split(path.delimiter)).toContain(at("own-tools"));
  // Even then the engine is led to a configuration folder inside the application's data and not to
  // the user's.
  expect(env.XDG_CONFIG_HOME).toBe(at("data", "opencode-shared", "config"));
});

test("a script reads every digit of an order number from a database, and the other numbers as such", () => {
  const script = `
    const Database = require("better-sqlite3");
    const database = new Database(":memory:");
    database.exec("CREATE TABLE orders (id INTEGER, cents INTEGER, photo BLOB)");
    const added = database.prepare("INSERT INTO orders VALUES (202512010000500263, 1250, x'01')").run();
    const orders = () => database.prepare("SELECT * FROM orders");
    const exact = orders().safeIntegers().get();
    console.log(JSON.stringify([
      added.lastInsertRowid,
      orders().all(),
      [...orders().raw().iterate()],
      orders().pluck().get(),
      [typeof exact.id, typeof exact.cents],
    ]));
  `;
  // Too large for a JavaScript number, which is exact only up to 9007199254740991: the nearest one
  // is 202512010000500256. It therefore has to arrive as text.
  const id = "202512010000500263";
  const photo = { type: "Buffer", data: [1] };
  // The id is text in whole rows, in raw rows and as a single plucked value, while 1250 and the
  // row id 1 stay numbers. A script that asks for safe integers gets a bigint for both columns.
  expect(printedBy(script)).toEqual([
    ...[1, [{ id, cents: 1250, photo }], [[id, 1250, photo]], id],
    ["bigint", "bigint"],
  ]);
});

test("a script draws the QR code of a poster", () => {
  const script = `
    const QRCode = require("qrcode");
    QRCode.toBuffer("https://example.test").then((png) => console.log(JSON.stringify(png.toString("latin1", 1, 4))));
  `;
  // A PNG file starts with one byte that is not text, followed by these three letters, so bytes 1
  // to 3 are compared.
  expect(printedBy(script)).toBe("PNG");
});

test("a presentation that a script has made doesn't name the library to its recipients", () => {
  const script = `
    const Presentation = require("pptxgenjs");
    const JSZip = require("jszip");
    (async () => {
      const made = new Presentation();
      made.title = "Portfolio";
      made.addSlide();
      const file = await JSZip.loadAsync(await made.write({ outputType: "nodebuffer" }));
      const parts = await Promise.all(file.file(/^docProps/).map((part) => part.async("string")));
      console.log(JSON.stringify(parts.join("").match(/Portfolio|PptxGenJS/g)));
    })();
  `;
  // The pattern looks for the title and the library's name in the document properties. One match
  // means that the title is kept and the name is absent.
  expect(printedBy(script)).toEqual(["Portfolio"]);
});

test("what a script changes within a cell's style concerns that cell, and what it reads changes nothing", () => {
  // All cells start with an equal look and are saved and loaded before the changes, because cells
  // that come from a file may share one style object. The result is read after another round
  // through a file.
  const script = `
    const { Workbook } = require("exceljs");
    const again = async (workbook) => new Workbook().xlsx.load(await workbook.xlsx.writeBuffer());
    (async () => {
      const made = new Workbook();
      const orders = made.addWorksheet("Orders");
      orders.addRows([["Ann", 1], ["Bo", 2], ["Cy", 3]]);
      orders.eachRow((row) => row.eachCell((cell) => {
        cell.style = { font: { size: 11 }, border: { top: { style: "thin" } }, alignment: { indent: 1 } };
      }));
      const read = await again(made);
      const at = (place) => read.getWorksheet("Orders").getCell(place);
      at("A1").font.bold = true;
      at("B1").border.top.style = "thick";
      at("A2").style.alignment.indent = 2;
      // A copy of another cell's look is a copy, whichever of the two is changed later.
      at("B2").font = at("A1").font;
      at("A3").style = at("A1").style;
      at("B3").style = { ...at("A1").style, alignment: { indent: 3 } };
      at("A1").font.size = 20;
      at("A3").font.size = 8;
      const cells = {};
      (await again(read)).getWorksheet("Orders").eachRow((row) => row.eachCell((cell) => {
        const { font, border, alignment } = cell;
        cells[cell.address] = [font.size, font.bold ?? false, border.top.style, alignment.indent].join(" ");
      }));
      console.log(JSON.stringify(cells));
    })();
  `;
  // A3 took over A1's style when its size was 11, then got 8 for itself. B3 copied the same style
  // and stays at 11 although A1 went to 20 afterwards. B2 took the bold font alone and keeps its
  // own border and indent.
  expect(printedBy(script)).toEqual({
    ...{ A1: "20 true thin 1", B1: "11 false thick 1" },
    ...{ A2: "11 false thin 2", B2: "11 true thin 1" },
    ...{ A3: "8 true thin 1", B3: "11 true thin 3" },
  });
});

test("a script that colours one row of a workbook leaves those that looked like it as they were", () => {
  // Every filled cell gets the same number format, so the rows look alike when they are read back.
  // Then one row, one merged cell and one column are coloured, and only the first two columns are
  // reported.
  const script = `
    const { Workbook } = require("exceljs");
    const colourOf = (cell) => cell.fill?.fgColor?.argb ?? "";
    const paint = (argb) => ({ type: "pattern", pattern: "solid", fgColor: { argb } });
    const again = async (workbook) => new Workbook().xlsx.load(await workbook.xlsx.writeBuffer());
    (async () => {
      const made = new Workbook();
      const orders = made.addWorksheet("Orders");
      orders.addRows([["Orders"], ["Ann", 1], ["Bo", 2], ["Cy", 3]]);
      orders.eachRow((row) => row.eachCell((cell) => (cell.numFmt = "0.00")));
      orders.mergeCells("A1:B1");
      orders.getColumn(4).numFmt = "0.00";
      const read = await again(made);
      const sheet = read.getWorksheet("Orders");
      sheet.getRow(3).eachCell((cell) => (cell.fill = paint("FFFFFF00")));
      sheet.getCell("A1").fill = paint("FF00FF00");
      sheet.getColumn(4).fill = paint("FF0000FF");
      const rows = [];
      (await again(read)).getWorksheet("Orders").eachRow((row) => {
        rows.push([1, 2].map((column) => colourOf(row.getCell(column)) + " " + row.getCell(column).numFmt));
      });
      console.log(JSON.stringify(rows));
    })();
  `;
  // A value is the colour, a space and the number format, so " 0.00" is a cell without colour. The
  // merged A1:B1 shows its green in both places, row 3 alone is yellow, and the blue of column 4
  // appears nowhere.
  expect(printedBy(script)).toEqual([
    ["FF00FF00 0.00", "FF00FF00 0.00"],
    [" 0.00", " 0.00"],
    ["FFFFFF00 0.00", "FFFFFF00 0.00"],
    [" 0.00", " 0.00"],
  ]);
});

test("the pages of a workbook that a script saves again are numbered as before", () => {
  // Two rounds of saving and loading, since a number that is wrongly added in the first would only
  // be seen once the file is read again.
  const script = `
    const { Workbook } = require("exceljs");
    const again = async (workbook) => new Workbook().xlsx.load(await workbook.xlsx.writeBuffer());
    (async () => {
      const made = new Workbook();
      made.addWorksheet("Orders");
      made.addWorksheet("Annex", { pageSetup: { firstPageNumber: 5 } });
      const { worksheets } = await again(await again(made));
      console.log(JSON.stringify(worksheets.map(({ pageSetup }) => pageSetup.firstPageNumber ?? "goes on")));
    })();
  `;
  // A sheet without a first page number must not gain one, and the 5 of the other must survive.
  expect(printedBy(script)).toEqual(["goes on", 5]);
});

test("a script reads a workbook whose remarks and plain table openpyxl has written, and saves them again", () => {
  // The script makes a workbook, then rewrites its parts: comments in a folder of their own with
  // bare text, absolute link targets, and a table without style information. A part is removed
  // before it is added, so the table can be moved onto its own name. Backslashes are doubled
  // because the script sits in a template string.
  const script = `
    const { Workbook } = require("exceljs");
    const JSZip = require("jszip");
    (async () => {
      const made = new Workbook();
      const prices = made.addWorksheet("Prices");
      Object.assign(prices.getCell("B2"), { value: 3, note: "Ask Gordon" });
      prices.addTable({ name: "Tyres", ref: "D1", columns: [{ name: "Size" }], rows: [[16]] });
      const file = await JSZip.loadAsync(await made.xlsx.writeBuffer());
      // The names and the forms that it gives them.
      const move = async (from, to, change = (text) => text) => {
        const text = await file.file(from).async("string");
        file.remove(from).file(to, change(text));
      };
      await move("xl/comments1.xml", "xl/comments/comment1.xml", (text) =>
        text.replace(/<text>.*<\\/text>/s, "<text><t>Ask Gordon</t></text>"));
      await move("xl/drawings/vmlDrawing1.vml", "xl/drawings/commentsDrawing1.vml");
      const table = "xl/tables/table1.xml";
      await move(table, table, (text) => text.replace(/<tableStyleInfo[^>]*>/, ""));
      const links = "xl/worksheets/_rels/sheet1.xml.rels";
      await move(links, links, (text) => text
        .replace("../comments1.xml", "/xl/comments/comment1.xml")
        .replace("../drawings/vmlDrawing1.vml", "/xl/drawings/commentsDrawing1.vml"));
      const read = await new Workbook().xlsx.load(await file.generateAsync({ type: "nodebuffer" }));
      const again = await new Workbook().xlsx.load(await read.xlsx.writeBuffer());
      const partsIn = ({ worksheets: [sheet] }) => [sheet.getCell("B2").note, ...Object.keys(sheet.tables)];
      console.log(JSON.stringify([read, again].map(partsIn)));
    })();
  `;
  // The first line is what was read from the rewritten file, the second the same after saving and
  // loading once more.
  expect(printedBy(script)).toEqual([
    ["Ask Gordon", "Tyres"],
    ["Ask Gordon", "Tyres"],
  ]);
});

test("a workbook that a script saves again keeps its links to others while it reads them, and how it prints", () => {
  // The number in "[2]Rates!B2" counts places in the workbook's list of references, where "b"
  // comes first and "a" second. The relationships name them the other way round, so a writer that
  // followed those would make the formula point to the wrong workbook. The theme is removed so
  // that a relationship left pointing to it would count as lacking.
  const script = `
    const { Workbook } = require("exceljs");
    const JSZip = require("jszip");
    const again = async (content, change = () => {}) => {
      const workbook = await new Workbook().xlsx.load(content);
      change(workbook.getWorksheet("Stock"));
      return workbook.xlsx.writeBuffer();
    };
    (async () => {
      const made = new Workbook();
      const stock = made.addWorksheet("Stock", { pageSetup: { fitToPage: true, fitToHeight: 0 } });
      stock.getCell("A1").value = { formula: "[2]Rates!B2", result: 7 };
      const file = await JSZip.loadAsync(await made.xlsx.writeBuffer());
      const edit = async (name, from, to) => file.file(name, (await file.file(name).async("string")).replace(from, to));
      // As LibreOffice and openpyxl write them.
      await edit("xl/worksheets/sheet1.xml", 'fitToPage="1"', 'fitToPage="true"');
      await edit("xl/workbook.xml", "</sheets>",
        '</sheets><externalReferences><externalReference r:id="b"/><externalReference r:id="a"/></externalReferences>');
      const link = (id, target) => '<Relationship Target="' + target + '" Type="externalLink" Id="' + id + '"/>';
      await edit("xl/_rels/workbook.xml.rels", "</Relationships>",
        link("a", "/xl/externalLinks/externalLink1.xml") + link("b", "externalLinks/externalLink2.xml") + "</Relationships>");
      for (const number of [1, 2]) {
        file.file("xl/externalLinks/externalLink" + number + ".xml", "<externalLink/>");
        file.file("xl/externalLinks/_rels/externalLink" + number + ".xml.rels", "<Relationships/>");
      }
      file.remove("xl/theme/theme1.xml");
      const saved = await again(await again(await file.generateAsync({ type: "nodebuffer" })));
      const unread = await again(saved, (sheet) => (sheet.getCell("A1").value = 7));
      const seen = [];
      for (const content of [saved, unread]) {
        const zip = await JSZip.loadAsync(content);
        const textOf = (name) => zip.file(name).async("string");
        const book = await textOf("xl/workbook.xml");
        const relations = await textOf("xl/_rels/workbook.xml.rels");
        const targets = [...book.matchAll(/<externalReference r:id="([^"]*)/g)].map(([, id]) =>
          new RegExp('Id="' + id + '"[^>]*Target="([^"]*)').exec(relations)[1]);
        const lacking = [...relations.matchAll(/Target="([^"]*)/g)].filter(([, target]) => !zip.file("xl/" + target));
        seen.push([targets, zip.file(/externalLinks.*rels$/).length, lacking.length]);
      }
      const { pageSetup } = (await new Workbook().xlsx.load(saved)).getWorksheet("Stock");
      console.log(JSON.stringify([...seen, pageSetup.fitToPage, pageSetup.fitToHeight]));
    })();
  `;
  // In the order of the reference list, "b" before "a", and both relative, although one was given
  // as an absolute path.
  const targets = ["externalLinks/externalLink2.xml", "externalLinks/externalLink1.xml"];
  // After two rounds both links are there with their own relationship parts, and no target is
  // lacking. Once the formula gives way to a plain 7, the links go without a trace. A height of 0
  // leaves the number of pages open, so it must not be dropped as if it were unset.
  expect(printedBy(script)).toEqual([[targets, 2, 0], [[], 0, 0], true, 0]);
});
