import { writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { describe, expect, it } from "vitest";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { folderForFile } from "../../../shared/testing/folders.ts";
import {
  documentDeliveryTurnIntelligence,
  prepareDocumentDeliveryRecovery,
} from "../documents/continuation.ts";
import {
  bash,
  call,
  checked,
  contractOfType,
  policyOf,
  read,
  researchContract,
  summaryOf,
} from "../evidence-fixture.ts";
import { EvidenceLedger } from "../ledger/evidence-ledger.ts";
import { shouldBufferAssistantAnswer } from "./hold-back.ts";

const folder = folderForFile("delivery ");

function file(name: string, content: string | Buffer) {
  writeFileSync(path.join(folder, name), content);
  return { path: path.join(folder, name), ext: path.extname(name) };
}

async function workbook(name: string, sheet: string | Buffer) {
  const zip = new JSZip().file("[Content_Types].xml", "").file("xl/worksheets/sheet1.xml", sheet);
  return file(name, await zip.generateAsync({ type: "nodebuffer", compression: "DEFLATE" }));
}

describe("a document that was asked for", () => {
  const taskContract = contractOfType("document_work", ["document_output"]);
  const asked = { userText: "Make a report", assistant: "I created the report.", taskContract };
  const pdf = file("report.pdf", "%PDF-1.7 %%EOF");
  const image = (page: number) => path.join(folder, `page-${page}.png`);
  const upTo = (last: number) => Array.from({ length: last }, (_, index) => index + 1);
  const render = (pages: number, name = "report.pdf") =>
    bash(
      `node render_document.cjs ${name}`,
      JSON.stringify({ ok: true, pages, images: upTo(pages).map(image) }, null, 2),
    );
  const look = (...pages: number[]) => pages.map((page) => read(image(page)));

  it.each<[string, ToolRecord[], string[]]>([
    ["every page seen", [render(2), ...look(1, 2)], []],
    [
      "seen through the vision script",
      [render(1), bash(`echo '{"image":"${image(1)}"}' | node vision.cjs`)],
      [],
    ],
    ["rendered again with a page fewer", [render(3), ...look(1), render(2), ...look(1, 2)], []],
    ["a sample of a long one", [render(13), ...look(1, 3, 5, 7, 9, 13)], []],
    ["a sample without the last page", [render(13), ...look(1, 2, 3, 4, 5, 6)], ["visual_inspection"]],
    ["seen before it was rendered", [...look(1), render(1)], ["visual_inspection"]],
    ["another file rendered", [render(1, "other.pdf"), ...look(1)], ["render"]],
    ["a render that failed", [bash("node render_document.cjs report.pdf", "", 1), ...look(1)], ["render"]],
    [
      "only the guide read",
      [read("SKILL.md", "node render_document.cjs report.pdf"), ...look(1)],
      ["render"],
    ],
  ])("%s", async (_, tools, missing) => {
    const result = await checked({ ...asked, tools, artifacts: [pdf] });
    expect(result.documentDelivery?.missing).toEqual(missing);
    expect([
      result.assessment?.ok,
      !result.triggerDocumentVerifyRetry,
      result.assistant === asked.assistant,
    ]).toEqual(Array(3).fill(missing.length === 0));
  });

  it("needs its formulas worked out, and is not unpacked without end", async () => {
    const needs = async (sheet: string | Buffer, ...tools: ToolRecord[]) => {
      const { documentDelivery } = await checked({
        ...asked,
        tools,
        artifacts: [await workbook("sums.xlsx", sheet)],
      });
      return documentDelivery?.missing.includes("formula_recalculation");
    };
    expect(await needs('<c><f t="shared">A1</f></c>')).toBe(true);
    expect(await needs("<f>A1</f>", bash("node recalc.cjs sums.xlsx", '{"ok":true}'))).toBe(false);
    expect(await needs("<font>formula</font>")).toBe(false);
    expect(await needs(Buffer.alloc(65 * 2 ** 20, "<f>"))).toBe(false);
  }, 60_000);

  it("is delivered without LibreOffice, as not visually checked and without a second pass", async () => {
    const artifacts = [await workbook("plain.xlsx", "")];
    expect(await checked({ ...asked, artifacts }, { canRenderOfficeFiles: () => false })).toMatchObject({
      assistant: expect.stringMatching(
        /^I created the report\.\n\nNote: .*\(page rendering, visual inspection\)/,
      ),
      assessment: { ok: false },
      triggerDocumentVerifyRetry: false,
    });
  });

  it.each([
    ["I created the report.", [], /^No generated Office or PDF/],
    ["I created the report.", [file("cut.pdf", "%PDF-1.7")], /missing: structure check.*\n- .*cut\.pdf$/],
    ["I created the report.", [file("text.docx", "text")], /missing: structure check/],
    ["I saved it as markdown.", [file("report.md", "#")], /^I saved it as markdown\.$/],
    ["Which quarter?", [], /^Which quarter\?$/],
    ["The file could not be created: the disk is full.", [], /disk is full\.$/],
  ])("the answer %s is replaced only when it cannot be true", async (assistant, artifacts, shown) => {
    const result = await checked({ ...asked, assistant, artifacts });
    expect(result.assistant).toMatch(shown);
    expect(result.assessment?.ok).toBe(false);
  });

  it("is checked again in a turn that is a delivery whatever its prompt reads like", async () => {
    const { documentDelivery } = await checked({ ...asked, artifacts: [pdf] });
    const { paths, content = "" } =
      prepareDocumentDeliveryRecovery({ documentDelivery, userText: "做一份报告" }) ?? {};
    expect([paths, content.split("\n").slice(2, 4)]).toEqual([[pdf.path], ["待验文件：", `- ${pdf.path}`]]);
    const misread = {
      taskContract: researchContract(policyOf("What is current?")),
      turnPolicy: { taskType: "", rigor: "" },
    };
    const forced = documentDeliveryTurnIntelligence(misread, true).taskContract;
    const result = await checked({
      ...asked,
      taskContract: forced,
      tools: [render(1), ...look(1)],
      artifacts: [pdf],
    });
    expect([shouldBufferAssistantAnswer(forced), result.assessment?.ok]).toEqual([true, true]);
  });
});

describe("an answer about a source", () => {
  const taskContract = contractOfType("content_extraction", ["source_content"]);
  const assistant = "It is about sales.";

  it.each([
    ["Summarize: report.pdf", [], /^I could not read/],
    [
      "لخص الملف",
      [call("read", { filePath: "a.md" }, "no such file", "failed"), read("/s/SKILL.md")],
      /^لم أتمكن/,
    ],
    ["总结这个文件夹里的文件内容", [read("/w/a.md", "销售")], /^It is about sales\.$/],
    ["Summarize the PDF", [bash("pdftotext a.pdf -", "sales")], /^It is about sales\.$/],
    ["Summarize this document: sales rose in May.", [], /^It is about sales\.$/],
  ])("%s is replaced only when nothing was read", async (userText, tools, shown) => {
    expect((await checked({ userText, assistant, tools, taskContract })).assistant).toMatch(shown);
  });

  it("must say that only a part was read", async () => {
    const ledger = new EvidenceLedger();
    ledger.recordVisionObservation({ status: "partial", sourceCount: 2, observedCount: 1 });
    const turn = { userText: "Read them", taskContract, evidenceSummary: summaryOf([], ledger) };
    expect((await checked({ ...turn, assistant })).assistant).toMatch(/^I could read only part/);
    expect((await checked({ ...turn, assistant: "Only part was legible: sales." })).assessment?.ok).toBe(
      true,
    );
  });
});

it("a release is not proven by tests that failed, and words of success are recorded as unbacked", async () => {
  const turn = {
    userText: "Ship it",
    assistant: "Deployed and verified.",
    tools: [bash("ls"), bash("npm test", "", 1)],
  };
  const release = await checked({
    ...turn,
    taskContract: contractOfType("release_deploy", ["verification"]),
  });
  expect(release).toMatchObject({
    assistant: turn.assistant,
    assessment: { reason: "missing_required_evidence:verification" },
  });
  const fix = await checked({ ...turn, taskContract: contractOfType("bug_investigation", []) });
  expect(fix.assessment?.advisoryReasons).toEqual(["verified_claim_without_verification"]);
});
