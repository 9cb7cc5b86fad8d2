/*
 * Checks the verdicts that assessTaskVerification gives on invented turns. Small makers build tool
 * records, evidenceOf turns a list of them into evidence, and the tables compare the resulting
 * status, reason or failure with what is expected. The order of a list is the order of the turn,
 * and it matters: a check or a run proves only what was written before it. No command runs here,
 * since exit codes and outputs are simply put into the records. Only the table about tried
 * programs needs real files, because pages and imports are followed on disk.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { expect, it } from "vitest";
import type { EvidenceSummary, ToolRecord } from "../../../shared/records/index.ts";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { evidenceOf } from "./evidence-fixture.ts";
import { assessTaskVerification, type VerificationInput } from "./verification.ts";

/**
 * Every record gets the same id, which does no harm because the assessment tells calls apart by
 * their place in the list. `more` is spread last, so a row can replace the status "done".
 */
const call = (name: string, input: object, more: Partial<ToolRecord> = {}): ToolRecord => ({
  id: "call",
  name,
  input: { ...input },
  status: "done",
  ...more,
});
/**
 * The status stays "done" even for a bad exit code, so a failure has to be found through
 * metadata.exit. The title repeats the command, and the label then leaves it out.
 */
const bash = (command: string, exit = 0) => call("bash", { command }, { title: command, metadata: { exit } });
const printing = (command: string, result: string) => ({ ...bash(command), result });

/**
 * `more` comes last, so a row can also replace the empty deliverables.
 */
function verdict(taskType: string, tools: ToolRecord[], more: Partial<VerificationInput> = {}): string {
  const evidence = evidenceOf(tools, FOLDER);
  const { status, reason } = assessTaskVerification({
    taskType,
    evidence,
    deliverables: [],
    ...more,
  });
  // NOT_REQUIRED has an empty reason, so without the trim its text would end in a space and match
  // no expected "not_required".
  return `${status} ${reason}`.trim();
}

// Only the last run of each kind of check decides. `npm test` with exit 1 followed by a good `npm
// run build` leaves the tests red, whereas a later `npx vitest run` that passes replaces them. The
// lint row exits with 0, so its failure shows only in the printed output.
it.each<[string, ToolRecord[], boolean]>([
  ["tests that pass", [bash("cd app && npm test")], true],
  ["tests that pass after a fix", [bash("npm test", 1), bash("npx vitest run")], true],
  [
    "a script of the project's that ran tests",
    [printing(". env && ci/check.sh; git status", "12 passed in 1s")],
    true,
  ],
  [
    "a failed check behind a good end",
    [printing("npm run lint; true", "[exit code 1: npm run lint]")],
    false,
  ],
  ["tests that exit with 1", [bash("npm test", 1)], false],
  ["tests that broke since", [bash("npm test"), bash("npm test", 1)], false],
  ["a good build beside failing tests", [bash("npm test", 1), bash("npm run build")], false],
  ["a refused run", [call("bash", { command: "npm test" }, { status: "failed" })], false],
  [
    "a test file that was read or written",
    ["read", "edit"].map((name) => call(name, { filePath: "tests/a.test.js" })),
    false,
  ],
  ["a test file that was printed", [bash("ls tests; cat tests/a.test.js | head")], false],
  ["a sub-agent that was asked to test", [call("task", {}, { title: "Run the tests" })], false],
  ["a word that only holds one", [bash("npm install left-pad@latest")], false],
])("a code change with %s", (_, tools, isVerified) => {
  // The edit goes first, at index 0, because a check passes for the change only if its own index
  // is higher.
  const change = call("edit", { filePath: "sum.js" });
  // The file count keeps red tests from being taken for something the user merely asked about,
  // which would give "observed". The gate passes, so the unverified rows show that a failed check
  // or an untried program is weighed before the gate.
  const ending = { fileChangeCount: 1, evidenceGateAssessment: { ok: true } };
  expect(verdict("general", [change, ...tools], ending)).toBe(
    isVerified ? "verified test_or_build_evidence" : "unverified missing_test_or_build_evidence",
  );
});

const pytest = (result: string) => ({ ...bash("pytest", 1), result });
/**
 * The test's name goes into the FAILED line, so two runs with the same count can still differ in
 * which test failed.
 */
const failed = (name: string, summary: string) =>
  pytest(`FAILED tests/test_fees.py::${name}\n${summary} in 0.42s`);

// A failure is old only if the count has not grown and each failing line was there before. With
// test_late in both runs, 1 <= 1 and the line is known, so isOld is true; with test_rounding
// before, the line is new; with 2 after 1, the count has grown. In the build row the last build
// and the last tests are both red, so the failures are not all tests and the count is null.
it.each<[string, ToolRecord, ToolRecord | null, object]>([
  ["one fails", failed("test_late", "1 failed, 15 passed"), null, { tests: 1, isOld: false }],
  [
    "it did so before",
    failed("test_late", "1 failed, 15 passed"),
    failed("test_late", "1 failed, 12 passed"),
    { tests: 1, isOld: true },
  ],
  [
    "another did so before",
    failed("test_late", "1 failed, 15 passed"),
    failed("test_rounding", "1 failed, 15 passed"),
    { tests: 1, isOld: false },
  ],
  ["more do than before", pytest("2 failed"), pytest("1 failed"), { tests: 2, isOld: false }],
  ["the number comes last", pytest("Ran 9 tests\n\nFAILED (failures=3)"), null, { tests: 3, isOld: false }],
  [
    "the sum comes last",
    pytest("Test Files  1 failed\n Tests  12 failed"),
    null,
    { tests: 12, isOld: false },
  ],
  [
    "a script of the project's says so behind a good end",
    printing("ci/check.sh; git status", "1 failed, 7 passed in 4s\n[exit code 1: ci/check.sh]"),
    printing("ci/check.sh", "8 passed in 4s"),
    { tests: 1, isOld: false },
  ],
  ["nothing is counted", pytest("ImportError"), pytest("ImportError"), { tests: null, isOld: false }],
  ["the build fails", bash("npm run build", 1), pytest("1 failed"), { tests: null, isOld: false }],
])("says what the tests say after a change where %s", (_, run, runBefore, failure) => {
  // This edit divides old from new: only runs ahead of the first code change count as before.
  // Without runBefore that part is empty, and nothing can be old.
  const change = call("edit", { filePath: "fees.py" });
  // Without a changed file, red tests would end as "observed", which carries no failure to
  // compare.
  const { failure: found } = assessTaskVerification({
    ...{ taskType: "general", deliverables: [], fileChangeCount: 1 },
    evidence: evidenceOf([...(runBefore ? [runBefore] : []), change, run], FOLDER),
  });
  expect(found).toEqual(failure);
});

// A failed call counts as undone by the last thing it attempted. `git commit && git push` with
// exit 128 still lacks its push after another commit, but a later push that succeeds makes up for
// the first. Searching and reading attempt nothing in this sense, so their failures leave the
// verdict alone.
it.each<[string, ToolRecord[], string]>([
  [
    "a push that the user refused",
    [
      bash("npm test"),
      call("bash", { command: "git push" }, { status: "failed", metadata: { refused: true } }),
    ],
    "observed",
  ],
  [
    "a push that failed behind a commit",
    [bash("git commit -m x && git push", 128), bash("git commit -m y")],
    "observed",
  ],
  [
    "a push that worked the second time",
    [bash("git push", 1), bash("git push --set-upstream a b")],
    "verified",
  ],
  [
    "tests that passed before a server was found down",
    [call("edit", { filePath: "a.ts" }), bash("npm test; curl localhost:4400", 7)],
    "observed",
  ],
  ["tests that were mended", [bash("npm test", 1), bash("npx vitest run")], "verified"],
  [
    "a script with a method of that name",
    [bash('node -e "a.filter((f) => /x/.test(f))"', 1), bash("node b.js")],
    "verified",
  ],
  ["a script in its second form", [bash("python a.py", 1), bash("python3 b.py")], "verified"],
  ["red tests that the user asked about", [bash("python3 -m unittest", 1)], "observed"],
  ["a search without a match", [bash("ls | grep x", 1), call("read", {}, { status: "failed" })], "verified"],
  ["a file that was not written", [call("write", { filePath: "a.md" }, { status: "failed" })], "observed"],
])("a turn with %s", (_, tools, ends) => {
  // The gate passes and no files are counted, so a row would be verified were it not for red
  // checks or an undone step.
  const { status } = assessTaskVerification({
    taskType: "external_fact",
    evidence: evidenceOf(tools, FOLDER),
    evidenceGateAssessment: { ok: true },
    deliverables: [],
  });
  expect(status).toBe(ends);
});

// A refusal of everything is looked at before the gate, so even a gate that failed gives
// "not_required". One unsupported claim in the answer cancels that, and the gate's failure then
// decides.
it("a task of which the user has refused all that was tried has nothing to prove", () => {
  const push = call("bash", { command: "git push" }, { status: "failed", metadata: { refused: true } });
  const gate = { ok: false, reason: "missing_required_evidence" };
  expect(verdict("code_change", [push], { evidenceGateAssessment: gate })).toBe("not_required");
  const claims = { ...gate, unsupportedClaims: ["It is online"] };
  expect(verdict("code_change", [push], { evidenceGateAssessment: claims })).toContain("unverified");
});

/**
 * The script is written under a full path but run by its bare, quoted name with a space in it, so
 * the two must be matched across both differences.
 */
const SCRIPT = call("write", { filePath: "/desk/add july.py" });
const TRIED = bash('python3 "add july.py" costs.xlsx');

// "A check" stands for the unverified verdict and "no check" for the observed one. The folder part
// of the long command has 420 characters, over the 320 that a label may have, so the run must be
// found in the whole command. The helper sort.cjs ran only in a call that failed; it owes nothing
// because it lies in the work folder.
it.each<[string, string, ToolRecord[]]>([
  ["no check", "a script that made the document", [SCRIPT, TRIED]],
  [
    "no check",
    "a script that ran behind a long call",
    [SCRIPT, bash(`node ${"/folder".repeat(60)} && ${TRIED.title}`)],
  ],
  ["a check", "a script that was changed since it ran", [SCRIPT, TRIED, SCRIPT]],
  ["a check", "a script that nobody ran", [SCRIPT, bash("ls")]],
  [
    "a check",
    "a patch",
    [call("apply_patch", { patchText: "*** Update File: b.md\n*** Update File: a.ts\n" })],
  ],
  ["a check", "a program for the browser", [call("write", { filePath: "browser/a.ts" })]],
  [
    "no check",
    "a helper beside a step that failed",
    [
      call("write", { filePath: "/a/.tovix-work/sort.cjs" }),
      bash("node .tovix-work/sort.cjs && node fill.cjs", 1),
      bash("node fill.cjs"),
    ],
  ],
  [
    "no check",
    "texts, tables and styles",
    ["a.md", "b.csv", "c.css"].map((filePath) => call("write", { filePath })),
  ],
])("whatever the request was taken for, a turn owes %s for %s", (owed, _, tools) => {
  // No gate is given, so the programs alone decide, and the outcome must be the same for each of
  // these types.
  for (const taskType of ["code_change", "ui_change", "document_work", "general"])
    expect(verdict(taskType, tools, { fileChangeCount: 1 })).toBe(
      owed === "a check" ? "unverified missing_test_or_build_evidence" : "observed evidence_present",
    );
});

/**
 * The test bodies above use this too, which works because they run after the module has loaded.
 * The table below calls `write` and `openFile` while it is being built, so these must stay ahead
 * of it.
 */
const FOLDER = folderForFile();
const filePath = (name: string) => path.join(FOLDER, name);
const write = (name: string) => call("write", { filePath: filePath(name) });
/**
 * The names are relative, so they become the same paths as in `write` only when resolved against
 * FOLDER.
 */
const PATCH = call("apply_patch", { patchText: "*** Add File: fees.py\n*** Add File: main.py\n" });
const open = (url: string) => call("playwright_browser_navigate", { url }, { title: "" });
const SHOWN = call(
  "playwright_browser_snapshot",
  {},
  { result: "### Page\n- Page URL: http://localhost:5000/\n" },
);
/**
 * Names no address itself, so the page must be carried over from the earlier snapshot.
 */
const RELOAD = call("playwright_browser_evaluate", { function: "() => location.reload()" });
/**
 * The URL encodes the space as %20, so it must be decoded before it matches the file's name.
 */
const openFile = (name: string) => open(pathToFileURL(filePath(name)).href);

// A run reaches a program directly, through an import, through a page that loads it or through a
// local server. It must succeed and come after the last write, which is why writing "my site.js"
// again makes it untried. An encoded slash, as in a%2Fmain.py, cannot be turned into a file path
// by Node.
it.each<[boolean, string, ToolRecord[]]>([
  [true, "the page that loads it was opened", [write("my site.js"), openFile("my page.html")]],
  [true, "a server's page was opened", [write("app.ts"), open("localhost:8000")]],
  [true, "a command asked its server", [write("app.ts"), bash("curl -s http://127.0.0.1:5000/api")]],
  [true, "the same without a scheme", [write("app.ts"), bash("curl -s 127.0.0.1:5000")]],
  [true, "another program asked it", [write("app.ts"), bash("npx autocannon 'localhost:5000/api?open'")]],
  [
    true,
    "code in a command asked it",
    [write("app.ts"), bash("node -e \"fetch('http://localhost:4731/api')\"")],
  ],
  [
    true,
    "the same with its port put in",
    [write("app.ts"), bash("python3 -c \"get(f'http://localhost:{p}/')\"")],
  ],
  [true, "the server's page was loaded anew", [SHOWN, write("app.ts"), RELOAD]],
  [false, "it was only looked at as it stood", [SHOWN, write("app.ts"), SHOWN]],
  [true, "a program that imports it ran", [write("fees.py"), write("main.py"), bash("python3 main.py")]],
  [true, "the same where a patch names both as seen from the workspace", [PATCH, bash("python3 main.py")]],
  [true, "code in a command imported it", [write("fees.py"), bash("python3 -c 'import fees; fees.sum()'")]],
  [true, "a job ran it", [write("main.py"), call("job_start", { command: "python3", args: ["main.py"] })]],
  [false, "it was changed after that", [write("my site.js"), openFile("my page.html"), write("my site.js")]],
  [false, "another page was opened", [write("my site.js"), openFile("other.html")]],
  [false, "an address that names no file was opened", [write("main.py"), open("file:///a%2Fmain.py")]],
  [false, "a page of the web was opened", [write("main.py"), open("https://example.com/main.py")]],
  [false, "the page did not open", [write("app.ts"), { ...open("http://localhost:1"), status: "failed" }]],
  [false, "a server was only started", [write("app.ts"), bash("php -S localhost:8000")]],
  [false, "it was printed before another ran", [write("fees.py"), bash("cat fees.py; node other.js")]],
])("counts a program as tried: %s, when %s", (isTried, _, tools) => {
  // The files must exist before the evidence is built. The src is encoded while the program's name
  // has a plain space, and the bare % in "100%" would make decodeURIComponent throw if it were
  // given the whole page.
  writeFileSync(filePath("my page.html"), '<p style="width: 100%">Hi<script src="my%20site.js"></script>');
  // Mentions the site in its text but loads no script, so opening it tries nothing.
  writeFileSync(filePath("other.html"), "<p>This is my site</p>");
  writeFileSync(filePath("main.py"), "from fees import sum");
  expect(verdict("general", tools, { fileChangeCount: 1 })).toBe(
    isTried ? "observed evidence_present" : "unverified missing_test_or_build_evidence",
  );
});

/**
 * hasVerificationEvidence stays undefined rather than false, so the summary adds no failed check
 * of its own.
 */
const source = (status: string) => ({
  evidenceSummary: {
    counts: {},
    hasSourceContentEvidence: true,
    sourceContentCoverage: { status },
  } as EvidenceSummary,
});

// Extraction is judged by how much of the source was read, but a failed gate comes first: even
// complete coverage ends as "evidence_gate_failed", the reason used when the gate gives none. An
// artifact turns a missing delivery into an observed one.
it.each<[string, ToolRecord[], Partial<VerificationInput>, string]>([
  ["general", [], {}, "not_required"],
  ["general", [bash("npm test", 1)], { fileChangeCount: 1 }, "unverified missing_test_or_build_evidence"],
  ["general", [], { deliverables: ["A report"] }, "unverified missing_delivery_evidence"],
  ["general", [], { deliverables: ["A report"], artifactCount: 1 }, "observed evidence_present"],
  ["external_fact", [], { evidenceGateAssessment: { ok: true } }, "verified evidence_gate_passed"],
  ["content_extraction", [], {}, "unverified missing_source_content_evidence"],
  ["content_extraction", [], source("partial"), "observed partial_source_content"],
  ["content_extraction", [], source("complete"), "verified source_content_extracted"],
  [
    "content_extraction",
    [],
    { ...source("complete"), evidenceGateAssessment: { ok: false } },
    "unverified evidence_gate_failed",
  ],
])("a task of type %s, case %#", (taskType, tools, more, expected) => {
  expect(verdict(taskType, tools, more)).toBe(expected);
});
