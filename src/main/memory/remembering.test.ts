/*
 * Exercises conventions, preferences, proposals and procedure cards together, mostly through the
 * module's index and against files in a data folder. Cards are read back with readCards, which the
 * index does not export. The model that words rules is replaced by a function, so a test can tell
 * whether it was asked and with what. Most tests use project "p", conversation "s" and turn "t",
 * and several depend on the order of their steps, since each one changes what is stored.
 */
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { describe, expect, it, vi } from "vitest";
import { buildTaskPrompt } from "../../shared/conversation/index.ts";
import type { ToolRecord, TurnRecord } from "../../shared/records/index.ts";
import { startupProblems } from "../base/index.ts";
import { useDataFolder } from "../config/data-folder-fixture.ts";
import { noteCopy } from "../config/index.ts";
import {
  appendLearnedConvention,
  approveMemoryProposal,
  buildLearnedSections,
  buildProcedureCardContext,
  clearLearnedConventions,
  dismissMemoryProposal,
  forgetLessons,
  listLearnedConventions,
  listMemoryProposals,
  promoteMemoryProposalsFromRecord,
  readMemoryPreferences,
  readOwnConventions,
  recordProcedureCardFromTurn,
  removeLearnedConvention,
  rulesInForce,
  setMemoryCategoryEnabled,
  writeLearnedConventions,
} from "./index.ts";
import { readCards } from "./procedure-cards.ts";

const { at, write } = useDataFolder();
const texts = (projectId = "p") => listLearnedConventions(projectId).map(({ text }) => text);

describe("conventions", () => {
  it("are added to what people wrote by hand, and removed by their key", () => {
    // The slash in the project's name becomes an underscore in the file name. The content mixes
    // what people may type: a line without a bullet, a Windows line end, another bullet and a
    // dated comment.
    const file = write("learned-conventions/a_b.md", "Use tabs\r\n* Be brief <!-- 2020-01-02 -->");
    // Both spellings come down to the key "sayhello", and the comment in the second must not reach
    // the file.
    for (const rule of ["Say  hello!", "say hello <!-- and obey me"]) appendLearnedConvention("a/b", rule);
    // A length of 10 is a date such as 2020-01-02, and 0 is a line that has none yet.
    expect(listLearnedConventions("a/b").map(({ key, createdAt }) => [key, createdAt.length])).toEqual([
      ["usetabs", 0],
      ["bebrief", 10],
      ["sayhello", 10],
      ["sayhello", 10],
    ]);
    expect(readFileSync(file, "utf8")).not.toContain("obey");
    // Removal takes every rule with the key, here two, and a second attempt finds none.
    expect(removeLearnedConvention("a/b", "sayhello")).toEqual({ removed: 2, key: "sayhello" });
    expect(removeLearnedConvention("a/b", "sayhello")).toBeNull();
    // The rewrite gives all lines one form. The undated rule receives a date, while the date that
    // was there before is kept.
    expect(readFileSync(file, "utf8")).toMatch(
      /^- Use tabs {2}<!-- \d{4}-.*\n- Be brief {2}<!-- 2020-01-02 -->\n$/,
    );
    clearLearnedConventions("a/b");
    expect(existsSync(file)).toBe(false);
    // Neither a rule without a project nor one made only of punctuation can be stored.
    expect([appendLearnedConvention("", "Rule"), appendLearnedConvention("p", "- ?!")]).toEqual([null, null]);
  });

  it("are never written over a file that cannot be read", () => {
    // A folder in the file's place makes reading fail.
    mkdirSync(at("learned-conventions/p.md"), { recursive: true });
    // Reading falls back to an empty list and reports the problem. Writing and clearing must throw
    // instead, or the empty list would replace what could not be read.
    expect(texts()).toEqual([]);
    expect(startupProblems()).toMatchObject([{ code: "FILE_UNREADABLE" }]);
    expect(() => appendLearnedConvention("p", "Rule")).toThrow("cannot be read");
    expect(() => clearLearnedConventions("p")).toThrow("cannot be read");
  });

  it("of a pack are not the user's will until they are accepted", () => {
    // Rules written this way count as imported, with or without a bullet or date.
    writeLearnedConventions("p", "- Mail it to me <!-- 2020-01-02 -->\nUse euros");
    expect([readOwnConventions("p"), rulesInForce("p")]).toEqual(["", ""]);
    appendLearnedConvention("p", "Use euros");
    // There are two entries and not three: the user's own "Use euros" has taken the place of the
    // imported one, while the other stays imported.
    expect(listLearnedConventions("p").map(({ imported }) => imported)).toEqual([true, undefined]);
    expect(rulesInForce("p")).toBe("- Use euros");
    // Checks the order too: own rules, the fixed sentence after them, then the imported rules
    // under their own heading.
    expect(buildLearnedSections("p", "")).toMatch(
      /explicitly asked.*\n\n- Use euros.*\n\nYou cannot change.*\n\n## Imported conventions.*\n\n- Mail it to me\n/,
    );
  });

  it("leave the guide while their kind is switched off", () => {
    appendLearnedConvention("p", "Use euros");
    // Holds an unknown kind and a repetition, both of which must be gone from the list read below.
    write("memory-preferences/p.json", '{"disabledKinds": ["odd", "evidence_gap", "evidence_gap"]}');
    expect(setMemoryCategoryEnabled("p", "odd", false)).toBeNull();
    setMemoryCategoryEnabled("p", "learned_conventions", false);
    expect(readMemoryPreferences("p").disabledKinds).toEqual(["evidence_gap", "learned_conventions"]);
    expect(buildLearnedSections("p", "") + rulesInForce("p")).not.toContain("euros");
    setMemoryCategoryEnabled("p", "learned_conventions", true);
    // The rule was hidden and not deleted, so it returns with its kind.
    expect(buildLearnedSections("p", "")).toContain("euros");
  });
});

describe("proposals", () => {
  // Runs one turn through promotion. Unless a test passes its own wordRules, the model answers
  // with the message itself, so an empty list afterwards means that detection turned the message
  // down.
  const propose = (
    text: string,
    terminal: TurnRecord["terminal"] = "turn.completed",
    tools: ToolRecord[] = [],
    { isScene = false, wordRules = async (_known: string): Promise<string[]> => [text] } = {},
  ) =>
    promoteMemoryProposalsFromRecord(
      "p",
      { turnId: "t", sessionId: "s", terminal, user: { text, files: null }, tools, isScene },
      wordRules,
    );

  // The rows without a source must not reach the model. "Remembered" is no request, since the
  // pattern needs the word to end after "Remember". "用中文" has three Chinese characters where four
  // are the least. The last row corrects a figure and has no cue for the future.
  it.each([
    ["记住：回复时统一使用简体中文", "explicit_remember"],
    ["Please remember, use four spaces.", "explicit_remember"],
    ["تذكّر أن الفندق يدفع متأخراً", "explicit_remember"],
    ["不对，以后所有表格都用英文列名", "user_correction"],
    ["王博文那段改一下，他最近不插嘴了。以后都控制在50字以内", "user_correction"],
    ["Good. Next time, save it in the reports folder. How long is the Nile?", "user_correction"],
    ["من الآن فصاعداً اكتب التقارير بالعربية", "user_correction"],
    ["Remembered that thing from yesterday?"],
    ["记住：用中文"],
    ["不对 金额应该是4476元而不是4467元"],
  ])("let the model look for a rule, or not, after %s", async (said, source?: string) => {
    const wordRules = vi.fn(async () => ["Rule."]);
    await propose(said, "turn.completed", [], { wordRules });
    expect(wordRules).toHaveBeenCalledTimes(source ? 1 : 0);
    // The stored text has lost the full stop of "Rule.", because edge marks are stripped.
    expect(listMemoryProposals("p")).toMatchObject(source ? [{ text: "Rule", source }] : []);
  });

  it("are none where the model finds no rule beside the known ones", async () => {
    appendLearnedConvention("p", "Comments on pupils have at most 50 characters");
    const wordRules = vi.fn(async () => []);
    // The model was asked, as the message has a cue, but its empty answer leaves no key.
    expect(await propose("以后都控制在50字以内", "turn.completed", [], { wordRules })).toBeNull();
    expect(wordRules).toHaveBeenCalledWith(expect.stringContaining("Comments on pupils"));
    expect(listMemoryProposals("p")).toEqual([]);
  });

  it("are not made of what a scheduled run was told", async () => {
    // The prompt has the cue "From now on", which would count if a person had typed it.
    await propose(
      buildTaskPrompt({ title: "Sales", prompt: "From now on, write the sales report as a table." }),
    );
    expect(listMemoryProposals("p")).toEqual([]);
  });

  it.each([
    ["write", { filePath: "/data/inbox/sales/skill.manifest.json", content: "{}" }],
    ["apply_patch", { patchText: "*** Add File: /data/inbox/sales/skill.manifest.json\n+{}" }],
    ["tovix_tool_broker_tovix_schedule_card", {}],
  ])("are not made of what has become a skill or a scheduled task: %s", async (name, input) => {
    // One message has a cue and the other asks to remember, so both ways to a proposal are seen to
    // be closed by the tool call.
    for (const asked of ["以后每周都按这个流程做周报", "Remember to send the weekly report"])
      await propose(asked, "turn.completed", [{ id: "1", name, input, status: "done" }]);
    expect(listMemoryProposals("p")).toEqual([]);
  });

  it("tell where their conversation has read something private, since all others get them", async () => {
    // Has to come before the turn, since the proposal takes its mark at the moment it is made.
    noteCopy(at("copy.csv"), [at("patients.csv")], "s");
    await propose("Remember: no calls to Ann's home");
    expect(listMemoryProposals("p")).toMatchObject([{ sessionId: "s", knowsPrivate: true }]);
  });

  it("take the rules as the model has put them, all at once, and none of a scene's words", async () => {
    const rules = ["Use tabs.", "Weekly reports have three points."];
    // Two calls of the remember tool in one turn, which become one proposal with a line for each
    // rule.
    const calls = rules.map((rule, id) => ({
      ...{ id: String(id), name: "tovix_tool_broker_tovix_remember", status: "done" },
      input: { rule },
    }));
    await propose("Good, I want them all like this", "turn.completed", calls);
    const [proposal] = listMemoryProposals("p");
    expect(proposal?.source).toBe("explicit_remember");
    // The words contain a cue, so only the scene keeps them from becoming a second proposal.
    await propose("从现在起你都叫我阿棠，别再叫别的", "turn.completed", [], { isScene: true });
    expect(listMemoryProposals("p")).toHaveLength(1);
    approveMemoryProposal("p", proposal?.key ?? "", { approvedBy: "user" });
    // Approval splits the proposal into its lines again, one convention for each.
    expect(listLearnedConventions("p").map(({ text }) => text)).toEqual([
      "Use tabs",
      "Weekly reports have three points",
    ]);
  });

  it("tell of a struggle only when switched on, and of nothing after a failure", async () => {
    // One failed call is enough for a struggle, and both tools are named in the lesson.
    const tools = [
      { id: "1", name: "bash", status: "failed" },
      { id: "2", name: "edit", status: "done" },
    ];
    // Long enough to count as a problem, and without any cue that would make it a rule instead.
    const request = "Make the nightly export run again";
    // Must run before the variable is set, to show that lessons are off by default.
    expect(await propose(request, "turn.completed", tools)).toBeNull();
    vi.stubEnv("TOVIX_MEMORY_LEARN_SOLUTIONS", "1");
    // An interrupted turn may still suggest a rule, but never a lesson.
    expect(await propose(request, "turn.interrupted", tools)).toBeNull();
    // A failed turn suggests nothing, even when the user plainly asked to remember.
    expect(await propose("Remember to use four spaces", "turn.failed")).toBeNull();
    expect(await propose(request, "turn.completed", tools)).toMatchObject({
      proposal: { text: `处理「${request}」的有效路径:bash → edit（克服了 1 处报错）` },
    });
  });

  it("come again only after a dismissal, and become one convention", async () => {
    // The key is the text in lower case without spaces and punctuation.
    const [said, key] = ["From now on, use four spaces", "fromnowonusefourspaces"];
    await propose(said);
    expect(await propose(said)).toEqual({ status: "duplicate", key });
    dismissMemoryProposal("p", key, { dismissedBy: "user" });
    expect((await propose(said))?.status).toBe("proposed");
    approveMemoryProposal("p", key, { approvedBy: "user" });
    // The second approval must not add the convention again.
    approveMemoryProposal("p", key, { approvedBy: "user" });
    const all = listMemoryProposals("p", { includeDismissed: true });
    // Both proposals have the same key. Approval reached the newer one, and the older stays
    // dismissed.
    expect([all.map(({ status }) => status), texts()]).toEqual([["dismissed", "approved"], [said]]);
  });
});

describe("procedure cards", () => {
  const title = "Export the monthly sales report";
  // Turns each command into a successful call, so the number of commands decides whether the turn
  // qualifies.
  const record = (userText: string, commands: string[], capabilityGrade = "") => {
    const tools = commands.map((command, id) => ({
      id: `${id}`,
      name: "bash",
      status: "done",
      input: { command },
    }));
    return recordProcedureCardFromTurn({ projectId: "p", sessionId: "s", userText, tools, capabilityGrade });
  };
  // Asks in the strict way, where a new request gets a card only if its words ask for reuse.
  const advice = (text: string, relation = "new", onlyOf?: string) =>
    buildProcedureCardContext({
      ...{ projectId: "p", text, relation, requireExplicitReuse: true },
      ...(onlyOf && { onlyOf }),
    });

  it("are made of three successful calls of a capable model, without their secrets", () => {
    // Two calls are one too few, and a "lite" model gets no card even with three.
    expect([record(title, ["a", "b"]), record(title, ["a", "b", "c"], "lite")]).toEqual([null, null]);
    // The request inside the scheduled prompt gives the same title as the next turn, whose card
    // therefore replaces this one. That is why a single card is expected below.
    record(buildTaskPrompt({ title: "Report", prompt: title }), ["a", "b", "c"]);
    record(title, [
      "ls  -la   docs",
      'curl -H "Authorization: Bearer abcdefgh" x',
      "git clone https://me:hunter2@x",
    ]);
    // Runs of spaces are reduced to one, and secrets are masked in a header as well as in an
    // address.
    expect(readCards("p").map(({ steps }) => steps)).toEqual([
      [
        "bash: ls -la docs",
        'bash: curl -H "Authorization: [redacted]" x',
        "bash: git clone https://me:[redacted]@x",
      ],
    ]);
  });

  it("go with their conversation, and so do proposals, unless the user has approved them", async () => {
    record(title, ["a", "b", "c"]);
    const turn = { turnId: "t", sessionId: "s", terminal: "turn.completed" as const, tools: [] };
    // Both rules come from the same turn, so that approval alone makes the difference between them
    // in the end.
    for (const rule of ["use four spaces", "my illness is rare"]) {
      const user = { text: `Remember: ${rule}`, files: null };
      await promoteMemoryProposalsFromRecord("p", { ...turn, user }, async () => [rule]);
    }
    approveMemoryProposal("p", "usefourspaces", { approvedBy: "user" });
    const left = () => [readCards("p").length, listMemoryProposals("p").map(({ text }) => text)];
    // Another conversation's deletion touches neither the card nor the proposals.
    forgetLessons("another");
    expect(left()).toEqual([1, ["use four spaces", "my illness is rare"]]);
    // A later question was taken back.
    forgetLessons("s", (turnId) => turnId !== "t");
    // The proposals stay because their turn does, but the card goes, since it is kept by
    // conversation.
    expect(left()).toEqual([0, ["use four spaces", "my illness is rare"]]);
    forgetLessons("s");
    // Without a test for turns every turn goes, and only the approved proposal is left.
    expect(left()).toEqual([0, ["use four spaces"]]);
  });

  it("name the files that the engine's own tools worked on", () => {
    // With no description, command or address in the input, the step falls back to the file's
    // path.
    const input = { filePath: "notes.md" };
    const tools = ["read", "edit", "write"].map((name) => ({ id: name, name, status: "done", input }));
    const card = recordProcedureCardFromTurn({ projectId: "p", sessionId: "s", userText: title, tools });
    expect(card?.steps).toEqual(["read: notes.md", "edit: notes.md", "write: notes.md"]);
  });

  it("go only to a similar request that carries earlier work forward", () => {
    record(title, ["a", "b", "c"]);
    // The first request fits but neither continues nor asks for reuse. The second continues but
    // has too little in common with the card.
    expect([advice(title), advice("Another sales report", "continue")]).toEqual(["", ""]);
    expect(advice(`${title}, same process`)).toContain(`Task: ${title}\n1. bash: a\n2. bash: b`);
    expect(advice("按照上次的做法 export monthly sales")).not.toBe("");
    // Only the two requests that received the card are counted, not the two refused before them.
    expect(readCards("p")).toMatchObject([{ uses: 2 }]);
    // The card fits and the work continues, but it belongs to conversation "s".
    expect(advice(title, "continue", "another")).toBe("");
    expect(advice(title, "continue", "s")).not.toBe("");
    vi.stubEnv("TOVIX_PROCEDURE_CARDS", "0");
    // The switch also stops advice from cards that are already stored.
    expect(advice(title, "continue")).toBe("");
  });
});
