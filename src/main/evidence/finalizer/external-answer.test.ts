/*
 * Runs made-up answers, with the tool calls of their turn, through the evidence check and asserts
 * what comes out: the text shown to the user, the verdict stored with it and whether a second pass
 * follows. The first group holds answers that must come back unchanged, the second those that lose
 * a link, gain a note or start a retry. A stub judge and stub yes-or-no rulings stand in for the
 * model, so that a result depends on the check alone. The page and the judges declared at the top
 * are shared and hold no state; the environment is the one thing that a test changes for those
 * after it.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import type { ToolRecord } from "../../../shared/records/index.ts";
import {
  agreeingJudge,
  bash,
  call,
  checked,
  fetched,
  policyOf,
  read,
  researchContract,
  summaryOf,
} from "../evidence-fixture.ts";
import { activateExternalFactPolicyFromObservation } from "../external-facts/policy.ts";
import type { Judge } from "../judge/semantic-judge.ts";
import { EvidenceLedger } from "../ledger/evidence-ledger.ts";
import { buildEvidenceRecoveryHint } from "../recovery/recovery-hint.ts";

// Without this, the retry switch that one test sets to "0" would stay off for the tests that run
// after it.
afterEach(() => void vi.unstubAllEnvs());

const NEWS = "https://a.example/news/1";
const LATEST = "What is the latest news?";
/**
 * The spelling matters: the answers write 27,448, 39% and 250ms, so they match this text only when
 * separators, "percent" and spaces do not count.
 */
const page = fetched(
  NEWS,
  "Foo, Inc. and Bar Labs opened in France. Sales: 27448, up 39 percent, in 250 ms. Louvre Museum.",
);
/**
 * Objects to the given words whatever it is asked, even to words that the answer does not contain.
 * Called with none, it finds nothing wrong.
 */
const objecting =
  (...wrong: string[]): Judge =>
  async () => ({ ok: true, wrong, isCovered: true });
/** Says of links that nothing was looked up for that they pass for sources. */
const askYesOrNo = async () => [false];
/**
 * Resolves without a judgement. That is another path than a judge that rejects, which the last
 * test covers.
 */
const silent: Judge = async () => ({ ok: false, reason: "HTTP_500" });

describe("a true answer is left as it is", () => {
  // The filler is 30 characters long, so 90,000 characters stand before the link and its number,
  // and 18,000 after them. Looking only at the start or the end of the page would miss both.
  const deepPage = fetched(
    "https://c.example",
    `${"https://filler.example/x text ".repeat(3000)} https://deep.example/p 98765 ${"x ".repeat(9000)}`,
  );
  it.each([
    ["a link before Chinese text", `见 ${NEWS}。该公司开业`, [page]],
    ["links in markup", `**${NEWS}** \`${NEWS}/\` “${NEWS}#top” |${NEWS}| [news](${NEWS}).`, [page]],
    [
      "a link with brackets or Chinese in it",
      "https://w.example/Go_(game) and https://w.example/%E5%8C%97%E4%BA%AC",
      [call("websearch", {}, "https://w.example/Go_(game) https://w.example/北京")],
    ],
    [
      "an escaped query",
      "https://a.example/?a=1&b=2",
      [call("websearch", {}, "<url>https://a.example/?a=1&amp;b=2</url>")],
    ],
    ["the home page of a source", "More on https://a.example", [page]],
    ["an address in code", `See ${NEWS}\n\`\`\`\ncurl https://api.example/v1/users\n\`\`\``, [page]],
    [
      "numbers in another spelling",
      `As of ${new Date().getFullYear()}: 27,448, up 39%, in 250ms. ${NEWS}`,
      [page],
    ],
    ["evidence deep in a long page", "98,765 (https://deep.example/p)", [page, deepPage]],
    ["a question back", "Sure. Which city do you mean?", []],
    [
      "an admitted gap",
      "I couldn't verify that: the page does not load.",
      [call("webfetch", {}, "", "failed")],
    ],
    ["an admitted gap in Arabic", "لم أتمكن من التحقق من ذلك.", []],
    [
      "a look into the workspace",
      "It is version 4.2.0, 35% done.",
      [read("/w/package.json", '"version": "4.2.0"')],
    ],
    ["the output of a command", "You have v20.1.0.", [bash("node -v", "v20.1.0")]],
  ])("%s", async (_, assistant, tools) => {
    // The text is compared as a whole, so a single added note or changed link fails the case.
    expect(await checked({ userText: LATEST, assistant, tools })).toMatchObject({
      assistant,
      assessment: { ok: true },
      triggerVerifyRetry: false,
    });
  });

  it("when it rests on an attachment", async () => {
    const ledger = new EvidenceLedger();
    // No tool ran in this turn. The ledger entry and the attachment's text are all that the answer
    // can rest on.
    ledger.recordDocumentExtraction({ documents: [{ id: "d", charLength: 9 }] });
    const turn = {
      userText: "总结这份保险合同",
      assistant: "保费 12,000 元，见 https://ins.example/t",
      attachmentText: "https://ins.example/t",
    };
    expect((await checked({ ...turn, evidenceSummary: summaryOf([], ledger) })).assessment?.ok).toBe(true);
  });

  it("when nothing was looked up, and its links only lead on", async () => {
    const turn = {
      userText: "How do I install the latest node?",
      assistant: "With https://nvm.example/guide",
    };
    // True when the answer comes back character for character, false once a link is changed or a
    // note added.
    const shown = async (tools: ToolRecord[], ruling: boolean[] | null) =>
      (await checked({ ...turn, tools }, { askYesOrNo: async () => ruling })).assistant === turn.assistant;
    // Only a clear "no" costs the link its place. A question that got no reply (null) leaves the
    // answer alone, just as a "yes" does.
    expect([await shown([], [true]), await shown([], [false]), await shown([], null)]).toEqual([
      true,
      false,
      true,
    ]);
    // Once a page was fetched, the same favourable ruling no longer helps: the link has to be
    // found in what was looked up.
    expect(await shown([page], [true])).toBe(false);
  });

  it.each([
    ["It is sunny. Anything else?", []],
    ["The mayor is Jane Doe.", [bash("date", "Sat"), read("/skills/websearch/SKILL.md")]],
    ["这个网址打不开，请把正文贴给我。", [call("webfetch", {}, "", "failed")]],
  ])("also without research, which only keeps it from counting as verified: %s", async (assistant, tools) => {
    // The verdict is left out of the assertion on purpose: only the text and the missing retry are
    // fixed here.
    const result = await checked({ userText: LATEST, assistant, tools }, { judge: objecting() });
    expect(result).toMatchObject({ assistant, triggerVerifyRetry: false });
  });
});

describe("what is shown to be wrong", () => {
  // The address stands in both the input and the error text of this call, and still must not count
  // as held by a source, because the fetch failed.
  const refused = call(
    "webfetch",
    { url: "https://fake.example/x" },
    "Cannot open https://fake.example/x",
    "failed",
  );

  it.each([
    [`Call run() (https://fake.example/) as ${NEWS} says.`, `Call run() (fake.example) as ${NEWS} says.`],
    [`See [the report](https://fake.example/r_(1) "R") and ${NEWS}`, `See the report and ${NEWS}`],
    ["It opened.\nSource: <https://www.fake.example/x>", "It opened.\nSource: fake.example"],
    ["It opened [1].\n\n[1]: https://fake.example/x", "It opened [1].\n\n[1] fake.example"],
  ])("is a link that no source holds. It loses its address and no word: %s", async (assistant, left) => {
    const result = await checked({ userText: LATEST, assistant, tools: [page, refused] });
    expect(result).toMatchObject({
      assistant: `${left}\n\nNote: No source holds the link to \`fake.example\`, so its address was taken out.`,
      assessment: { ok: false, reason: "source_link_not_in_evidence" },
      triggerVerifyRetry: true,
    });
    const reason = result.retryReason ?? "";
    const hint = buildEvidenceRecoveryHint({ ...result, language: "en", reason, verificationPlan: null });
    // The two lookups are the page and the refused fetch, so a failed attempt counts as well.
    expect(hint).toMatch(/do not bear out: fake\.example\.[\s\S]*already made 2 lookups/);
  });

  it("is what the judge says so of, if the answer says it. Without him there is no note", async () => {
    const assistant = `Foo Inc and **Zorblax** Corp opened in France. Sales: 31,777. ${NEWS}`;
    const turn = { userText: LATEST, assistant, tools: [call("websearch", {}, "Foo opened."), page] };
    const judge = vi.fn(objecting("Zorblax Corp … France", "31,777", "40,000"));
    // Cuts off as many characters as the answer has, which yields the note only as long as the
    // answer itself is unaltered.
    const noteOf = async (judging: Judge) =>
      (await checked(turn, { judge: judging })).assistant.slice(assistant.length).trim();
    // Three objections go in and two come out: "40,000" is not in the answer, so it is dropped.
    // The first is found although markup and the word "opened" stand between its parts.
    expect(await noteOf(judge)).toBe("Note: The sources do not bear out “Zorblax Corp … France”, “31,777”.");
    // The fetched page comes first although the search ran before it, and the search result is
    // marked as a mere snippet.
    expect(judge.mock.calls[0]?.[0].excerpts).toMatchObject([
      { address: NEWS, text: expect.stringContaining("Foo, Inc."), isSnippet: false },
      { text: "Foo opened.", isSnippet: true },
    ]);
    expect([await noteOf(silent), await noteOf(agreeingJudge)]).toEqual(["", ""]);
  });

  it("is held against a page of an earlier turn too, when the answer gives that as its source", async () => {
    // The empty last entry stands for the turn being checked. Earlier turns are taken without the
    // last one, so the page would be lost if it stood alone in this list.
    const turnsSoFar = () => [{ tools: [page] }, {}];
    const noteOf = async (assistant: string) => {
      const turn = { userText: "And the latest sales in Spain?", assistant, turnsSoFar };
      return (await checked(turn, { judge: objecting("31,777") })).assistant.slice(assistant.length).trim();
    };
    expect(await noteOf(`31,777 there. ${NEWS}`)).toBe("Note: The sources do not bear out “31,777”.");
    // Same figure and same objection as above, but without the link the old page is not drawn on,
    // and no note appears.
    expect(await noteOf("31,777 there.")).toBe("");
  });

  it("gets one second pass, unless the turn changed something, is one already, or may not search", async () => {
    const assistant = "It opened, see https://fake.example/x";
    // The turn is spread last, so that a case can also replace the question. With no lookup made,
    // the link counts as wrong only through the ruling of `askYesOrNo`.
    const retries = async (turn: object) =>
      (await checked({ userText: LATEST, assistant, ...turn }, { askYesOrNo })).triggerVerifyRetry;
    expect(await retries({})).toBe(true);
    expect(await retries({ tools: [call("write", { filePath: "a" })] })).toBe(false);
    expect(await retries({ recoveryAttempt: true })).toBe(false);
    expect(await retries({ userText: `Do not search. ${LATEST}` })).toBe(false);
    vi.stubEnv("TOVIX_EXTERNAL_FACT_VERIFY_RETRY", "0");
    // Repeats the first case, which gave true, so the switch alone accounts for the difference.
    expect(await retries({})).toBe(false);
  });

  // The third question is English with a Chinese name in it, and must still get an English note.
  it.each([
    ["最新消息是什么？", "备注："],
    ["ما هي أحدث الأخبار؟", "ملاحظة:"],
    ["What is the latest price at 云岭茶行?", "Note:"],
  ])("is named in the language of %s", async (userText, note) => {
    const turn = { userText, assistant: "https://fake.example/x" };
    expect((await checked(turn, { askYesOrNo })).assistant).toContain(note);
  });
});

it("costs nothing but the verdict when the check itself breaks", async () => {
  // A breakdown is marked `failedOpen` only for contracts that demand such evidence. A greeting is
  // therefore given an activated policy by hand.
  const taskContract = researchContract(
    activateExternalFactPolicyFromObservation(policyOf("Hello")) ?? policyOf(""),
  );
  const turn = { userText: "Hello", assistant: `It was Zorblax Corp. ${NEWS}`, tools: [page], taskContract };
  expect(await checked(turn, { judge: () => Promise.reject(new Error("broken")) })).toMatchObject({
    assistant: turn.assistant,
    assessment: { ok: false, failedOpen: true },
  });
});
