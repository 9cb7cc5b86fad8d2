/*
 * Runs the clinical commands whole, but in memory: input goes in as a record, and the JSON they
 * print is compared. Each test opens its own ward, a working folder and a folder of user data, so
 * that cases and key persist between the runs of one test and not beyond it. Where a scan has to
 * be read, a service on this machine answers as the model. Most expectations look at the output,
 * some at the files left on disk.
 */
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { PDFDocument } from "pdf-lib";
import { expect, onTestFinished, test, vi } from "vitest";
import { type Command, type Environment, valuesAt } from "../base/index.ts";
import {
  lacksPrograms,
  PNG,
  RawAnswer,
  runCommand,
  scratchFolder,
  startService,
} from "../base/testing/index.ts";
import { adviseCommand } from "./advice/advise-command.ts";
import { extractCase } from "./extraction/extract-case.ts";
import { queryKb } from "./knowledge/query-kb.ts";

/**
 * The platelet value of 15 is there to raise a critical red flag, and the case number to show that
 * it doesn't reach the stored file.
 */
const LUPUS = {
  caseId: "778899",
  demographics: { sex: "女", age: 40 },
  problems: [{ name: "系统性红斑狼疮", icd: "M32.1" }],
  labs: [{ name: "血小板", value: 15, unit: "10^9/L" }],
};

/**
 * The shape of a chat completion, as far as the tests need it.
 */
const saying = (content: string) => ({ choices: [{ message: { content } }] });

/**
 * The runs of one ward share `userData`, and with it the pseudonym key. With a new key for each
 * run, a patient could not be recognised again.
 */
function openWard() {
  const [cwd, userData] = [scratchFolder(), scratchFolder()];
  writeFileSync(path.join(cwd, "page.png"), PNG);
  const run = async (command: Command, input: unknown, env: Environment = {}) => {
    const { status, stdout, stderr } = await runCommand(command, {
      input,
      cwd,
      env: { TOVIX_USER_DATA_DIR: userData, ...env },
    });
    // A failed command writes its JSON to standard error, a successful one to standard output.
    // Parsing also proves that nothing else was written there.
    return { status, ...JSON.parse(status ? stderr : stdout) };
  };
  // `store` hands over a finished record, so it needs no model.
  return { cwd, userData, run, store: (preExtracted: object) => run(extractCase, { preExtracted }) };
}

/**
 * `PATH` is passed on because a command sees only the environment given to it, and has to find the
 * program that renders a PDF.
 */
async function startVisionModel(answer: unknown) {
  const { base, requests } = await startService({ "POST /chat/completions": answer });
  const env = {
    ANTHROPIC_BASE_URL: base,
    ANTHROPIC_AUTH_TOKEN: "key",
    ANTHROPIC_MODEL: "sees",
    PATH: process.env.PATH,
  };
  return {
    env,
    requests,
    // Looks only at the first request, so a test that counts pages must send them in that one.
    pagesSent: () => valuesAt(requests[0]?.body, "messages.*.content.*.image_url").filter(Boolean).length,
  };
}

test("a scan becomes a stored case without its names, and pages that were not read are told", async () => {
  const { run } = openWard();
  const raw = { ...LUPUS, name: "张三", narrative: { chiefComplaint: "张三发热" } };
  // The record comes inside prose and a code fence, as models often answer, and has to be found
  // there.
  const model = await startVisionModel(saying(`好的：\n\`\`\`json\n${JSON.stringify(raw)}\n\`\`\``));
  // Of 25 pages 20 are sent, and the other 5 are reported as not read.
  const result = await run(extractCase, { imagePaths: Array(25).fill("page.png") }, model.env);
  // Status 0 with `ok: false`: the name at the top level is a fault of the record, not a failure
  // of the command, and the case is stored nonetheless.
  expect(result).toMatchObject({ status: 0, ok: false, needsReview: true, pagesNotRead: 5 });
  expect(result.validation.errors).toEqual(["case must not carry top-level PHI field: name"]);
  expect(model.pagesSent()).toBe(20);
  expect(readFileSync(result.file, "utf8")).toContain("[姓名]发热");
  expect(readFileSync(result.file, "utf8")).not.toMatch(/张三|"778899/);
});

test.skipIf(lacksPrograms("pdftoppm"))(
  "no picture of a PDF stays on disk (needs poppler-utils)",
  async () => {
    const { cwd, run } = openWard();
    const temporary = scratchFolder();
    // The renderer's pictures are expected under this folder, so that looking into it at the end
    // shows what was left.
    vi.stubEnv("TMPDIR", temporary);
    onTestFinished(() => void vi.unstubAllEnvs());
    const pdf = await PDFDocument.create();
    for (const side of [20, 30]) pdf.addPage([side, side]);
    // The leading hyphen matters: a program could take such a name for an option.
    writeFileSync(path.join(cwd, "-scan.pdf"), await pdf.save());
    // The model fails on purpose, because the pictures have to go on this path too.
    const model = await startVisionModel(new RawAnswer(500));
    expect(await run(extractCase, { pdfPath: "-scan.pdf" }, model.env)).toMatchObject({
      code: "VISION_FAILED",
    });
    // A PNG given as a PDF fails at rendering, before the model is asked. That is why one request
    // is expected in all, with the two pages of the first run.
    expect(await run(extractCase, { pdfPath: "page.png" }, model.env)).toMatchObject({ status: 4 });
    expect([model.requests.length, model.pagesSent(), readdirSync(temporary)]).toEqual([1, 2, []]);
  },
);

const SCAN = { imagePaths: ["page.png"] };

// A row without an answer runs with no model configured. The input `{}` stands here twice: without
// a model it ends as MODEL_UNAVAILABLE, with one as BAD_INPUT, so the model is checked first. The
// row with status 307 shows that a redirect is not followed but counts as a failure.
test.each<[code: string, status: number, input: unknown, answer?: unknown, said?: RegExp]>([
  ["FATAL", 1, "{"],
  ["FATAL", 1, { preExtracted: { demographics: "张三" } }],
  ["EMPTY_EXTRACTION", 1, { preExtracted: "text" }],
  ["BAD_INPUT", 2, {}, {}],
  ["MODEL_UNAVAILABLE", 3, {}],
  ["VISION_FAILED", 5, SCAN, new RawAnswer(401, "bad key"), /^vision 401: bad key \(http.*completions\)$/],
  ["VISION_FAILED", 5, SCAN, new RawAnswer(307, "", { Location: "/elsewhere" }), /^vision 307/],
  ["EXTRACT_FAILED", 6, SCAN, saying("看不清 {}")],
])("an extraction that ends with %s writes nothing", async (code, status, input, answer, said = /./) => {
  const { cwd, run } = openWard();
  const result = await run(extractCase, input, answer ? (await startVisionModel(answer)).env : {});
  // `toEqual` allows no further fields, so a failure can't carry parts of the record along.
  expect(result).toEqual({ ok: false, code, status, message: expect.stringMatching(said) });
  expect(existsSync(path.join(cwd, "cases"))).toBe(false);
});

test("first runs agree on one private key, and a damaged key is not replaced", async () => {
  const { userData, store } = openWard();
  // The three runs start together while no key exists yet. Had each kept a key of its own, the
  // cards would differ.
  const cards = await Promise.all([1, 2, 3].map(async () => (await store(LUPUS)).card));
  expect(new Set(cards).size).toBe(1);
  const folder = path.join(userData, "clinical-keys");
  // The exact list also proves that no partial file stays behind.
  expect(readdirSync(folder)).toEqual(["clinical-case-pseudonym.key"]);
  const file = path.join(folder, "clinical-case-pseudonym.key");
  expect(statSync(file).mode & 0o777).toBe(0o600);
  writeFileSync(file, "");
  expect(await store(LUPUS)).toMatchObject({ status: 7, code: "PSEUDONYM_KEY_MISSING" });
});

test("only the same stay replaces a stored case", async () => {
  const { store } = openWard();
  const idNumber = "110101199003071234";
  // The first five rows are one patient. A known case number with another admission date is a new
  // stay (P-3); a missing date still matches by the case number (P-2), and a missing number by the
  // date, even when it is written 2024-3-1 (P). The last two rows have nothing that identifies a
  // patient, so different contents get different files.
  const stays: [identifiers: object, admittedAt: string, name: string][] = [
    [{ idNumber, caseId: "A-10001" }, "2024-03-01", "P"],
    [{ idNumber, caseId: "A-10002" }, "2024-06-01", "P-2"],
    [{ idNumber, caseId: "A-10001" }, "2024-09-01", "P-3"],
    [{ idNumber, caseId: "A-10002" }, "", "P-2"],
    [{ idNumber }, "2024-3-1", "P"],
    [{ demographics: { age: 30 } }, "2024-03-01", "case"],
    [{ demographics: { age: 60 } }, "2024-03-01", "case-2"],
  ];
  for (const [identifiers, admittedAt, name] of stays) {
    const { file } = await store({ ...identifiers, encounter: { admittedAt } });
    // Takes the twelve hexadecimal digits out of the name, since they depend on the key of this
    // run.
    expect(path.basename(file).replace(/-[0-9a-f]{12}/, "")).toBe(`${name}.case.json`);
  }
});

test("a search says why each case was found, and whether it is enough", async () => {
  const { cwd, run, store } = openWard();
  await store(LUPUS);
  await store({ caseId: "112233", demographics: { sex: "女", age: 61 }, problems: [{ name: "痛风" }] });
  // A file that is no valid JSON must not stop the search; `kbSize` stays at 2.
  writeFileSync(path.join(cwd, "cases", "torn.case.json"), "{");
  expect(await run(queryKb, { query: "痛风" })).toMatchObject({
    kbSize: 2,
    hasRelevant: false,
    hits: [{ score: 0.5 }],
  });
  // Age 50 is exactly ten years from the stored 40, the last difference that still counts as near.
  const queryCase = { ...LUPUS, demographics: { sex: "女", age: 50 } };
  expect(await run(queryKb, { query: "狼疮 m32.1", queryCase })).toMatchObject({
    hasRelevant: true,
    hits: [
      {
        score: 9,
        reasons: [
          "关键词命中×2",
          "共享诊断编码 ×1",
          "共享诊断名 ×1",
          "相同异常化验模式 ×1",
          "同性别",
          "年龄相近(±10)",
        ],
      },
      { score: 0.5, summary: expect.stringMatching(/^P-\w{12}：61岁女，问题：痛风$/) },
    ],
    stats: { cases: 2, labPoints: 1, distinctDiagnoses: 2 },
  });
  // Here the folder of cases is a file, which has to be told as a failure and not as an empty
  // library.
  expect(await run(queryKb, { dir: "page.png" })).toMatchObject({ status: 1, code: "KB_QUERY_FAILED" });
});

test("advice has the red flags first, only what has evidence, and nothing without a similar case", async () => {
  const { run, store } = openWard();
  const { file } = await store(LUPUS);
  const answer = {
    workup: [{ point: "复查血常规", evidenceRefs: ["血小板 15"], uncertainty: "单次" }],
    monitoring: [{ point: "凭空", evidenceRefs: ["", null] }],
  };
  // The only stored case is the patient's own, which doesn't count as a similar one. So the answer
  // is not used, though it is given.
  const alone = await run(adviseCommand, { caseFile: file, answer });
  expect(alone.markdown).toMatch(
    /^## 🚩.*\n- 🚩🚩 \*\*重度血小板减少.*\n## 参考建议\n信息不足.*\n\n---\n.*非诊断结论/,
  );

  // Another case number makes this another patient, for whom the stored case is a similar one.
  const patient = { ...LUPUS, caseId: "445566" };
  // First run, without an answer: it gives the prompt, and a text that already holds without a
  // model.
  const { prompt, markdown } = await run(adviseCommand, { patient });
  expect(prompt).toMatch(/【新患者】\nP-\w{12}：40岁女.*【相似既往病例】\n- P-/s);
  expect(markdown).toContain("模型未给出有充分证据支撑的建议");
  const advice = (await run(adviseCommand, { patient, answer })).markdown;
  expect(advice).toMatch(
    /^## 🚩.*## 建议完善的检查\n- 复查血常规 【证据：血小板 15】（不确定性：单次）\n\n> 注：已隐去 1 条.*相似度 8\.0/s,
  );
  expect(advice).not.toContain("凭空");

  const ask = (question: string, answer: string) => run(adviseCommand, { question, answer });
  // Nothing stored matches, so the invented answer must not show up.
  expect(await ask("痛风", "编造")).toMatchObject({
    abstained: true,
    markdown: expect.stringMatching(/^知识库中没有/),
  });
  expect((await ask("红斑狼疮", "有一例。")).markdown).toMatch(
    /^有一例。\n\n## 依据病例\(出处\)\n- P-.*非诊断结论/s,
  );
  expect((await ask("红斑狼疮", " ")).markdown).toMatch(/^\(未获得模型回答/);
});
