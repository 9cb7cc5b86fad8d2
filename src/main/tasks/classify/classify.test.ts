/*
 * Checks the classifier from request text to result with the built-in registry: task types, the
 * content and program intents, prohibitions, technical terms, remote registry blocks and the fixed
 * identity answer. Most cases are table rows of a text, an optional file name and the expected
 * outcome. Chinese, Arabic and English requests stand side by side, because each language brings
 * its own word boundaries and negations.
 */
import { expect, test } from "vitest";
import { inferContentTaskIntent } from "./content-intent.ts";
import {
  classifyTask,
  createRegistryLoader,
  extractExplicitUserTerms,
  extractNegativeConstraints,
  localIdentityAssistantResponse,
} from "./index.ts";
import { inferProgramTaskIntent } from "./program-intent.ts";
import { mergeTaskIntelligenceRegistry } from "./registry.ts";

/**
 * An empty name counts as no file, so a row can pass "" where it has no attachment.
 */
const request = (text: string, name?: string) => ({ text, files: name ? [{ name }] : [] });
const BUILT_IN = mergeTaskIntelligenceRegistry();

// Everyday sentences that contain words of software work stand beside real tasks, so that a
// widened word list shows up here as a false match.
test.each<[text: string, taskType: string, file?: string]>([
  ["Give me an excellent joke", "general"],
  ["What is the distance between Paris and Rome?", "general"],
  ["What is the capital of France?", "general"],
  ["原因", "general"],
  ["Write a thank-you note to our client", "general"],
  ["Fix my sleep schedule", "general"],
  ["I need permission for an event, which tools do I need?", "general"],
  ["写一个超市服务员的故事", "general"],
  ["如何让孩子更聪明？", "general"],
  ["اشرح قواعد لعبة الشطرنج", "general"],
  ["继续这个任务", "general"],
  ["后台登录失败", "server_change"],
  ["It failed with a timeout", "bug_investigation"],
  ["Fixing the tests", "code_change"],
  ["look", "code_change", "main.PY"],
  ["How does PaymentService behave?", "code_change"],
  ["Deploy the API", "release_deploy"],
  ["", "content_extraction", "scan.png"],
  ["把这份合同转成PDF", "document_work"],
  ["帮我生成一张海报", "media_generation"],
  ["谁是现任美国总统？", "external_fact"],
  ["Can you fix the current script?", "code_change"],
  ["Put the totals into a new Excel file", "document_work", "sales.xlsx"],
])("%j is %s", (text, taskType, file = "") => {
  // Activity is tied to the type: a row expects an active task exactly when its type is not
  // general.
  expect(classifyTask(request(text, file), BUILT_IN)).toMatchObject({
    taskType,
    active: taskType !== "general",
  });
});

// A row lists only the fields it cares about, but a list within it must match in full and in
// order. "生成一张图" is inactive since it names no known kind, yet as a command it still expects an
// artifact.
test.each<[string, string, object]>([
  [
    "这张图片里写了什么",
    "a.png",
    {
      operation: "understand",
      routeTaskType: "content_extraction",
      confidence: "high",
      reasonCodes: [
        "attachment_type",
        "referenced_source_type",
        "attachment_default_understanding",
        "source_anchored",
      ],
    },
  ],
  ["帮我生成一张海报", "", { targetKinds: ["image"], outputMode: "artifact", confidence: "medium" }],
  ["截图里的报错是什么原因", "a.png", { active: false, outputMode: "open" }],
  ["把这份合同转成PDF", "", { operation: "convert", sourceKinds: ["pdf", "document"], targetKinds: ["pdf"] }],
  ["生成一张图", "", { active: false, outputMode: "artifact" }],
  ["add a prefix", "", { operation: "unknown" }],
])("the content intent of %j with %j", (text, file, intent) => {
  expect(inferContentTaskIntent(request(text, file))).toMatchObject(intent);
});

test.each<[string, string, object]>([
  [
    "做一个生产级的小程序，要有测试",
    "",
    { operation: "implement", qualitySignals: ["production", "tested"] },
  ],
  ["这段代码是什么意思", "", { active: true, sourceKinds: ["workspace"], outputMode: "answer" }],
  ["解释一下", "a.py", { active: true, confidence: "medium", sourceKinds: ["workspace", "code_attachment"] }],
  ["写一首诗", "", { active: false }],
  ["Add a prefix to the function", "", { active: true, operation: "implement" }],
])("the programming intent of %j with %j", (text, file, intent) => {
  expect(inferProgramTaskIntent(request(text, file))).toMatchObject(intent);
});

// Rows keep the whole sentence, as a comma does not end one. "别" counts only at the start of a
// clause and not in "别人", "分别" or "别的" before a space.
test.each([
  ["不要删除文件，只读", ["不要删除文件，只读"]],
  [
    "Fix the code (not the tests), and run the tests again. Thanks",
    ["Fix the code (not the tests), and run the tests again"],
  ],
  ["你别改标题", ["你别改标题"]],
  ["别人的文件，请分别看。别的 文件", []],
  ["别的东西不要改", ["别的东西不要改"]],
  ["请别动配置。Don’t touch my notes", ["请别动配置", "Don’t touch my notes"]],
  ["不要创建定时任务", ["explicit scheduled-task negation in user request", "不要创建定时任务"]],
  ["No reminders, please", ["explicit scheduled-task negation in user request"]],
  ["لا تجدول هذا", ["explicit scheduled-task negation in user request"]],
])("%j forbids %j", (text, forbidden) => {
  // The scheduling rule comes first. "No reminders, please" yields that rule alone, because a bare
  // "no" is not among the general negations, while "不要创建定时任务" yields both.
  expect(extractNegativeConstraints(text).map(({ evidence }) => evidence)).toEqual(forbidden);
});

test("explicit terms are the technical words, each once", () => {
  // "imsdk" is the same term as "IMSDK" apart from case, so it is dropped and the first spelling
  // stays.
  expect(extractExplicitUserTerms("fix the test file in IMSDK, go to im, imsdk and v2")).toEqual([
    "IMSDK",
    "im",
    "v2",
  ]);
});

test("a remote block adds terms from the next classification on, and a refused or broken one nothing", () => {
  let block: unknown;
  // The loader is given a function and not the block, so each assignment to the variable below
  // reaches the next load.
  const load = createRegistryLoader(() => block);
  const classify = (text: string) => classifyTask(request(text), load());
  // The open parenthesis shows that terms are matched literally and not as patterns. The null, the
  // empty term and the text in place of a list must be ignored without spoiling the rest.
  const categories = { external_fact: { terms: ["tide (table", null, ""] }, bugfix: { terms: "no list" } };
  expect(classify("tide (tables").active).toBe(false);
  block = { version: 7, categories, priority: [" "] };
  expect(load().remoteVersion).toBe("7");
  expect(classify("tide (tables")).toMatchObject({
    kind: "external_fact",
    externalFactIntent: { reasonCodes: ["registry_external_fact"], requiresSourceLinks: true },
  });
  // The malformed bugfix entry has not displaced the built-in terms.
  expect(classify("The app has a bug").categories).toEqual(["bugfix"]);
  // The loop assigns to the outer variable itself, so the loader sees one refused block after
  // another and must return the built-in registry each time.
  for (block of [
    { categories, schemaVersion: 2 },
    { categories, enabled: false },
    [],
    { checklists: 1, categories: 2 },
  ])
    expect(load()).toEqual(BUILT_IN);
});

test("only a message that is nothing but a question of identity gets the fixed answer", () => {
  const asking = [
    "请问，你到底是谁？",
    "你叫啥名字?",
    "介绍一下你自己",
    "你的底层模型是什么？",
    "你用的什么模型",
    "你是不是 GPT-4？",
    "你是kimi k2吗",
    "TOVIX是谁",
  ];
  // Near misses: a space that the first pattern does not allow, a further request after the
  // question, an "o" left over after the model number, and an empty message.
  const others = ["Tovix 是谁", "你是谁，帮我写个脚本", "你是 GPT-4o 吗", ""];
  expect([...asking, ...others].filter(localIdentityAssistantResponse)).toEqual(asking);
});
